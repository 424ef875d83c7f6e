#include "platform/can/interface.h"

#include <fcntl.h>
#include <linux/can/error.h>
#include <linux/can/raw.h>
#include <net/if.h>
#include <sys/file.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <system_error>
#include <utility>

#include "platform/processes/process.h"

namespace plat {

namespace {

/// How many bytes of a socket's buffer to ask for per frame. A frame itself is much shorter, but the system
/// also counts the memory by which it manages the frame.
constexpr std::size_t buffered_frame_size = 1024;

/// Throws the error that keeps a port from being opened.
[[noreturn]] void refuse(int error, const std::string& what) {
  throw std::system_error(error, std::generic_category(), what);
}

template <class T>
bool set_option(int descriptor, int level, int option, const T& value) {
  return ::setsockopt(descriptor, level, option, &value, sizeof value) == 0;
}

/// Makes room for this number of frames in a socket's receive buffer. A program without the right to manage
/// the network gets no more than the system's limit for a socket, which is usually some 550 frames.
bool set_receive_buffer(int descriptor, std::size_t frames) {
  const int size = static_cast<int>(frames * buffered_frame_size);
  // SO_RCVBUFFORCE ignores the system's limit, but only programs with the right to manage the network may use
  // it.
  return set_option(descriptor, SOL_SOCKET, SO_RCVBUFFORCE, size) ||
         set_option(descriptor, SOL_SOCKET, SO_RCVBUF, size);
}

Descriptor new_socket() {
  return Descriptor(::socket(PF_CAN, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, CAN_RAW));
}

can_frame to_system(const CanFrame& frame) {
  can_frame system{};
  system.can_id = frame.id | (frame.extended ? CAN_EFF_FLAG : 0) | (frame.remote ? CAN_RTR_FLAG : 0);
  system.len = frame.size;
  std::ranges::copy(frame.data, system.data);
  return system;
}

CanFrame from_system(const can_frame& system) {
  CanFrame frame;
  frame.extended = (system.can_id & CAN_EFF_FLAG) != 0;
  frame.remote = (system.can_id & CAN_RTR_FLAG) != 0;
  frame.id = system.can_id & (frame.extended ? CAN_EFF_MASK : CAN_SFF_MASK);
  frame.size = std::min<std::uint8_t>(system.len, CAN_MAX_DLEN);
  std::ranges::copy(system.data, frame.data.begin());
  return frame;
}

/// One port on a CAN interface, through a raw CAN socket of the system.
class InterfacePort : public CanPort {
 public:
  InterfacePort(const std::string& name, Access access) : name_(name) {
    // This socket is closed again at once. It only shows whether the system knows CAN.
    if (!new_socket()) refuse(errno, "this system has no CAN sockets");
    index_ = static_cast<int>(::if_nametoindex(name.c_str()));
    if (index_ == 0) refuse(errno, "CAN interface " + name);
    if (access == Access::exclusive) reserve();
  }
  ~InterfacePort() override {
    // The lock is released here, because closing the file may not be enough: a child process that is just
    // being started can hold a copy of the descriptor a moment longer.
    if (reservation_) ::flock(reservation_.get(), LOCK_UN);
  }

  bool set_bit_rate(int bits_per_second) override {
    // The rate is changed only when it differs. The system may have set the rate already, and not every
    // program has the right to change it.
    const std::string rate = std::to_string(bits_per_second);
    std::string details;
    const RunOptions options{.folder = {}, .input = {}, .output = [&](char c) { details += c; }};
    const bool has_details = run({"ip", "-details", "link", "show", "dev", name_}, options).succeeded();
    if (has_details && details.find(" bitrate " + rate + " ") != std::string::npos) return true;
    // The rate can only be changed while the interface is down. start() brings the interface up again.
    return set_link({"down"}) && set_link({"type", "can", "bitrate", rate});
  }

