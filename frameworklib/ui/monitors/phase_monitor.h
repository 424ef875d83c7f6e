#pragma once

#include <vector>

#include "frameworklib/automation/control/state_list.h"
#include "frameworklib/ui/monitors/hud_wnd.h"

class TWFhttpresource;

/// The present state of every state machine. A click on one switches the log of its changes.
class TWFphaseMonitor final : public HUDwnd {
 public:
  /// Closes it when it is open.
  void Open();

  // For the web pages, any thread. An index without a state machine changes nothing.
  static void WriteHtml(TWFhttpresource& page);
  static void WriteJson(TWFhttpresource& page);
  static void SetLog(int index, bool on) { TWFstateList::SetLogAt(index, on); }
  static void ToggleLog(int index) { TWFstateList::ToggleLogAt(index); }

 private:
  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  void OnClick(bool withControlKey, TWFpoint point) override;

  std::vector<TWFstateList::Copy> lists_;
  int rows_ = 1;  ///< of a column
};
