#pragma once

#include "model/words/machine_state.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/watches.h"

/// The page that shows while the operator can't work with the machine. It tells him the reason, or how far
/// the machine's start has come, and offers to home the machine. It gives way to the main page as soon as the
/// machine is ready, or when an emergency is over that came in maintenance.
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
  /// Declares the sign that tells of a halt by key, an emergency, an open cover or a broken safety bus.
  void DeclareStopSign(PageBuilder& page) const;
  /// Returns true when the machine can be homed now, so that the page offers the button for that.
  [[nodiscard]] bool MayInitialize() const;
  /// Returns true when something has changed on which the controls of the page depend. The page then has to
  /// be displayed anew.
  [[nodiscard]] bool LayoutIsStale();
  /// Leaves the page when the operator can work again, or displays it anew when its controls no longer fit.
  /// Returns true when neither was needed.
  [[nodiscard]] bool FollowMachine();
  /// Reads the version of the safety controller's program, once in a run. After a change of the version
  /// restarts the machine's control.
  void CheckSafetyVersion();
  /// Shows what the safety controller reports, such as open covers, each in a line.
  void ShowSafetyLines();
  /// Answers the button that homes the machine.
  void Initialize();

  // What the controls of the page depend on.
  ValueWatch<MachineStateCode> state_{MachineState};
  FlagSetWatch halts_, safetyBus_, teach_;
  bool offersInitialize_ = false;  ///< the page has the button that homes the machine
  // These three are kept for the whole run.
  bool safetyVersionIsRead_ = false;
  bool safetyVersionIsUnknown_ = false;  ///< the machine can't be homed then
  /// How often the page was refreshed in the test of the pressure unit.
  int pmuTestRefreshes_ = 0;
};
