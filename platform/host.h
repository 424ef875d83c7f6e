#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/thread.h"

/// What the computer tells of itself, of this process and of its threads. Any thread may call.
namespace plat {

/// Why the calling thread's last request to the system failed; empty when the system has no text for it.
[[nodiscard]] std::string last_error_text();
/// Writes to the standard error, for whoever watches the program from a terminal or a debugger.
void write_debug_output(std::string_view text);

/// Empty for a user without a home.
[[nodiscard]] std::string home_folder();
/// Where the user's programs keep their settings; empty for a user without a home.
[[nodiscard]] std::string user_settings_folder();
/// Empty when there is none.
[[nodiscard]] std::string temporary_folder();
/// Creates an empty file in the folder and returns its new name, without the folder.
[[nodiscard]] std::optional<std::string> create_temporary_file(std::string_view folder);

/// A kind of file that the computer knows, as "image/jpeg", and the endings of such files' names, as "jpg".
struct ContentType {
  std::string name;
  std::vector<std::string> extensions;
};
/// All kinds of files that the computer knows; none where no list of them is installed.
[[nodiscard]] std::vector<ContentType> content_types();

[[nodiscard]] bool is_administrator();
/// At least 1.
[[nodiscard]] std::uint32_t processor_count();
/// The processor time that all threads of this process have used, as ticks() counts.
[[nodiscard]] std::optional<std::int64_t> processor_ticks();
/// Bytes of its own that the system has promised this process, whether it has touched them or not.
[[nodiscard]] std::optional<std::uint64_t> committed_memory();

[[nodiscard]] std::uint32_t process_id();
/// Also true for a process that has ended and was not yet waited for.
[[nodiscard]] bool is_process_alive(std::uint32_t id);

[[nodiscard]] std::uint32_t thread_id();
/// False when this process has no such thread, or not the right to that priority.
bool set_thread_priority(std::uint32_t id, Priority priority);

/// The wall clock of now() at its finest: microseconds since 1970-01-01 UTC.
[[nodiscard]] std::int64_t now_microseconds();

}  // namespace plat
