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

/// Functions of the program that the platform object and the threads of tw::threads::IThread call. A function
/// that is null is left out. ELKfw itself sets none of them.
struct platform_events_t {
  /// Called when the platform object is constructed. When it returns false, the construction fails.
  bool (*init_callback)() = nullptr;
  /// Called when the platform object is destroyed. It must not throw, because a destructor calls it.
  void (*exit_callback)() = nullptr;
  /// Called on each new thread before its work begins.
  void (*thread_start_callback)() = nullptr;
  /// Called on each thread when its work has ended. IPlatform::notifyThreadExit() returns the result.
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

/// The operating system as the core library sees it: folders, processes, threads, messages and files. The
/// object also tells the program when the library starts and ends, and when the library's threads do. An
/// operation that fails shows it in its result, which is then empty, false or null, unless the operation's
/// comment says otherwise. Any thread may call.
class IPlatform : public Object {
 public:
  using Library = std::unique_ptr<plat::Module>;
  using OpenFile = std::unique_ptr<plat::FileStream>;
  using Time = boost::posix_time::ptime;

  /// Calls the `init_callback` of `events`, and throws tw::Exception when that returns false.
  explicit IPlatform(const platform_events_t& events = {});
  ~IPlatform() override;
  IPlatform(const IPlatform&) = delete;
  IPlatform& operator=(const IPlatform&) = delete;

  /// Returns the system's text for the last failure on the calling thread. To be called right after the
  /// operation that failed, because a later request to the system can change the text.
  [[nodiscard]] virtual std::string getLastErrorText() const = 0;

  /// Returns the folder of the program's file. The path has backslashes, and one at its end.
  [[nodiscard]] virtual std::wstring getExecutableFolder() const = 0;
  /// Returns the path of the file `name` in the folder of the program's file.
  [[nodiscard]] std::wstring executableFilePath(std::wstring_view name) const;
  /// Returns the folder in which the user's programs keep their settings. The path has backslashes.
  [[nodiscard]] virtual std::wstring getAppDataFolder() const = 0;
  /// Returns the folder for temporary files. The path has backslashes, and one at its end.
  [[nodiscard]] virtual std::wstring getTempFolder() const = 0;
  /// Creates an empty file with a new name in `folder`, or in the folder for temporary files when `folder` is
  /// empty. Returns the path of the file.
  [[nodiscard]] virtual std::wstring getTempFileName(std::wstring_view folder) const = 0;

  [[nodiscard]] virtual bool isAdministrator() const = 0;
  [[nodiscard]] virtual std::uint32_t getProcessorCount() const = 0;
  [[nodiscard]] std::uint32_t processorCount() const { return getProcessorCount(); }
  /// Returns how many bytes of memory the system has promised this process. Memory that the process has not
  /// used yet counts too.
  [[nodiscard]] virtual std::optional<std::size_t> getMemoryUsage() const = 0;
  /// Returns how busy this process has kept the processors since the call before, in percent. The first call
  /// measures from the construction on. 100 means that the process has kept all processors busy all the time.
  [[nodiscard]] virtual std::optional<int> getCpuUsage() = 0;
  /// Returns the size as a short text, such as "1023 byte", "1.50 KB", "10.0 KB" or "100 KB". The size is cut
  /// off after the last digit that is shown, and never rounded up. A size of 1000 KB is already shown in
  /// the next unit, as "0.97 MB", and the same holds for the larger units.
  [[nodiscard]] static std::string formatByteSize(std::uint64_t bytes);

  /// Loads the shared library at `path`. A relative path starts at the working folder, and no other folder is
  /// searched.
  [[nodiscard]] virtual Library loadLibrary(std::string_view path) const = 0;
  /// Closes the library. Returns 1 on success, and 0 when `library` is null.
  virtual int freeLibrary(Library library) const = 0;
  /// Returns the address of the library's function with that name, or null when there is no such function.
  [[nodiscard]] virtual void* getProcAddress(const Library& library, const char* name) const = 0;

