#pragma once

#include <array>
#include <chrono>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <initializer_list>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

/// Simulated field devices. They follow the devices' protocols and call none of the code that talks to them.
namespace sim {

/// An object's value. Numbers lie lowest byte first.
using Bytes = std::vector<std::uint8_t>;

template <std::integral T>
[[nodiscard]] Bytes to_bytes(T number) {
  Bytes bytes(sizeof number);
  for (auto& byte : bytes) {
    byte = static_cast<std::uint8_t>(number);
    number = static_cast<T>(static_cast<std::uint64_t>(number) >> 8);
  }
  return bytes;
}
[[nodiscard]] Bytes to_bytes(std::string_view text);

/// The number that begins `bytes`; bytes that are missing count as 0.
template <std::integral T>
[[nodiscard]] T to_number(std::span<const std::uint8_t> bytes) {
  std::uint64_t number = 0;
  for (std::size_t i = 0; i < sizeof(T) && i < bytes.size(); ++i) number |= std::uint64_t{bytes[i]} << 8 * i;
  return static_cast<T>(number);
}

/// Why an object was refused, with the bus's own codes.
enum class Abort : std::uint32_t {
  none = 0,
  timed_out = 0x0504'0000,
  unsupported_access = 0x0601'0000,
  write_only = 0x0601'0001,
  read_only = 0x0601'0002,
  no_object = 0x0602'0000,
  not_mappable = 0x0604'0041,
  too_much_mapped = 0x0604'0042,
  wrong_length = 0x0607'0010,
  no_sub_index = 0x0609'0011,
  wrong_value = 0x0609'0030,
  wrong_state = 0x0800'0022,
};

/// With the numbers that heartbeat and guarding messages carry.
enum class NodeState : std::uint8_t { booting = 0, stopped = 4, operational = 5, pre_operational = 127 };

/// Network management commands, with their numbers on the bus.
enum class NodeCommand : std::uint8_t {
  start = 1,
  stop = 2,
  enter_pre_operational = 128,
  reset_node = 129,
  reset_communication = 130,
};

struct Emergency {
  std::uint16_t code = 0;
  std::uint8_t error_register = 0;
  std::array<std::uint8_t, 5> data{};

  friend bool operator==(const Emergency&, const Emergency&) = default;
};

/// One process data object: up to 8 bytes, the rest 0.
struct ProcessData {
  std::array<std::uint8_t, 8> bytes{};
  std::size_t size = 0;

  friend bool operator==(const ProcessData&, const ProcessData&) = default;
};

/// The messages of process data 1 to 8 where nobody has chosen others, without the node id.
struct Identifiers {
  std::uint16_t sent = 0;
  std::uint16_t received = 0;
};
inline constexpr std::array<Identifiers, 8> usual_identifiers{{
    {0x180, 0x200},
    {0x280, 0x300},
    {0x380, 0x400},
    {0x480, 0x500},
    {0x680, 0x780},
    {0x1c0, 0x240},
    {0x2c0, 0x340},
    {0x3c0, 0x440},
}};

/// What a node says on its own. Called by Node::run() on the thread that called it, without any lock.
class NodeListener {
 public:
  virtual ~NodeListener() = default;

  virtual void on_boot_up() = 0;
  virtual void on_process_data(int number, const ProcessData& data) = 0;
  virtual void on_emergency(const Emergency& emergency) = 0;
};

/// A field device: object dictionary, network state, process data and emergencies. It has neither a bus nor a
/// thread. A transport puts it on a network: asks it for objects, hands it what arrives, and lets it live by
/// calling run() about once a millisecond. Any thread may call.
///
/// The mapping of its process data is part of the dictionary (0x1400, 0x1600, 0x1800 and 0x1A00 and up), so a
/// master changes it as in a real device: it switches the object off, sets it up, and switches it on again.
/// While the object is in use the node refuses another identifier, inhibit time or mapping.
///
/// A node is made as if its power had long been on. After a reset it takes its pace's time to boot.
class Node {
 public:
  static constexpr int max_process_data = 8;  ///< numbers 1 to 8 in each direction

  explicit Node(int id);
  virtual ~Node() = default;
  Node(const Node&) = delete;
  Node& operator=(const Node&) = delete;

  // For the transport.

  [[nodiscard]] int id() const { return id_; }
  [[nodiscard]] NodeState state() const;
  /// A silent node must be left without any answer. Its objects are refused with Abort::timed_out, as are
  /// those of a node that boots or is stopped.
  [[nodiscard]] bool is_silent() const;
  void command(NodeCommand command);

  struct Reading {
    Abort abort = Abort::none;
    Bytes value;
  };
  [[nodiscard]] Reading read(std::uint16_t index, std::uint8_t sub_index);
  [[nodiscard]] Abort write(std::uint16_t index, std::uint8_t sub_index, std::span<const std::uint8_t> value);

