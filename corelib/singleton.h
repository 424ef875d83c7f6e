#pragma once

namespace tw {

/// Gives access to the only object of the class T in this process. There are two kinds of such classes:
///
/// A T that derives from Singleton<T>::Dynamic has its object from create() to destroy(). No other thread may
/// use the object or this class during these two calls.
///
/// A T that derives from Singleton<T>::Static<1> has its object from the first use to the end of the program.
///
/// In both cases T keeps its constructor protected, so that nobody makes a second object.
template <class T>
class Singleton {
 public:
  /// The base class of a T whose object lives from create() to destroy(). It has to be the first base class
  /// of T, so that instance() already returns the object while the rest of T is being built.
  class Dynamic {
   public:
    Dynamic(const Dynamic&) = delete;
    Dynamic& operator=(const Dynamic&) = delete;
    virtual ~Dynamic() { instance_ = nullptr; }

   protected:
    Dynamic() { instance_ = this; }
  };

  /// The base class of a T whose object is made at its first use. When several threads use the object for the
  /// first time at once, one of them makes it and the others wait. `N` has no effect, so just write 1.
  template <int N>
  class Static {
   public:
    Static(const Static&) = delete;
    Static& operator=(const Static&) = delete;
    virtual ~Static() = default;

    /// Returns the object, and makes it if necessary. When T's constructor throws, the exception goes to the
    /// caller, and the next call tries again.
    [[nodiscard]] static T& instance() {
      static Impl object;
      return object;
    }

   protected:
    Static() = default;

   private:
    /// The class of the object. It derives from T, so it may call T's protected constructor.
    class Impl final : public T {};
  };

  /// Makes the object of a T that derives from Dynamic. Does nothing when the object already exists.
  static void create() {
    if (!exists()) new DynamicAccessor;  // the constructor of Dynamic notes the object in `instance_`
  }
  /// Deletes the object that create() has made, if there is one.
  static void destroy() { delete instance_; }

  /// Returns the object of a T that derives from Dynamic, or null while there is no object.
  [[nodiscard]] static T* instance() { return static_cast<T*>(instance_); }
  [[nodiscard]] static bool exists() { return instance_ != nullptr; }

 private:
  /// The class of the object that create() makes. It derives from T, so it may call T's protected
  /// constructor.
  class DynamicAccessor final : public T {};

  static inline Dynamic* instance_ = nullptr;
};

}  // namespace tw
