#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "frameworklib/ui/panel/panel.h"

/// The print engine's main panel: carries out the commands that its pages pass on.
class EfwPanel final : public TWFpanel {
 public:
  void OnCommand(int id, int param, bool onCommandThread) override;

 private:
  struct Command;
  static const Command commands[];

  void Redisplay(const Command& command);
  void ShowPageOf(const Command& command);
  void SelectLanguage(const Command& command);
  void AddAccount(const Command& command);

  /// 0 when the account was added or the operator gave up, else the error to raise.
  int AskForAccount(const Command& command);
  /// None when the keyboard was closed without an answer.
  std::optional<std::string> Ask(std::string_view prompt, bool hidden);

  bool addingAccount_ = false;
};