  /// The message on a CAN bus that carries process data number 1 to 8 at present, the node id included.
  [[nodiscard]] std::uint32_t sent_identifier(int number) const {
    return identifier(Direction::sent, number);
  }
  [[nodiscard]] std::uint32_t received_identifier(int number) const {
    return identifier(Direction::received, number);
  }
  /// The bytes that the node has mapped into process data that it receives.
  [[nodiscard]] std::size_t received_size(int number) const;
  /// Process data for the node. Taken when it is operational and the object is in use. It drops a message
  /// that is too short and takes the beginning of one that is too long, with an emergency for the first in a
  /// row.
  void receive(int number, std::span<const std::uint8_t> data);
  /// The present value of one that the node sends, for a transport that was asked for it or got a sync; size
  /// 0 when the object is not in use or the node not operational.
  [[nodiscard]] ProcessData process_data(int number);

  /// Lets the device work, then reports what it has to say: a boot-up, emergencies, and of the process data
  /// with transmission types 254 and 255 those that changed, are sent for the first time or are due by their
  /// event timer, each when its inhibit time is over. One thread at a time.
  void run(NodeListener& listener);

  // For the device's model, and for tests that play with it.

  enum class Access { read_write, read_only, write_only };
  void define(std::uint16_t index, std::uint8_t sub_index, Bytes value, Access access = Access::read_write);
  /// A master may write and read any object from `first` to `last`: parameters that do nothing here. Those
  /// not yet written read as `size` zero bytes.
  void accept_parameters(std::uint16_t first, std::uint16_t last, std::size_t size = 4);

  /// Called before a master's value is stored; may change or refuse it. No lock is held.
  using WriteHook = std::function<Abort(Bytes& value)>;
  void on_write(std::uint16_t index, std::uint8_t sub_index, WriteHook hook);
  /// Called when a master reads the object, with the stored value; returns what it gets. No lock is held.
  using ReadHook = std::function<Bytes(Bytes stored)>;
  void on_read(std::uint16_t index, std::uint8_t sub_index, ReadHook hook);

  /// The stored value, past hooks and access rights. An object that does not exist is empty, and is made by
  /// set().
  [[nodiscard]] Bytes value(std::uint16_t index, std::uint8_t sub_index = 0) const;
  template <std::integral T>
  [[nodiscard]] T get(std::uint16_t index, std::uint8_t sub_index = 0) const {
    return static_cast<T>(get_number(index, sub_index));
  }
  void set(std::uint16_t index, std::uint8_t sub_index, Bytes value);
  template <std::integral T>
  void set(std::uint16_t index, std::uint8_t sub_index, T number) {
    set_number(index, sub_index, static_cast<std::uint64_t>(number), sizeof number);
  }

  struct Mapped {
    std::uint16_t index = 0;
    std::uint8_t sub_index = 0;
    std::uint8_t bits = 0;  ///< whole bytes only
  };
  /// Defines process data number 1 to 8 that the node sends, or takes. `identifier` is that of the message on
  /// a CAN bus, without the node id.
  void map_sent(int number, std::uint16_t identifier, std::initializer_list<Mapped> objects);
  void map_received(int number, std::uint16_t identifier, std::initializer_list<Mapped> objects);

  /// It says nothing of messages that are longer or shorter than their mapping.
  void ignore_wrong_lengths();
  /// It sends nothing that is asked for on the bus. The identifiers of what it sends say so in bit 30, and it
  /// refuses those that do not. At first it takes either.
  void refuse_remote_requests();
  /// Process data `number` is sent only for a change of those of its objects whose bit is set in `objects`
  /// (bit 0: the first mapped). At first a change of any object sends it.
  void set_triggers(int number, std::uint8_t objects);

  void raise(const Emergency& emergency);
  void go_silent(bool silent);

  /// The node refuses to read or write this object, as if it had none.
  void refuse(std::uint16_t index, std::uint8_t sub_index, bool refused = true);
  /// The same for another reason; Abort::timed_out leaves the master without an answer.
  void refuse_with(std::uint16_t index, std::uint8_t sub_index, Abort reason);

  struct Write {
    std::uint16_t index = 0;
    std::uint8_t sub_index = 0;
    std::size_t size = 0;     ///< in bytes
    std::uint32_t value = 0;  ///< of the first four

    friend bool operator==(const Write&, const Write&) = default;
  };
  /// The objects that a master has written since the last call, in order, those that were refused too. Only
  /// the latest 4096 are kept.
  [[nodiscard]] std::vector<Write> take_writes();

 protected:
  /// The device's own work, once in every run(). No lock is held.
  virtual void work() {}
  /// After the command reset_node, and before the node boots again. No lock is held.
  virtual void reset() {}
  /// True while the device keeps its master's orders: it is operational, and its cable was pulled less than
  /// 2.1 s ago, if at all. By then the master has missed the node, so no output changes behind its back.
  [[nodiscard]] bool keeps_orders() const;

