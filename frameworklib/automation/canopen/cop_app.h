#pragma once

#include <optional>

#include "frameworklib/automation/canopen/icop.h"

/// Owns the loaded library of one generation. Without a library, everything but its construction throws
/// CopLibException. Threads as for ICop.
class CopApp {
 public:
  /// Empty for an unknown generation. Throws what ICop::Init throws.
  CopApp(int generation, const char** fileName);

  /// Releases the library; the object is empty afterwards.
  void cleanup();

  /// Calls an operation of ICop.
  template <class Operation, class... Records>
  [[nodiscard]] CopFailure Forward(Operation operation, const Records&... records) {
    return (Instance().*operation)(records...);
  }

 private:
  ICop& Instance();

  std::optional<ICop> instance_;
};
