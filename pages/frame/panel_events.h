#pragma once

#include <functional>

/// Where the operator went, by the number under which the event log knows it.
enum class PanelEvent {
  information = 1732,
  settings = 1734,
  media = 1736,
  mediaLeft = 1737,
  maintenance = 1738,
  maintenanceLeft = 1739,
  cleaning = 1740,
};

/// What the main panel tells whoever keeps the event log, while "Settings.EventLog.EnableLog" is on. Set
/// before the panel starts; either may be missing. Called on the GUI thread, before the next page is shown.
struct PanelEventLog {
  std::function<void(PanelEvent)> record;
  /// The operator is back on the main page: the pauses that still lack their reason are to be recorded.
  std::function<void()> recordPauseReasons;
};
inline PanelEventLog PanelEvents;
