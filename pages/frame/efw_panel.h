#pragma once

#include "frameworklib/ui/panel/panel.h"
#include "model/records/events.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/jog_cross.h"
#include "pages/frame/machine_watch.h"

/// The print engine's main panel: follows the machine's state, shows its errors, and carries out the commands
/// that pages and the machine's keys pass on. Only who constructs it includes this header; pages call
/// ThePanel and EfwPanelApi.
class EfwPanel final : public TWFpanel, public EfwPanelApi {
 public:
  void OnStart() override { StartRemotePanel(1); }
  void OnEnd() override;
  void OnCommand(const TWFcommand& command) override;
  void OnErrorRecord(const TWFerrorEvent& error) override;
  void RefreshFrame(bool timerTick) override;
  bool OnWait(int touched) override { return StopFeedMeanwhile(touched); }

  static constexpr auto& AddEvent = ::AddEvent;

 private:
  void OnRefreshTimer() override;
  /// What the button that closed an error's box stands for.
  void CarryOut(unsigned errorAction);

  MachineWatch machine_;
  int errorBoxes_ = 0;  ///< open ones, of errors that have stopped the machine
};
