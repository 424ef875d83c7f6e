#pragma once

/// The write filter of the panel computer. It protects the system's volume: whatever is written there is lost
/// at the next start of the computer, unless the file is committed.
///
/// No function throws. All functions but tw_writefilter_version return 0 on success and a negative code on
/// failure: -2 when tw_writefilter_init finds no write filter on this computer, else -1. The log callback
/// gets the reason as a text. Any thread may call, but only one at a time may call tw_writefilter_init.

/// The only flag of a configuration. With this flag the manager program of the file-based write filter
/// commits the files, in place of that filter's library. Other kinds of write filter ignore the flag.
inline constexpr int tw_writefilter_flag_use_fbwfmgr = 2;

/// The levels of the texts that the log callback gets.
inline constexpr int tw_writefilter_log_information = 0;
inline constexpr int tw_writefilter_log_error = 1;

/// The settings that the program passes to tw_writefilter_init.
struct tw_writefilter_config {
  int flags = 0;  ///< 0 or tw_writefilter_flag_use_fbwfmgr
  /// Is called with each text for the log, and with the level of the text. May be null.
  void (*log_callback)(const char* text, int level) = nullptr;
};

/// Starts the library, which then uses the kind of write filter that this computer has. `config` may be null.
[[nodiscard]] int tw_writefilter_init(const tw_writefilter_config* config);
/// Ends the library. Operations that are under way are finished first.
int tw_writefilter_deinit();

/// These functions switch the write filter on or off, with effect from the next start of the computer. They
/// fail on the panel computer, because programs cannot switch its filter. The system's own tools do that.
[[nodiscard]] int tw_writefilter_enable();
[[nodiscard]] int tw_writefilter_disable();
/// Tells whether the write filter is active now, and whether it will be active after the next start of the
/// computer. Both results are written only on success.
[[nodiscard]] int tw_writefilter_query(bool* active_now, bool* active_after_restart);

/// Writes the file's present content to the protected volume, so that it outlasts the next start of the
/// computer. `file_name` is UTF-8, and absolute or relative to the working folder.
[[nodiscard]] int tw_writefilter_commit(const char* file_name);

/// Returns the version of this library.
[[nodiscard]] const char* tw_writefilter_version();
