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

/// Simulated field devices. They follow the protocols of the real devices. They use none of the program's
/// drivers and bus code, which are tested with them.
namespace sim {

/// The bytes of a message, or of an object, which is a value that a master can read or write in a device.
/// Numbers are stored with their lowest byte first.
using Bytes = std::vector<std::uint8_t>;

/// Returns the bytes of a number, lowest byte first.
template <std::integral T>
[[nodiscard]] Bytes to_bytes(T number) {
  Bytes bytes(sizeof number);
  for (auto& byte : bytes) {
    byte = static_cast<std::uint8_t>(number);
    number = static_cast<T>(static_cast<std::uint64_t>(number) >> 8);
  }
  return bytes;
}
/// Returns the characters of a text, without a final 0.
[[nodiscard]] Bytes to_bytes(std::string_view text);

/// Returns the number at the beginning of `bytes`, which hold its lowest byte first. Missing bytes count as
/// 0.
template <std::integral T>
[[nodiscard]] T to_number(std::span<const std::uint8_t> bytes) {
  std::uint64_t number = 0;
  for (std::size_t i = 0; i < sizeof(T) && i < bytes.size(); ++i) number |= std::uint64_t{bytes[i]} << 8 * i;
  return static_cast<T>(number);
}

/// The reason why a node refuses to read or write an object; `none` when it does not refuse. The values are
/// the abort codes of CANopen.
enum class Abort : std::uint32_t {
  none = 0,
  timed_out = 0x0504'0000,  ///< The node does not answer at all.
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

/// The state of a node on its network. In the states `pre_operational` and `operational` a master can read
/// and write the node's objects. Process data go to and fro only in the state `operational`. The values are
/// those by which a node tells its master the state, in heartbeat and guarding messages.
enum class NodeState : std::uint8_t { booting = 0, stopped = 4, operational = 5, pre_operational = 127 };

/// The commands by which a master changes the state of its nodes (network management). The values are the
/// codes of the commands on the bus.
enum class NodeCommand : std::uint8_t {
  start = 1,
  stop = 2,
  enter_pre_operational = 128,
  reset_node = 129,           ///< restarts the whole device
  reset_communication = 130,  ///< restarts only the node's part in the network
};

/// The message by which a node tells its master of an error. A message with code 0 says that an error is
/// over.
struct Emergency {
  std::uint16_t code = 0;
  /// The new value of the node's error register (object 0x1001). Its bits name the kinds of errors that the
  /// node has.
  std::uint8_t error_register = 0;
  /// Details, which each brand of device defines for itself.
  std::array<std::uint8_t, 5> data{};

  friend bool operator==(const Emergency&, const Emergency&) = default;
};

/// The value of a process data object: up to 8 bytes that a node sends, or gets, in a single message. The
/// bytes from `size` on are 0.
struct ProcessData {
  std::array<std::uint8_t, 8> bytes{};
  std::size_t size = 0;

  friend bool operator==(const ProcessData&, const ProcessData&) = default;
};

/// The identifiers of two CAN messages that carry process data with the same number, from 1 to 8: `sent` is
/// for the message that a node sends, `received` for the message that it receives. The node's id still has to
/// be added to both.
struct Identifiers {
  std::uint16_t sent = 0;
  std::uint16_t received = 0;
};
/// The usual identifiers of process data 1 to 8. The maker of a device, or its master, may have chosen
/// others.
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

/// Receives what a node reports by itself. Node::run() calls these functions on its caller's thread, and
/// holds no lock of the node meanwhile.
class NodeListener {
 public:
  virtual ~NodeListener() = default;

  /// Called when the node has booted. Its master can reach it from now on.
  virtual void on_boot_up() = 0;
  /// Called when the node sends its process data `number`, from 1 to 8.
  virtual void on_process_data(int number, const ProcessData& data) = 0;
  virtual void on_emergency(const Emergency& emergency) = 0;
};

/// A simulated field device, with its objects, its state on the network, its process data and its
/// emergencies. A node has neither a bus nor a thread. A transport, such as CanNodes or Gateway, puts the
/// node on a network: the transport hands over what a master asks and sends, and calls run() about once a
/// millisecond, so that the device works. Any thread may use a node.
///
/// A master reads and writes objects by their index and sub-index. The objects from 0x1400, 0x1600, 0x1800
/// and 0x1A00 on set up the process data: under which identifier they are sent, when, and which objects they
/// carry. As in a real device, a master first switches process data off, then sets them up, and switches them
/// on again. While process data are on, the node refuses another identifier, another mapping, and another
/// inhibit time, which is the least time between two messages.
///
/// A new node behaves as if its power had long been on, so its first run() ends its boot. After the command
/// reset_node the boot takes `Pace::boot` milliseconds. A Pace (pace.h) says how slow simulated devices are.
class Node {
 public:
  static constexpr int max_process_data = 8;  ///< Process data have the numbers 1 to 8 in each direction.

