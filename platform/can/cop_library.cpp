#include "platform/can/cop_library.h"

#include <cstring>
#include <system_error>
#include <type_traits>

#include "platform/can/canopen_master.h"

namespace plat::cop {

namespace {

using canopen::Command;
using canopen::Master;
using canopen::Status;
using std::chrono::milliseconds;

/// The speeds in bits per second, in the order of COP_InitInterface's `baud_code`.
constexpr int bit_rates[] = {1'000'000, 800'000, 500'000, 250'000, 125'000};
/// The lowest type of transmission with which a device sends process data by its own decision. With a lower
/// type it waits for a sync message or a request.
constexpr Byte first_event_driven_type = 254;

/// Holds the library's one board, which is the CAN port of the setting `can`, while the board is open. A call
/// shares the board's master, so a release on another thread cannot destroy the master during the call.
class BoardSlot {
 public:
  BoardSlot() = default;
  ~BoardSlot() { release(open_.get().board); }

  /// Opens the board and gives it a number. Throws std::system_error when the CAN port cannot be had.
  Status open(Board& board) {
    // `before` keeps the former master alive until the lock is free again. The master's destructor may wait
    // for a callback, and that callback may itself need the lock to open the board.
    Open before;
    const std::scoped_lock lock(opening_);
    before = open_.get();
    if (before.master && !before.released) return Status::board_in_use;
    auto master = std::make_shared<Master>(CanPort::open_or_throw());
    // Each time the board is opened, it gets the next number from 1 to 0xffff. So a late call with the former
    // number does nothing.
    board = static_cast<Board>(before.board % 0xffff + 1);
    open_.set({board, std::move(master)});
    return Status::ok;
  }

  /// Returns the master of the board, or null when there is no board with this number.
  [[nodiscard]] std::shared_ptr<Master> find(Board board) const {
    return open_.with([&](const Open& open) { return open.board == board ? open.master : nullptr; });
  }

  /// Takes the board off the bus, so that it can be opened again.
  Status release(Board board) {
    const auto master = find(board);
    if (!master) return Status::not_started;
    // A callback that releases the board cannot wait for its own end. The master then stays here, so that a
    // second release from elsewhere can wait for the callback. If no second release comes, the next open()
    // replaces the master.
    const bool no_callback_runs = master->close();
    open_.with([&](Open& open) {
      // During close() another thread may have released the board too, and opened it anew. `open` then stays
      // as it is.
      if (open.board != board) return;
      open.released = true;
      if (no_callback_runs) open.master = nullptr;
    });
    return Status::ok;
  }

 private:
  /// The board that was opened last.
  struct Open {
    Board board = 0;                 ///< the board's number
    std::shared_ptr<Master> master;  ///< null after a release, unless a callback has released the board
    bool released = false;           ///< the board can be opened again
  };

