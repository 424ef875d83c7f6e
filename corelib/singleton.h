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