  explicit Node(int id);
  virtual ~Node() = default;
  Node(const Node&) = delete;
  Node& operator=(const Node&) = delete;

  // The functions from here to run() are for the transport, which puts the node on a network.

  [[nodiscard]] int id() const { return id_; }
  [[nodiscard]] NodeState state() const;
  /// Returns true while the device is silent, as with a pulled cable. The transport must then give the master
  /// no answer at all. For a silent node, read() and write() return Abort::timed_out. They also do so while
  /// the node boots or is stopped.
  [[nodiscard]] bool is_silent() const;
  /// Changes the node's state as a command of the master demands. With `reset_node` the device itself also
  /// restarts. A silent node does not hear the command. Unlike a real node, this one also obeys while it
  /// boots: `start`, `stop` and `enter_pre_operational` end its boot, and on_boot_up() is not called.
  void command(NodeCommand command);

  /// What a master gets when it reads an object: the value, or the reason why the node refuses it.
  struct Reading {
    Abort abort = Abort::none;
    Bytes value;
  };
  /// Reads an object for a master. The node first checks whether the master may do so. Then the object's
  /// hook, if there is one, may change the value that the master gets.
  [[nodiscard]] Reading read(std::uint16_t index, std::uint8_t sub_index);
  /// Writes an object for a master. The node first checks whether the master may do so. Then the object's
  /// hook, if there is one, may change or refuse the value. Returns Abort::none when the value is stored, and
  /// otherwise the reason why the node refuses it.
  [[nodiscard]] Abort write(std::uint16_t index, std::uint8_t sub_index, std::span<const std::uint8_t> value);

  /// Returns the identifier under which the node at present sends process data `number` (1 to 8), or receives
  /// them from its master. The node's id is already added.
  [[nodiscard]] std::uint32_t sent_identifier(int number) const {
    return identifier(Direction::sent, number);
  }
  [[nodiscard]] std::uint32_t received_identifier(int number) const {
    return identifier(Direction::received, number);
  }
  /// Returns how many bytes the node expects in the process data `number` that it receives.
  [[nodiscard]] std::size_t received_size(int number) const;
  /// Hands the node process data `number` from its master. The node takes them only while it is operational
  /// and these process data are on. It drops a message that is too short, and takes the beginning of a
  /// message that is too long. A message of a wrong length also causes an emergency, unless the message
  /// before it had a wrong length too, or ignore_wrong_lengths() was called.
  void receive(int number, std::span<const std::uint8_t> data);
  /// Returns the present value of the process data `number` that the node sends. The transport needs this
  /// value when a master asks for the data, or sends a sync message, at which nodes send some of their
  /// process data. The size is 0 when the node has nothing to send, because the process data are off, or the
  /// node is silent or not operational.
  [[nodiscard]] ProcessData process_data(int number);

  /// Lets the device work, then tells `listener` what the node has to say: that it has booted, its
  /// emergencies, and the process data that are due. A silent node says nothing, and its emergencies are
  /// lost. Only one thread at a time may call.
  ///
  /// Only process data with transmission type 254 or 255 become due here. All others wait for a sync message
  /// or a question of the master. An operational node sends process data of these two types once after each
  /// command of its master. Later it sends them when they have changed, or when nothing was sent for the time
  /// of their event timer, but not before their inhibit time has passed since the last message.
  void run(NodeListener& listener);

  // The functions from here on are for the device's model, and for tests that play with it.

  /// What a master may do with an object.
  enum class Access { read_write, read_only, write_only };
  /// Sets an object's value and access. Makes the object if the node does not have it.
  void define(std::uint16_t index, std::uint8_t sub_index, Bytes value, Access access = Access::read_write);
  /// Lets a master write and read any object from index `first` to `last`. These objects are parameters that
  /// have no effect in the simulation. An object that was not yet written reads as `size` zero bytes.
  void accept_parameters(std::uint16_t first, std::uint16_t last, std::size_t size = 4);

