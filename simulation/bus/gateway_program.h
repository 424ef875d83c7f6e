#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "simulation/bus/function_blocks.h"
#include "simulation/bus/node.h"
#include "simulation/bus/process_image.h"

namespace sim {

/// The versions of the firmware in a gateway's processor and in its CAN controller. The machine's program
/// never updates version 9999.
struct GatewayVersions {
  int cpu = 9999;
  int can = 9999;
};

/// A node behind a gateway.
struct GatewayNode {
  int line = 0;  ///< CAN line 0, 1 or 3; an address in the machine's program can name no other line
  std::shared_ptr<Node> node;
};

/// The program that runs on a simulated gateway after each of its starts. It carries out the commands of the
/// machine's program, passes process data on in both directions, watches over the nodes and runs the function
/// blocks. When the machine's program falls silent, the nodes stop what they do.
///
/// This class knows no sockets: Gateway hands over what arrives, and sends what run() returns. The messages
/// are those that frameworklib/automation/gateway/gateway_wire.h describes byte by byte, for the other side
/// of the connection. One thread may call execute() and take_heartbeat() while others call take() and run().
class GatewayProgram {
 public:
  static constexpr std::size_t block_size = 64;  ///< bytes of a command, and of its reply
  using Block = std::array<std::uint8_t, block_size>;
  static constexpr std::size_t record_size = 16;  ///< bytes of a record with process data
  using Record = std::array<std::uint8_t, record_size>;

  /// The codes of the commands.
  enum Command : std::uint32_t {
    get_version = 0,
    configure_node = 1,       ///< tells the gateway of a node, and how to watch over the node
    write_object = 2,         ///< writes an object of a node or function block
    read_object = 3,          ///< reads an object of a node or function block
    set_operational = 4,      ///< starts the nodes and their process data
    reinitialise = 5,         ///< forgets all that was configured, and resets the nodes' communication
    configuration_done = 6,   ///< says that the gateway has been told of all nodes
    get_status = 7,           ///< asks for the general status, and whether a line has a failure
    get_error_details = 8,    ///< asks what the failure on a line is
    map_input = 10,           ///< chooses process data that the gateway reports to the machine's program
    watchdog = 13,            ///< the heartbeat of the machine's program
    configure_lines = 15,     ///< tells which CAN lines are in use, and their bit rates
    reset_board = 16,         ///< ends this program, so that the boot loader runs
    new_function_block = 18,  ///< creates a function block
    stop_connection = 25,     ///< says that the machine's program will disconnect
    map_output = 26,          ///< copies a function block's result into process data for a node
  };

  /// `resets` tells how often such a program has started on this gateway before.
  GatewayProgram(std::vector<GatewayNode> nodes, GatewayVersions versions, int resets);

  /// Carries out a command and returns the reply. Byte 0 of the reply is 0 when the command was done, and 1
  /// when it has failed.
  [[nodiscard]] Block execute(const Block& command);
  /// Takes a heartbeat of the machine's program, which is the command `watchdog` and has no reply. The
  /// heartbeat tells how long the next one may take, or that there will be none.
  void take_heartbeat(const Block& heartbeat);
  /// Takes process data for a node or a function block, as the machine's program sends them. They take
  /// effect with the next run(), or with the start of the nodes.
  void take(const Record& record);
  /// Does one pass of the program's work. To be called about every millisecond. Returns the packets to send
  /// to the machine's program.
  [[nodiscard]] Bytes run();
  /// Takes the nodes out of operation. To be called when the machine's program has gone.
  void stop();

 private:
  /// A node that the gateway has been told of, and what the gateway has seen of it.
  struct Watch {
    int line = 0;
    int node = 0;
    /// Milliseconds after which a silent node has failed; 0: the gateway does not watch over the node.
    std::int64_t life_time_ms = 0;
    std::int64_t silent_since_ms = 0;  ///< on plat::ticks_ms(); 0: the node is not silent
    bool failed = false;               ///< true once the node's failure has been reported
  };
  /// How long the machine's program has been silent. Each pass of the gateway adds the time since the pass
  /// before, but 20 ms at most. The program's clock and the real clock both measure this time, and the
  /// shorter result counts. So neither a stall of the computer nor a clock that a test holds or hurries looks
  /// like a silence.
  struct Silence {
    std::int64_t limit_ms = 0;   ///< The silence must not last so long; 0: there is no limit.
    double ms = 0;               ///< time since the last heartbeat
    std::int64_t last_pass = 0;  ///< on plat::ticks()
    std::chrono::steady_clock::time_point last_pass_really;
  };
  /// What went wrong on a CAN line. When a node could not be reached, only level 2 is set, and tells why.
  /// When a running node has failed, level 1 says so, and level 3 tells how. The machine's program can ask
  /// for this when the status of the line shows a failure.
  struct Failure {
    std::uint32_t level1 = 0, level2 = 0, level3 = 0;
    int node = 0;  ///< id of the node that has failed
  };
  /// Process data that the machine's program wants to be told of.
  struct MappedInput {
    bool enabled = false;
    /// Names the process data. As its `number`, 255 stands for all process data of the node, or for all words
    /// of the function block.
    ImageObject object;
    bool results = false;  ///< true for the results of a function block, false for its inputs
    // The members from here on are only for a function block.
    std::int64_t period_ms = 0;  ///< least time between two reports
    std::int64_t told_ms = 0;    ///< time of the last report
    Bytes told{};                ///< words of the last report
  };
  /// Process data on their way to a node.
  struct Output {
    ImageObject object;
    std::uint64_t value = 0;
  };
  /// The general status of the gateway and its lines, as the reply to the command get_status tells it.
  enum Status : std::uint8_t {
    status_ok = 0,            ///< the nodes were started
    status_error = 1,         ///< a node is missing or has failed
    status_initialising = 2,  ///< the gateway is not configured yet, or a node still boots
    status_ready = 3,         ///< all configured nodes are there, but they were not started yet
  };

