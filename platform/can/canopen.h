#pragma once

#include <array>
#include <chrono>
#include <cstdint>

/// The master's side of CANopen (CiA 301), the protocol by which one master runs the devices on a CAN bus,
/// its nodes. A node keeps its settings and values as numbered objects. The master reads or writes single
/// objects by object transfers. Values that are needed all the time are sent without a question, as process
/// data objects (PDOs).
///
/// All times are real, even while a test moves the program's clock, because the times of the nodes are real
/// as well.
namespace plat::canopen {

using Clock = std::chrono::steady_clock;

/// What came of a call to the master. Operators see these numbers in error messages, and callers test for
/// some of them.
enum class Status : std::int16_t {
  ok = 0,
  bad_argument = 1,
  not_started = 2,
  unknown_node = 3,  ///< the node was not added to the master
  refused = 4,       ///< the node does not have the object, or does not take the value
  no_answer = 5,
  bad_answer = 6,   ///< the node's answer breaks the protocol
  unknown_pdo = 7,  ///< this PDO of the node was not defined
  identifier_in_use = 8,
  queue_empty = 9,
  link_down = 10,  ///< the controller is off the bus, or its port failed
  transmit_queue_full = 17,
  interface_error = -24,   ///< the CAN interface does not take the bit rate, or does not start
  interface_in_use = -31,  ///< somebody else uses the CAN interface, such as another program
  interface_not_found = -34,
  board_in_use = -37,  ///< this program has already opened the board
};

/// The commands by which the master changes the state of its nodes, with their numbers on the bus.
enum class Command : std::uint8_t {
  start = 1,
  stop = 2,
  enter_pre_operational = 128,  ///< stop sending and taking process data, so that the node can be set up
  reset_node = 129,             ///< start the whole node anew
  reset_communication = 130,    ///< start only the node's communication anew
};

/// The states of a node. Heartbeats and answers to guarding carry these numbers, except `unknown`.
enum class NodeState : std::uint8_t {
  booting = 0,
  stopped = 4,
  operational = 5,        ///< the node sends and takes process data
  pre_operational = 127,  ///< the node can be set up, but sends and takes no process data
  unknown = 255,          ///< the master does not know the state
};

/// How the master finds out that a node has failed. When the master guards a node, it asks the node for its
/// state again and again, and counts the requests without an answer. A node with a heartbeat sends its state
/// by itself. The master does not watch a node when `time` is 0, and does not guard a node when
/// `life_time_factor` is 0.
struct Supervision {
  enum class Kind : std::uint8_t { guarding = 0, heartbeat = 1 };
  Kind kind = Kind::guarding;
  /// Guarding: the time between two requests. Heartbeat: the longest time that the master waits for the next
  /// heartbeat.
  std::chrono::milliseconds time{0};
  /// Guarding: the node has failed when this number of requests in a row had no answer.
  int life_time_factor = 0;
};

/// The address of one object in a node.
struct Object {
  std::uint16_t index = 0;
  std::uint8_t sub_index = 0;
};

/// The eight data bytes of one frame.
using Data = std::array<std::uint8_t, 8>;

/// One message of process data from a node. The bytes of `data` that the node did not send are 0.
struct Pdo {
  std::uint8_t node = 0;
  std::uint8_t number = 0;  ///< which of the node's PDOs this is, from 1 on
  std::uint8_t size = 0;
  Data data{};
};

/// A message by which a node tells of a fault of its own.
struct Emergency {
  std::uint8_t node = 0;
  std::uint16_t code = 0;
  std::uint8_t error_register = 0;     ///< a bit for each kind of fault that the node has now
  std::array<std::uint8_t, 5> data{};  ///< details, whose meaning the maker of the node has chosen

  friend bool operator==(const Emergency&, const Emergency&) = default;
};

/// A sync message, by which one participant on the bus tells the others when to exchange process data. This
/// master sends none, but keeps the sync messages of others for the program.
struct Sync {};

/// The queues of the Inbox, which keeps what the master has received until the program takes it.
enum class Queue : std::uint8_t { pdos = 1, emergencies, events, syncs };

/// Something that has happened to a node or to the bus. Each event except `boot_up` tells of a failure or of
/// lost data. Callers of the CANopen library (cop_library.h) get the numbers that stand here.
struct BusEvent {
  enum class Kind : std::uint8_t { node = 1, link = 2, queue_overrun = 5 };
  /// What has happened to a node.
  enum OfNode : std::uint8_t { guarding_failed = 1, boot_up = 2, heartbeat_failed = 3 };
  /// What has happened to the link, which is the master's connection to the bus. `unacknowledged`: for some
  /// time nobody on the bus has acknowledged a frame.
  enum OfLink : std::uint8_t { port_failed = 0, frames_lost = 1, bus_off = 4, unacknowledged = 8 };

  Kind kind = Kind::node;
  std::uint8_t detail = 0;  ///< an OfNode or OfLink, or the Queue that has lost items, as `kind` says
  std::uint8_t node = 0;    ///< the node that the event is about, or 0

  friend bool operator==(const BusEvent&, const BusEvent&) = default;
};

}  // namespace plat::canopen
