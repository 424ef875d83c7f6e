#pragma once

#include <cstddef>
#include <string_view>

/// The write-protected disk of the panel computer: the system lays a file system in memory over it, so that
/// what is written is lost at the next start unless it is committed. The setting "volume" names the folder
/// under which the disk itself can be written: all of it, or only the part that holds the program's files.
/// Without the setting there is no protection. Any thread may call.
namespace plat::volume {

[[nodiscard]] bool exists();
/// False also when the setting names a folder that is not there.
[[nodiscard]] bool is_reachable();

struct State {
  bool active_now = false;
  bool active_after_restart = false;
};
/// Of the disk that holds the working folder.
[[nodiscard]] State query();
/// Is to switch the protection for the next start of the computer, and returns a system error number: that is
/// the system's own matter, and it offers programs no way.
[[nodiscard]] int set_active_after_restart(bool on);
/// Makes the file's present content, or its removal, outlast the next start. Returns 0 or a system error
/// number: ENODEV when the disk cannot be reached. A file that is not protected needs nothing.
///
/// The disk gets the file whole, as by replace_file(). For a large one that often gets a record this would
/// wear out a flash disk: of a file that append_record() and write_record() change, it gets only the new
/// records, written in place as by these. `record_size` is their size.
[[nodiscard]] int commit(std::string_view path, std::size_t record_size = 0);

/// Offers the operations above as the built-in module "fbwflib.dll", the filter's library of older systems.
/// Without a protected disk there is no such module.
void offer_library();

}  // namespace plat::volume
