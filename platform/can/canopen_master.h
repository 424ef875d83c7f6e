#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <optional>
#include <span>

#include "platform/can/canopen.h"
#include "platform/can/canopen_inbox.h"
#include "platform/can/canopen_link.h"
#include "platform/can/canopen_transfer.h"
#include "platform/can/canopen_watch.h"

namespace plat::canopen {

/// The master of a CANopen network: network management, object transfers, process data, guarding and
/// heartbeats, emergencies. One thread serves the port, another calls the listener of its inbox.
///
/// Any thread may call anything at any time. Commands, transfers and process data take no memory and throw
/// nothing, and of them only transfers wait, so the automation cycle may use them.
class Master : private Link::Owner {
 public:
  static constexpr int every_node = 0, last_node = 127;
  static constexpr int last_pdo = 8;  ///< from 1, for each node and direction

  /// `port` must be stopped: start() starts it.
  explicit Master(std::unique_ptr<CanPort> port);
  virtual ~Master();

  struct Settings {
    int bits_per_second = 500'000;
    int node = 0;                            ///< the master's own, for its heartbeat
    std::chrono::milliseconds heartbeat{0};  ///< 0: it sends none
  };
  /// Goes onto the bus, without any node. Called again, it begins anew.
  [[nodiscard]] Status start(const Settings& settings);
  /// Leaves the bus for good: sends what is queued, ends transfers, frees the port, and waits for a running
  /// call of the listener. False when the caller is that listener, which goes on.
  bool close();
  /// Ok, not_started or link_down.
  [[nodiscard]] Status status() const { return link_.status(); }

  /// How long a node may take for each answer; 400 ms unless set.
  void set_answer_limit(std::chrono::milliseconds limit) { answer_limit_ = limit; }
  /// How long nobody may acknowledge our frames before an event tells of it; 1 s unless set.
  void set_acknowledge_limit(std::chrono::milliseconds limit) { link_.set_acknowledge_limit(limit); }

  /// What the nodes send, and what happens to them and to the bus.
  [[nodiscard]] Inbox& inbox() { return inbox_; }

  // Nodes. The master listens only to those that were added.

  /// The supervision of a node begins when every node is started at once; after that, also when this node is
  /// started alone.
  [[nodiscard]] Status add_node(int node, const Supervision& supervision = {});
  /// Removes the node and its process data.
  [[nodiscard]] Status remove_node(int node);
  /// Ok when the node answers.
  [[nodiscard]] Status search(int node);
  /// Sends the command to one node, or to every_node.
  [[nodiscard]] Status command(Command command, int node);
  [[nodiscard]] Status state(int node, NodeState& state);

  // Objects. One transfer per node at a time: other callers wait for their turn.

  [[nodiscard]] TransferResult write(int node, Object object, std::span<const std::uint8_t> value);
  /// An object that is longer than `buffer` is cut; behind a shorter one `buffer` stays as it was. After a
  /// failure it may hold some of the value.
  [[nodiscard]] TransferResult read(int node, Object object, std::span<std::uint8_t> buffer);

  // Process data.

  enum class Direction : std::uint8_t { from_node = 0, to_node = 1 };
  /// Nodes may send fewer bytes than `size`.
  [[nodiscard]] Status define_pdo(int node, Direction direction, int number, int identifier, int size);
  [[nodiscard]] Status send_pdo(int node, int number, const Data& data);
  /// Asks the node to send the object.
  [[nodiscard]] Status request_pdo(int node, int number);

 private:
  static constexpr std::size_t identifiers = 0x800;

  struct PdoDefinition {
    std::uint16_t identifier = 0;  ///< 0: there is none
    std::uint16_t size = 0;
  };
  struct PdoSource {
    std::uint8_t node = 0;  ///< 0: there is none
    std::uint8_t number = 0;
  };
  struct Node {
    /// By direction and number. Changed under mutex_, read without it.
    std::array<std::array<Shared<PdoDefinition>, last_pdo>, 2> pdos;

    // Under mutex_.
    bool added = false;
    Watch watch;
    Transfer* transfer = nullptr;  ///< under way; its caller waits for `finished`
    Clock::time_point answer_due;
    std::optional<Event> finished;  ///< made when the node is first added

    Mutex turn;                ///< held for a whole transfer
    TransferResult result;     ///< for the holder of `turn`, once `finished` is set
    bool out_of_step = false;  ///< under `turn`: answers to a transfer that was given up may still come
  };

  void on_frame(const CanFrame& frame) override;
  void on_fault(BusEvent::OfLink fault) override;
  void on_tick(Clock::time_point now) override;

  TransferResult transfer(int node, Transfer transfer);
  // The caller of get_in_step() and run() holds the node's `turn`.
  Status get_in_step(int node);
  TransferResult run(int node, Transfer& transfer);

  [[nodiscard]] PdoDefinition find_pdo(int node, Direction direction, int number) const;

  // The caller of these functions holds mutex_.
  [[nodiscard]] Status check(int node) const;
  void forget(int node, Status why);
  void forget_source(int node, int number);
  void take_emergency(int node, const CanFrame& frame);
  void take_sign_of_life(int node, const CanFrame& frame);
  void take_answer(int node, const CanFrame& frame);
  void advance(int node, const std::optional<Data>& message);
  void finish(int node, const TransferResult& result);
  void supervise(int node, Clock::time_point now);
  void report(int node, BusEvent::OfNode what);

  void forget_all();

  std::mutex starting_;  ///< held by start() and close()
  Mutex mutex_;
  std::array<Node, last_node + 1> nodes_;
  std::array<Shared<PdoSource>, identifiers> sources_;  ///< changed under mutex_, read without it
  bool open_for_nodes_ = false;
  bool network_runs_ = false;
  Shared<std::chrono::milliseconds> answer_limit_ = std::chrono::milliseconds(400);
  // For the link's thread alone while it runs.
  Settings settings_;
  Clock::time_point heartbeat_due_;

  Inbox inbox_;
  Link link_;
};

}  // namespace plat::canopen
