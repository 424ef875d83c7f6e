#pragma once

#include "model/words/machine_state.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/watches.h"

/// Shown while the machine cannot work: tells why, or how far its start has come, and offers to home it. It
/// leaves for the main page as soon as the machine is ready, or an emergency in maintenance is over.
class UI_PAGE_StartupPage final : public OperatorPage {
 public:
  UI_PAGE_StartupPage() : OperatorPage("StartupPage") {}
  void Draw(TWFwndApi& window) override;
  void OnEnter() override;
  void OnLeave() override;
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
  void DeclareStopSign(PageBuilder& page) const;
  [[nodiscard]] bool MayInitialize() const;
  [[nodiscard]] bool LayoutIsStale();
  /// False when the page has been left or displayed anew, or is about to be.
  [[nodiscard]] bool FollowMachine();
  void CheckSafetyVersion();
  void ShowSafetyLines();
  void Initialize();

  ValueWatch<MachineStateCode> state_{MachineState};
  FlagSetWatch halts_, safetyBus_, teach_;
  bool offersInitialize_ = false;
  // Of the whole run.
  bool safetyVersionIsRead_ = false;
  bool safetyVersionIsUnknown_ = false;  ///< the machine is not homed then
  int pmuTestRefreshes_ = 0;
};
