#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/can/bus.h"

namespace plat {

/// The other processes on a simulated CAN bus. Each process is connected with each other one, so the bus
/// lives on whoever leaves it. `path` is a lock file; the sockets lie beside it as "PATH.1" and so on.
///
/// It is ready while admit() or receive() has something to do. Only the constructor waits for another
/// process: for one that joins at the same time. The owner lets in one call at a time.
class CanNeighbours : public Waitable {
 public:
  /// Joins the bus. Throws std::system_error.
  explicit CanNeighbours(const std::string& path);
  ~CanNeighbours() override;
  CanNeighbours(const CanNeighbours&) = delete;
  CanNeighbours& operator=(const CanNeighbours&) = delete;

  /// Takes the bus's exclusive port for this process; false when another process has it.
  [[nodiscard]] bool reserve();
  void release();

  /// Lets in the processes that joined since the last call. False when there is no other process.
  bool admit();
  struct Message {
    CanFrame frame{};
    std::optional<CanFault> fault{};  ///< in place of a frame
    bool lost_before = false;         ///< messages before this one were lost; send() sets it
  };
  /// A process that does not take its messages loses them.
  void send(Message message);
  /// Hands over what has arrived.
  void receive(const std::function<void(const Message&)>& deliver);

  [[nodiscard]] int wait_descriptor() const override { return ready_.get(); }

 private:
  struct Link {
    Descriptor socket;
    bool lost = false;  ///< frames that the process at its other end did not take
  };

  void join();
  void add(Descriptor socket);
  void watch(int descriptor);

  const std::string path_;
  Descriptor lock_file_;
  Descriptor ready_;
  std::string own_name_;
  Descriptor listener_;
  std::vector<Link> links_;
};

}  // namespace plat