  bool start() override {
    // A controller that has left the bus shows no carrier, and may stay off the bus until its interface is
    // brought up anew. So the interface is taken down here, and the next step brings it up.
    if (is_up() && property("carrier") == 0 && !set_link({"down"})) return false;
    if (!is_up() && !set_link({"up"})) return false;
    Descriptor socket = new_socket();
    sockaddr_can address{};
    address.can_family = AF_CAN;
    address.can_ifindex = index_;
    if (!socket || !set_options(socket.get()) ||
        ::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
      note_error(errno);
      return false;
    }
    socket_ = std::move(socket);
    lost_frames_ = 0;
    must_tell_loss_ = false;
    is_bus_off_ = false;
    return true;
  }

  void stop() override { socket_.close(); }

  CanResult read(CanFrame& frame) override {
    while (true) {
      can_frame system{};
      const std::uint32_t lost_before = lost_frames_;
      if (!receive(system)) return errno == EAGAIN || errno == EINTR ? CanResult::empty : note_error(errno);
      // With a frame the system tells how many frames it had no room for since the start, and receive() notes
      // this count in `lost_frames_`. When the count has changed, frames were lost before this one. The
      // result `overrun` tells of a loss, and comes with the next frame that this function returns.
      must_tell_loss_ |= lost_frames_ != lost_before;
      if ((system.can_id & CAN_ERR_FLAG) == 0) {
        frame = from_system(system);
        return std::exchange(must_tell_loss_, false) ? CanResult::overrun : CanResult::done;
      }
      // The system tells faults of the bus by error frames. Error frames that are no reason to do anything
      // are passed over.
      switch (const CanResult meaning = meaning_of_error_frame(system)) {
        case CanResult::empty:
          break;
        case CanResult::done:
          // The controller is back on the bus.
          is_bus_off_ = false;
          break;
        case CanResult::overrun:
          must_tell_loss_ = true;
          break;
        default:
          if (meaning == CanResult::bus_off) is_bus_off_ = true;
          return note_fault(meaning);
      }
    }
  }

  CanResult write(const CanFrame& frame) override {
    if (is_bus_off_) return note_fault(CanResult::bus_off);
    const can_frame system = to_system(frame);
    if (::send(socket_.get(), &system, sizeof system, MSG_DONTWAIT) >= 0) return CanResult::done;
    // Besides the socket's buffer, the queue of the interface itself can be full (ENOBUFS).
    return errno == EAGAIN || errno == ENOBUFS || errno == EINTR ? CanResult::full : note_error(errno);
  }

  [[nodiscard]] int wait_descriptor() const override { return socket_.get(); }

 private:
  /// Takes the next frame off the socket. When the system tells with this frame how many frames were lost,
  /// `lost_frames_` gets that count. Returns false when there is no frame or the socket has failed; `errno`
  /// then tells which.
  bool receive(can_frame& system) {
    // The count of lost frames comes as a note beside the frame.
    iovec content{&system, sizeof system};
    alignas(cmsghdr) char notes[CMSG_SPACE(sizeof lost_frames_)];
    msghdr message{};
    message.msg_iov = &content;
    message.msg_iovlen = 1;
    message.msg_control = notes;
    message.msg_controllen = sizeof notes;
    if (::recvmsg(socket_.get(), &message, MSG_DONTWAIT) < 0) return false;
    const cmsghdr* const note = CMSG_FIRSTHDR(&message);
    if (note && note->cmsg_type == SO_RXQ_OVFL)
      std::memcpy(&lost_frames_, CMSG_DATA(note), sizeof lost_frames_);
    return true;
  }

  /// Takes exclusive access to the interface, or throws. The system itself lets any number of programs use an
  /// interface. So whoever wants the interface alone locks a file that every interface has.
  void reserve() {
    reservation_ = Descriptor(::open(("/sys/class/net/" + name_ + "/ifindex").c_str(), O_RDONLY | O_CLOEXEC));
    if (::flock(reservation_.get(), LOCK_EX | LOCK_NB) == 0) return;
    refuse(errno == EWOULDBLOCK ? EBUSY : errno, "CAN interface " + name_);
  }