  /// A hook is a function that the node calls for one of its objects. A write hook gets each value that a
  /// master writes, by an object transfer or in process data, when the node has accepted the value but not
  /// yet stored it. The hook may change the value, or refuse it by returning a reason. The node holds no lock
  /// meanwhile.
  using WriteHook = std::function<Abort(Bytes& value)>;
  void on_write(std::uint16_t index, std::uint8_t sub_index, WriteHook hook);
  /// A read hook gets the stored value when a master reads the object, and returns the value that the master
  /// gets. Process data carry the stored value itself. The node holds no lock meanwhile.
  using ReadHook = std::function<Bytes(Bytes stored)>;
  void on_read(std::uint16_t index, std::uint8_t sub_index, ReadHook hook);

  /// Returns the stored value of an object, also of one that no master may read, and calls no hook. The value
  /// is empty when the node does not have the object.
  [[nodiscard]] Bytes value(std::uint16_t index, std::uint8_t sub_index = 0) const;
  /// Returns the stored value as a number, which is 0 when the node does not have the object.
  template <std::integral T>
  [[nodiscard]] T get(std::uint16_t index, std::uint8_t sub_index = 0) const {
    return static_cast<T>(get_number(index, sub_index));
  }
  /// Stores the value of an object, also of one that no master may write, and calls no hook. Makes the object
  /// if the node does not have it.
  void set(std::uint16_t index, std::uint8_t sub_index, Bytes value);
  template <std::integral T>
  void set(std::uint16_t index, std::uint8_t sub_index, T number) {
    set_number(index, sub_index, static_cast<std::uint64_t>(number), sizeof number);
  }

  /// An object that process data carry.
  struct Mapped {
    std::uint16_t index = 0;
    std::uint8_t sub_index = 0;
    std::uint8_t bits = 0;  ///< size of the object in bits: 8, 16 and so on, up to 64
  };
  /// Defines the process data `number` (1 to 8) that the node sends, or that it receives, and the objects
  /// that they carry. `identifier` is that of the CAN message, without the node's id, which the node adds.
  void map_sent(int number, std::uint16_t identifier, std::initializer_list<Mapped> objects);
  void map_received(int number, std::uint16_t identifier, std::initializer_list<Mapped> objects);

  /// From now on the node raises no emergency when it receives process data that are longer or shorter than
  /// the objects that they carry.
  void ignore_wrong_lengths();
  /// Makes the node insist that no master asks for its process data on the bus. Bit 30 of an identifier
  /// forbids a master to ask. So the identifiers of all process data that the node sends get this bit now,
  /// and from now on the node refuses an identifier without it. A new node accepts identifiers with and
  /// without the bit.
  void refuse_remote_requests();
  /// Chooses the objects whose changes make the node send process data `number`. Bit 0 of `objects` stands
  /// for the first object that these process data carry. Until this function is called, a change of any of
  /// these objects makes the node send.
  void set_triggers(int number, std::uint8_t objects);

  /// Notes an emergency, which the next run() reports.
  void raise(const Emergency& emergency);
  /// Cuts the node off from its network, as by a pulled cable, or connects it again. The device itself goes
  /// on working.
  void go_silent(bool silent);

  /// Makes the node refuse to read or write this object, as if the node did not have it. `refused` = false
  /// ends that.
  void refuse(std::uint16_t index, std::uint8_t sub_index, bool refused = true);
  /// Like refuse(), but with any reason. Abort::timed_out leaves the master without an answer, and
  /// Abort::none ends the refusal.
  void refuse_with(std::uint16_t index, std::uint8_t sub_index, Abort reason);

  /// One write of a master, noted for tests.
  struct Write {
    std::uint16_t index = 0;
    std::uint8_t sub_index = 0;
    std::size_t size = 0;     ///< bytes written
    std::uint32_t value = 0;  ///< the first four bytes as a number

    friend bool operator==(const Write&, const Write&) = default;
  };
  /// Returns what a master has written into objects since the last call, in order, also what the node
  /// refused. But what a master writes while the node is silent, stopped or booting is not noted. Only the
  /// latest 4096 writes are kept. Process data don't count as writes.
  [[nodiscard]] std::vector<Write> take_writes();

