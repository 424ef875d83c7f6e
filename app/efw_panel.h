#pragma once

#include "frameworklib/ui/panel.h"

/// The print engine's main panel: carries out the commands that its pages pass on.
class EfwPanel final : public TWFpanel {
 public:
  /// What depends on the value follows at once.
  void OnValuesChanged() override;
  void OnCommand(int id, int param, bool onCommandThread) override;

 private:
  struct Command;
  static const Command commands[];

  void Redisplay(const Command& command);
  void ShowPageOf(const Command& command);
  void SelectLanguage(const Command& command);
  void AddAccount(const Command& command);

  bool addingAccount_ = false;
};
