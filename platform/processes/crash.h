#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

/// Fatal faults of any thread: bad memory access, illegal instruction, division by zero, stack overflow,
/// abort, an exception that nobody caught.
namespace plat::crash {

enum class Fault {
  unknown,  ///< abort, an exception, anything else
  illegal_instruction,
  float_division,
  integer_division,
  stack_overflow,
  access_read,
  access_write
};

struct Report {
  Fault fault = Fault::unknown;
  const char* exception = "";              ///< type and text of the exception that nobody caught
  std::span<const std::uintptr_t> frames;  ///< innermost first; each an address for symbols_at
};

/// From now on `reporter` is called once for the first fatal fault of the process, on a thread that was
/// started for it beforehand, so that it may allocate and has a whole stack. The faulting thread stands still
/// meanwhile and may hold any lock; the others go on, and those that fault as well stand still too. When
/// `reporter` returns, or faults itself, the process ends by the fault's signal. Null puts the system's own
/// handling back. To be called on main's thread.
void install(void (*reporter)(const Report&));

/// For the reporter: runs one step on a thread of its own. A step that faults, or needs more than `ms`
/// milliseconds, is left standing. What a reporter does outside of steps must be quick: the process ends when
/// it takes longer than ten seconds. False when the step did not begin, for want of memory or threads.
bool attempt(void (*step)(), int ms);

struct Symbol {
  std::string function;  ///< readable
  int line = 0;          ///< 0 when unknown
};
/// The functions at an address: those that the compiler put into their caller come before it. Empty when
/// unknown.
[[nodiscard]] std::vector<Symbol> symbols_at(std::uintptr_t address);

}  // namespace plat::crash