  struct Transfer {
    std::uint16_t index = 0;
    std::uint8_t sub_index = 0;
    std::optional<std::span<const std::uint8_t>> written{};  ///< none: the master reads
  };
  /// Sees each object transfer of a master before the dictionary does, and may refuse it. No lock is held.
  [[nodiscard]] virtual Abort admit(const Transfer&) { return Abort::none; }

 private:
  struct Object {
    Bytes value;
    Access access = Access::read_write;
    bool any_length = false;
    WriteHook on_write;
    ReadHook on_read;
  };
  struct Accepted {
    std::uint16_t first;
    std::uint16_t last;
    std::size_t size;
  };
  enum class Direction : std::uint16_t { received = 0x1400, sent = 0x1800 };  ///< communication objects begin
  struct MappedObject {
    Object* object = nullptr;
    std::uint16_t index = 0;
    std::uint8_t sub_index = 0;
    std::size_t size = 0;
  };
  struct Channel {
    std::vector<MappedObject> objects;
    std::uint8_t triggers = 0xff;
    ProcessData last;
    bool ever_sent = false;
    std::int64_t sent_at = 0;  ///< on plat::ticks()
    bool had_misfit = false;   ///< the last message received had not the size of the mapping

    [[nodiscard]] std::size_t size() const;

    // Copies of its parameters, which every run() needs. Times are in ticks.
    bool event_driven = false;  ///< and in use
    std::int64_t inhibit_time = 0;
    std::int64_t event_timer = 0;
  };
  using Channels = std::array<Channel, max_process_data>;

  [[nodiscard]] std::uint32_t identifier(Direction direction, int number) const;

  // Models ask for many numbers in every pass: these two take no memory.
  [[nodiscard]] std::uint64_t get_number(std::uint16_t index, std::uint8_t sub_index) const;
  void set_number(std::uint16_t index, std::uint8_t sub_index, std::uint64_t number, std::size_t size);

  // These want mutex_ held.
  /// Makes an object that does not exist.
  [[nodiscard]] Object& to_change(std::uint16_t index, std::uint8_t sub_index);
  [[nodiscard]] Object* find(std::uint16_t index, std::uint8_t sub_index);
  [[nodiscard]] Object* find_or_accept(std::uint16_t index, std::uint8_t sub_index);
  [[nodiscard]] bool is_answering() const;
  [[nodiscard]] std::uint32_t parameter(Direction direction, std::size_t channel, std::uint8_t sub_index);
  [[nodiscard]] bool in_use(Direction direction, std::size_t channel);
  [[nodiscard]] ProcessData pack(std::size_t channel) const;
  void read_timing();
  [[nodiscard]] static bool is_due(const Channel& channel, const ProcessData& data);
  [[nodiscard]] static bool is_triggered(const Channel& channel, const ProcessData& data);
  [[nodiscard]] Abort map(Direction direction, std::size_t channel, std::size_t count);
  /// Whether a master may write this into the set-up of process data now.
  [[nodiscard]] Abort admit_set_up(std::uint16_t index, std::uint8_t sub_index,
                                   std::span<const std::uint8_t> value);
  void tell(const Emergency& emergency);
  void boot_within(std::chrono::milliseconds time);
  [[nodiscard]] bool has_booted() const;

  /// Whether the node answers, and its model admits the transfer.
  [[nodiscard]] Abort begin(const Transfer& transfer);
  /// Lets the object's hook look at the value, then stores it.
  Abort store(std::uint16_t index, std::uint8_t sub_index, Bytes value);
  void define_channel(Direction direction, int number, std::uint16_t identifier,
                      std::initializer_list<Mapped> objects);

  const int id_;
  const std::chrono::milliseconds boot_time_;
  mutable std::mutex mutex_;
  std::map<std::pair<std::uint16_t, std::uint8_t>, Object> objects_;  ///< grows only: mapping points into it
  std::vector<Accepted> accepted_;
  std::map<std::pair<std::uint16_t, std::uint8_t>, Abort> refused_;
  std::deque<Write> writes_;
  Channels received_;
  Channels sent_;
  std::vector<Emergency> emergencies_;
  NodeState state_ = NodeState::booting;
  /// When it has booted: on the program's clock, which a test may hold, or in real time, whatever comes
  /// first.
  std::int64_t boot_ends_ = 0;
  std::chrono::steady_clock::time_point boot_ends_really_;
  bool silent_ = false;
  std::int64_t silent_since_ms_ = 0;
  bool ignores_wrong_lengths_ = false;
  bool refuses_remote_requests_ = false;
  bool timing_changed_ = true;  ///< since read_timing()
};

}  // namespace sim
