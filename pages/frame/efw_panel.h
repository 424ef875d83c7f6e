#pragma once

#include "frameworklib/ui/panel/panel.h"
#include "model/records/events.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/jog_cross.h"
#include "pages/frame/machine_watch.h"
#include "pages/kit/control_ids.h"

/// The print engine's main panel. It follows the machine's state, shows the errors, and carries out the
/// commands that no page has answered, and those of the machine's keys. Include this header only to construct
/// or define the panel, because it needs Qt. Pages use ThePanel and EfwPanelApi instead.
class EfwPanel final : public TWFpanel, public EfwPanelApi {
 public:
  /// Opens the port 9201, which is meant for programs that show the panel elsewhere. The port has no login,
  /// so connections to it are only logged and closed (see TWFrpanel).
  void OnStart() override { StartRemotePanel(1); }
  void OnEnd() override;
  void OnCommand(const TWFcommand& command) override;
  void OnErrorRecord(const TWFerrorEvent& error) override;
  void RefreshFrame(bool timerTick) override;
  bool OnWait(int touched) override { return StopFeedMeanwhile(touched); }
  /// True for the house button, because heads that stay out of the capping dry.
  [[nodiscard]] bool CountsLater(int control) const override { return control == ID_HOME; }

  /// A second name for the function AddEvent of `model/records/events.h`, which adds an entry to the event
  /// log. Nothing in the program uses this second name.
  static constexpr auto& AddEvent = ::AddEvent;

 private:
  void OnRefreshTimer() override;
  /// Answers the button by which the operator has closed an error's box. `errorAction` is the button's
  /// ErrorFlag, or 0 for a button that only closes the box.
  void CarryOut(unsigned errorAction);

  MachineWatch machine_;
  /// How many error boxes are open whose error has stopped the machine.
  int errorBoxes_ = 0;
};
