#pragma once

/// The log's channel "MainApp": `TWFlogger::Printf(MainAppLog(), "saving media...")`. Any thread.
[[nodiscard]] int MainAppLog();
