#pragma once

#include <cstddef>
#include <string_view>

/// The write-protected disk of the panel computer: the system lays a file system in memory over it, so that
/// what is written is lost at the next start unless it is committed. The setting "volume" names the folder
/// under which the disk itself can be written: all of it, or only the part that holds the program's files.
/// Without the setting there is no protection. Any thread may call.
namespace plat::volume {

[[nodiscard]] bool exists();
/// True when the folder that the setting "volume" names is there.
[[nodiscard]] bool is_reachable();

struct State {
  bool active_now = false;
  bool active_after_restart = false;
};
/// The protection of the disk that holds the working folder.
[[nodiscard]] State query();
/// Always fails, with a system error number: programs cannot switch the protection for the computer's next
/// start.
[[nodiscard]] int set_active_after_restart(bool on);
/// Makes the file's present content, or its removal, outlast the next start. Returns 0 or a system error
/// number: ENODEV when the disk cannot be reached. A file that is not protected needs nothing.
///
/// The disk gets the file whole, as by replace_file(). For a large file that often gets a record this would
/// wear out a flash disk. So with `record_size`, the size of the file's records, the disk gets only the new
/// ones, written in place as by write_record().
[[nodiscard]] int commit(std::string_view path, std::size_t record_size = 0);

/// Offers the operations above as the built-in module "fbwflib.dll", the filter's library of older systems.
/// Without a protected disk there is no such module.
void offer_library();

}  // namespace plat::volume
