#pragma once

#include <cstdint>

/// The upgrade library installs new versions of the software that runs beside the program, from folders into
/// which somebody has put them. Its settings are in "upgrade_configuration.json" in the working folder.
///
/// The library starts the tools `msiexec` and `pnputil`, which it looks for on the search path, and the
/// setups of the products. Setups are programs for Windows, so the host setting `setup_launcher` can name a
/// program that runs them. Without this setting they are started directly.
///
/// Linux passes on only the low byte of an exit code. So a tool that ends with a larger code, like 3010 for
/// "installed, restart required", also has to write the code in decimal to a file descriptor. The environment
/// variable ELKFW_EXIT_FD holds the descriptor's number. Otherwise 3010 arrives as 194, which counts as a
/// failure.
///
/// Call init, check, upgrade and cleanup in this order, from one thread at a time. None of them throws. Each
/// returns 0, or -1 after it has told the log callback what has failed.

enum class tw_upgradelib_kind : std::int32_t {
  PLC,        ///< the soft PLC's project
  METEOR,     ///< the print engine
  SHELL,      ///< the kiosk shell
  RTE,        ///< the soft PLC's runtime
  HMI,        ///< the separately installed operator program
  AUTOMATIC,  ///< PLC, SHELL and METEOR in one go
};

enum tw_upgradelib_level {
  tw_upgradelib_level_info,
  tw_upgradelib_level_error,
  tw_upgradelib_level_warning,
  tw_upgradelib_level_debug,
};

/// Receives the messages of the library. `level` is a `tw_upgradelib_level`. `text` is valid only during the
/// call.
using tw_upgradelib_log_callback = void (*)(const char* text, int level);

struct tw_upgradelib_config {
  tw_upgradelib_kind kind = tw_upgradelib_kind::PLC;
  tw_upgradelib_log_callback log = nullptr;  ///< may be null
};

extern "C" {

/// Creates the upgrader of the given kind and reads its settings. For the kind AUTOMATIC the settings are
/// read only by tw_upgradelib_upgrade(). When `config` is null, the kind is PLC, and the library keeps the
/// log callback that it was given before.
[[nodiscard]] int tw_upgradelib_init(const tw_upgradelib_config* config);
/// Looks for a new version. Returns -1 also when there is nothing to upgrade. For the kind AUTOMATIC this
/// does nothing and returns 0, because tw_upgradelib_upgrade() then does the checks itself.
[[nodiscard]] int tw_upgradelib_check();
/// Installs the new version that the last check has found, and waits for the installer however long it takes.
/// Returns 0 even when the installer has failed: only the log callback is told of that.
[[nodiscard]] int tw_upgradelib_upgrade();
/// Destroys the upgrader. Even when this returns -1, tw_upgradelib_init() may be called again.
int tw_upgradelib_cleanup();

[[nodiscard]] const char* tw_upgradelib_version();
/// Returns the name of a `tw_upgradelib_level`, or "Unknown" for any other number.
[[nodiscard]] const char* tw_upgradelib_level_name(int level);
}