 protected:
  /// Does the device's own work, such as moving its motor. Each run() calls this function once, and holds no
  /// lock of the node meanwhile.
  virtual void work() {}
  /// Puts the device's model into the state after a restart. The command reset_node calls this function
  /// before the node boots again, and holds no lock of the node meanwhile.
  virtual void reset() {}
  /// Returns true while the device still follows the orders that its master has sent. It no longer does so
  /// when the node has left the operational state, or has been silent for 2.1 s. A gateway reports a silent
  /// node to the program before these 2.1 s are over, so the program knows of the fault before an output
  /// changes.
  [[nodiscard]] bool keeps_orders() const;

  /// An attempt of a master to read or write an object.
  struct Transfer {
    std::uint16_t index = 0;
    std::uint8_t sub_index = 0;
    std::optional<std::span<const std::uint8_t>> written{};  ///< the new value; nothing when the master reads
  };
  /// Returns Abort::none when the device allows this transfer, or else its reason to refuse it. The node
  /// calls this function before it looks for the object, and holds no lock meanwhile.
  [[nodiscard]] virtual Abort admit(const Transfer&) { return Abort::none; }

 private:
  struct Object {
    Bytes value;
    Access access = Access::read_write;
    bool any_length = false;  ///< true when a master may write a longer or shorter value than the present one
    WriteHook on_write;
    ReadHook on_read;
  };
  /// A range of indexes that accept_parameters() was called with.
  struct Accepted {
    std::uint16_t first;
    std::uint16_t last;
    std::size_t size;  ///< bytes of an object that was not yet written
  };
  /// The direction of process data, as the node sees it. The value is the index of the object that holds the
  /// parameters of the first process data in this direction.
  enum class Direction : std::uint16_t { received = 0x1400, sent = 0x1800 };
  /// An object that process data carry, with its place in `objects_`.
  struct MappedObject {
    Object* object = nullptr;
    std::uint16_t index = 0;
    std::uint8_t sub_index = 0;
    std::size_t size = 0;  ///< bytes
  };
  /// One process data object in one direction. Private functions take the number of a channel, which counts
  /// from 0: channel 0 carries process data 1.
  struct Channel {
    std::vector<MappedObject> objects;
    std::uint8_t triggers = 0xff;  ///< bit n: a change of objects[n] makes the node send
    ProcessData last;              ///< the data that were sent last
    /// True once the data were sent. Each command of the master and each new mapping sets this back to false,
    /// so that run() sends event-driven data once more, even if they have not changed.
    bool ever_sent = false;
    std::int64_t sent_at = 0;  ///< time on plat::ticks() when `last` was sent
    bool had_misfit = false;   ///< true when the last message received had a wrong length

    /// Returns how many bytes the channel's objects have together.
    [[nodiscard]] std::size_t size() const;

    // read_timing() works out the next three members from the parameters in `objects_`, so that not every
    // run() has to look those up. Times are in ticks of plat::ticks().
    bool event_driven = false;      ///< true when the data are on and the node sends them when they change
    std::int64_t inhibit_time = 0;  ///< least time between two messages
    std::int64_t event_timer = 0;   ///< time after which unchanged data are sent again; 0: never
  };
  using Channels = std::array<Channel, max_process_data>;

  /// Returns the identifier of the message that carries process data `number`, from 1 to 8.
  [[nodiscard]] std::uint32_t identifier(Direction direction, int number) const;

  // The next two functions do the work of get() and set() for numbers of any type. The devices' models call
  // them again and again, so they don't copy the value into new memory.
  [[nodiscard]] std::uint64_t get_number(std::uint16_t index, std::uint8_t sub_index) const;
  /// Stores `number` as the value of an object, in `size` bytes with the lowest first.
  void set_number(std::uint16_t index, std::uint8_t sub_index, std::uint64_t number, std::size_t size);

