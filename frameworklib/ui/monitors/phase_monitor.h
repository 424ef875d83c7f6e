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

  // The functions below are for the web pages, and any thread may call them.
  /// Writes the table of the monitor's web page: for each state machine its title, an empty cell for its
  /// state, and a button that switches its log.
  static void WriteHtml(TWFhttpresource& page);
  /// Writes the present states, each with the id of its cell. The monitor's web page asks for them again and
  /// again.
  static void WriteJson(TWFhttpresource& page);
  // These switch the log of a state machine's changes. `index` is the place of the state machine in the
  // table, from 0. For an index without a state machine nothing changes.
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
