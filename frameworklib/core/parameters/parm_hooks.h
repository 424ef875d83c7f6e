#pragma once

#include <string>
#include <string_view>

#include "platform/threads/shared.h"

class TWFparm;

/// What the program does with some parameters beyond storing their values. A higher folder fills in these
/// functions before other threads use parameters. Each of them may be missing.
struct TWFparmHooks {
  /// Called after each change of a parameter's value, whoever has made the change. The call comes on the
  /// thread that has made it, which can be the automation cycle. A value that the operator is still typing is
  /// no such change, nor is one that was read from the parameter's file.
  plat::Shared<void (*)(const TWFparm& parameter)> onChange = nullptr;
  /// Returns why a browser must not set the parameter to this text now, as a sentence for its user. Returns
  /// an empty text when nothing speaks against that.
  plat::Shared<std::string (*)(const TWFparm& parameter, std::string_view text)> whyNotNow = nullptr;
};
/// The program's one object of this class. Any thread may read it.
extern TWFparmHooks ParmHooks;
