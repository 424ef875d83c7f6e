#include "corelib/system/platform_windows.h"

#include <algorithm>
#include <array>
#include <boost/date_time/posix_time/conversion.hpp>
#include <filesystem>

#include "corelib/io/content_types.h"
#include "corelib/system/message_box.h"
#include "corelib/text.h"
#include "platform/clock.h"
#include "platform/host.h"
#include "platform/processes/process.h"
#include "platform/processes/program.h"
#include "platform/text.h"

namespace tw::system {

namespace {

/// The two meanings of one ThreadPriority: the number that Windows gives to it, and the priority that a
/// thread gets on this computer.
struct PriorityLevel {
  int on_windows;
  plat::Priority here;
};

/// One row for each ThreadPriority, whose number is the row's index.
constexpr std::array<PriorityLevel, 5> priority_levels{{
    {-15, plat::Priority::idle},
    {-2, plat::Priority::lowest},
    {0, plat::Priority::normal},
    {2, plat::Priority::highest},
    {15, plat::Priority::time_critical},
}};

/// Returns the row of a ThreadPriority. Any other number gets the row of normal priority.
const PriorityLevel& priority_level(int level) {
  const bool is_known = level >= priority_idle && level <= priority_time_critical;
  return priority_levels[is_known ? level : priority_normal];
}

/// Passes a message on to the function in `message_box`, or writes it to the debug output when there is none.
void show_message(MessageKind kind, std::string_view caption, std::string_view text) {
  const std::string message = plat::utf8_from_any(text);
  if (void (*const show)(MessageKind, std::string_view, std::string_view) = message_box) {
    return show(kind, caption, message);
  }
  plat::write_debug_output(std::string(caption) + (caption.empty() ? "" : ": ") + message + '\n');
}

}  // namespace

PlatformWindows::PlatformWindows(const platform_events_t& events)
    : IPlatform(events),
      processor_count_(plat::processor_count()),
      sample_{plat::ticks(), plat::processor_ticks().value_or(0), std::nullopt} {}

std::string PlatformWindows::getLastErrorText() const {
  return plat::last_error_text();
}

std::wstring PlatformWindows::getExecutableFolder() const {
  const auto folder = std::filesystem::path(plat::program_path()).parent_path();
  // A path that is not valid UTF-8 is taken for Windows-1252.
  return normalize_folder(text::ansi_to_wide(folder.native()), true);
}

std::wstring PlatformWindows::getAppDataFolder() const {
  return normalize_folder(text::ansi_to_wide(plat::user_settings_folder()), false);
}

std::wstring PlatformWindows::getTempFolder() const {
  return normalize_folder(text::ansi_to_wide(plat::temporary_folder()), true);
}

std::wstring PlatformWindows::getTempFileName(std::wstring_view folder) const {
  const std::wstring place = folder.empty() ? getTempFolder() : std::wstring(folder);
  const auto name = plat::create_temporary_file(text::wide_to_utf8(place));
  return name ? join_windows_path(place, text::utf8_to_wide(*name)) : std::wstring();
}

bool PlatformWindows::isAdministrator() const {
  return plat::is_administrator();
}

std::optional<std::size_t> PlatformWindows::getMemoryUsage() const {
  return plat::committed_memory();
}

std::optional<int> PlatformWindows::getCpuUsage() {
  // The lock is taken before the times are read. Otherwise another thread could store a later measurement in
  // between, and the times read here would lie before it.
  const std::scoped_lock lock(sample_mutex_);
  const auto used = plat::processor_ticks();
  if (!used) return std::nullopt;
  const std::int64_t now = plat::ticks();
  if (const std::int64_t elapsed = now - sample_.taken_at; elapsed > 0) {
    // `busy` is the time that this process has used since the last measurement, as a mean of all processors.
    // It can come out a little longer than `elapsed`, because the two clocks are not read at the same moment.
    // So the result is limited to 100 percent.
    const std::int64_t busy = (*used - sample_.used) / processor_count_;
    sample_ = {now, *used, static_cast<int>(std::min(busy, elapsed) * 100 / elapsed)};
  }
  return sample_.percent;
}

IPlatform::Library PlatformWindows::loadLibrary(std::string_view path) const {
  return plat::Module::open_path(plat::utf8_from_any(path));
}

int PlatformWindows::freeLibrary(Library library) const {
  // The library is closed when `library` goes out of scope.
  return library != nullptr;
}

void* PlatformWindows::getProcAddress(const Library& library, const char* name) const {
  return library ? library->function<void>(name) : nullptr;
}

void PlatformWindows::showErrorMessage(std::string_view text) const {
  show_message(MessageKind::error, "Error", text);
}

void PlatformWindows::showInfoMessage(std::string_view text) const {
  show_message(MessageKind::information, "", text);
}

std::uint32_t PlatformWindows::getCurrentThreadId() const {
  return plat::thread_id();
}

bool PlatformWindows::setThreadPriority(std::uint32_t id, int level) const {
  return plat::set_thread_priority(id, priority_level(level).here);
}

std::uint32_t PlatformWindows::getCurrentProcessId() const {
  return plat::process_id();
}

bool PlatformWindows::isProcessAlive(std::uint32_t id) const {
  return plat::is_process_alive(id);
}

bool PlatformWindows::execute(std::string_view file, std::string_view parameters, std::uint8_t /*show*/,
                              bool wait) const {
  std::vector<std::string> arguments = plat::split_command_line(plat::utf8_from_any(parameters));
  arguments.insert(arguments.begin(), plat::utf8_from_any(file));
  using Outcome = plat::RunResult::Outcome;
  const Outcome outcome = (wait ? plat::run(arguments) : plat::run_detached(arguments)).outcome;
  // These two outcomes mean that the program could not be started. After any other outcome the program has
  // run or is still running.
  return outcome != Outcome::not_found && outcome != Outcome::not_permitted;
}

double PlatformWindows::getMilliseconds() const {
  return static_cast<double>(plat::ticks()) / plat::ticks_per_ms;
}

void PlatformWindows::sleep(std::uint32_t ms) const {
  plat::sleep_ms(ms);
}

bool PlatformWindows::getMimeType(std::string_view extension, std::string& type) const {
  if (!extension.starts_with('.')) return false;
  const std::string name = plat::lower(extension.substr(1));
  // The computer's own list of content types comes first. The program's short table is only for extensions
  // that this list lacks, or for a computer without such a list.
  for (const plat::ContentType& known : plat::content_types()) {
    if (std::ranges::count(known.extensions, name) == 0) continue;
    type = known.name;
    return true;
  }
  const std::string_view found = io::content_type_of(name);
  if (!found.empty()) type = found;
  return !found.empty();
}

bool PlatformWindows::getMimeExtension(std::string_view type, std::string& extension) const {
  // The program's short table comes first, because the computer's list can begin with an unusual extension,
  // such as "es" for JavaScript.
  std::string found(io::extension_of(plat::lower(type)));
  if (found.empty()) {
    const auto types = plat::content_types();
    const auto known = std::ranges::find_if(types, [&](const plat::ContentType& one) {
      return plat::equal_ignoring_case(one.name, type) && !one.extensions.empty();
    });
    if (known != types.end()) found = known->extensions[0];
  }
  if (!found.empty()) extension = '.' + found;
  return !found.empty();
}

IPlatform::OpenFile PlatformWindows::openFile(std::wstring_view path, std::wstring_view mode) const {
  return plat::FileStream::open(text::wide_to_utf8(path), text::wide_to_utf8(mode));
}

IPlatform::OpenFile PlatformWindows::openFile(std::string_view path, std::string_view mode) const {
  return openFile(text::ansi_to_wide(path), text::ansi_to_wide(mode));
}

bool PlatformWindows::closeFile(OpenFile file) const {
  return plat::FileStream::close(std::move(file));
}

std::uint32_t PlatformWindows::readFile(const OpenFile& file, void* destination, std::uint32_t count) const {
  return static_cast<std::uint32_t>(file->read(destination, count));
}

std::uint32_t PlatformWindows::writeFile(const OpenFile& file, const void* source,
                                         std::uint32_t count) const {
  return static_cast<std::uint32_t>(file->write(source, count));
}

bool PlatformWindows::seekFile(const OpenFile& file, std::int64_t offset, int origin) const {
  using Origin = plat::FileStream::Origin;
  return file->seek(offset, origin == 1 ? Origin::current : origin == 2 ? Origin::end : Origin::begin);
}

std::int64_t PlatformWindows::tellFile(const OpenFile& file) const {
  return file->tell();
}

bool PlatformWindows::flushFile(const OpenFile& file) const {
  return file->flush();
}

bool PlatformWindows::isEndOfFile(const OpenFile& file) const {
  return file->at_end();
}

bool PlatformWindows::getFileTimes(const OpenFile& file, Time* creation, Time* modification,
                                   Time* access) const {
  const auto times = file ? file->times() : std::nullopt;
  if (!times) return false;
  if (creation) *creation = boost::posix_time::from_time_t(times->created);
  if (modification) *modification = boost::posix_time::from_time_t(times->modified);
  if (access) *access = boost::posix_time::from_time_t(times->accessed);
  return true;
}

IPlatform& platform() {
  if (PlatformManager* const started = Singleton<PlatformManager>::instance()) return *started;
  // While the library is not started, this stand-in does the work. It is never destroyed, because static
  // objects may use it until the process ends.
  static PlatformWindows& stand_in = *new PlatformWindows;
  return stand_in;
}

int to_windows_priority(int level) {
  return priority_level(level).on_windows;
}

bool is_process_running(std::string_view name) {
  return plat::is_process_running(plat::utf8_from_any(name));
}

}  // namespace tw::system
