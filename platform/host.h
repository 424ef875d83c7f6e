#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/thread.h"

/// What the computer tells of itself, of this process and of its threads. Any thread may call.
namespace plat {

/// Returns the system's text for the error in errno, which tells why the calling thread's last request to the
/// system failed. Empty when the system has no text for it.
[[nodiscard]] std::string last_error_text();
/// Writes the text to the standard error, for whoever watches the program from a terminal or a debugger.
void write_debug_output(std::string_view text);

/// Returns the home folder of the user who runs the program; empty for a user without a home.
[[nodiscard]] std::string home_folder();
/// Returns the folder where the user's programs keep their settings; empty for a user without a home.
[[nodiscard]] std::string user_settings_folder();
/// Returns the system's folder for temporary files; empty when there is none.
[[nodiscard]] std::string temporary_folder();
/// Creates an empty file in the folder and returns its new name, without the folder. Returns nothing when the
/// file cannot be made.
[[nodiscard]] std::optional<std::string> create_temporary_file(std::string_view folder);

/// A kind of file that the computer knows, such as "image/jpeg", and the endings of such files' names, such
/// as "jpg".
struct ContentType {
  std::string name;
  std::vector<std::string> extensions;
};
/// Returns all kinds of files that the computer knows, or none when no list of them is installed.
[[nodiscard]] std::vector<ContentType> content_types();

/// True when the program runs with the rights of the user "root".
[[nodiscard]] bool is_administrator();
/// Returns the number of processors that can run threads at the same time, at least 1.
[[nodiscard]] std::uint32_t processor_count();
/// Returns the processor time that all threads of this process have used together, in units of 100
/// nanoseconds, as ticks() counts.
[[nodiscard]] std::optional<std::int64_t> processor_ticks();
/// Returns how many bytes of memory for data and stacks the system has promised this process, including
/// memory that the process has never touched.
[[nodiscard]] std::optional<std::uint64_t> committed_memory();

[[nodiscard]] std::uint32_t process_id();
/// True while there is a process with this id. That includes a process that has ended, but whose parent has
/// not yet asked for its result.
[[nodiscard]] bool is_process_alive(std::uint32_t id);

/// Returns the system's number for the calling thread.
[[nodiscard]] std::uint32_t thread_id();
/// Gives a thread of this process another priority. Returns false when the process has no thread with this
/// id, or lacks the right to that priority.
bool set_thread_priority(std::uint32_t id, Priority priority);

/// Returns the same wall clock as now(), but in microseconds since 1970-01-01 UTC.
[[nodiscard]] std::int64_t now_microseconds();

}  // namespace plat