  /// Returns null when the gateway does not have the node.
  [[nodiscard]] Node* find(int line, int node) const;
  /// Like find(), but first waits a moment for a node that boots, so that it can carry out a command.
  [[nodiscard]] Node* find_booted(int line, int node) const;
  /// Returns true when at least one node on the line is not silent.
  [[nodiscard]] bool line_answers(int line) const;
  /// Gives this command to all nodes.
  void command_nodes(NodeCommand command);

  // The functions from here to add_input() carry out commands, or a part of one. When such a function returns
  // false, the command has failed.
  /// Reads an object of a node or function block, and puts its value into the reply.
  [[nodiscard]] bool read_node_object(const Block& command, Block& reply);
  /// Writes an object of a node or function block.
  [[nodiscard]] bool write_node_object(const Block& command);
  /// Notes a failure of a CAN line: this node on the line has not answered.
  void note_silent_node(int line, int node);
  /// Notes a node that the gateway is told of, and for how long the node may be silent. Returns false when
  /// the node's CAN line is neither line 0 nor line 1, or not in use.
  [[nodiscard]] bool add_watch(const Block& command);
  /// Notes which CAN lines are in use. Returns false when a line cannot have the wanted bit rate.
  [[nodiscard]] bool use_lines(const Block& command);
  /// Starts all nodes, so that they exchange process data from now on.
  void start_nodes();
  /// Forgets all that the machine's program has configured, and resets the nodes' communication. The
  /// machine's program asks for this before it configures the gateway anew.
  void forget_configuration();
  /// Looks whether all nodes are there that the gateway has been told of. A missing node shows in the status.
  /// Returns false only when nobody at all answers on the line of a missing node.
  [[nodiscard]] bool check_configuration();
  /// Puts the general status into the reply, and whether lines 0 and 1 have a failure.
  void tell_status(Block& reply);
  /// Puts into the reply what has failed on a CAN line, and forgets the failure. Returns false for a line
  /// that the gateway does not watch over.
  [[nodiscard]] bool tell_failure(const Block& command, Block& reply);
  /// Notes process data that the gateway has to report to the machine's program from now on, or no longer.
  [[nodiscard]] bool add_input(const Block& command);

  // Whoever calls one of the functions from here to append() must hold mutex_.
  /// Returns true when the machine's program has been silent for too long. To be called once in each pass.
  [[nodiscard]] bool misses_heartbeat();
  /// Reports a node once when it has been silent for its life time. To be called in each pass while
  /// `operational_` is true, but not for a node whose life time is 0. `silent` tells whether the node is
  /// silent now.
  void supervise(Watch& watch, bool silent);
  // The functions from here to append() write messages for the machine's program, which run() returns at its
  // end.
  /// Reports that a node has failed, and notes the failure for tell_failure(). `level3` tells how the node
  /// has failed.
  void report_failure(const Watch& watch, std::uint32_t level3);
  /// Reports process data that a node has sent, if the machine's program has asked for them by map_input.
  void report_process_data(const ImageObject& object, std::uint64_t value);
  /// Passes a node's emergency message on to the machine's program.
  void report_emergency(int line, int node, const Emergency& emergency);
  /// Reports the inputs and results of function blocks that have changed, if the machine's program has asked
  /// for them by map_input.
  void report_blocks();
  /// Reports that the gateway lives, with figures about its load.
  void report_heartbeat();
  /// Reports that the gateway misses the heartbeat of the machine's program.
  void report_missed_heartbeat();
  /// Appends a message to the last packet, or begins a new packet when the last one has no room for it.
  void append(const Bytes& message);

  const std::vector<GatewayNode> nodes_;
  const GatewayVersions versions_;
  const int resets_;

  std::mutex mutex_;  ///< guards all that follows; not held while a node works
  std::vector<Watch> watches_;
  ProcessImage image_;
  FunctionBlocks blocks_{image_};
  std::set<ImageObject> outputs_;  ///< all process data for nodes that have got a value so far
  std::vector<Output> due_;        ///< values that go to their nodes in the next pass, in their order
  std::vector<MappedInput> inputs_;
  // These two arrays have one entry for CAN line 0 and one for line 1.
  std::array<bool, 2> line_in_use_{};
  std::array<std::optional<Failure>, 2> failures_;
  Status status_ = status_initialising;
  Silence silence_;
  bool operational_ = false;  ///< true while the nodes exchange process data

  Bytes packets_;                ///< what the next run() returns
  std::size_t last_packet_ = 0;  ///< where the last packet begins in `packets_`
  // Figures for the gateway's own heartbeat. The arrays have one entry for CAN line 0 and one for line 1.
  std::chrono::steady_clock::time_point heartbeat_due_;
  std::array<std::uint32_t, 2> messages_{};      ///< process data messages since the last heartbeat
  std::array<std::uint32_t, 2> highest_rate_{};  ///< messages per second
  std::uint32_t loop_us_ = 0;                    ///< duration of the last pass
  std::uint32_t longest_loop_us_ = 0;
};

}  // namespace sim