  /// These two functions show a message to the operator. They call the function in `message_box`
  /// (message_box.h).
  virtual void showErrorMessage(std::string_view text) const = 0;
  virtual void showInfoMessage(std::string_view text) const = 0;

  [[nodiscard]] virtual std::uint32_t getCurrentThreadId() const = 0;
  /// Gives the priority `level`, a ThreadPriority, to the thread with that id.
  virtual bool setThreadPriority(std::uint32_t id, int level) const = 0;
  [[nodiscard]] virtual bool isSameThread(std::uint32_t a, std::uint32_t b) const = 0;
  /// Calls the program's `thread_start_callback`. To be called on each new thread before its work.
  void notifyThreadStart() const;
  /// Calls the program's `thread_exit_callback`. To be called on each thread when its work has ended. Returns
  /// the result of the callback, or 0 when there is none.
  int notifyThreadExit() const;

  [[nodiscard]] virtual std::uint32_t getCurrentProcessId() const = 0;
  [[nodiscard]] virtual bool isProcessAlive(std::uint32_t id) const = 0;
  /// Starts the program `file` without a shell. Blanks separate its parameters, and double quotes keep a
  /// parameter with blanks together. `show` has no effect, because the program itself decides how its window
  /// appears. With `wait` the call returns when the program has ended. Returns true when the program could be
  /// started, whatever its own result is.
  virtual bool execute(std::string_view file, std::string_view parameters, std::uint8_t show,
                       bool wait) const = 0;

  /// Returns the milliseconds of a monotonic clock, for measuring durations.
  [[nodiscard]] virtual double getMilliseconds() const = 0;
  virtual void sleep(std::uint32_t ms) const = 0;
  static void yield();

  /// Finds the content type for the extension of a file name, such as "text/html" for ".html". The extension
  /// is written with its dot, and letter case is ignored. Returns false when the type is not known, and then
  /// leaves `type` as it is.
  virtual bool getMimeType(std::string_view extension, std::string& type) const = 0;
  /// Finds the extension for a content type: the reverse of getMimeType().
  virtual bool getMimeExtension(std::string_view type, std::string& extension) const = 0;

  /// Opens a file. `mode` is written as for plat::FileStream::open. The operations below need an open file.
  /// Only closeFile and getFileTimes may be given a null pointer instead, and then return false.
  [[nodiscard]] virtual OpenFile openFile(std::wstring_view path, std::wstring_view mode) const = 0;
  [[nodiscard]] virtual OpenFile openFile(std::string_view path, std::string_view mode) const = 0;
  virtual bool closeFile(OpenFile file) const = 0;
  virtual std::uint32_t readFile(const OpenFile& file, void* destination, std::uint32_t count) const = 0;
  virtual std::uint32_t writeFile(const OpenFile& file, const void* source, std::uint32_t count) const = 0;
  /// Moves the position in the file by `offset` bytes, counted from the start of the file when `origin` is 0,
  /// from the current position when it is 1, and from the end when it is 2.
  virtual bool seekFile(const OpenFile& file, std::int64_t offset, int origin) const = 0;
  /// Returns the position in the file, or -1 on error.
  [[nodiscard]] virtual std::int64_t tellFile(const OpenFile& file) const = 0;
  virtual bool flushFile(const OpenFile& file) const = 0;
  /// Returns true when a read has met the end of the file.
  [[nodiscard]] virtual bool isEndOfFile(const OpenFile& file) const = 0;
  /// Tells the file's times in UTC and whole seconds. A pointer that is null is skipped.
  virtual bool getFileTimes(const OpenFile& file, Time* creation, Time* modification, Time* access) const = 0;

 private:
  const platform_events_t events_;
};

/// Returns the path of the file `name` in `folder`, with backslashes in place of slashes. `folder` may end
/// with a slash or backslash, but need not.
[[nodiscard]] std::wstring join_windows_path(std::wstring_view folder, std::wstring_view name);
/// Returns the path with backslashes in place of slashes. With `trailing_backslash` the path also gets one at
/// its end, unless it is empty or has one there.
[[nodiscard]] std::wstring normalize_folder(std::wstring_view path, bool trailing_backslash);

}  // namespace tw::system
