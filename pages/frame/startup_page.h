#pragma once

#include "model/words/machine_state.h"
#include "pages/kit/operator_page.h"
#include "pages/kit/watches.h"

/// The page that shows while the operator can't work with the machine. It tells him the reason, or how far
/// the machine's start has come, and offers to home the machine. It gives way to the main page as soon as the
/// machine is ready. In maintenance it gives way as soon as there is no emergency.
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
  /// Returns true when neither was needed. A program that was started to test the ink's pressure unit needs
  /// no homing. Where a homing would be due, this function then returns false, and once in a run it opens the
  /// page of that test.
  [[nodiscard]] bool FollowMachine();
  /// Reads the version of the safety controller's program, once in a run. If the parameters hold another
  /// version, stores the new one and restarts the machine's control. An unknown version raises an error, and
  /// keeps the machine from being homed.
  void CheckSafetyVersion();
  /// Shows what the safety controller reports, such as open covers, each in a line.
  void ShowSafetyLines();
  /// Answers the button that homes the machine.
  void Initialize();

  // The values on which the page's controls depend, as they were when the page was built. `teach_` watches
  // whether the safety controller has to learn which units are on its bus.
  ValueWatch<MachineStateCode> state_{MachineState};
  FlagSetWatch halts_, safetyBus_, teach_;
  bool offersInitialize_ = false;  ///< the page has the button that homes the machine
  // The next three keep their values until the program ends.
  bool safetyVersionIsRead_ = false;
  /// The program does not know this version of the safety controller, so the machine can't be homed.
  bool safetyVersionIsUnknown_ = false;
  /// How often the page was refreshed in the test of the pressure unit.
  int pmuTestRefreshes_ = 0;
};
