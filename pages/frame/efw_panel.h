#pragma once

#include "frameworklib/ui/panel/panel.h"
#include "pages/frame/efw_panel_api.h"

/// The print engine's main panel: carries out the commands that its pages pass on. Only who constructs it
/// includes this header; pages call ThePanel and EfwPanelApi.
class EfwPanel final : public TWFpanel, public EfwPanelApi {
 public:
  void OnCommand(const TWFcommand& command) override;

 private:
  struct Command;
  static const Command commands[];

  void Redisplay(const Command& command);
  void ShowPageOf(const Command& command);
  void SelectLanguage(const Command& command);
  void AddAccount(const Command& command);

  /// 0 when the account was added or the operator gave up, else the error to raise.
  int AskForAccount(const Command& command);

  bool addingAccount_ = false;
};
