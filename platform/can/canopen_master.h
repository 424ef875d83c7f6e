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

/// The master of a CANopen network. It commands the nodes, reads and writes their objects, exchanges process
/// data with them, watches them by guarding or heartbeat, and receives their emergencies. One thread serves
/// the CAN port, and another thread calls the listener of the inbox.
///
/// Any thread may call any function at any time. The automation cycle may use commands, process data and
/// object transfers, because none of these allocates memory or throws. Of these, only a transfer makes its
/// caller wait, until the node has answered or is too late with an answer.
class Master : private Link::Owner {
 public:
  static constexpr int every_node = 0, last_node = 127;
  /// A node has up to 8 PDOs that it sends, and up to 8 that it receives. Both kinds are numbered from 1.
  static constexpr int last_pdo = 8;

  /// Makes a master that is not yet on the bus. `port` must be stopped, because start() starts it.
  explicit Master(std::unique_ptr<CanPort> port);
  virtual ~Master();

  struct Settings {
    int bits_per_second = 500'000;
    int node = 0;  ///< the master's own number, which its heartbeat carries
    /// The period of the master's heartbeat. With 0 the master sends none.
    std::chrono::milliseconds heartbeat{0};
  };
  /// Goes onto the bus, without any node. A second call forgets all nodes and begins anew.
  [[nodiscard]] Status start(const Settings& settings);
  /// Leaves the bus for good: ends all transfers, sends what is still queued, and frees the port. Then waits
  /// until a running call of the inbox's listener is over, and returns true. When the listener itself calls
  /// close(), it cannot wait for its own end, and the result is false.
  bool close();
  /// Returns `ok`, `not_started` or `link_down`.
  [[nodiscard]] Status status() const { return link_.status(); }

  /// Sets how long a node may take for each answer of an object transfer; 400 ms unless set.
  void set_answer_limit(std::chrono::milliseconds limit) { answer_limit_ = limit; }
  /// Sets how long acknowledges of the master's frames may be missing before an event tells of that; 1 s
  /// unless set.
  void set_acknowledge_limit(std::chrono::milliseconds limit) { link_.set_acknowledge_limit(limit); }

  /// Returns the queues of what the nodes have sent, and of what has happened to them and to the bus.
  [[nodiscard]] Inbox& inbox() { return inbox_; }

  // Nodes. The master ignores the messages of nodes that were not added.

  /// Adds a node. A node that was added before gets the new supervision. The supervision begins with the next
  /// command that starts all nodes at once. Once there was such a command, starting this node alone begins
  /// the supervision, too.
  [[nodiscard]] Status add_node(int node, const Supervision& supervision = {});
  /// Removes a node and its process data, and ends its transfer.
  [[nodiscard]] Status remove_node(int node);
  /// Asks the node a question that every node can answer, and returns `ok` when an answer comes. The node has
  /// to be added first.
  [[nodiscard]] Status search(int node);
  /// Sends a command to one node, or to all nodes when `node` is `every_node`. The result `ok` means that the
  /// command is on its way, and not that a node has obeyed.
  [[nodiscard]] Status command(Command command, int node);
  /// Writes into `state` what the master knows of the node's state.
  [[nodiscard]] Status state(int node, NodeState& state);

  // Objects. A node has one transfer at a time, and other callers wait for their turn.

  /// Writes `value` into an object of a node.
  [[nodiscard]] TransferResult write(int node, Object object, std::span<const std::uint8_t> value);
  /// Reads an object of a node into `buffer`. When the object is longer than `buffer`, the rest is dropped.
  /// When it is shorter, the bytes behind it keep their values. After a failure `buffer` may hold a part of
  /// the value.
  [[nodiscard]] TransferResult read(int node, Object object, std::span<std::uint8_t> buffer);

  // Process data.

  /// Which way process data goes. Callers of the CANopen library (cop_library.h) use the same numbers.
  enum class Direction : std::uint8_t { from_node = 0, to_node = 1 };
  /// Tells the master under which CAN identifier a PDO of the node goes over the bus, and how many bytes it
  /// has. A node may also send fewer bytes. Returns `identifier_in_use` when another node already sends a PDO
  /// under this identifier.
  [[nodiscard]] Status define_pdo(int node, Direction direction, int number, int identifier, int size);
  /// Sends a PDO to the node, with as many bytes of `data` as the PDO has.
  [[nodiscard]] Status send_pdo(int node, int number, const Data& data);
  /// Asks the node to send one of its PDOs.
  [[nodiscard]] Status request_pdo(int node, int number);

