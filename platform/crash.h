#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

/// Fatal faults (bad memory access, illegal instruction, division by zero, stack overflow, an exception that
/// nobody caught) of any thread.
namespace plat::crash {

enum class Fault {
  illegal_instruction,
  float_error,
  integer_division,
  stack_overflow,
  access_read,
  access_write,
  exception,
  abort
};

struct Report {
  Fault fault = Fault::abort;
  std::string_view detail;                 ///< with Fault::exception: its text
  std::span<const std::uintptr_t> frames;  ///< program counters, innermost first
};

/// From now on `reporter` is called once for the first fatal fault of the process, on a thread that was
/// started for it beforehand, so that it may allocate and has a whole stack. The faulting thread stands still
/// meanwhile and may hold any lock; the others go on. When `reporter` returns the process ends by the fault's
/// signal. Null puts the system's own handling back.
void install(void (*reporter)(const Report&));

struct Symbol {
  std::string function;  ///< readable; empty when unknown
  std::string file;
  int line = 0;  ///< 0 when unknown
};
[[nodiscard]] Symbol symbol_at(std::uintptr_t program_counter);

}  // namespace plat::crash
