#pragma once

#include <cstddef>
#include <cstdlib>
#include <limits>
#include <memory>
#include <new>

/// Allocators, from which the library's objects and containers take their storage. They have no state, and
/// construct nothing in the storage. They throw std::bad_alloc when the heap refuses.
namespace tw::memory {

/// The common base of the allocators for objects of type T. Containers learn from `value_type` for which type
/// an allocator is made.
template <class T>
class BasicAllocator {
 public:
  using value_type = T;
  virtual ~BasicAllocator() = default;
};

/// Takes the storage from the heap, by std::malloc.
template <class T>
class SysAllocator : public BasicAllocator<T> {
 public:
  [[nodiscard]] T* allocate(std::size_t count) {
    static_assert(alignof(T) <= alignof(std::max_align_t));
    // A `count` beyond this limit is refused, because `count * sizeof(T)` could overflow. std::malloc would
    // then give too little storage.
    const bool fits = count <= std::numeric_limits<std::ptrdiff_t>::max() / sizeof(T);
    void* const storage = fits ? std::malloc(count * sizeof(T)) : nullptr;
    if (!storage) throw std::bad_alloc();
    return static_cast<T*>(storage);
  }
  void deallocate(T* storage, std::size_t /*count*/) { std::free(storage); }
};

/// Offers the allocator A in the form that standard containers need.
template <class T, class A = SysAllocator<T>>
class StdAllocator : public BasicAllocator<T> {
 public:
  /// The same kind of allocator for objects of type U. Containers use it for their own nodes.
  template <class U>
  struct rebind {
    using other = StdAllocator<U, typename std::allocator_traits<A>::template rebind_alloc<U>>;
  };

  StdAllocator() = default;
  /// Converts the allocator to one for another type. Nothing is copied, because allocators have no state.
  template <class U, class B>
  StdAllocator(const StdAllocator<U, B>&) {}

  [[nodiscard]] T* allocate(std::size_t count) { return inner_.allocate(count); }
  void deallocate(T* storage, std::size_t count) { inner_.deallocate(storage, count); }

  /// All of these allocators are equal, because each can release storage that another one has given.
  friend bool operator==(const StdAllocator&, const StdAllocator&) { return true; }

 private:
  A inner_;
};

/// A base class for T. All objects of T, and of classes that derive from T, take their storage from the
/// allocator A.
template <class T, class A>
class Managed {
 public:
  virtual ~Managed() = default;

  // Neither operator is inlined. Otherwise the compiler could inline only one of them, and see std::malloc or
  // std::free in its place. It would then warn that std::malloc does not match `delete`, or that std::free
  // does not match `new`.
  [[gnu::noinline]] static void* operator new(std::size_t bytes) { return A().allocate(count_for(bytes)); }
  [[gnu::noinline]] static void operator delete(void* storage, std::size_t bytes) {
    A().deallocate(static_cast<T*>(storage), count_for(bytes));
  }

 private:
  /// Returns how many objects of T take up at least `bytes` bytes. The allocator counts its storage in
  /// objects of T, but an object of a derived class can be larger than one T.
  static std::size_t count_for(std::size_t bytes) { return (bytes + sizeof(T) - 1) / sizeof(T); }
};

/// The deleter for shared pointers to objects of T. It calls `delete`, so the object's storage goes back to
/// where `new` has taken it from.
template <class T>
using deleter_t = std::default_delete<T>;

}  // namespace tw::memory
