#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "corelib/object.h"
#include "platform/files/file_stream.h"
#include "platform/processes/module.h"

namespace boost::posix_time {
class ptime;
}

namespace tw::system {

/// What the program wants to be told by the platform object. Any of them may be null.
struct platform_events_t {
  bool (*init_callback)() = nullptr;  ///< false makes the construction fail
  void (*exit_callback)() = nullptr;  ///< must not throw
  void (*thread_start_callback)() = nullptr;
  int (*thread_exit_callback)() = nullptr;
};

/// The levels of a thread's priority. Any other number counts as normal.
enum ThreadPriority : int {
  priority_idle,
  priority_lowest,
  priority_normal,
  priority_highest,
  priority_time_critical
};

/// The library's view of the operating system. It also tells the program when the library starts and ends,
/// and when its threads do. Failure shows in the result: empty, false or null. Any thread may call.
class IPlatform : public Object {
 public:
  using Library = std::unique_ptr<plat::Module>;
  using OpenFile = std::unique_ptr<plat::FileStream>;
  using Time = boost::posix_time::ptime;

  /// Throws tw::Exception when `init_callback` refuses.
  explicit IPlatform(const platform_events_t& events = {});
  ~IPlatform() override;
  IPlatform(const IPlatform&) = delete;
  IPlatform& operator=(const IPlatform&) = delete;

  /// To be asked right after the operation that failed.
  [[nodiscard]] virtual std::string getLastErrorText() const = 0;

  /// Paths are written with backslashes. The program's and the temporary folder end with one.
  [[nodiscard]] virtual std::wstring getExecutableFolder() const = 0;
  [[nodiscard]] std::wstring executableFilePath(std::wstring_view name) const;
  [[nodiscard]] virtual std::wstring getAppDataFolder() const = 0;
  [[nodiscard]] virtual std::wstring getTempFolder() const = 0;
  /// Creates an empty file of a new name; without a folder, in the temporary one.
  [[nodiscard]] virtual std::wstring getTempFileName(std::wstring_view folder) const = 0;

  [[nodiscard]] virtual bool isAdministrator() const = 0;
  [[nodiscard]] virtual std::uint32_t getProcessorCount() const = 0;
  [[nodiscard]] std::uint32_t processorCount() const { return getProcessorCount(); }
  /// Of this process, in bytes.
  [[nodiscard]] virtual std::optional<std::size_t> getMemoryUsage() const = 0;
  /// Of this process since the call before, or the construction. 100: all processors were busy all the time.
  [[nodiscard]] virtual std::optional<int> getCpuUsage() = 0;
  /// "1023 byte", "1.50 KB", "10.0 KB", "100 KB", "0.97 MB".
  [[nodiscard]] static std::string formatByteSize(std::uint64_t bytes);

  /// A relative path starts at the working folder; nothing is searched for.
  [[nodiscard]] virtual Library loadLibrary(std::string_view path) const = 0;
  /// Not 0 on success.
  virtual int freeLibrary(Library library) const = 0;
  [[nodiscard]] virtual void* getProcAddress(const Library& library, const char* name) const = 0;

  /// Through the hook of message_box.h.
  virtual void showErrorMessage(std::string_view text) const = 0;
  virtual void showInfoMessage(std::string_view text) const = 0;

  [[nodiscard]] virtual std::uint32_t getCurrentThreadId() const = 0;
  /// `level` is a ThreadPriority.
  virtual bool setThreadPriority(std::uint32_t id, int level) const = 0;
  [[nodiscard]] virtual bool isSameThread(std::uint32_t a, std::uint32_t b) const = 0;
  /// Called on each new thread before its work, and when its work has ended.
  void notifyThreadStart() const;
  int notifyThreadExit() const;  ///< returns what the callback does, 0 without one

  [[nodiscard]] virtual std::uint32_t getCurrentProcessId() const = 0;
  [[nodiscard]] virtual bool isProcessAlive(std::uint32_t id) const = 0;
  /// Starts a program; no shell is involved. Blanks part its parameters, double quotes hold one together. How
  /// its window appears is its own affair, whatever `show` says. True when it started, however it ends.
  virtual bool execute(std::string_view file, std::string_view parameters, std::uint8_t show,
                       bool wait) const = 0;

  /// Monotonic.
  [[nodiscard]] virtual double getMilliseconds() const = 0;
  virtual void sleep(std::uint32_t ms) const = 0;
  static void yield();

  /// Extensions are written with their dot; case is ignored. The text to fill stays as it is on false.
  virtual bool getMimeType(std::string_view extension, std::string& type) const = 0;
  virtual bool getMimeExtension(std::string_view type, std::string& extension) const = 0;

  /// `mode` as plat::FileStream takes it. Only getFileTimes may be given a file that is not open.
  [[nodiscard]] virtual OpenFile openFile(std::wstring_view path, std::wstring_view mode) const = 0;
  [[nodiscard]] virtual OpenFile openFile(std::string_view path, std::string_view mode) const = 0;
  virtual bool closeFile(OpenFile file) const = 0;
  virtual std::uint32_t readFile(const OpenFile& file, void* destination, std::uint32_t count) const = 0;
  virtual std::uint32_t writeFile(const OpenFile& file, const void* source, std::uint32_t count) const = 0;
  /// `origin`: 0 the start, 1 the current position, 2 the end.
  virtual bool seekFile(const OpenFile& file, std::int64_t offset, int origin) const = 0;
  /// -1 on error.
  [[nodiscard]] virtual std::int64_t tellFile(const OpenFile& file) const = 0;
  virtual bool flushFile(const OpenFile& file) const = 0;
  [[nodiscard]] virtual bool isEndOfFile(const OpenFile& file) const = 0;
  /// In UTC and whole seconds. Each may be null.
  virtual bool getFileTimes(const OpenFile& file, Time* creation, Time* modification, Time* access) const = 0;

 private:
  const platform_events_t events_;
};

/// tw::io::join_paths, with backslashes.
[[nodiscard]] std::wstring join_windows_path(std::wstring_view folder, std::wstring_view name);
/// The path with backslashes. An empty one stays empty.
[[nodiscard]] std::wstring normalize_folder(std::wstring_view path, bool trailing_backslash);

}  // namespace tw::system
