#pragma once

#include <cstddef>
#include <cstdlib>
#include <limits>
#include <memory>
#include <new>

/// Where the library's objects and containers take their storage. Allocators have no state, hand out raw
/// storage only, and throw std::bad_alloc when the heap refuses.
namespace tw::memory {

template <class T>
class BasicAllocator {
 public:
  using value_type = T;
  virtual ~BasicAllocator() = default;
};

/// The heap of std::malloc.
template <class T>
class SysAllocator : public BasicAllocator<T> {
 public:
  [[nodiscard]] T* allocate(std::size_t count) {
    static_assert(alignof(T) <= alignof(std::max_align_t));
    const bool fits = count <= std::numeric_limits<std::ptrdiff_t>::max() / sizeof(T);
    void* const storage = fits ? std::malloc(count * sizeof(T)) : nullptr;
    if (!storage) throw std::bad_alloc();
    return static_cast<T*>(storage);
  }
  void deallocate(T* storage, std::size_t /*count*/) { std::free(storage); }
};

/// The allocator A in the form that standard containers take.
template <class T, class A = SysAllocator<T>>
class StdAllocator : public BasicAllocator<T> {
 public:
  template <class U>
  struct rebind {
    using other = StdAllocator<U, typename std::allocator_traits<A>::template rebind_alloc<U>>;
  };

  StdAllocator() = default;
  template <class U, class B>
  StdAllocator(const StdAllocator<U, B>&) {}

  [[nodiscard]] T* allocate(std::size_t count) { return inner_.allocate(count); }
  void deallocate(T* storage, std::size_t count) { inner_.deallocate(storage, count); }

  /// Each can release what another has given.
  friend bool operator==(const StdAllocator&, const StdAllocator&) { return true; }

 private:
  A inner_;
};

/// A base for T. Objects of T, and of the classes that derive from it, take their storage from A.
template <class T, class A>
class Managed {
 public:
  virtual ~Managed() = default;

  // Not inlined: the compiler would see one of the two only as the heap's own function, and warn of a
  // mismatch.
  [[gnu::noinline]] static void* operator new(std::size_t bytes) { return A().allocate(count_for(bytes)); }
  [[gnu::noinline]] static void operator delete(void* storage, std::size_t bytes) {
    A().deallocate(static_cast<T*>(storage), count_for(bytes));
  }

 private:
  static std::size_t count_for(std::size_t bytes) { return (bytes + sizeof(T) - 1) / sizeof(T); }
};

/// For shared pointers: destroys the object and returns its storage to where it came from.
template <class T>
using deleter_t = std::default_delete<T>;

}  // namespace tw::memory
