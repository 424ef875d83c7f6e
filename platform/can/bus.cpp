#include "platform/can/bus.h"

#include <algorithm>
#include <cerrno>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <system_error>
#include <utility>
#include <vector>

#include "platform/can/neighbours.h"
#include "platform/mutex.h"
#include "platform/thread.h"

namespace plat {

namespace {

class CanBus;

/// All but the event is guarded by the bus's lock.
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
  struct Received {
    CanFrame frame;
    bool lost_before = false;
  };

  void receive(const CanFrame& frame, bool lost_before);

  const std::shared_ptr<CanBus> bus_;
  const Access access_;
  bool started_ = false;
  std::deque<Received> received_;
  std::deque<CanFrame> unsent_;
  bool lost_ = false;  ///< frames since the last one received
  Event readable_{Event::Reset::manual};
};

/// One simulated bus as this process sees it. Its lock is held while frames are handed over, which never
/// waits.
class CanBus {
 public:
  /// The bus of that path, for as long as somebody holds it.
  static std::shared_ptr<CanBus> find(const std::string& path);

  explicit CanBus(const std::string& path);
  ~CanBus();

  void add(BusPort& port);
  void remove(BusPort& port);

  Mutex mutex;

  // With the lock held.

  /// Sends what the ports hold, as far as there is somebody to hear it.
  void send_waiting();

 private:
  void serve_neighbours();
  [[nodiscard]] bool is_heard(const BusPort& sender) const;
  void deliver(const CanFrame& frame, bool lost_before, const BusPort* sender);

  std::vector<BusPort*> ports_;
  bool reserved_ = false;
  std::optional<CanNeighbours> neighbours_;
  Event end_{Event::Reset::manual};
  Thread receiver_;
};

std::shared_ptr<CanBus> CanBus::find(const std::string& path) {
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
  while (wait_any({&end_, &*neighbours_}) != 0) {
    const std::scoped_lock lock(mutex);
    send_waiting();
    neighbours_->receive(
        [this](const CanFrame& frame, bool lost_before) { deliver(frame, lost_before, nullptr); });
  }
}

void CanBus::send_waiting() {
  const bool has_neighbours = neighbours_ && neighbours_->meet();
  for (BusPort* sender : ports_) {
    if (!sender->started_ || (!has_neighbours && !is_heard(*sender))) continue;
    for (; !sender->unsent_.empty(); sender->unsent_.pop_front()) {
      deliver(sender->unsent_.front(), false, sender);
      if (has_neighbours) neighbours_->send(sender->unsent_.front());
    }
  }
}

bool CanBus::is_heard(const BusPort& sender) const {
  return std::ranges::any_of(ports_, [&](const BusPort* port) { return port != &sender && port->started_; });
}

void CanBus::deliver(const CanFrame& frame, bool lost_before, const BusPort* sender) {
  for (BusPort* port : ports_) {
    if (port != sender && port->started_) port->receive(frame, lost_before);
  }
}

BusPort::BusPort(const std::string& path, Access access) : bus_(CanBus::find(path)), access_(access) {
  bus_->add(*this);
}

BusPort::~BusPort() {
  bus_->remove(*this);
}

bool BusPort::start() {
  const std::scoped_lock lock(bus_->mutex);
  received_.clear();
  readable_.reset();
  lost_ = false;
  started_ = true;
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
  if (lost_before) lost_ = true;
  if (!accepted) return;
  if (received_.size() >= receive_queue_) {
    lost_ = true;
    return;
  }
  received_.push_back({frame, std::exchange(lost_, false)});
  readable_.set();
}

CanResult BusPort::read(CanFrame& frame) {
  const std::scoped_lock lock(bus_->mutex);
  if (received_.empty()) return CanResult::empty;
  const Received next = received_.front();
  received_.pop_front();
  if (received_.empty()) readable_.reset();
  frame = next.frame;
  return next.lost_before ? CanResult::overrun : CanResult::done;
}

CanResult BusPort::write(const CanFrame& frame) {
  const std::scoped_lock lock(bus_->mutex);
  unsent_.push_back(frame);
  bus_->send_waiting();
  if (unsent_.size() <= transmit_queue_) return CanResult::done;
  unsent_.pop_back();
  return CanResult::full;
}

}  // namespace

std::unique_ptr<CanPort> open_simulated_can(const std::string& path, CanPort::Access access) {
  return std::make_unique<BusPort>(path, access);
}

}  // namespace plat
