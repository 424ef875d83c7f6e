#pragma once

#include <array>
#include <chrono>
#include <cstdint>

/// CANopen (CiA 301), from the master's side. Its times are real also while a test moves the program's clock,
/// as those of the nodes are.
namespace plat::canopen {

using Clock = std::chrono::steady_clock;

/// Operators see these numbers in error messages, and callers test for some of them.
enum class Status : std::int16_t {
  ok = 0,
  bad_argument = 1,
  not_started = 2,
  unknown_node = 3,
  refused = 4,  ///< by the node: it does not have the object, or does not take the value
  no_answer = 5,
  bad_answer = 6,
  unknown_pdo = 7,
  identifier_in_use = 8,
  queue_empty = 9,
  link_down = 10,  ///< the controller is off the bus, or its port failed
  transmit_queue_full = 17,
  interface_error = -24,
  interface_in_use = -31,  ///< by another program
  interface_not_found = -34,
  board_in_use = -37,  ///< by this program
};

/// Network management commands, with their numbers on the bus.
enum class Command : std::uint8_t {
  start = 1,
  stop = 2,
  enter_pre_operational = 128,
  reset_node = 129,
  reset_communication = 130,
};

/// The states of a node, with the numbers that heartbeats and answers to guarding carry.
enum class NodeState : std::uint8_t {
  booting = 0,
  stopped = 4,
  operational = 5,
  pre_operational = 127,
  unknown = 255,
};

/// How the master watches a node. With a time of 0 it does not; nor does it guard with a factor of 0.
struct Supervision {
  enum class Kind : std::uint8_t { guarding = 0, heartbeat = 1 };
  Kind kind = Kind::guarding;
  std::chrono::milliseconds time{0};  ///< between two requests; the longest wait for a heartbeat
  int life_time_factor = 0;           ///< guarding: so many requests in a row without an answer are a failure
};

struct Object {
  std::uint16_t index = 0;
  std::uint8_t sub_index = 0;
};

/// The data of one frame.
using Data = std::array<std::uint8_t, 8>;

/// Process data from a node. What it did not send of the 8 bytes is 0.
struct Pdo {
  std::uint8_t node = 0;
  std::uint8_t number = 0;
  std::uint8_t size = 0;
  Data data{};
};

struct Emergency {
  std::uint8_t node = 0;
  std::uint16_t code = 0;
  std::uint8_t error_register = 0;
  std::array<std::uint8_t, 5> data{};

  friend bool operator==(const Emergency&, const Emergency&) = default;
};

/// Somebody else's sync message; this master sends none.
struct Sync {};

enum class Queue : std::uint8_t { pdos = 1, emergencies, events, syncs };

/// All but a boot-up mean that the bus can no longer be relied on.
struct BusEvent {
  enum class Kind : std::uint8_t { node = 1, link = 2, queue_overrun = 5 };
  enum OfNode : std::uint8_t { guarding_failed = 1, boot_up = 2, heartbeat_failed = 3 };
  enum OfLink : std::uint8_t { port_failed = 0, frames_lost = 1, bus_off = 4, unacknowledged = 8 };

  Kind kind = Kind::node;
  std::uint8_t detail = 0;  ///< OfNode, OfLink, or the Queue
  std::uint8_t node = 0;    ///< 0: none

  friend bool operator==(const BusEvent&, const BusEvent&) = default;
};

}  // namespace plat::canopen