  std::mutex opening_;
  Guarded<Open> open_;
};

BoardSlot& slot() {
  static BoardSlot the_slot;
  return the_slot;
}

Result result_of(Status status) {
  return static_cast<Result>(status);
}

/// Calls `call` with the board's master. The status that `call` returns becomes the result of the library's
/// function. The result is `not_started` when there is no board with this number.
template <class F>
Result on(Board board, F call) {
  const auto master = slot().find(board);
  return result_of(master ? call(*master) : Status::not_started);
}

/// Writes a value to where the caller wants it. The pointer may be null.
template <class T>
void give(void* place, const T& value) {
  if (place) std::memcpy(place, &value, sizeof value);
}

/// Takes the next item out of one of the master's queues of process data, emergencies, events and sync
/// messages, and calls `take` with the item.
template <class T, class F>
Result from_queue(Board board, std::optional<T> (canopen::Inbox::*next)(), F take) {
  return on(board, [&](Master& master) {
    const std::optional<T> item = (master.inbox().*next)();
    if (item) take(*item);
    return item ? Status::ok : Status::queue_empty;
  });
}

// The functions of the library follow. cop_library.h tells more of each. `Ignored` stands for parameters that
// are not used, and whose number depends on the generation of the library.

/// COP_InitBoard: opens the CAN port and writes the handle of the board to `board`. The library has only one
/// board, so it ignores which board the caller wants.
template <class... Ignored>
Result init_board(Board* board, Ignored...) {
  if (!board) return result_of(Status::bad_argument);
  try {
    return result_of(slot().open(*board));
  } catch (const std::system_error& failure) {
    const bool is_busy = failure.code() == std::errc::device_or_resource_busy;
    return result_of(is_busy ? Status::interface_in_use : Status::interface_not_found);
  }
}

Result release_board(Board board) {
  return result_of(slot().release(board));
}

Result init_interface(Board board, Byte, Byte baud_code, Byte node, std::uint16_t heartbeat_ms,
                      std::uint32_t) {
  if (baud_code >= std::size(bit_rates)) return result_of(Status::bad_argument);
  return on(board, [&](Master& master) {
    return master.start({bit_rates[baud_code], node, milliseconds(heartbeat_ms)});
  });
}

/// COP_DefineCallbacks: sets the functions that the library calls when a queue has got something, one for
/// each of the four queues. A callback may be null.
Result define_callbacks(Board board, Callback pdos, Callback emergencies, Callback events, Callback syncs) {
  return on(board, [&](Master& master) {
    // The numbers of the queues begin with 1.
    master.inbox().listen(
        [board, by_queue = std::array{pdos, emergencies, events, syncs}](canopen::Queue queue) {
          if (const Callback callback = by_queue[static_cast<std::size_t>(queue) - 1]) callback(board);
        });
    return Status::ok;
  });
}

/// COP_SetSDOTimeOut and COP_SetCommTimeOut: hand the time-out to the function `set` of the master.
template <void (Master::*set)(milliseconds)>
Result set_time_out(Board board, std::uint16_t ms) {
  if (ms == 0) return result_of(Status::bad_argument);
  return on(board, [&](Master& master) {
    (master.*set)(milliseconds(ms));
    return Status::ok;
  });
}

/// COP_GetStatus: tells whether the master has gone onto the bus, and whether it has lost the bus since.
Result get_status(Board board, Byte* started, Byte* link_down) {
  return on(board, [&](Master& master) {
    const Status status = master.status();
    give(started, Byte{status != Status::not_started});
    give(link_down, Byte{status == Status::link_down});
    return Status::ok;
  });
}

Result add_node(Board board, Byte node, Byte kind, std::uint16_t ms, Byte life_time_factor) {
  const auto how = static_cast<canopen::Supervision::Kind>(kind);
  if (how > canopen::Supervision::Kind::heartbeat) return result_of(Status::bad_argument);
  return on(board, [&](Master& master) {
    return master.add_node(node, {how, milliseconds(ms), life_time_factor});
  });
}

template <Status (Master::*call)(int)>
Result node_call(Board board, Byte node) {
  return on(board, [&](Master& master) { return (master.*call)(node); });
}

template <Command what>
Result command(Board board, Byte node) {
  return on(board, [&](Master& master) { return master.command(what, node); });
}

/// COP_GetNodeState: writes the last known state of a node to `state`.
Result get_node_state(Board board, Byte node, Byte* state) {
  return on(board, [&](Master& master) {
    auto known = canopen::NodeState::unknown;
    const Status status = master.state(node, known);
    give(state, known);
    return status;
  });
}

/// COP_WriteSDO: writes `size` bytes into an object of a node. The parameters without a name are the channel
/// and the mode of the transfer. Both are ignored: the master always uses the channel that every node has.
Result write_sdo(Board board, Byte node, Byte, Byte, std::uint16_t index, Byte sub_index, std::uint32_t size,
                 const void* data, std::uint32_t* abort_code) {
  if (!data) return result_of(Status::bad_argument);
  return on(board, [&](Master& master) {
    const auto result = master.write(node, {index, sub_index}, {static_cast<const Byte*>(data), size});
    give(abort_code, result.abort_code);
    return result.status;
  });
}

/// COP_ReadSDO: reads an object of a node. `size` is first the size of the buffer `data`, and then the number
/// of bytes read. The parameters without a name are the channel and the mode of the transfer, which are
/// ignored as in write_sdo().
Result read_sdo(Board board, Byte node, Byte, Byte, std::uint16_t index, Byte sub_index, std::uint32_t* size,
                void* data, std::uint32_t* abort_code) {
  if (!size || !data) return result_of(Status::bad_argument);
  return on(board, [&](Master& master) {
    const auto result = master.read(node, {index, sub_index}, {static_cast<Byte*>(data), *size});
    if (result.status == Status::ok) *size = static_cast<std::uint32_t>(result.size);
    give(abort_code, result.abort_code);
    return result.status;
  });
}

Result create_pdo(Board board, Byte node, Byte number, Byte direction, Byte transmission, Byte size,
                  std::uint16_t identifier) {
  if (transmission < first_event_driven_type) return result_of(Status::bad_argument);
  return on(board, [&](Master& master) {
    return master.define_pdo(node, static_cast<Master::Direction>(direction), number, identifier, size);
  });
}

Result write_pdo(Board board, Byte node, Byte number, const void* data) {
  if (!data) return result_of(Status::bad_argument);
  canopen::Data bytes;
  std::memcpy(bytes.data(), data, bytes.size());
  return on(board, [&](Master& master) { return master.send_pdo(node, number, bytes); });
}

Result request_pdo(Board board, Byte node, Byte number) {
  return on(board, [&](Master& master) { return master.request_pdo(node, number); });
}

/// COP_ReadPDO: takes the oldest message of process data out of its queue. `data` gets 8 bytes, even if the
/// node has sent fewer. Callers of generation 6 pass one more pointer, which is not used.
template <class... Ignored>
Result read_pdo(Board board, Byte* node, Byte* number, Byte* size, void* data, Ignored...) {
  return from_queue(board, &canopen::Inbox::next_pdo, [&](const canopen::Pdo& pdo) {
    give(node, pdo.node);
    give(number, pdo.number);
    give(size, pdo.size);
    give(data, pdo.data);
  });
}

/// COP_GetEmergencyObj: takes the oldest emergency message out of the queue that all nodes share. `node` gets
/// the number of the node that has sent the message.
Result get_emergency(Board board, Byte* node, std::uint16_t* code, Byte* error_register, Byte* data) {
  return from_queue(board, &canopen::Inbox::next_emergency, [&](const canopen::Emergency& emergency) {
    give(node, emergency.node);
    give(code, emergency.code);
    give(error_register, emergency.error_register);
    give(data, emergency.data);
  });
}

Result get_event(Board board, Byte* kind, Byte* detail, Byte* node, Byte*) {
  return from_queue(board, &canopen::Inbox::next_event, [&](const canopen::BusEvent& event) {
    give(kind, event.kind);
    give(detail, event.detail);
    give(node, event.node);
  });
}

template <class... Ignored>
Result check_sync(Board board, Ignored...) {
  return from_queue(board, &canopen::Inbox::next_sync, [](canopen::Sync) {});
}

/// Returns one entry of the library's table of functions. `F` is the type in cop_library.h, by which callers
/// use the function. So a function of another type does not compile.
template <class F>
Module::Function named(const char* name, std::type_identity_t<F>* function) {
  return {name, reinterpret_cast<void*>(function)};
}

/// Returns one generation of the library. The type parameters are the types of the three functions whose
/// arguments differ between the generations. `has_status` is true when the generation has COP_GetStatus.
template <class InitBoard, class ReadPDO, class CheckSync>
Library library(const char* file_name, bool has_status) {
  Library made{file_name,
               {
                   named<InitBoard>("COP_InitBoard", init_board),
                   named<ReleaseBoard>("COP_ReleaseBoard", release_board),
                   named<InitInterface>("COP_InitInterface", init_interface),
                   named<DefineCallbacks>("COP_DefineCallbacks", define_callbacks),
                   named<SetTimeOut>("COP_SetSDOTimeOut", set_time_out<&Master::set_answer_limit>),
                   named<SetTimeOut>("COP_SetCommTimeOut", set_time_out<&Master::set_acknowledge_limit>),
                   named<AddNode>("COP_AddNode", add_node),
                   named<NodeCall>("COP_SearchNode", node_call<&Master::search>),
                   named<NodeCall>("COP_DeleteNode", node_call<&Master::remove_node>),
                   named<NodeCall>("COP_StartNode", command<Command::start>),
                   named<NodeCall>("COP_StopNode", command<Command::stop>),
                   named<NodeCall>("COP_EnterPreOperational", command<Command::enter_pre_operational>),
                   named<NodeCall>("COP_ResetNode", command<Command::reset_node>),
                   named<NodeCall>("COP_ResetComm", command<Command::reset_communication>),
                   named<GetNodeState>("COP_GetNodeState", get_node_state),
                   named<WriteSDO>("COP_WriteSDO", write_sdo),
                   named<ReadSDO>("COP_ReadSDO", read_sdo),
                   named<CreatePDO>("COP_CreatePDO", create_pdo),
                   named<WritePDO>("COP_WritePDO", write_pdo),
                   named<RequestPDO>("COP_RequestPDO", request_pdo),
                   named<ReadPDO>("COP_ReadPDO", read_pdo),
                   named<GetEmergencyObj>("COP_GetEmergencyObj", get_emergency),
                   named<GetEvent>("COP_GetEvent", get_event),
                   named<CheckSync>("COP_CheckSync", check_sync),
               }};
  if (has_status) made.functions.push_back(named<GetStatus>("COP_GetStatus", get_status));
  return made;
}

}  // namespace

std::vector<Library> libraries() {
  return {library<InitBoard4, ReadPDO4, CheckSync4>(file_name_4, false),
          library<InitBoard5, ReadPDO4, CheckSync4>(file_name_5, true),
          library<InitBoard5, ReadPDO6, CheckSync6>(file_name_6, true)};
}

}  // namespace plat::cop
