/*
 * Tests the C interface of coplib, which loads one of three generations of a CANopen library and
 * passes calls on to it. Plain Coplib tests cover loading, wrong calls and missing functions;
 * CoplibBus repeats its tests for generations 4, 5 and 6 with a simulated node 5 on the bus. Calls
 * take their arguments from Records, whose structures point at its own fields, so results turn up
 * in those fields. Callbacks and log texts are gathered in guarded global lists that the tests
 * wait on or empty. A library has to be initialized before a board is opened, and the board's
 * handle is needed by the calls after that.
 */
#include "frameworklib/automation/canopen/coplib.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest-spi.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "frameworklib/automation/allocations.h"
#include "frameworklib/automation/canopen/icop.h"
#include "frameworklib/automation/canopen/libraries.h"
#include "platform/can/bus.h"
#include "platform/processes/program.h"
#include "platform/settings.h"
#include "simulation/bus/can_node.h"
#include "support/eventually.h"
#include "support/host/temporary_folder.h"
#include "support/peers/can_recorder.h"

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsSupersetOf;

namespace {

using Lines = std::vector<std::string>;

plat::Guarded<Lines> logged;
void Log(const char* text, std::int32_t level) {
  logged.with(
      [&](Lines& lines) { lines.push_back(fmt::format("{}: {}", twCoplibGetLogLevelName(level), text)); });
}
// Empties the list as well, so each check sees only what was logged since the last one.
Lines TakeLog() {
  return logged.with([](Lines& lines) { return std::exchange(lines, {}); });
}

int Init(int generation, CopLogCallback log = Log, const char** fileName = nullptr) {
  const CopConfig config{generation, log};
  return twCoplibInit(&config, fileName);
}

/// The records of all operations, with room for what they point to.
struct Records {
  // The structures below point at fields of this same object. A copy would still point at the
  // fields of the original, so build each one in place.
  explicit Records(std::uint16_t boardHandle = 0) : handle(boardHandle) {}

  std::uint16_t handle, code = 0;
  std::uint8_t id = 5, number = 1, state = 0, errorRegister = 0, kind = 0, detail = 0, started = 0, down = 0;
  std::uint32_t length = 0, abortCode = 0;
  std::uint64_t value = 0;
  std::array<std::uint8_t, 5> errorData{};

  // Opening a board puts its handle here, and the later calls read it from here.
  CopBoardArgs board{.board = &handle};
  CopInterfaceArgs settings{.baudCode = 2, .nodeParam = 127};
  CopCallbackArgs callbacks;
  CopNodeArgs node{.node = &id, .stateOut = &state};
  // Data to send and data received share `value`, so a read overwrites what a write would send.
  // Set `value` directly before writing.
  CopPdoArgs pdo{.pdo = &number, .transmission = 254, .length = 8, .data = &value, .dataOut = &value};
  CopSdoArgs sdo{
      .channel = 1, .data = &value, .statusOut = &abortCode, .readLength = &length, .readData = &value};
  CopEmcyArgs emergency{&code, &errorRegister, errorData.data()};
  CopEventArgs event{.kind = &kind, .detail = &detail, .node = &id};
  CopSyncArgs sync;
  CopStatusArgs status{&started, &down};
};

plat::Guarded<Lines> received;
void Note(std::string line) {
  received.with([&](Lines& lines) { lines.push_back(std::move(line)); });
}
// Removes all equal lines that have come. Waiting for the same line a second time therefore needs
// a new arrival.
[[nodiscard]] bool Receives(const std::string& line) {
  return Eventually(
      [&] { return received.with([&](Lines& lines) { return std::erase(lines, line) != 0; }); });
}

void OnPdo(std::uint16_t board) {
  Records r(board);
  // Reads until the queue gives a result other than 0, since one call may stand for several
  // messages. An empty queue gives 9.
  while (twCoplibReadPDO(&r.board, &r.node, &r.pdo) == 0)
    Note(fmt::format("PDO {} of {}: {:x}", r.number, r.id, r.value));
}
void OnEmergency(std::uint16_t board) {
  Records r(board);
  while (twCoplibGetEmergencyObj(&r.board, &r.node, &r.emergency) == 0) {
    // The data bytes are joined without a separator: 1, 2, 3, 4, 5 becomes "12345".
    Note(fmt::format("emergency of {}: {:x} {} {}", r.id, r.code, r.errorRegister,
                     fmt::join(r.errorData, "")));
  }
}
void OnEvent(std::uint16_t board) {
  Records r(board);
  while (twCoplibGetEvent(&r.board, &r.event) == 0)
    Note(fmt::format("event {} {} of {}", r.kind, r.detail, r.id));
}
void OnSync(std::uint16_t board) {
  Records r(board);
  while (twCoplibCheckSync(&r.board, &r.sync) == 0) Note("sync");
}

/// Leaves nothing to the next test of the same process.
class Coplib : public testing::Test {
 protected:
  // The lists are global and outlive the test. In CoplibBus the board has been released by the
  // time this runs, so no callback adds to them afterwards.
  ~Coplib() override {
    logged.set({});
    received.set({});
  }

