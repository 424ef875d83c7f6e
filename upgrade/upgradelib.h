#pragma once

#include <cstdint>

/// The upgrade library installs new versions of the software that runs beside the program, from folders into
/// which somebody has put them. Its settings are in "upgrade_configuration.json" in the working folder.
///
/// It starts `msiexec` and `pnputil` from the search path, and setups, which are programs of Windows, through
/// the program that the host setting `setup_launcher` names, or directly without one. Linux passes on only
/// the low byte of an exit code. So such a tool writes a larger one, like 3010 for "installed, restart
/// required", in decimal to the descriptor that ELKFW_EXIT_FD names; otherwise 3010 is reported as the
/// failure 194.
///
/// Call init, check, upgrade and cleanup in this order, from one thread at a time. None of them throws: each
/// answers 0, or -1 after it has told the log callback why.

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

/// The text is valid only during the call.
using tw_upgradelib_log_callback = void (*)(const char* text, int level);

struct tw_upgradelib_config {
  tw_upgradelib_kind kind = tw_upgradelib_kind::PLC;
  tw_upgradelib_log_callback log = nullptr;  ///< may be null
};

extern "C" {

/// Null stands for the kind PLC with the callback of the last call.
[[nodiscard]] int tw_upgradelib_init(const tw_upgradelib_config* config);
/// Fails also when there is nothing to upgrade.
[[nodiscard]] int tw_upgradelib_check();
/// Installs what the last check has found, and waits for the installer however long it takes. That an
/// installer failed is told only to the log callback: the answer is 0 then too.
[[nodiscard]] int tw_upgradelib_upgrade();
/// Whatever it answers, init may be called again.
int tw_upgradelib_cleanup();

[[nodiscard]] const char* tw_upgradelib_version();
/// "Unknown" for a number that is no level.
[[nodiscard]] const char* tw_upgradelib_level_name(int level);
}
