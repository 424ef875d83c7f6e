#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

/// Reports fatal faults, whichever thread they happen in: a bad memory access, an illegal instruction, a
/// division by zero, a stack overflow, abort(), or an exception that nobody has caught.
namespace plat::crash {

enum class Fault {
  unknown,  ///< abort(), an exception, or anything that has no value here
  illegal_instruction,
  float_division,
  integer_division,
  stack_overflow,
  access_read,
  access_write
};

/// What is known of a fatal fault.
struct Report {
  Fault fault = Fault::unknown;
  /// The type and text of the exception that nobody has caught. Empty when there was no such exception.
  const char* exception = "";
  /// The call stack of the thread that has faulted, the innermost function first. symbols_at() finds the
  /// function that belongs to each address.
  std::span<const std::uintptr_t> frames;
};

/// Installs `reporter`, which is called once, for the first fatal fault of the process. When it returns, the
/// process ends by the signal of that fault. When it faults itself, the process ends by the signal of its own
/// fault. With null the system handles faults again. To be called on main's thread.
///
/// `reporter` runs on a thread that already waits for the fault. So it has a whole stack and, unlike a signal
/// handler, may allocate memory. The thread that has faulted stands still from then on. All other threads go
/// on, but one that faults as well stands still too. A thread that stands still may hold a lock for good.
/// So whatever may wait for a lock belongs into a step, which attempt() runs.
void install(void (*reporter)(const Report&));

/// Runs one step of the report on a thread of its own, and waits until the step is over. To be called by the
/// reporter. The wait also ends when the step faults, or after `ms` milliseconds, so the report can go on
/// without this step. Returns false only when the step could not begin, because there was no memory or no
/// thread for it.
///
/// What the reporter does between its steps must be quick: the process ends when that takes longer than ten
/// seconds.
bool attempt(void (*step)(), int ms);

/// A function in a call stack, and the line of its source that was being carried out.
struct Symbol {
  std::string function;  ///< the name as the source has it, mostly with the types of the parameters
  int line = 0;          ///< 0 when unknown
};
/// Returns the function that holds the code at `address`. The compiler may have built other functions into
/// it: when the address lies in such a function, that function comes first and its caller behind it. Returns
/// nothing when no function is known there.
[[nodiscard]] std::vector<Symbol> symbols_at(std::uintptr_t address);

}  // namespace plat::crash
