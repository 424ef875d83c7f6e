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

/// Firmware versions of a gateway's processor and of its CAN controller. 9999 is never updated.
struct GatewayVersions {
  int cpu = 9999;
  int can = 9999;
};

struct GatewayNode {
  int line = 0;  ///< CAN line 0, 1 or 3
  std::shared_ptr<Node> node;
};

/// What runs on a gateway after each of its starts: it answers commands, passes process data on in both
/// directions, watches over the nodes and runs the function blocks. When the machine's program falls silent,
/// it takes the nodes down. It knows no sockets. One thread may call execute() and hear_program() while
/// others call take() and run().
class GatewayProgram {
 public:
  static constexpr std::size_t block_size = 64;  ///< of a command, and of its reply
  using Block = std::array<std::uint8_t, block_size>;
  static constexpr std::size_t record_size = 16;  ///< of process data from the machine's program
  using Record = std::array<std::uint8_t, record_size>;

  enum Command : std::uint32_t {
    get_version = 0,
    configure_node = 1,
    write_object = 2,
    read_object = 3,
    set_operational = 4,
    reinitialise = 5,
    configuration_done = 6,
    get_status = 7,
    get_error_details = 8,
    map_input = 10,
    watchdog = 13,
    configure_lines = 15,
    reset_board = 16,
    new_function_block = 18,
    stop_connection = 25,
    map_output = 26,
  };

  GatewayProgram(std::vector<GatewayNode> nodes, GatewayVersions versions, int resets);

  /// The reply to a command; byte 0 is 0 when it was done.
  [[nodiscard]] Block execute(const Block& command);
  /// A heartbeat of the machine's program: the command `watchdog`, which has no reply. It tells how long the
  /// next one may take, or that there will be none.
  void hear_program(const Block& heartbeat);
  /// Process data for a node or a function block. It counts from the next run().
  void take(const Record& record);
  /// One pass of the program, about every millisecond. Returns the packets for the machine's program.
  [[nodiscard]] Bytes run();
  /// The machine's program has gone: the nodes stop what they do.
  void stop();

 private:
  /// A node as it was configured, and what the gateway has seen of it.
  struct Watch {
    int line = 0;
    int node = 0;
    std::int64_t life_time_ms = 0;     ///< silence that counts as a failure; 0: nobody watches
    std::int64_t silent_since_ms = 0;  ///< on plat::ticks_ms(); 0: it answers
    bool failed = false;
  };
  /// How long the machine's program has been silent. Only the time of the gateway's own passes counts, on the
  /// slower of the program's clock and the real one: neither a stall of the computer nor a clock that a test
  /// holds or hurries is a silence.
  struct Silence {
    std::int64_t limit_ms = 0;  ///< 0: nobody listens
    double ms = 0;
    std::int64_t last_pass = 0;  ///< on plat::ticks()
    std::chrono::steady_clock::time_point last_pass_really;
  };
  /// What a master may ask for once a line says that something went wrong.
  struct Failure {
    std::uint32_t level1 = 0, level2 = 0, level3 = 0;
    int node = 0;
  };
  /// Process data that the machine's program wants to hear of.
  struct MappedInput {
    bool enabled = false;
    ImageObject object;    ///< number 255: every one
    bool results = false;  ///< of a function block, not its inputs
    std::int64_t period_ms = 0;
    std::int64_t told_ms = 0;
    Bytes told{};  ///< a function block's words
  };
  struct Output {
    ImageObject object;
    std::uint64_t value = 0;
  };
  enum Status : std::uint8_t { status_ok = 0, status_error = 1, status_initialising = 2, status_ready = 3 };

  /// Null when there is none.
  [[nodiscard]] Node* find(int line, int node) const;
  /// For commands: a node that boots is asked again for a moment.
  [[nodiscard]] Node* find_booted(int line, int node) const;
  [[nodiscard]] bool line_answers(int line) const;
  void command_nodes(NodeCommand command);

  [[nodiscard]] bool read_node_object(const Block& command, Block& reply);
  [[nodiscard]] bool write_node_object(const Block& command);
  void note_silent_node(int line, int node);
  [[nodiscard]] bool add_watch(const Block& command);
  [[nodiscard]] bool use_lines(const Block& command);
  void start_nodes();
  void forget_configuration();
  /// A node that is missing only shows in the status. False when a whole line is dead.
  [[nodiscard]] bool check_configuration();
  void tell_status(Block& reply);
  [[nodiscard]] bool tell_failure(const Block& command, Block& reply);
  [[nodiscard]] bool add_input(const Block& command);

  // These want mutex_ held.
  /// Whether the machine's program has been silent for too long. Once in each pass.
  [[nodiscard]] bool misses_program();
  void supervise(Watch& watch, bool silent);
  void report_failure(const Watch& watch, std::uint32_t level3);
  void report_process_data(const ImageObject& object, std::uint64_t value);
  void report_emergency(int line, int node, const Emergency& emergency);
  void report_blocks();
  void report_heartbeat();
  void report_lost_program();
  void append(const Bytes& message);

  const std::vector<GatewayNode> nodes_;
  const GatewayVersions versions_;
  const int resets_;

  std::mutex mutex_;  ///< guards all that follows; not held while a node works
  std::vector<Watch> watches_;
  ProcessImage image_;
  FunctionBlocks blocks_{image_};
  std::set<ImageObject> outputs_;  ///< what the machine's program has written for nodes
  std::vector<Output> due_;        ///< go to their nodes in the next pass, each value of its own
  std::vector<MappedInput> inputs_;
  std::array<bool, 2> line_in_use_{};
  std::array<std::optional<Failure>, 2> failures_;
  Status status_ = status_initialising;
  Silence silence_;
  bool operational_ = false;

  Bytes packets_;
  std::size_t last_packet_ = 0;  ///< where the one begins that still grows
  std::chrono::steady_clock::time_point heartbeat_due_;
  std::array<std::uint32_t, 2> messages_{};  ///< on each line since the last heartbeat
  std::array<std::uint32_t, 2> highest_rate_{};
  std::uint32_t loop_us_ = 0;
  std::uint32_t longest_loop_us_ = 0;
};

}  // namespace sim
