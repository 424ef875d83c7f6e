#pragma once

#include <cstdint>
#include <vector>

#include "platform/processes/module.h"

/// The CANopen master (canopen::Master) as a library of plain functions. The program binds them by name at
/// run time, as it would bind those of a library file. This header declares the types of the functions. The
/// name of a function is "COP_" and the name of its type, unless the comment of the type says otherwise.
///
/// The library is there under three file names, one for each generation that the program can bind. The
/// generations differ in the arguments of three functions, and generation 4 has no COP_GetStatus. All of them
/// serve the same board, which is the CAN port of the setting `can`.
///
/// Every function returns the number of a canopen::Status, and any thread may call it. Arguments without a
/// name are ignored.
namespace plat::cop {

inline constexpr const char* file_name_4 = "cop40un6.dll";
inline constexpr const char* file_name_5 = "XatCOP50-64.dll";
inline constexpr const char* file_name_6 = "XatCOP60-64.dll";

using Result = std::int16_t;
using Board = std::uint16_t;  ///< the handle of the open board; never 0
using Byte = std::uint8_t;
using Callback = void (*)(Board board);

/// COP_InitBoard opens the board and writes its handle to `board`. In generation 4 the function has the first
/// of these types, and in the later generations the second.
using InitBoard4 = Result(Board* board, std::uint64_t, void*);
using InitBoard5 = Result(Board* board, std::uint64_t, void*, std::uint32_t);
/// Closes the board. Also waits until a running callback is over, unless the callback itself makes this call.
using ReleaseBoard = Result(Board);
/// Goes onto the bus. `baud_code` is the speed: 0 means 1000 kbit/s, 1 is 800, 2 is 500, 3 is 250 and 4 is
/// 125 kbit/s. `node` is the master's own number, and `heartbeat_ms` the period of its own heartbeat. A
/// second call forgets all nodes and begins anew.
using InitInterface = Result(Board, Byte, Byte baud_code, Byte node, std::uint16_t heartbeat_ms,
                             std::uint32_t);
/// Sets the functions that are called when something has come into one of the master's four queues: process
/// data, emergencies, events and sync messages. Each callback has to empty its queue. Any of them may be
/// null.
using DefineCallbacks = Result(Board, Callback pdos, Callback emergencies, Callback events, Callback syncs);
/// The type of two functions. COP_SetSDOTimeOut sets how long a node may take for each answer while one of
/// its objects is read or written. COP_SetCommTimeOut sets how long the master's frames may stay without an
/// acknowledge from the bus before an event tells of that.
using SetTimeOut = Result(Board, std::uint16_t ms);
/// Writes 1 or 0 to `started` and to `link_down`. The first is 1 when the master has gone onto the bus. The
/// second is 1 when the master has lost the bus since: its controller has left the bus, or its port has
/// failed.
using GetStatus = Result(Board, Byte* started, Byte* link_down);

/// Adds a node. `kind` is 0 when the master shall guard the node, which means to ask for its state again and
/// again. `kind` is 1 when the master shall listen for the node's heartbeat. canopen::Supervision explains
/// `ms` and `life_time_factor`.
using AddNode = Result(Board, Byte node, Byte kind, std::uint16_t ms, Byte life_time_factor);
/// The type of all functions that need only a node: COP_SearchNode, COP_DeleteNode, COP_StartNode,
/// COP_StopNode, COP_EnterPreOperational, COP_ResetNode and COP_ResetComm. For the last five, node 0 means
/// every node.
using NodeCall = Result(Board, Byte node);
/// Writes the number of a canopen::NodeState to `state`.
using GetNodeState = Result(Board, Byte node, Byte* state);

/// Writes an object of a node, which is one of the node's settings or values. `abort_code` tells why the node
/// has refused, and may be null.
using WriteSDO = Result(Board, Byte node, Byte, Byte, std::uint16_t index, Byte sub_index, std::uint32_t size,
                        const void* data, std::uint32_t* abort_code);
/// Reads an object of a node, which is one of the node's settings or values. `size` is the size of the buffer
/// `data` before the call, and the number of bytes read after a success.
using ReadSDO = Result(Board, Byte node, Byte, Byte, std::uint16_t index, Byte sub_index, std::uint32_t* size,
                       void* data, std::uint32_t* abort_code);

/// Defines a process data object of a node. `direction` is 0 for data from the node, and 1 for data to the
/// node. `transmission` must be 254 or 255, so that the data goes without sync messages. By a sync message
/// one participant on the bus tells the others when to exchange process data, but this master sends none.
using CreatePDO = Result(Board, Byte node, Byte number, Byte direction, Byte transmission, Byte size,
                         std::uint16_t identifier);
/// Sends a process data object to a node. `data` has 8 bytes.
using WritePDO = Result(Board, Byte node, Byte number, const void* data);
/// Asks a node to send one of its process data objects.
using RequestPDO = Result(Board, Byte node, Byte number);

// The master has four queues for the program: process data, emergencies, events and sync messages. Each of
// these functions takes the next item out of one queue, and writes its values to where the pointers lead. A
// value whose pointer is null is dropped. The result is canopen::Status::queue_empty when there is no item.

/// COP_ReadPDO takes a message of process data. `data` has room for 8 bytes. In generation 6 the function has
/// the second of these types.
using ReadPDO4 = Result(Board, Byte* node, Byte* number, Byte* size, void* data);
using ReadPDO6 = Result(Board, Byte* node, Byte* number, Byte* size, void* data, Byte*);
/// Takes an emergency. `data` has room for 5 bytes.
using GetEmergencyObj = Result(Board, Byte* node, std::uint16_t* code, Byte* error_register, Byte* data);
/// Takes an event. The values are those of a canopen::BusEvent.
using GetEvent = Result(Board, Byte* kind, Byte* detail, Byte* node, Byte*);
/// COP_CheckSync takes a sync message that somebody else on the bus has sent. In generation 6 the function
/// has the second of these types.
using CheckSync4 = Result(Board);
using CheckSync6 = Result(Board, std::uint64_t);

/// One generation of the library: its file name, and its functions by their names.
struct Library {
  const char* file_name;
  std::vector<Module::Function> functions;
};
/// Returns the three generations of the library. Module opens them by their file names, like library files,
/// though they are built into the program.
[[nodiscard]] std::vector<Library> libraries();

}  // namespace plat::cop
