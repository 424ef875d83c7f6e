#pragma once

/// The write filter of the panel computer: its system volume is write-protected, and each file that is to
/// survive the next start must be committed. No function throws. All but the version return 0, or a negative
/// code: -2 from init when this computer has no write filter, else -1; the log callback says why. Any thread
/// may call; one at a time calls init.

/// Where the filter is the file-based one, its manager program commits in place of its library.
inline constexpr int tw_writefilter_flag_use_fbwfmgr = 2;

inline constexpr int tw_writefilter_log_information = 0;
inline constexpr int tw_writefilter_log_error = 1;

struct tw_writefilter_config {
  int flags = 0;
  void (*log_callback)(const char* text, int level) = nullptr;  ///< may be null
};

/// `config` may be null.
[[nodiscard]] int tw_writefilter_init(const tw_writefilter_config* config);
/// Waits for commits that are under way.
int tw_writefilter_deinit();

/// Switch the filter for the next start of the computer.
[[nodiscard]] int tw_writefilter_enable();
[[nodiscard]] int tw_writefilter_disable();
/// Whether the filter is active, and whether it will be after the next start. Written only on success.
[[nodiscard]] int tw_writefilter_query(bool* active_now, bool* active_after_restart);

/// Writes the file's present content to the protected volume. `file_name` is UTF-8, absolute or relative to
/// the working folder.
[[nodiscard]] int tw_writefilter_commit(const char* file_name);

[[nodiscard]] const char* tw_writefilter_version();
