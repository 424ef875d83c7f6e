/*
 * Replaces the global new and delete so that a test can tell how often its own thread took memory.
 * The replaced forms of new pass through Allocate, which counts and then calls malloc; the deletes
 * must therefore use free. The count never falls, so a caller compares two readings.
 */
#include "frameworklib/automation/allocations.h"

#include <cstdlib>
#include <new>

namespace {

// One for each thread, so counting needs no lock and other threads do not disturb a measurement.
thread_local long allocations = 0;

void* Allocate(std::size_t size) noexcept {
  ++allocations;
  return std::malloc(size);
}
void* AllocateOrThrow(std::size_t size) {
  if (void* const memory = Allocate(size)) return memory;
  throw std::bad_alloc();
}

}  // namespace

long Allocations() {
  return allocations;
}

void* operator new(std::size_t size) {
  return AllocateOrThrow(size);
}
void* operator new[](std::size_t size) {
  return AllocateOrThrow(size);
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  return Allocate(size);
}
void* operator new[](std::size_t size, const std::nothrow_t&) noexcept {
  return Allocate(size);
}
void operator delete(void* memory) noexcept {
  std::free(memory);
}
void operator delete[](void* memory) noexcept {
  std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept {
  std::free(memory);
}
void operator delete[](void* memory, std::size_t) noexcept {
  std::free(memory);
}