  // Whoever calls one of the functions from here to has_booted() must hold mutex_.
  /// Returns an object whose value the caller is going to change. Makes the object if the node does not have
  /// it.
  [[nodiscard]] Object& to_change(std::uint16_t index, std::uint8_t sub_index);
  /// Returns null when the node does not have the object.
  [[nodiscard]] Object* find(std::uint16_t index, std::uint8_t sub_index);
  /// Returns an object that a master wants to read or write, or that process data shall carry. When the node
  /// does not have the object, makes it if accept_parameters() was called for its index, and otherwise
  /// returns null.
  [[nodiscard]] Object* find_or_accept(std::uint16_t index, std::uint8_t sub_index);
  /// Returns true when a master can reach the node's objects.
  [[nodiscard]] bool is_answering() const;
  /// Returns one of the parameters that set up the channel's process data. `sub_index` says which, such as
  /// the identifier of their message. Returns 0 when the node does not have this parameter.
  [[nodiscard]] std::uint32_t parameter(Direction direction, std::size_t channel, std::uint8_t sub_index);
  /// Returns true when the channel's process data are on and carry something.
  [[nodiscard]] bool in_use(Direction direction, std::size_t channel);
  /// Returns the present value of the process data that the channel sends.
  [[nodiscard]] ProcessData pack(std::size_t channel) const;
  /// Copies into each channel the parameters that say when its process data are sent.
  void read_timing();
  /// Returns true when the channel has to send `data` now. The first data after a master's command or a new
  /// mapping are due at once. Later data are due when is_triggered() finds a change or the event timer has
  /// run out, but not before the inhibit time has passed since the last message.
  [[nodiscard]] static bool is_due(const Channel& channel, const ProcessData& data);
  /// Returns true when one of the objects that set_triggers() has chosen has changed since the channel last
  /// sent its data. `data` holds the present values.
  [[nodiscard]] static bool is_triggered(const Channel& channel, const ProcessData& data);
  /// Puts the first `count` entries of the channel's mapping into force: they name the objects that the
  /// process data carry from now on. When an entry is not valid, returns a reason, and the former mapping
  /// stays in force.
  [[nodiscard]] Abort map(Direction direction, std::size_t channel, std::size_t count);
  /// Checks a master's write into the objects that set up process data: their parameters and their mapping.
  /// Returns a reason when the present state of the process data does not allow the write, such as a new
  /// mapping while they are on, or when `value` is not valid there. Returns Abort::none for all other
  /// objects.
  [[nodiscard]] Abort admit_set_up(std::uint16_t index, std::uint8_t sub_index,
                                   std::span<const std::uint8_t> value);
  /// Notes an emergency for the next run(), and sets the error register.
  void note_emergency(const Emergency& emergency);
  /// Begins a boot that takes `time`.
  void boot_within(std::chrono::milliseconds time);
  [[nodiscard]] bool has_booted() const;

  /// Begins to read or write an object for a master: notes what the master writes, for take_writes(), and
  /// checks whether the transfer may go on. Returns the reason when the node does not answer, or when a test
  /// or the device refuses the transfer, and otherwise Abort::none.
  [[nodiscard]] Abort begin_transfer(const Transfer& transfer);
  /// Stores a new value after the object's hook has seen it. When the value is the number of entries in a
  /// mapping, the mapping also comes into force. Stores nothing and returns a reason when the hook refuses
  /// the value or the mapping is not valid.
  Abort store(std::uint16_t index, std::uint8_t sub_index, Bytes value);
  /// Does the work of map_sent() and map_received(): makes the objects that set up process data `number` (1
  /// to 8), and puts their mapping into force. `identifier` does not yet contain the node's id.
  void define_channel(Direction direction, int number, std::uint16_t identifier,
                      std::initializer_list<Mapped> objects);

  const int id_;
  const std::chrono::milliseconds boot_time_;
  mutable std::mutex mutex_;
  /// All objects by index and sub-index. None is ever removed, because the channels point to them.
  std::map<std::pair<std::uint16_t, std::uint8_t>, Object> objects_;
  std::vector<Accepted> accepted_;
  /// The objects that refuse() and refuse_with() were called for, each with the reason that a master gets.
  /// With Abort::none the object is no longer refused.
  std::map<std::pair<std::uint16_t, std::uint8_t>, Abort> refused_;
  std::deque<Write> writes_;
  Channels received_;
  Channels sent_;
  std::vector<Emergency> emergencies_;
  NodeState state_ = NodeState::booting;
  /// The time at which the node's boot ends, on the program's clock and in real time. The boot is over when
  /// either has come, because a test may hold the program's clock.
  std::int64_t boot_ends_ = 0;
  std::chrono::steady_clock::time_point boot_ends_really_;
  bool silent_ = false;
  std::int64_t silent_since_ms_ = 0;  ///< on plat::ticks_ms()
  bool ignores_wrong_lengths_ = false;
  bool refuses_remote_requests_ = false;
  bool timing_changed_ = true;  ///< true when a parameter may have changed since the last read_timing()
};

}  // namespace sim