  CopLibraries libraries_;
};

/// The library of each generation, and node 5 on its bus.
class CoplibBus : public Coplib, public testing::WithParamInterface<int>, protected Records {
 protected:
  CoplibBus() {
    // Ten bytes are more than the four that fit in a first SDO answer, so reading them takes
    // segments, of 7 and 3 bytes.
    device_->define(0x1008, 0, sim::to_bytes("Ten digits"));
    device_->define(0x2000, 0, sim::to_bytes(std::uint16_t{0x2211}));
    device_->define(0x2001, 0, sim::to_bytes(std::uint64_t{0}));
    // The identifier is given without the node: 0x180 and node 5 make 0x185 on the wire, and 0x200
    // makes 0x205.
    device_->map_sent(1, 0x180, {{0x2000, 0, 16}});
    device_->map_received(1, 0x200, {{0x2001, 0, 64}});
    nodes_.emplace(std::vector{device_});
    // Waits for the node's boot-up, so that it is on record before the library does anything.
    EXPECT_TRUE(Eventually([&] { return !recorder_.Frames().empty(); }));
    callbacks = {OnPdo, OnEmergency, OnEvent, OnSync};
    EXPECT_EQ(Init(GetParam(), nullptr), 0);
  }
  // Also runs when the test has released the board itself; releasing again does no harm.
  ~CoplibBus() override { twCoplibReleaseBoard(&board); }

  void Open() {
    // A minute of real time, so that a slow computer does not turn an answer into a timeout.
    const std::uint16_t patienceMs = 60'000;
    // Comes first, because it supplies the handle for the rest. Without it the others have no
    // board to work on.
    ASSERT_EQ(twCoplibInitBoard(&board), 0);
    EXPECT_EQ(twCoplibInitInterface(&board, &settings), 0);
    EXPECT_EQ(twCoplibSetSDOTimeOut(&board, &patienceMs), 0);
    EXPECT_EQ(twCoplibDefineCallbacks(&board, &callbacks), 0);
    EXPECT_EQ(twCoplibSetCommTimeOut(&board, &patienceMs), 0);
    EXPECT_EQ(twCoplibAddNode(&board, &node), 0);
    // Direction 0 is what the library receives, 0x180 + 5, and direction 1 what it sends, 0x200 +
    // 5.
    for (const std::uint8_t direction : {0, 1}) {
      pdo.direction = direction;
      pdo.cobId = direction == 0 ? 0x185 : 0x205;
      EXPECT_EQ(twCoplibCreatePDO(&board, &node, &pdo), 0);
    }
  }
  int Write(std::uint16_t index, std::uint8_t subIndex, std::uint16_t size, std::uint64_t written) {
    // `sdo` points at `value`, so the bytes go out lowest first. The number given may be wider
    // than `size`; only `size` bytes count.
    value = written;
    sdo.index = index;
    sdo.subIndex = subIndex;
    sdo.length = size;
    return twCoplibWriteSDO(&board, &node, &sdo);
  }
  void AwaitFrame(const std::string& frame) {
    // Looks through everything recorded so far, so a frame that came before the call counts as
    // well.
    EXPECT_TRUE(Eventually([&] { return std::ranges::count(recorder_.Texts(), frame) != 0; })) << frame;
  }

