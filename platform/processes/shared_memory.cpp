#include "platform/processes/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <string>

#include "platform/files/descriptor.h"
#include "platform/settings.h"

namespace plat {

namespace {

constexpr mode_t owner_and_group = 0660;

/// Returns the name by which the system knows an area.
std::string system_name(std::string_view name) {
  return "/" + setting("shared_memory_prefix") + std::string(name);
}

/// Returns the error of shared_memory.h that stands for an error number of the system.
int reported_error(int system) {
  switch (system) {
    case ENOENT:
      return error_area_not_found;
    case EACCES:
    case EPERM:
    case ELOOP:  // a link stands in the place of the area, and the system does not follow it
      return error_area_not_permitted;
    case EINVAL:
    case ENAMETOOLONG:
      return error_area_bad_name;
    default:  // for example, memory or descriptors have run out
      return error_area_no_memory;
  }
}

/// Returns true when no stranger can write the area. For that, only its owner and its group may have the
/// right to write it. Its owner must be no stranger, because an owner can always give himself that right. Our
/// user and root are no strangers. Nor is the owner when the area belongs to one of our groups, because users
/// can give their files only to groups of which they are members.
bool is_closed_to_strangers(const struct stat& area) {
  const bool is_ours = area.st_uid == ::geteuid() || area.st_uid == 0 || area.st_gid == ::getegid() ||
                       ::group_member(area.st_gid) != 0;
  return is_ours && (area.st_mode & S_IWOTH) == 0;
}

/// Keeps these bytes in memory. Returns false when the process may not lock that much.
bool lock(std::span<std::byte> bytes) {
  if (::mlock(bytes.data(), bytes.size()) == 0) return true;
  // The process may have reached its limit of locked memory. It may raise this limit itself, up to the
  // greatest one that the system allows it.
  rlimit limit{};
  if (::getrlimit(RLIMIT_MEMLOCK, &limit) != 0) return false;
  limit.rlim_cur = limit.rlim_max;
  return ::setrlimit(RLIMIT_MEMLOCK, &limit) == 0 && ::mlock(bytes.data(), bytes.size()) == 0;
}

}  // namespace

int SharedMemory::open(std::string_view name, std::size_t least_size) {
  close();
  const Descriptor area(::shm_open(system_name(name).c_str(), O_RDWR, 0));
  struct stat status {};
  if (!area || ::fstat(area.get(), &status) != 0) return reported_error(errno);
  if (!is_closed_to_strangers(status)) return error_area_not_permitted;
  const auto size = static_cast<std::size_t>(status.st_size);
  // An area without a size counts as missing, because whoever has made it has not finished it.
  if (size == 0) return error_area_not_found;
  return size >= least_size ? map(area.get(), size) : error_area_too_small;
}

int SharedMemory::open_or_create(std::string_view name, std::size_t size) {
  if (const int error = open(name, size); error != error_area_not_found) return error;
  // The area is missing or has no size yet. In the second case another program is making it right now, or was
  // killed while it did. In both cases this program gives the area its size.
  const Descriptor area(::shm_open(system_name(name).c_str(), O_RDWR | O_CREAT, owner_and_group));
  if (!area) return reported_error(errno);
  // The umask may have taken rights away from the new area, so they are set again. The memory is allocated
  // now. Otherwise it could be missing later, when somebody writes to the area.
  const int error = ::fchmod(area.get(), owner_and_group) != 0
                        ? errno
                        : ::posix_fallocate(area.get(), 0, static_cast<off_t>(size));
  if (error == 0) return open(name, size);
  // An area that has not got its memory is of no use to anybody, so it is removed. The system allows that
  // only to the area's owner and to root.
  remove(name);
  return reported_error(error);
}

int SharedMemory::map(int descriptor, std::size_t size) {
  void* const address = ::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
  if (address == MAP_FAILED) return reported_error(errno);
  bytes_ = {static_cast<std::byte*>(address), size};
  if (lock(bytes_)) return 0;
  // The automation cycle might have to wait for memory that is not locked, so the area is not used.
  close();
  return error_area_not_locked;
}

void SharedMemory::close() {
  if (is_open()) ::munmap(bytes_.data(), bytes_.size());
  bytes_ = {};
}

void SharedMemory::remove(std::string_view name) {
  ::shm_unlink(system_name(name).c_str());
}

void SharedMemory::read(std::size_t offset, std::span<std::byte> bytes) const {
  for (std::byte& byte : bytes) byte = std::byte{load<std::uint8_t>(offset++)};
}

void SharedMemory::write(std::size_t offset, std::span<const std::byte> bytes) {
  for (const std::byte byte : bytes) store(offset++, std::to_integer<std::uint8_t>(byte));
}

void SharedMemory::clear(std::size_t count) {
  for (std::size_t offset = 0; offset < count; ++offset) store<std::uint8_t>(offset, 0);
}

}  // namespace plat
