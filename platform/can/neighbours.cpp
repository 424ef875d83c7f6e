#include "platform/can/neighbours.h"

#include <fcntl.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <type_traits>

namespace plat {

namespace {

constexpr int most_processes = 16;
/// How many bytes may wait in the connection to one process. The system may allow less, but usually still
/// allows some hundred frames.
constexpr int send_buffer_size = 1 << 20;

static_assert(std::is_trivially_copyable_v<CanNeighbours::Message>,
              "goes to the others as it lies in memory");

/// The bytes of the lock file. Each byte can be locked for itself, and the system frees the locks of a
/// process that ends.
enum LockedByte : off_t {
  joining = 0,        ///< locked while a process joins the bus
  exclusive_port = 1  ///< locked while a process has the exclusive port
};

/// Locks or unlocks one byte of the lock file, as `type` says. While another process has the lock, the
/// command F_OFD_SETLKW waits, and F_OFD_SETLK fails. Returns 0 after a success.
int change_lock(int file, int command, short type, LockedByte byte) {
  struct flock range {};
  range.l_type = type;
  range.l_whence = SEEK_SET;
  range.l_start = byte;
  range.l_len = 1;
  return ::fcntl(file, command, &range);
}

/// Throws the system's last error unless `success` is true.
void require(bool success, const std::string& what) {
  if (!success) throw std::system_error(errno, std::generic_category(), what);
}

sockaddr_un address_of(const std::string& name) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  // The next line throws this error when the name is too long for an address.
  errno = ENAMETOOLONG;
  require(name.size() < sizeof address.sun_path, name);
  std::ranges::copy(name, address.sun_path);
  return address;
}

Descriptor new_socket() {
  Descriptor socket(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  require(bool(socket), "socket of a CAN bus");
  return socket;
}

}  // namespace

CanNeighbours::CanNeighbours(const std::string& path)
    : path_(path),
      lock_file_(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666)),
      ready_(::epoll_create1(EPOLL_CLOEXEC)) {
  require(lock_file_ && ready_, path);
  // One process joins at a time. Two at once could miss each other, or want the same name.
  while (change_lock(lock_file_.get(), F_OFD_SETLKW, F_WRLCK, joining) != 0) require(errno == EINTR, path);
  join();
  change_lock(lock_file_.get(), F_OFD_SETLK, F_UNLCK, joining);
}

CanNeighbours::~CanNeighbours() {
  // The name of this process's socket is removed before the listener closes. Once the listener is closed,
  // another process may take the name, and the removal would then hit that process's socket.
  if (listener_) ::unlink(own_name_.c_str());
}

void CanNeighbours::join() {
  // Tries all names that a process can have. Where another process answers, there is a new connection. The
  // first free name becomes our own.
  for (int number = 1; number <= most_processes; ++number) {
    const std::string name = path_ + "." + std::to_string(number);
    const sockaddr_un system_address = address_of(name);
    const auto* const address = reinterpret_cast<const sockaddr*>(&system_address);
    Descriptor socket = new_socket();
    if (::connect(socket.get(), address, sizeof system_address) == 0) {
      add(std::move(socket));
      continue;
    }
    // A process that was killed has left its socket's file behind, and nobody answers there.
    const bool left_behind = errno == ECONNREFUSED;
    // EAGAIN: a process has this name, but it hangs and has no more room for new connections. We join the bus
    // without that process.
    require(left_behind || errno == ENOENT || errno == EAGAIN, name);
    if (listener_ || errno == EAGAIN) continue;
    if (left_behind) ::unlink(name.c_str());
    listener_ = new_socket();
    require(::bind(listener_.get(), address, sizeof system_address) == 0 &&
                ::listen(listener_.get(), most_processes) == 0,
            name);
    own_name_ = name;
  }
  // If there is no listener yet, all names are taken. The next line then throws this error.
  errno = EUSERS;
  require(bool(listener_), path_);
  watch(listener_.get());
}

bool CanNeighbours::reserve() {
  return change_lock(lock_file_.get(), F_OFD_SETLK, F_WRLCK, exclusive_port) == 0;
}

void CanNeighbours::release() {
  change_lock(lock_file_.get(), F_OFD_SETLK, F_UNLCK, exclusive_port);
}

bool CanNeighbours::admit() {
  while (Descriptor socket{::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK)}) {
    add(std::move(socket));
  }
  return !links_.empty();
}

void CanNeighbours::add(Descriptor socket) {
  ::setsockopt(socket.get(), SOL_SOCKET, SO_SNDBUF, &send_buffer_size, sizeof send_buffer_size);
  watch(socket.get());
  links_.push_back({std::move(socket)});
}

void CanNeighbours::watch(int descriptor) {
  epoll_event event{};
  event.events = EPOLLIN;
  require(::epoll_ctl(ready_.get(), EPOLL_CTL_ADD, descriptor, &event) == 0, path_);
}

void CanNeighbours::send(Message message) {
  for (Link& link : links_) {
    message.lost_before = link.lost;
    // The call fails when the other process has no room for the message. The call also fails when that
    // process has left the bus, and receive() then ends the connection.
    link.lost = ::send(link.socket.get(), &message, sizeof message, MSG_NOSIGNAL) < 0;
  }
}

void CanNeighbours::receive(const std::function<void(const Message&)>& deliver) {
  std::erase_if(links_, [&](const Link& link) {
    Message message;
    ssize_t size = 0;
    while ((size = ::recv(link.socket.get(), &message, sizeof message, 0)) == sizeof message)
      deliver(message);
    // EAGAIN: there is nothing more to read for now, so the connection is kept. In all other cases the other
    // process has left or the connection has failed.
    return size >= 0 || errno != EAGAIN;
  });
}

}  // namespace plat
