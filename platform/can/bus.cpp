#include "platform/can/bus.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <mutex>
#include <optional>
#include <system_error>
#include <utility>
#include <vector>

#include "platform/can/neighbours.h"
#include "platform/can/ring.h"
#include "platform/settings.h"
#include "platform/threads/mutex.h"
#include "platform/threads/thread.h"

namespace plat {

namespace {

class CanBus;

/// One port on a simulated bus. The lock of `bus_` guards all members that change, except the event
/// `readable_`, which needs no lock.
class BusPort : public CanPort {
 public:
  BusPort(const std::string& path, Access access);
  ~BusPort() override;

  bool set_bit_rate(int) override { return true; }
  bool start() override;
  void stop() override;
  CanResult read(CanFrame& frame) override;
  CanResult write(const CanFrame& frame) override;

  [[nodiscard]] int wait_descriptor() const override { return readable_.wait_descriptor(); }
  bool take() override { return readable_.take(); }

 private:
  friend CanBus;
  /// A frame that waits to be read.
  struct Received {
    CanFrame frame;
    bool lost_before = false;  ///< frames for this port may have been lost just before this one
  };

  // The caller of these functions holds the bus's lock.

  /// Queues a frame from the bus for read(), if the port accepts the frame's identifier. `lost_before` tells
  /// that other frames were lost before this one, on the way to this process.
  void receive(const CanFrame& frame, bool lost_before);
  /// Queues a fault for read(), unless the same fault already waits to be read.
  void report(CanResult fault);
  [[nodiscard]] bool is_on_bus() const { return started_ && !off_; }

  const std::shared_ptr<CanBus> bus_;
  const Access access_;
  bool started_ = false;
  bool off_ = false;  ///< the port has left the bus because of CanFault::bus_off
  Ring<Received> received_;
  Ring<CanFrame> unsent_;                 ///< written frames that nobody has heard yet
  std::vector<CanResult> faults_;         ///< faults that are not yet read, each kind once
  bool lost_ = false;                     ///< frames were lost since the last one in `received_`
  Event readable_{Event::Reset::manual};  ///< set while there is a frame or a fault to read
};

/// One simulated bus as this process sees it: the ports of this process, and the connections to the other
/// processes on the bus. The bus's lock is held while frames are handed over. Nobody waits for a receiver
/// meanwhile: a receiver whose queue is full loses the frame.
class CanBus {
 public:
  /// Returns the bus with this path. All ports of this process on the same path share one bus object, which
  /// ends with the last of them.
  static std::shared_ptr<CanBus> find(const std::string& path);

  explicit CanBus(const std::string& path);
  ~CanBus();

  /// Adds a port to the bus. Throws std::system_error with EBUSY when the port wants exclusive access and
  /// another port, also of another process, has it.
  void add(BusPort& port);
  void remove(BusPort& port);
  /// Lets a fault happen to all processes on the bus.
  void cause(CanFault fault);

  Mutex mutex;  ///< the bus's lock, which also guards its ports

  /// Lets in the processes that want to join the bus. Then sends the frames that wait in the ports of this
  /// process, if somebody else is on the bus to hear them. The caller holds the lock.
  void send_waiting();

 private:
  /// Runs on the thread `receiver_`: takes frames and faults from the other processes, and lets new processes
  /// in.
  void serve_neighbours();
  /// Lets a fault happen to the ports of this process.
  void apply_fault(CanFault fault);
  /// Returns true when another port of this process can hear what `sender` sends.
  [[nodiscard]] bool is_heard(const BusPort& sender) const;
  /// Hands a frame to all ports of this process except its `sender`, which is null for a frame from another
  /// process.
  void deliver(const CanFrame& frame, bool lost_before, const BusPort* sender);

