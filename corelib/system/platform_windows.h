#pragma once

#include <mutex>

#include "corelib/singleton.h"
#include "corelib/system/iplatform.h"

namespace tw::system {

/// The only implementation of IPlatform. It presents the computer to the core library as Windows does, with
/// backslashes in paths, but the program runs on Linux: the functions of `platform/` do the work.
class PlatformWindows : public IPlatform {
 public:
  explicit PlatformWindows(const platform_events_t& events = {});

  std::string getLastErrorText() const override;

  std::wstring getExecutableFolder() const override;
  std::wstring getAppDataFolder() const override;
  std::wstring getTempFolder() const override;
  std::wstring getTempFileName(std::wstring_view folder) const override;

  bool isAdministrator() const override;
  std::uint32_t getProcessorCount() const override { return processor_count_; }
  std::optional<std::size_t> getMemoryUsage() const override;
  /// Returns how busy this process has kept all processors since the last measurement, in percent. When no
  /// time has passed since then, the last result is returned again.
  std::optional<int> getCpuUsage() override;

  Library loadLibrary(std::string_view path) const override;
  int freeLibrary(Library library) const override;
  void* getProcAddress(const Library& library, const char* name) const override;

  void showErrorMessage(std::string_view text) const override;
  void showInfoMessage(std::string_view text) const override;

  std::uint32_t getCurrentThreadId() const override;
  bool setThreadPriority(std::uint32_t id, int level) const override;
  bool isSameThread(std::uint32_t a, std::uint32_t b) const override { return a == b; }

  std::uint32_t getCurrentProcessId() const override;
  bool isProcessAlive(std::uint32_t id) const override;
  bool execute(std::string_view file, std::string_view parameters, std::uint8_t show,
               bool wait) const override;

  double getMilliseconds() const override;
  void sleep(std::uint32_t ms) const override;

  bool getMimeType(std::string_view extension, std::string& type) const override;
  bool getMimeExtension(std::string_view type, std::string& extension) const override;

  OpenFile openFile(std::wstring_view path, std::wstring_view mode) const override;
  OpenFile openFile(std::string_view path, std::string_view mode) const override;
  bool closeFile(OpenFile file) const override;
  std::uint32_t readFile(const OpenFile& file, void* destination, std::uint32_t count) const override;
  std::uint32_t writeFile(const OpenFile& file, const void* source, std::uint32_t count) const override;
  bool seekFile(const OpenFile& file, std::int64_t offset, int origin) const override;
  std::int64_t tellFile(const OpenFile& file) const override;
  bool flushFile(const OpenFile& file) const override;
  bool isEndOfFile(const OpenFile& file) const override;
  bool getFileTimes(const OpenFile& file, Time* creation, Time* modification, Time* access) const override;

 private:
  /// What the last measurement of getCpuUsage() has found. The two times are in counts of plat::ticks(),
  /// which makes 10,000,000 counts a second.
  struct CpuSample {
    std::int64_t taken_at = 0;
    std::int64_t used = 0;       ///< processor time that this process had used until `taken_at`
    std::optional<int> percent;  ///< the result; empty before the first measurement
  };

  const std::uint32_t processor_count_;
  std::mutex sample_mutex_;  ///< guards `sample_`
  CpuSample sample_;
};

/// The one platform object of the process. It exists from tw::initialize to tw::shutdown.
class PlatformManager : public Singleton<PlatformManager>::Dynamic, public PlatformWindows {
 protected:
  PlatformManager() = default;
};

/// Returns the platform object of the process. While the library is not started, the function returns another
/// object in its place, so that files and threads work all the same.
[[nodiscard]] IPlatform& platform();

/// Returns the number that Windows gives to a ThreadPriority, from -15 for idle to 15 for time-critical.
/// The function belongs to the core library's interface, but ELKfw itself does not call it.
[[nodiscard]] int to_windows_priority(int level);

/// Returns true when a process runs whose program file has that name. The name is given without a folder;
/// letter case and ".exe" at its end are ignored.
[[nodiscard]] bool is_process_running(std::string_view name);

}  // namespace tw::system
