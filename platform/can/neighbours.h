#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/can/bus.h"

namespace plat {

/// The connections of this process to the other processes on a simulated CAN bus. Each process is connected
/// to all others, so the bus goes on when any of them leaves. The processes find each other by `path`: there
/// lies a lock file, and beside it the processes' sockets "PATH.1", "PATH.2" and so on.
///
/// A wait for this object ends when admit() or receive() has something to do. The constructor may have to
/// wait for another process that joins the bus at the same time. No other function waits. Only one thread at
/// a time may use the object.
class CanNeighbours : public Waitable {
 public:
  /// Joins the bus. Throws std::system_error when that fails.
  explicit CanNeighbours(const std::string& path);
  ~CanNeighbours() override;
  CanNeighbours(const CanNeighbours&) = delete;
  CanNeighbours& operator=(const CanNeighbours&) = delete;

  /// Takes the bus's exclusive port for this process. That port stands for the computer's own controller,
  /// which has only one user at a time. Returns false when another process has the port.
  [[nodiscard]] bool reserve();
  /// Gives the exclusive port back.
  void release();

  /// Lets in the processes that have joined since the last call. Returns false when this process is alone on
  /// the bus.
  bool admit();
  /// What one process tells another: a frame or a fault.
  struct Message {
    CanFrame frame{};
    std::optional<CanFault> fault{};  ///< when there is a fault, `frame` means nothing
    bool lost_before = false;         ///< messages before this one were lost; send() sets this flag
  };
  /// Sends the message to all other processes. A process that does not take its messages in time loses some
  /// of them.
  void send(Message message);
  /// Calls `deliver` for each message that has arrived. Also ends the connections to processes that have
  /// left.
  void receive(const std::function<void(const Message&)>& deliver);

  [[nodiscard]] int wait_descriptor() const override { return ready_.get(); }

 private:
  /// The connection to one other process.
  struct Link {
    Descriptor socket;
    bool lost = false;  ///< the other process had no room for the last message, so the next one tells of that
  };

  /// Connects this process with all others on the bus, and opens a socket for processes that join later.
  void join();
  /// Keeps a new connection to another process in `links_`.
  void add(Descriptor socket);
  /// Makes `ready_` readable whenever this descriptor is readable.
  void watch(int descriptor);

  const std::string path_;
  Descriptor lock_file_;
  Descriptor ready_;      ///< readable while the listener or a connection has something to read
  std::string own_name_;  ///< the path of this process's socket
  Descriptor listener_;   ///< takes the connections of processes that join later
  std::vector<Link> links_;
};

}  // namespace plat