  std::uint8_t zero_ = 0;
  // Node 0 addresses all nodes in the commands that start, stop and reset.
  const CopNodeArgs everyNode_{.node = &zero_};
  CanRecorder recorder_;
  std::shared_ptr<sim::Node> device_ = std::make_shared<sim::Node>(5);
  std::optional<sim::CanNodes> nodes_;
};
INSTANTIATE_TEST_SUITE_P(Generations, CoplibBus, testing::Values(4, 5, 6));

}  // namespace

TEST_F(Coplib, Queries) {
  EXPECT_STREQ(twCoplibGetVersion(), "1.0.11");
  Lines names;
  // Levels outside 0 to 3 give an empty text and not a null pointer, which could not be stored in
  // a string.
  for (int level = -1; level <= 4; ++level) names.push_back(twCoplibGetLogLevelName(level));
  EXPECT_THAT(names, ElementsAre("", "Info", "Error", "Warning", "Debug", ""));
}

TEST_F(Coplib, WrongCalls) {
  Records r;
  EXPECT_EQ(twCoplibCleanup(), 0);
  // Nothing has been initialized, so there is no log callback yet and this failure leaves no line.
  EXPECT_EQ(twCoplibInitBoard(&r.board), -1);
  const char* fileName = nullptr;
  ASSERT_EQ(Init(4, Log, &fileName), 0);
  EXPECT_STREQ(fileName, "cop40un6.dll");
  // Refused, and the callback of the first call stays in force: the complaint about this call
  // arrives in Log although it passes null.
  EXPECT_EQ(Init(5, nullptr), -1);
  // Generation 4 has no such function. That shows only when it is called, not when the library is
  // loaded.
  EXPECT_EQ(twCoplibGetStatus(&r.board, &r.status), -1);
  EXPECT_EQ(twCoplibCleanup(), 0);
  // The callback outlasts the cleanup, which is why this failure is the third line of the log.
  EXPECT_EQ(twCoplibInitBoard(&r.board), -1);
  EXPECT_THAT(TakeLog(), ElementsAre("Error: bad api call (called twCoplibInit function more than once)",
                                     "Error: cannot find procedure 'COP_GetStatus' in library 'cop40un6.dll'",
                                     "Error: bad api call (coplib library not initialized)"));

  // An unknown generation or no configuration is accepted by the init itself. Each call after it
  // fails for lack of an implementation, the cleanup included, which makes the two lines.
  const CopConfig seventh{7, Log}, none{0, Log};
  for (const CopConfig* config : std::initializer_list<const CopConfig*>{&seventh, &none, nullptr}) {
    EXPECT_EQ(twCoplibInit(config, nullptr), 0);
    EXPECT_EQ(twCoplibInitBoard(&r.board), -1);
    EXPECT_EQ(twCoplibCleanup(), -1);
    EXPECT_EQ(TakeLog(), Lines(2, "Error: bad api call (coplib no implementation instance)"));
  }
}

