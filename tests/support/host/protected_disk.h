#pragma once

#include <linux/magic.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/vfs.h>

#include <filesystem>
#include <string>

#include "platform/settings.h"
#include "support/host/temporary_folder.h"

/// A disk over which an overlay in memory lies, as on a write-protected panel computer. The overlay is the
/// working folder and drive C:, and the disk the program's "volume". Only threads that start afterwards see
/// it.
class ProtectedDisk {
 public:
  ProtectedDisk() {
    for (const std::filesystem::path& folder : {disk_, memory_, overlay_}) create_directory(folder);
    // In a view of the files of our own, which ends with the process.
    can_mount_ = ::unshare(CLONE_NEWNS) == 0 &&
                 ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 && Lasts(disk_) && Mount();
  }
  ~ProtectedDisk() { Unmount(); }
  ProtectedDisk(const ProtectedDisk&) = delete;
  ProtectedDisk& operator=(const ProtectedDisk&) = delete;

  /// False where the test may not mount, or has no real disk.
  [[nodiscard]] bool IsThere() const { return can_mount_; }
  /// The computer starts again: all is lost that is only in memory.
  [[nodiscard]] bool StartAnew() {
    Unmount();
    return Mount();
  }
  [[nodiscard]] const std::filesystem::path& OnDisk() const { return disk_; }

 private:
  static bool Lasts(const std::filesystem::path& folder) {
    struct statfs system {};
    return ::statfs(folder.c_str(), &system) == 0 && system.f_type != TMPFS_MAGIC &&
           system.f_type != OVERLAYFS_SUPER_MAGIC;
  }

  bool Mount() {
    if (::mount("memory", memory_.c_str(), "tmpfs", 0, nullptr) != 0) return false;
    const std::filesystem::path upper = memory_ / "upper", work = memory_ / "work";
    create_directory(upper);
    create_directory(work);
    const std::string layers =
        "lowerdir=" + disk_.string() + ",upperdir=" + upper.string() + ",workdir=" + work.string();
    if (::mount("overlay", overlay_.c_str(), "overlay", 0, layers.c_str()) != 0) return false;
    current_path(overlay_);
    return true;
  }
  void Unmount() {
    current_path(folder_.path());
    ::umount2(overlay_.c_str(), MNT_DETACH);
    ::umount2(memory_.c_str(), MNT_DETACH);
  }

  const TemporaryFolder folder_;
  const std::filesystem::path disk_ = folder_.path() / "disk", memory_ = folder_.path() / "memory",
                              overlay_ = folder_.path() / "overlay";
  const plat::SettingOverride drive_c_{"drive.C", overlay_.string()};
  const plat::SettingOverride volume_{"volume", disk_.string()};
  bool can_mount_ = false;
};
