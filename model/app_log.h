#pragma once

/// Returns the number of the log's channel "MainApp". A line goes there by a call such as
/// `TWFlogger::Printf(MainAppLog(), "saving media...")`. Any thread.
[[nodiscard]] int MainAppLog();