  /// Returns a number that the system tells about the interface, or 0 when the system does not tell it. The
  /// numbers are hexadecimal.
  [[nodiscard]] unsigned property(const std::string& name) const {
    unsigned value = 0;
    std::ifstream("/sys/class/net/" + name_ + "/" + name) >> std::hex >> value;
    return value;
  }
  [[nodiscard]] bool is_up() const { return (property("flags") & IFF_UP) != 0; }

  /// Changes the interface with the system's command `ip link set`. Returns false when that fails.
  bool set_link(const std::vector<std::string>& change) {
    std::vector<std::string> command = {"ip", "link", "set", "dev", name_};
    command.insert(command.end(), change.begin(), change.end());
    if (run(command).succeeded()) return true;
    note_error(EIO);
    return false;
  }

  /// Tells a new socket which frames and faults the port wants to receive, and how long its queues are.
  /// Returns false when the system refuses.
  [[nodiscard]] bool set_options(int socket) const {
    // The filter is set only for a port that accepts a single identifier. Besides the identifier, the mask
    // compares the flags of long identifiers and of remote frames. So only data frames with a short
    // identifier pass the filter.
    const can_filter filter{accepted_id_, CAN_SFF_MASK | CAN_EFF_FLAG | CAN_RTR_FLAG};
    const can_err_mask_t errors =
        CAN_ERR_BUSOFF | CAN_ERR_RESTARTED | CAN_ERR_CRTL | CAN_ERR_PROT | CAN_ERR_ACK;
    // SO_RXQ_OVFL has the system tell how many frames it had no room for. receive() reads that number.
    return (accepted_id_ == every_id || set_option(socket, SOL_CAN_RAW, CAN_RAW_FILTER, filter)) &&
           set_option(socket, SOL_CAN_RAW, CAN_RAW_ERR_FILTER, errors) &&
           set_option(socket, SOL_SOCKET, SO_RXQ_OVFL, 1) && set_receive_buffer(socket, receive_queue_) &&
           set_option(socket, SOL_SOCKET, SO_SNDBUF, static_cast<int>(transmit_queue_ * buffered_frame_size));
  }

  const std::string name_;
  int index_ = 0;  ///< the system's number for the interface
  Descriptor reservation_;
  Descriptor socket_;                     ///< open only while the port is started
  std::uint32_t lost_frames_ = 0;         ///< how many frames the system had no room for since the start
  bool must_tell_loss_ = false;           ///< frames were lost, and the next frame has to tell of that
  std::atomic<bool> is_bus_off_ = false;  ///< the controller has left the bus, so write() refuses frames
};

}  // namespace

std::unique_ptr<CanPort> open_can_interface(const std::string& name, CanPort::Access access) {
  return std::make_unique<InterfacePort>(name, access);
}

CanResult meaning_of_error_frame(const can_frame& system) {
  const auto has = [&](canid_t kind) { return (system.can_id & kind) != 0; };
  // Byte 1 tells the state of the controller. Byte 3 tells at which place of the frame the fault was found.
  const std::uint8_t controller = system.data[1], place = system.data[3];
  if (has(CAN_ERR_BUSOFF)) return CanResult::bus_off;
  if (has(CAN_ERR_RESTARTED)) return CanResult::done;
  if (has(CAN_ERR_CRTL) && (controller & CAN_ERR_CRTL_RX_OVERFLOW) != 0) return CanResult::overrun;
  // Some drivers do not name a missing acknowledge. They only tell that the fault was found at the place of
  // the acknowledge.
  if (has(CAN_ERR_ACK) || (has(CAN_ERR_PROT) && place == CAN_ERR_PROT_LOC_ACK))
    return CanResult::unacknowledged;
  return has(CAN_ERR_PROT) ? CanResult::disturbed : CanResult::empty;
}

}  // namespace plat
