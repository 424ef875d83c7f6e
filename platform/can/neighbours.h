#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/can/port.h"

namespace plat {

/// The other processes on a simulated CAN bus. Each process is connected with each other one, so the bus
/// lives on whoever leaves it. `path` is a lock file; the sockets lie beside it as "PATH.1" and so on.
///
/// Ready to be waited for while meet() or receive() has something to do. No call waits for another process,
/// but the constructor for one that joins at the same time. The owner lets in one call at a time.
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
  bool meet();
  /// A process that does not take its frames loses them.
  void send(const CanFrame& frame);
  /// Hands over what has arrived. `lost`: others before it were lost.
  void receive(const std::function<void(const CanFrame& frame, bool lost)>& deliver);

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
