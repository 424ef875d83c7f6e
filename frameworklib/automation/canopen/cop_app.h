#pragma once

#include <optional>

#include "frameworklib/automation/canopen/icop.h"

/// Owns the loaded CANopen library of one generation. Without a library all functions but the constructor
/// throw CopLibException. The rules for threads are those of ICop.
class CopApp {
 public:
  /// Loads the library of this generation: 4, 5 or 6. With any other number the object stays empty.
  /// `fileName`, unless null, gets the name of the library's file. Throws what ICop::Init throws.
  CopApp(int generation, const char** fileName);

  /// Lets go of the library. The object is empty afterwards.
  void cleanup();

  /// Calls an operation of ICop and returns its result. `records` are the operation's arguments (cop_args.h).
  template <class Operation, class... Records>
  [[nodiscard]] CopFailure Forward(Operation operation, const Records&... records) {
    return (Instance().*operation)(records...);
  }

 private:
  /// Returns the library. Throws when the object is empty.
  ICop& Instance();

  std::optional<ICop> instance_;
};
