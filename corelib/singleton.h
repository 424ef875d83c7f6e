#pragma once

namespace tw {

/// An object of which the process has at most one, created and destroyed at chosen moments that must not
/// overlap any use. T derives from Singleton<T>::Dynamic, first of its bases, and keeps its constructor
/// protected.
template <class T>
class Singleton {
 public:
  /// Makes the object known before the rest of it is built, and forgets it last.
  class Dynamic {
   public:
    Dynamic(const Dynamic&) = delete;
    Dynamic& operator=(const Dynamic&) = delete;
    virtual ~Dynamic() { instance_ = nullptr; }

   protected:
    Dynamic() { instance_ = this; }
  };

  /// The other kind, for a T that derives from this class: made at its first use, by one thread while others
  /// wait, and destroyed when the program ends. The number only tells apart bases of the same T.
  template <int N>
  class Static {
   public:
    Static(const Static&) = delete;
    Static& operator=(const Static&) = delete;
    virtual ~Static() = default;

    /// Passes on what T's constructor throws, and then tries again at the next use.
    [[nodiscard]] static T& instance() {
      static Impl object;
      return object;
    }

   protected:
    Static() = default;

   private:
    class Impl final : public T {};
  };

  /// Does nothing when there is one.
  static void create() {
    if (!exists()) new DynamicAccessor;
  }
  static void destroy() { delete instance_; }

  /// Null while there is none.
  [[nodiscard]] static T* instance() { return static_cast<T*>(instance_); }
  [[nodiscard]] static bool exists() { return instance_ != nullptr; }

 private:
  /// What is created: it may call the protected constructor.
  class DynamicAccessor final : public T {};

  static inline Dynamic* instance_ = nullptr;
};

}  // namespace tw