 private:
  static constexpr std::size_t identifiers = 0x800;

  /// The identifier and the size with which a PDO goes over the bus.
  struct PdoDefinition {
    std::uint16_t identifier = 0;  ///< 0: the PDO is not defined
    std::uint16_t size = 0;
  };
  /// Tells for a CAN identifier which node sends a PDO under it, and which of the node's PDOs that is.
  struct PdoSource {
    std::uint8_t node = 0;  ///< 0: the identifier stands for no PDO
    std::uint8_t number = 0;
  };
  /// What the master knows of one node.
  struct Node {
    /// The node's PDOs by direction and number. They are changed under `mutex_`, but read without it.
    std::array<std::array<Shared<PdoDefinition>, last_pdo>, 2> pdos;

    // These members are used under `mutex_`.
    bool added = false;
    Watch watch;
    Transfer* transfer = nullptr;   ///< the transfer under way; its caller waits for `finished`
    Clock::time_point answer_due;   ///< when the transfer fails if the node has not answered
    std::optional<Event> finished;  ///< set when a transfer is over; made when the node is first added

    Mutex turn;             ///< held by the caller of a transfer until the transfer is over
    TransferResult result;  ///< how the last transfer has ended; read under `turn` after `finished` was set
    /// True when the node may still answer a transfer that was given up. Then get_in_step() has to be called
    /// before the next transfer. Used under `turn`.
    bool out_of_step = false;
  };

  void on_frame(const CanFrame& frame) override;
  void on_fault(BusEvent::OfLink fault) override;
  void on_tick(Clock::time_point now) override;

  /// Carries out a transfer as soon as no other transfer of the node is under way. When the node may still
  /// answer an earlier transfer, the function first makes sure that this answer can no longer come.
  TransferResult transfer(int node, Transfer transfer);
  // The caller of these functions holds the node's `turn`.

  /// Asks the node a question. Once the node has answered, no late answer to an earlier transfer can come any
  /// more, and the result is `ok`.
  Status get_in_step(int node);
  /// Carries out a transfer and waits for its end.
  TransferResult run(int node, Transfer& transfer);

  /// Returns how a PDO goes over the bus. Its identifier is 0 when there is no such PDO. The caller needs no
  /// lock.
  [[nodiscard]] PdoDefinition find_pdo(int node, Direction direction, int number) const;

  // The caller of these functions holds `mutex_`.

  /// Returns `ok` when the node was added, or else what is wrong.
  [[nodiscard]] Status check(int node) const;
  /// Removes a node. Its transfer ends with the status `why`.
  void forget(int node, Status why);
  /// Frees the CAN identifier under which the node sends this PDO.
  void forget_source(int node, int number);
  /// Puts the emergency that a node has sent into the inbox.
  void take_emergency(int node, const CanFrame& frame);
  /// Takes a boot-up message, a heartbeat or an answer to guarding.
  void take_sign_of_life(int node, const CanFrame& frame);
  /// Takes a node's answer in an object transfer, and carries the transfer on.
  void take_answer(int node, const CanFrame& frame);
  /// Carries the node's transfer on: sends `message` to the node, if there is one. Ends the transfer when it
  /// has a result, or when the message cannot be sent.
  void advance(int node, const std::optional<Data>& message);
  /// Ends the node's transfer, if one is under way, and wakes its caller.
  void finish(int node, const TransferResult& result);
  /// Does what the watch of the node finds due: asks the node for its state, or tells the program that the
  /// node has failed.
  void supervise(int node, Clock::time_point now);
  /// Queues an event of the node for the program.
  void report(int node, BusEvent::OfNode what);

  /// Removes all nodes, and lets none be added until the next start. This function takes `mutex_` itself.
  void forget_all();

  std::mutex starting_;  ///< held by start(), and by close() while it stops the link
  Mutex mutex_;
  std::array<Node, last_node + 1> nodes_;
  /// The PDO that each identifier stands for. Changed under `mutex_`, but read without it.
  std::array<Shared<PdoSource>, identifiers> sources_;
  bool open_for_nodes_ = false;  ///< nodes can be added
  bool network_runs_ = false;    ///< one command has started all nodes; before that no node is watched
  Shared<std::chrono::milliseconds> answer_limit_ = std::chrono::milliseconds(400);
  // While the link's thread runs, only this thread uses these members.
  Settings settings_;
  Clock::time_point heartbeat_due_;

  Inbox inbox_;
  Link link_;
};

}  // namespace plat::canopen
