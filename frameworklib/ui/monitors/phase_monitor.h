#pragma once

#include <vector>

#include "frameworklib/automation/control/state_list.h"
#include "frameworklib/ui/monitors/hud_wnd.h"

class TWFhttpresource;

/// Shows the present state of every state machine of drivers and machine tasks. A click on a state machine
/// switches the log of its changes on or off.
class TWFphaseMonitor final : public HUDwnd {
 public:
  /// Opens the window, or closes it when it is open.
  void Open();

  // These are for the web pages, and any thread may call them. WriteHtml writes the table with its labels,
  // and WriteJson the states, which the page asks for again and again. `index` is the place of a state
  // machine in the table, from 0. For an index without a state machine nothing changes.
  static void WriteHtml(TWFhttpresource& page);
  static void WriteJson(TWFhttpresource& page);
  static void SetLog(int index, bool on) { TWFstateList::SetLogAt(index, on); }
  static void ToggleLog(int index) { TWFstateList::ToggleLogAt(index); }

 private:
  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  void OnClick(bool withControlKey, TWFpoint point) override;

  std::vector<TWFstateList::Copy> lists_;  ///< the state machines, as they were at the last refresh
  int rows_ = 1;                           ///< how many state machines one column shows
};