TEST_F(Coplib, NoExceptionLeavesIt) {
  Records r;
  ASSERT_EQ(Init(5), 0);
  // The board's log is told of each success, so the exception is thrown inside a call that has
  // already opened the board. It becomes -1, and its text goes to the log given at the init.
  r.board.log = [](const char*, std::int32_t) { throw std::runtime_error("no room"); };
  EXPECT_EQ(twCoplibInitBoard(&r.board), -1);
  // Something that is no std::exception has no text, so only the -1 tells of it.
  r.board.log = [](const char*, std::int32_t) { throw 1; };
  EXPECT_EQ(twCoplibInitInterface(&r.board, &r.settings), -1);
  EXPECT_THAT(TakeLog(), ElementsAre("Error: no room"));
  // Needed although opening answered -1, since the board may be open all the same.
  twCoplibReleaseBoard(&r.board);
}

TEST_F(Coplib, LibraryThatLacksFunctions) {
  // Both generations lack both functions, yet each names just the first that it misses:
  // COP_StopNode in 5 and COP_ResetNode in 6.
  for (const int generation : {5, 6}) {
    libraries_.Remove(generation, "COP_StopNode");
    libraries_.Remove(generation, "COP_ResetNode");
  }
  EXPECT_EQ(Init(5), -1);
  EXPECT_EQ(Init(6), -1);
  EXPECT_EQ(Init(4), 0);
  EXPECT_THAT(TakeLog(),
              ElementsAre("Error: cannot find procedure 'COP_StopNode' in library 'XatCOP50-64.dll'",
                          "Error: cannot find procedure 'COP_ResetNode' in library 'XatCOP60-64.dll'"));
}

TEST_F(Coplib, LoadsOnceAndNothingFromTheWorkingFolder) {
  // Turns the outcome into a text: empty for success, otherwise the code and the message.
  const auto failureOfInit = [](ICop& library) {
    try {
      library.Init(nullptr);
      return std::string();
    } catch (const CopLibException& failure) {
      return fmt::format("{} {}", failure.Code(), failure.what());
    }
  };
  ICop builtIn(Cop6);
  EXPECT_EQ(failureOfInit(builtIn), "");
  EXPECT_EQ(failureOfInit(builtIn), "-1 bad api call (cop6lib already initialized)");
  // Makes a new Init possible; without it the second one failed.
  builtIn.Release();
  EXPECT_EQ(failureOfInit(builtIn), "");

  const TemporaryFolder working;
  // A real module, so that the failure below comes from where the file lies and not from what is
  // in it.
  std::filesystem::copy_file(std::filesystem::path(plat::program_path()).replace_filename("probe_module.so"),
                             "planted.dll");
  CopGeneration generation = Cop6;
  generation.fileName = "planted.dll";
  ICop planted(generation);
  EXPECT_EQ(failureOfInit(planted), "-2 cannot load library 'planted.dll'");
}

