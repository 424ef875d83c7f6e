#pragma once

#include <cstddef>
#include <string_view>

/// The write-protected disk of the panel computer. The system lays a file system in memory over the disk. So
/// what the program writes is lost at the computer's next start, unless commit() writes it to the disk
/// itself. The setting "volume" names a folder under which the disk itself can be written: all of it, or only
/// the part that holds the program's files. Without the setting there is no protection. Any thread may call.
namespace plat::volume {

/// True when the computer has a protected disk, which is when the setting "volume" is set.
[[nodiscard]] bool exists();
/// True when the folder that the setting "volume" names is there.
[[nodiscard]] bool is_reachable();

/// Tells whether the disk is protected now, and whether it will be after the computer's next start.
struct State {
  bool active_now = false;
  bool active_after_restart = false;
};
/// Returns the protection of the disk that holds the working folder.
[[nodiscard]] State query();
/// The write filter library calls this function to switch the protection on or off for the computer's next
/// start. The call always fails and returns a system error number, because programs cannot do that.
[[nodiscard]] int set_active_after_restart(bool on);
/// Makes the file's present content outlast the computer's next start. For a file that was removed, makes the
/// removal last. Returns 0 on success, and for a file that is not protected, which needs no commit. Otherwise
/// returns a system error number, which is ENODEV when the protected disk cannot be reached.
///
/// The whole file is written to the disk, as by replace_file(). When a large file often gets a new record,
/// that would wear out a flash disk. So for such a file `record_size` is the size of its records in bytes.
/// Then, where possible, only the new records are written to the disk, in place as by write_record().
[[nodiscard]] int commit(std::string_view path, std::size_t record_size = 0);

/// Offers the operations above as the built-in module "fbwflib.dll". On older systems that was the library of
/// the filter that protects the disk. The write filter library opens this module unless the setting
/// `system_version` is 10.0, as it is by default. Without a protected disk the module is taken away.
void offer_library();

}  // namespace plat::volume
