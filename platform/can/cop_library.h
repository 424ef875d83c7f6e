#pragma once

#include <cstdint>
#include <vector>

#include "platform/processes/module.h"

/// The CANopen master as a library of plain functions, each named "COP_" and the name of its type here. It is
/// built in under the file names of three generations, which differ in the arguments of three functions; the
/// first has no COP_GetStatus. All three serve the one board, which is the port of the setting `can`.
///
/// Every function returns a canopen::Status, and any thread may call it. Arguments without a name are
/// ignored.
namespace plat::cop {

inline constexpr const char* file_name_4 = "cop40un6.dll";
inline constexpr const char* file_name_5 = "XatCOP50-64.dll";
inline constexpr const char* file_name_6 = "XatCOP60-64.dll";

using Result = std::int16_t;
using Board = std::uint16_t;  ///< never 0
using Byte = std::uint8_t;
using Callback = void (*)(Board board);

using InitBoard4 = Result(Board* board, std::uint64_t, void*);
using InitBoard5 = Result(Board* board, std::uint64_t, void*, std::uint32_t);
/// Waits for a running callback, unless called from it.
using ReleaseBoard = Result(Board);
/// `baud_code`: 0 1000, 1 800, 2 500, 3 250, 4 125 kbit/s. `node` and `heartbeat_ms` are the master's own.
/// Called again, it forgets all nodes.
using InitInterface = Result(Board, Byte, Byte baud_code, Byte node, std::uint16_t heartbeat_ms,
                             std::uint32_t);
/// Each callback is called when its queue has got something, and has to empty that queue. Any may be null.
using DefineCallbacks = Result(Board, Callback pdos, Callback emergencies, Callback events, Callback syncs);
/// SetSDOTimeOut: how long a node may take for each answer. SetCommTimeOut: how long frames may stay without
/// an acknowledge before an event tells of it.
using SetTimeOut = Result(Board, std::uint16_t ms);
/// `started` and `link_down` become 0 or 1.
using GetStatus = Result(Board, Byte* started, Byte* link_down);

/// `kind`: 0 guarding, 1 heartbeat.
using AddNode = Result(Board, Byte node, Byte kind, std::uint16_t ms, Byte life_time_factor);
/// SearchNode and DeleteNode; StartNode, StopNode, EnterPreOperational, ResetNode and ResetComm, for which
/// node 0 is every node.
using NodeCall = Result(Board, Byte node);
using GetNodeState = Result(Board, Byte node, Byte* state);

/// `abort_code` may be null.
using WriteSDO = Result(Board, Byte node, Byte, Byte, std::uint16_t index, Byte sub_index, std::uint32_t size,
                        const void* data, std::uint32_t* abort_code);
/// `size`: of the buffer; after a success, of what was read.
using ReadSDO = Result(Board, Byte node, Byte, Byte, std::uint16_t index, Byte sub_index, std::uint32_t* size,
                       void* data, std::uint32_t* abort_code);

/// `direction`: 0 from the node, 1 to it. `transmission`: 254 or 255, as there is no sync to go by.
using CreatePDO = Result(Board, Byte node, Byte number, Byte direction, Byte transmission, Byte size,
                         std::uint16_t identifier);
/// `data` has 8 bytes, here and in ReadPDO.
using WritePDO = Result(Board, Byte node, Byte number, const void* data);
using RequestPDO = Result(Board, Byte node, Byte number);

// Each of these functions takes the next item off one of the four queues. A value whose pointer is null is
// dropped.
using ReadPDO4 = Result(Board, Byte* node, Byte* number, Byte* size, void* data);
using ReadPDO6 = Result(Board, Byte* node, Byte* number, Byte* size, void* data, Byte*);
/// `data` has 5 bytes.
using GetEmergencyObj = Result(Board, Byte* node, std::uint16_t* code, Byte* error_register, Byte* data);
/// The values are those of a canopen::BusEvent.
using GetEvent = Result(Board, Byte* kind, Byte* detail, Byte* node, Byte*);
using CheckSync4 = Result(Board);
using CheckSync6 = Result(Board, std::uint64_t);

struct Library {
  const char* file_name;
  std::vector<Module::Function> functions;
};
/// The three libraries, for Module to build in.
[[nodiscard]] std::vector<Library> libraries();

}  // namespace plat::cop