  std::vector<BusPort*> ports_;
  bool reserved_ = false;  ///< a port of this process has exclusive access
  /// False from CanFault::acknowledge_lost until acknowledge_back. Meanwhile no frame gets through.
  bool acknowledges_ = true;
  std::optional<CanNeighbours> neighbours_;  ///< none when the bus belongs to this process alone
  Event end_{Event::Reset::manual};          ///< tells the thread `receiver_` to end
  Thread receiver_;
};

std::shared_ptr<CanBus> CanBus::find(const std::string& path) {
  // The map keeps no bus alive. A bus is destroyed as soon as no port of this process uses it.
  static std::mutex finding;
  static std::map<std::string, std::weak_ptr<CanBus>> buses;
  const std::scoped_lock lock(finding);
  std::weak_ptr<CanBus>& known = buses[path];
  std::shared_ptr<CanBus> bus = known.lock();
  if (!bus) known = bus = std::make_shared<CanBus>(path);
  return bus;
}

CanBus::CanBus(const std::string& path) {
  if (path.empty()) return;
  neighbours_.emplace(path);
  receiver_ = Thread("CAN bus", Priority::time_critical, [this] { serve_neighbours(); });
}

CanBus::~CanBus() {
  end_.set();
  receiver_.join();
}

void CanBus::add(BusPort& port) {
  const std::scoped_lock lock(mutex);
  if (port.access_ == CanPort::Access::exclusive) {
    // The port with exclusive access stands for the computer's own controller. Only one port on the bus
    // has exclusive access, also when several processes share the bus. neighbours_->reserve() takes the
    // exclusive access for this process, unless another process has it.
    if (reserved_ || (neighbours_ && !neighbours_->reserve())) {
      throw std::system_error(EBUSY, std::generic_category(), "simulated CAN bus");
    }
    reserved_ = true;
  }
  ports_.push_back(&port);
}

void CanBus::remove(BusPort& port) {
  const std::scoped_lock lock(mutex);
  std::erase(ports_, &port);
  if (port.access_ != CanPort::Access::exclusive) return;
  reserved_ = false;
  if (neighbours_) neighbours_->release();
}

void CanBus::serve_neighbours() {
  // `neighbours_` is ready when another process has sent something or wants to join the bus. wait_any()
  // returns the index of the item that is ready: 0 is `end_`.
  while (wait_any({&end_, &*neighbours_}) != 0) {
    const std::scoped_lock lock(mutex);
    // This call first lets in the processes that want to join. They can then hear the frames of this process
    // that have waited until somebody is there.
    send_waiting();
    neighbours_->receive([this](const CanNeighbours::Message& message) {
      if (message.fault) {
        apply_fault(*message.fault);
      } else {
        deliver(message.frame, message.lost_before, nullptr);
      }
    });
  }
}

void CanBus::cause(CanFault fault) {
  const std::scoped_lock lock(mutex);
  // admit() first lets in the processes that have just joined, so that they get the fault, too.
  if (neighbours_ && neighbours_->admit()) neighbours_->send({.fault = fault});
  apply_fault(fault);
}

void CanBus::apply_fault(CanFault fault) {
  switch (fault) {
    case CanFault::disturbed_frame:
      for (BusPort* port : ports_) {
        if (port->is_on_bus()) port->report(CanResult::disturbed);
      }
      break;
    case CanFault::bus_off:
      // Only the computer's own controller leaves the bus. It has the port with exclusive access. The
      // simulated devices have shared ports, and stay.
      for (BusPort* port : ports_) {
        if (!port->is_on_bus() || port->access_ != CanPort::Access::exclusive) continue;
        port->off_ = true;
        port->report(CanResult::bus_off);
      }
      break;
    case CanFault::acknowledge_lost:
    case CanFault::acknowledge_back:
      acknowledges_ = fault == CanFault::acknowledge_back;
      // When frames get through again, those that have waited are sent at once. Until then send_waiting()
      // sends nothing.
      send_waiting();
  }
}

void CanBus::send_waiting() {
  // admit() lets in the processes that want to join the bus. It is called even while no frame gets through,
  // because a process that still waits keeps `neighbours_` ready, and then the thread `receiver_` never
  // sleeps.
  const bool has_neighbours = neighbours_ && neighbours_->admit();
  if (!acknowledges_) return;
  for (BusPort* sender : ports_) {
    // A frame is sent only when somebody can hear it. Another process always counts as a listener, because
    // nothing tells this process whether ports of the other one are started.
    if (!sender->is_on_bus() || (!has_neighbours && !is_heard(*sender))) continue;
    while (const auto frame = sender->unsent_.pop()) {
      deliver(*frame, /*lost_before=*/false, sender);
      if (has_neighbours) neighbours_->send({.frame = *frame});
    }
  }
}

bool CanBus::is_heard(const BusPort& sender) const {
  return std::ranges::any_of(ports_,
                             [&](const BusPort* port) { return port != &sender && port->is_on_bus(); });
}

void CanBus::deliver(const CanFrame& frame, bool lost_before, const BusPort* sender) {
  for (BusPort* port : ports_) {
    if (port != sender && port->is_on_bus()) port->receive(frame, lost_before);
  }
}

BusPort::BusPort(const std::string& path, Access access) : bus_(CanBus::find(path)), access_(access) {
  // Each kind of fault is queued once at most, so report() never has to allocate memory.
  constexpr std::size_t kinds_of_faults = 3;  // `disturbed`, `bus_off` and `unacknowledged`
  faults_.reserve(kinds_of_faults);
  bus_->add(*this);
}

BusPort::~BusPort() {
  bus_->remove(*this);
}

bool BusPort::start() {
  const std::scoped_lock lock(bus_->mutex);
  // `receive_queue_` and `transmit_queue_` are the sizes of the queues, in frames.
  received_ = Ring<Received>(receive_queue_);
  unsent_ = Ring<CanFrame>(transmit_queue_);
  faults_.clear();
  readable_.reset();
  lost_ = false;
  off_ = false;
  started_ = true;
  // Frames of other ports may have waited until somebody is there to hear them. This port can hear them now.
  bus_->send_waiting();
  return true;
}

void BusPort::stop() {
  const std::scoped_lock lock(bus_->mutex);
  started_ = false;
}

void BusPort::receive(const CanFrame& frame, bool lost_before) {
  const bool accepted =
      accepted_id_ == every_id || (frame.id == accepted_id_ && !frame.extended && !frame.remote);
  // `lost_before` tells that other frames were lost on their way to this process. A port that accepts only
  // one identifier cannot know whether a lost frame had this identifier. So the port remembers the loss, even
  // when it does not accept the present frame.
  if (lost_before) lost_ = true;
  if (!accepted) return;
  // A frame that finds the queue full is lost. The next frame that fits in tells of the loss.
  lost_ = !received_.push({frame, lost_});
  if (!lost_) readable_.set();
}

void BusPort::report(CanResult fault) {
  if (std::ranges::find(faults_, fault) == faults_.end()) faults_.push_back(fault);
  readable_.set();
}

CanResult BusPort::read(CanFrame& frame) {
  const std::scoped_lock lock(bus_->mutex);
  CanResult result = CanResult::empty;
  // The port does not know in which order frames and faults have come. It returns all frames first.
  if (const auto next = received_.pop()) {
    frame = next->frame;
    // `overrun` says that this frame was read, but that others before it may have been lost.
    result = next->lost_before ? CanResult::overrun : CanResult::done;
  } else if (!faults_.empty()) {
    result = note_fault(faults_.front());  // error_text() now describes this fault
    faults_.erase(faults_.begin());
  }
  if (received_.empty() && faults_.empty()) readable_.reset();
  return result;
}

CanResult BusPort::write(const CanFrame& frame) {
  const std::scoped_lock lock(bus_->mutex);
  // note_error() and note_fault() store what error_text() will tell of the failure.
  if (!started_) return note_error(ENETDOWN);
  if (off_) return note_fault(CanResult::bus_off);
  if (!unsent_.push(frame)) return CanResult::full;
  bus_->send_waiting();
  // A frame that nobody hears stays in the queue, and send_waiting() sends it later. The caller learns of
  // that from read(), which then returns `unacknowledged`.
  if (!unsent_.empty()) report(CanResult::unacknowledged);
  return CanResult::done;
}

}  // namespace

std::string can_channel() {
  return setting("can", "sim");
}

std::optional<std::string> simulated_can_path(const std::string& channel) {
  constexpr std::string_view shared_bus = "unix:";
  if (channel == "sim") return "";
  if (channel.starts_with(shared_bus) && channel != shared_bus) return channel.substr(shared_bus.size());
  return std::nullopt;
}

void cause_can_fault(CanFault fault) {
  CanBus::find(simulated_can_path(can_channel()).value())->cause(fault);
}

std::unique_ptr<CanPort> open_simulated_can(const std::string& path, CanPort::Access access) {
  return std::make_unique<BusPort>(path, access);
}

}  // namespace plat