TEST_P(CoplibBus, TextsOfTheLog) {
  // The fixture has initialized without a log. A second init would be refused, so it has to be
  // cleaned up first.
  ASSERT_EQ(twCoplibCleanup(), 0);
  ASSERT_EQ(Init(GetParam()), 0);
  const int generation = GetParam();
  // Requires the exact code and exactly one line in the log, which ends with that same code.
  const auto expect = [&](int result, int code, const char* name, const char* words) {
    EXPECT_EQ(result, code) << name;
    EXPECT_THAT(TakeLog(), ElementsAre(fmt::format("Error: COP_{} {} {} {}", name, generation, words, code)));
  };
  // Which of the two wordings a function uses depends on the generation. The texts are compared
  // letter for letter.
  const char *const with = "failed with error code =", *const without = "failed with error code";
  const std::uint16_t ms = 1;
  // There is no board yet.
  expect(twCoplibSetSDOTimeOut(&board, &ms), 2, "SetSDOTimeOut", generation == 5 ? without : with);
  expect(twCoplibAddNode(&board, &node), 2, "AddNode", with);
  expect(twCoplibResetComm(&board, &node), 2, "ResetComm", without);
  expect(twCoplibWritePDO(&board, &node, &pdo), 2, "WritePDO",
         generation == 4 ? with : "vfailed with error code =");
  EXPECT_EQ(twCoplibReleaseBoard(&board), 0);
  {
    // While the port is held exclusively, opening gives -31. With a channel that does not exist it
    // gives -34.
    const auto taken = plat::CanPort::open_or_throw();
    expect(twCoplibInitBoard(&board), -31, "InitBoard", generation == 6 ? without : with);
    const plat::SettingOverride channel("can", "nocan7");
    expect(twCoplibInitBoard(&board), -34, "InitBoard", generation == 6 ? without : with);
  }

  board.log = Log;
  Open();
  // Of all the calls that succeed in Open, these two alone leave a line.
  EXPECT_THAT(TakeLog(), ElementsAre(fmt::format("Info: COP_InitBoard {} success", generation),
                                     fmt::format("Info: COP_InitInterface {} success", generation)));
  expect(twCoplibInitBoard(&board), -37, "InitBoard", generation == 6 ? without : with);
  // An empty queue is the ordinary end of reading, but it is logged as an error like any other
  // result.
  expect(twCoplibReadPDO(&board, &node, &pdo), 9, "ReadPDO", generation == 6 ? without : with);
  expect(twCoplibCheckSync(&board, &sync), 9, "CheckSync", with);
  expect(Write(0x2fff, 0, 1, 0), 4, "WriteSDO", without);
  // The abort code of the node, which CANopen defines as "object does not exist"; the result 4
  // says only that the node aborted.
  EXPECT_EQ(abortCode, 0x0602'0000u);
  // Generation 4 lacks the function, so `started` keeps its 0 there.
  EXPECT_EQ(twCoplibGetStatus(&board, &status), generation == 4 ? -1 : 0);
  EXPECT_EQ(started, generation != 4);
}

TEST_P(CoplibBus, WholeBringUpIsDecodedByTshark) {
  settings.guardParam = 244;
  node.guardTime = 20;
  // The life time is 20 ms times 255, about five seconds, so a short stall of the computer does
  // not count as a lost node.
  node.lifeTimeFactor = 255;
  Open();
  // The heartbeat of the library's own node: 0x700 + 127, in state 5, operational.
  AwaitFrame("77f#05");
  EXPECT_EQ(twCoplibResetComm(&board, &node), 0);
  // The node has to be back from its reset before the search asks it for object 0x1000.
  EXPECT_TRUE(Receives("event 1 2 of 5"));
  EXPECT_EQ(twCoplibSearchNode(&board, &node), 0);

  std::string name(16, '\0');
  // Goes in as the room in the buffer and comes back as the length read, 10.
  length = 16;
  const CopSdoArgs nameSdo{.index = 0x1008, .readLength = &length, .readData = name.data()};
  EXPECT_EQ(twCoplibReadSDO(&board, &node, &nameSdo), 0);
  EXPECT_EQ(name.substr(0, length), "Ten digits");
  // Eight bytes go in segments of 7 and 1, lowest byte first: 01 to 07, then 08.
  EXPECT_EQ(Write(0x2001, 0, 8, 0x0807060504030201), 0);
  EXPECT_EQ(Write(0x2fff, 3, 1, 9), 4);
  EXPECT_EQ(Write(0x100c, 0, 2, 20), 0);

  EXPECT_EQ(twCoplibStartNode(&board, &everyNode_), 0);
  // The node sends its message once when it starts. Receives has taken that line away, so the next
  // wait needs the answer to the request.
  EXPECT_TRUE(Receives("PDO 1 of 5: 2211"));
  EXPECT_EQ(twCoplibRequestPDO(&board, &node, &pdo), 0);
  EXPECT_TRUE(Receives("PDO 1 of 5: 2211"));
  value = 0xbeef;
  EXPECT_EQ(twCoplibWritePDO(&board, &node, &pdo), 0);
  // The message is 8 bytes long as set in Records, so 0xbeef is followed by six zeros.
  AwaitFrame("205#efbe000000000000");
  device_->raise({0x8130, 17, {1, 2, 3, 4, 5}});
  EXPECT_TRUE(Receives("emergency of 5: 8130 17 12345"));
  // 0x85 is state 5 with the toggle bit 0x80, which changes from one guarding answer to the next.
  // The state read below comes without that bit.
  AwaitFrame("705#85");
  EXPECT_EQ(twCoplibGetNodeState(&board, &node), 0);
  EXPECT_EQ(state, 5);

  EXPECT_EQ(twCoplibEnterPreOperational(&board, &node), 0);
  EXPECT_EQ(twCoplibStopNode(&board, &everyNode_), 0);
  EXPECT_EQ(twCoplibResetNode(&board, &everyNode_), 0);
  EXPECT_EQ(twCoplibDeleteNode(&board, &node), 0);
  EXPECT_EQ(twCoplibReleaseBoard(&board), 0);

  Lines decoded = DecodeAsCanopen(recorder_.Frames());
  // These come by the clock, anywhere among the others.
  const auto isSupervision = [](const std::string& line) { return line.starts_with('7'); };
  EXPECT_THAT(decoded, IsSupersetOf({"705 NMT Error Control: Boot-up [0x5]",
                                     "77f NMT Error Control: Operational [0x7f]",
                                     "705 ID: 1797 (0x705), Length: 1(Remote Transmission Request)",
                                     "705 NMT Error Control: Operational [0x5]"}));
  // Once supervision is taken out, the rest must match exactly and in order, so an extra or
  // repeated frame fails the test.
  std::erase_if(decoded, isSupervision);
  const Lines meant = {
      "000 NMT: Reset communication [0x5]",
      "605 Default-SDO (rx): Initiate upload request 0x1000 0x00",
      "585 Default-SDO (tx): Initiate upload response 0x1000 0x00 00000000",
      "605 Default-SDO (rx): Initiate upload request 0x1008 0x00",
      "585 Default-SDO (tx): Initiate upload response 0x1008 0x00 0a000000",
      "605 Default-SDO (rx): Upload segment request",
      "585 Default-SDO (tx): Upload segment response 54656e20646967",
      "605 Default-SDO (rx): Upload segment request",
      "585 Default-SDO (tx): Upload segment response 69747300000000",
      "605 Default-SDO (rx): Initiate download request 0x2001 0x00 08000000",
      "585 Default-SDO (tx): Initiate download response 0x2001 0x00",
      "605 Default-SDO (rx): Download segment request 01020304050607",
      "585 Default-SDO (tx): Download segment response",
      "605 Default-SDO (rx): Download segment request 08000000000000",
      "585 Default-SDO (tx): Download segment response",
      "605 Default-SDO (rx): Initiate download request 0x2fff 0x03 09000000",
      "585 Default-SDO (tx): Abort transfer 0x2fff 0x03 0x06020000",
      "605 Default-SDO (rx): Initiate download request 0x100c 0x00 14000000",
      "585 Default-SDO (tx): Initiate download response 0x100c 0x00",
      "000 NMT: Start remote node [All]",
      "185 PDO1 (tx) 1122",
      "185 ID: 389 (0x185), Length: 8(Remote Transmission Request)",
      "185 PDO1 (tx) 1122",
      "205 PDO1 (rx) efbe000000000000",
      "085 EMCY 0x8130",
      "000 NMT: Enter pre-operational state [0x5]",
      "000 NMT: Stop remote node [All]",
      "000 NMT: Reset node [All]",
  };
  EXPECT_THAT(decoded, ElementsAreArray(meant));
}

TEST(Tshark, FindsAMalformedFrame) {
  // DecodeAsCanopen has to fail the test by itself when a frame is malformed, here an SDO of two
  // bytes. The other tests rely on that when they decode without a further check.
  EXPECT_NONFATAL_FAILURE(static_cast<void>(DecodeAsCanopen({ParseCanFrame("605#2300")})), "Malformed");
}

TEST_P(CoplibBus, SyncsAndFailuresReachTheirCallbacks) {
  node.guardKind = 1;
  node.guardTime = 10;
  Open();
  // A second, shared port beside the library's, so that a frame can come from outside.
  const auto stranger = plat::CanPort::open_or_throw(plat::CanPort::Access::shared);
  ASSERT_TRUE(stranger->start());
  // A SYNC is the bare identifier 0x80 without data.
  EXPECT_EQ(stranger->write({.id = 0x80}), plat::CanResult::done);
  EXPECT_TRUE(Receives("sync"));
  EXPECT_EQ(twCoplibStartNode(&board, &everyNode_), 0);
  EXPECT_TRUE(Receives("event 1 3 of 5"));
  plat::cause_can_fault(plat::CanFault::bus_off);
  // Node 0, because a failure of the bus belongs to no single node.
  EXPECT_TRUE(Receives("event 2 4 of 0"));
}

TEST_P(CoplibBus, CycleTakesNoMemory) {
  ASSERT_EQ(twCoplibCleanup(), 0);
  // A log that does nothing, since Log builds strings and its memory would be counted.
  ASSERT_EQ(Init(GetParam(), [](const char*, std::int32_t) {}), 0);
  // Without callbacks the received message stays in the queue until the loop below reads it.
  callbacks = {};
  Open();
  const long before = Allocations();
  EXPECT_EQ(twCoplibStartNode(&board, &node), 0);
  EXPECT_EQ(Write(0x2001, 0, 8, 1), 0);
  // A write that fails is counted as well: putting its message together may take no memory either.
  EXPECT_EQ(Write(0x2fff, 0, 1, 1), 4);
  while (twCoplibReadPDO(&board, &node, &pdo) != 0) std::this_thread::yield();
  EXPECT_EQ(twCoplibReadPDO(&board, &node, &pdo), 9);
  EXPECT_EQ(Allocations(), before);

  // Without acknowledgement no frame gets out, so the writes fill the queue until one is refused
  // with 17.
  plat::cause_can_fault(plat::CanFault::acknowledge_lost);
  const long beforeFlood = Allocations();
  int result = 0;
  while (result == 0) result = twCoplibWritePDO(&board, &node, &pdo);
  EXPECT_EQ(result, 17);
  EXPECT_EQ(Allocations(), beforeFlood);
}

TEST_P(CoplibBus, HundredReleasesFromInsideAndBesideCallbacksLeakNothing) {
  // The callback has to be a plain function, which a lambda becomes only without captures. Hence
  // the static variables.
  static plat::Event entered;
  static std::atomic<bool> inside, releases;
  callbacks.onEmergency = [](std::uint16_t own) {
    inside = true;
    // In even rounds the callback releases the board it was called for, and the test then releases
    // it again. In odd rounds only the test does.
    if (const Records r(own); releases) twCoplibReleaseBoard(&r.board);
    // Set before the sleep, so the release in the test usually begins while the callback is still
    // running.
    entered.set();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    inside = false;
  };
  const auto count = [](const char* folder) {
    return std::ranges::distance(std::filesystem::directory_iterator(folder));
  };
  // Counted before the first board is opened and compared after the last round.
  const auto descriptors = count("/proc/self/fd"), threads = count("/proc/self/task");
  for (int round = 0; round < 100; ++round) {
    releases = round % 2 == 0;
    Open();
    device_->raise({1});
    ASSERT_TRUE(entered.wait(60'000));
    EXPECT_EQ(twCoplibReleaseBoard(&board), 0);
    // A release has to wait until a running callback has returned; otherwise `inside` could still
    // be true here.
    EXPECT_FALSE(inside);
    EXPECT_EQ(twCoplibSearchNode(&board, &node), 2);
  }
  // The system may take a moment to drop an ended thread from the list, so the counts are awaited.
  EXPECT_TRUE(Eventually(
      [&] { return count("/proc/self/fd") == descriptors && count("/proc/self/task") == threads; }));
}
