/*
 * Runs the direct CANopen bus, from connecting through cyclic traffic to faults and firmware
 * updates, against two simulated nodes. Machine puts up the whole setting, and a test then changes
 * options, spoils frames or replaces library functions before it connects, because changes to a
 * library count from its next loading. Results are read from the recorded frames, the log, and
 * errors written as four numbers. Two clocks matter: the program's is a test clock that runs fast
 * or is moved by hand, while the simulated bus and the sleeps take real time. The bus object is
 * shared by all tests, so Machine resets it at both ends.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "frameworklib/automation/allocations.h"
#include "frameworklib/automation/board.h"
#include "frameworklib/automation/canopen/libraries.h"
#include "frameworklib/automation/canopen/xat_bus.h"
#include "frameworklib/automation/machine.h"
#include "platform/can/bus.h"
#include "platform/clock.h"
#include "simulation/bus/boot_loader.h"
#include "simulation/bus/pace.h"
#include "support/peers/can_recorder.h"
#include "support/peers/s_records.h"

using plat::CanFrame;
using testing::Contains;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;
using testing::StartsWith;
using namespace std::chrono_literals;
namespace cop = plat::cop;

namespace {

using Lines = std::vector<std::string>;
using enum ACC_DEV::Failure;

/// Nodes 7 and 8, both guarded, and their drivers. The program's time runs fast; that of the bus is real.
struct Machine {
  explicit Machine(int generation = 4, double speed = 500) : clock({}, speed) {
    // Puts in a bus of the wanted generation before the drivers are made, since their addresses
    // name it.
    ResetBus({{"ixxat_can", busCanopen, std::make_shared<XAT_BUS>(generation)}});
    MakeDrivers();
    // Their boot-up.
    EXPECT_TRUE(Eventually([&] { return recorder.Frames().size() == 2; }));
  }
  // The bus lets go of the board and the drivers while the members they use still exist.
  ~Machine() { ResetBus(); }

  // Also replaces the drivers by fresh ones, for a new start after a fault.
  void MakeDrivers() {
    driver = std::make_shared<SwitchDriver>("Carriage", "ixxat_can:7");
    second = std::make_shared<SwitchDriver>("Keypad", "ixxat_can:8");
  }
  [[nodiscard]] ACC_DEV& Device() const { return *driver->device; }
  [[nodiscard]] bool Connect() {
    return TheBus.Connect([this](std::string_view text) { progress.emplace_back(text); });
  }
  /// Whether a new input of node 7 arrives.
  [[nodiscard]] bool Serves() {
    // A number that no earlier call has used, so an old input cannot pass for the answer. The
    // upper half has to be zero for the two to be equal.
    board->set(inputObject, 1, ++input);
    return CycleUntil([&] { return driver->input.Load() == input; });
  }
  /// All so far that begin so.
  [[nodiscard]] Lines Frames(const std::string& beginning) {
    Lines texts = recorder.Texts();
    std::erase_if(texts, [&](const std::string& text) { return !text.starts_with(beginning); });
    return texts;
  }
  /// A frame from somebody who is no node.
  void Send(const std::string& frame) {
    EXPECT_EQ(stranger->write(ParseCanFrame(frame)), plat::CanResult::done);
  }

  TemporaryFolder folder;
  plat::TestClock clock;
  CopLibraries libraries;
  TestApp app;
  CanRecorder recorder;
  // A shared port does not keep the library from the board. Tests put an exclusive one in its
  // place to block the board, and null to free it.
  std::unique_ptr<plat::CanPort> stranger = [] {
    auto port = plat::CanPort::open_or_throw(plat::CanPort::Access::shared);
    EXPECT_TRUE(port->start());
    return port;
  }();
  std::shared_ptr<Board> board = std::make_shared<Board>(7), other = std::make_shared<Board>(8);
  sim::CanNodes nodes{{board, other}};
  std::shared_ptr<SwitchDriver> driver, second;
  Lines progress;
  std::uint32_t input = 0;
};

[[nodiscard]] bool IsBoardFree() {
  std::string error;
  // The port is closed again at the end of this expression, so asking does not itself occupy the
  // board.
  return plat::CanPort::open(error) != nullptr;
}

/// A function of the library that answers `status` and does nothing else.
template <cop::Result status, class... Arguments>
cop::Result Answer(Arguments...) {
  return status;
}

/// What functions that stand in for the library's were called with.
plat::Guarded<Lines> calls;
template <class... Arguments>
void Note(const Arguments&... arguments) {
  // The numbers are joined by spaces, so node 7 and message 1 become "7 1". Pointers do not
  // convert and have to be left out by the caller.
  const int numbers[] = {static_cast<int>(arguments)...};
  calls.with([&](Lines& lines) { lines.push_back(fmt::format("{}", fmt::join(numbers, " "))); });
}
Lines TakeCalls() {
  return calls.with([](Lines& lines) { return std::exchange(lines, {}); });
}

// The bring-up.

TEST(DirectBus, TheProgramsPathChoosesTheLibrary) {
  for (const auto& [path, generation] : {std::pair("/opt/ELKfw", 5), {"/Cop6/ELKfw", 6}, {"", 0}}) {
    EXPECT_EQ(COPLIB_SelectLibrary(path), generation) << path;
  }
}

TEST(DirectBus, AnAddressNamesOneNode) {
  for (const char* address :
       {"ixxat_can:", "ixxat_can:0", "ixxat_can:128", "ixxat_can:263", "ixxat_can:-1"}) {
    EXPECT_EQ(ACC_DEV_XAT::Create(address), nullptr) << address;
  }
  EXPECT_EQ(ACC_DEV_XAT::Create("ixxat_can:127")->node, 127);

  Machine m;
  // This address belongs to no device of the bus, so its driver must stay unconnected and its
  // commands must not reach the wire.
  const BoardDriver stray("Stray", "x.ixxat_can:9");
  ASSERT_TRUE(m.Connect()) << Error();
  EXPECT_FALSE(stray.device->connected);
  stray.device->EnterPreOperational();
  TheBus.Disconnect();
  EXPECT_THAT(m.Frames("000#80"), IsEmpty()) << "its node 0 would be all nodes";
}

TEST(DirectBus, FromBringUpToShutdownAsTsharkReadsIt) {
  Machine m(5);
  // With both kinds of supervision asked for, the heartbeat wins: node 7 gets objects 0x1017 and
  // 0x1016 below, but not 0x100c and 0x100d, which node 8 gets.
  m.Device().nodeOptions = ACC_DEV::heartbeat | ACC_DEV::nodeGuarding | ACC_DEV::resetAtConnect;
  // Called after the node has been reset and found, but before its supervision is set up and the
  // nodes are started. The frames below show that place.
  m.driver->init = [&] {
    EXPECT_TRUE(m.Device().bootupSeen);
    m.Device().EnterPreOperational();
    return m.Device().WriteSdoValue(outputObject, 2, 4, 0xCAFE) ? initReady : initFailed;
  };
  // Stored before the connect, so it must be in the first output message, as efbe and six zeros.
  m.driver->output.Store(0xBEEF);
  ASSERT_TRUE(m.Connect()) << Error();
  EXPECT_THAT(m.progress, ElementsAre("<Initializing Carriage>...", "<Initializing Keypad>..."));
  // Each sends its input when it starts, and when it is asked.
  ASSERT_TRUE(Eventually([&] { return m.Frames("187#0").size() + m.Frames("188#0").size() == 4; }));
  // Both ways of supervision have to be seen at work before the disconnect: 0x708 answers guarding
  // and 0x707 sends its heartbeat.
  ASSERT_TRUE(CycleUntil([&] { return !m.Frames("708#05").empty() && !m.Frames("707#05").empty(); }));
  TheBus.Disconnect();
  EXPECT_TRUE(IsBoardFree());
  EXPECT_FALSE(m.Device().connected);
  EXPECT_THAT(m.app.logged("coplib: i"), ElementsAre("coplib: initialization completed"));

  Lines decoded = DecodeAsCanopen(m.recorder.Frames());
  // These come in their own time, anywhere among the others.
  EXPECT_THAT(decoded,
              testing::IsSupersetOf(
                  {"707 NMT Error Control: Boot-up [0x7]", "77f NMT Error Control: Operational [0x7f]",
                   "707 NMT Error Control: Operational [0x7]",
                   "708 ID: 1800 (0x708), Length: 1(Remote Transmission Request)",
                   "708 NMT Error Control: Operational [0x8]", "187 PDO1 (tx) 0000000000000000"}));
  // Takes out supervision and inputs, whose place depends on timing. All others are compared in
  // order.
  std::erase_if(decoded, [](const std::string& line) {
    return line.starts_with('7') || line.find("PDO1 (tx)") != std::string::npos;
  });
  // Values are in wire order. The 0x1016 entry e8037f00 is 0x007f03e8: watch node 127 and allow
  // 0x3e8 = 1000 ms, against a heartbeat sent every 0x1f4 = 500 ms.
  const Lines meant = {
      "000 NMT: Reset communication [0x7]",
      "607 Default-SDO (rx): Initiate upload request 0x1000 0x00",
      "587 Default-SDO (tx): Initiate upload response 0x1000 0x00 91010000",
      "000 NMT: Enter pre-operational state [0x7]",
      "607 Default-SDO (rx): Initiate download request 0x6300 0x02 feca0000",
      "587 Default-SDO (tx): Initiate download response 0x6300 0x02",
      "608 Default-SDO (rx): Initiate upload request 0x1000 0x00",
      "588 Default-SDO (tx): Initiate upload response 0x1000 0x00 91010000",
      "607 Default-SDO (rx): Initiate download request 0x1017 0x00 f4010000",
      "587 Default-SDO (tx): Initiate download response 0x1017 0x00",
      "607 Default-SDO (rx): Initiate download request 0x1016 0x01 e8037f00",
      "587 Default-SDO (tx): Initiate download response 0x1016 0x01",
      "608 Default-SDO (rx): Initiate download request 0x100c 0x00 f4010000",
      "588 Default-SDO (tx): Initiate download response 0x100c 0x00",
      "608 Default-SDO (rx): Initiate download request 0x100d 0x00 04000000",
      "588 Default-SDO (tx): Initiate download response 0x100d 0x00",
      "000 NMT: Start remote node [All]",
      "187 ID: 391 (0x187), Length: 8(Remote Transmission Request)",
      "188 ID: 392 (0x188), Length: 8(Remote Transmission Request)",
      "207 PDO1 (rx) efbe000000000000",
      "208 PDO1 (rx) 0000000000000000",
      "000 NMT: Stop remote node [All]",
      "000 NMT: Reset node [All]",
  };
  EXPECT_THAT(decoded, ElementsAreArray(meant));
}

TEST(DirectBus, TheInterfaceIsSetUpForItsGenerationAndNodes) {
  struct Case {
    int generation, bitrateCode, options;
    const char* commandLine;
    const char* settings;  ///< mode, bit rate, the master's node and heartbeat, flags
  };
  constexpr int heartbeat = ACC_DEV::heartbeat;
  // Bit rate codes 0, 1, 2 and 4 become 2, 4, 3 and 0, while 3 and -1 are treated like 0.
  // Generation 4 gets neither a node nor a heartbeat for the master. The later ones get node 127,
  // with the heartbeat 244 only if a device asks for one and -no_guarding is not given.
  for (const Case& c :
       {Case{4, 0, heartbeat, "", "0 2 0 0 0"}, Case{5, 1, heartbeat, "", "0 4 127 244 0"},
        Case{6, 2, heartbeat, "-no_guarding", "0 3 127 0 0"}, Case{6, 4, 0, "", "0 0 127 0 0"},
        Case{5, 3, 0, "", "0 2 127 0 0"}, Case{5, -1, 0, "", "0 2 127 0 0"}}) {
    Machine m(c.generation);
    m.libraries.Replace<cop::InitInterface>(c.generation, "COP_InitInterface",
                                            [](cop::Board, auto... settings) {
                                              Note(settings...);
                                              return cop::Result{-24};
                                            });
    m.app.commandLine.Parse({c.commandLine});
    TheBus.ixxatBitrateCode = c.bitrateCode;
    // One of another bus counts too.
    const BoardDriver elsewhere("Elsewhere", "virtual_can:can0:1");
    elsewhere.device->nodeOptions = static_cast<std::uint8_t>(c.options);
    EXPECT_FALSE(m.Connect());
    EXPECT_THAT(TakeCalls(), ElementsAre(c.settings));
    EXPECT_EQ(Error(), "402,-24,0,0");
  }
}

TEST(DirectBus, NodesThatAreNotWatchedServeAllTheSame) {
  using Write = sim::Node::Write;
  Machine m(5);
  // A life time of 1 times 1 ms would run out almost at once if a node were watched after all.
  TheBus.guardTime = TheBus.lifeTimeFactor = 1;
  m.Device().nodeOptions = 0;
  m.second->device->nodeOptions = 0;
  ASSERT_TRUE(m.Connect()) << Error();
  EXPECT_TRUE(m.Serves());
  EXPECT_THAT(m.board->take_writes(), IsEmpty());

  // Without a disconnect, on the board that is open.
  m.app.commandLine.Parse({"-no_guarding"});
  m.Device().nodeOptions = ACC_DEV::nodeGuarding;
  m.second->device->nodeOptions = ACC_DEV::heartbeat;
  ASSERT_TRUE(m.Connect()) << Error();
  // A node may still be watching from an earlier connect. Zeros are therefore written to turn that
  // off, where leaving the objects alone would let it go on. In 0x7F0000 the node is 127 and the
  // time 0.
  EXPECT_THAT(m.board->take_writes(), ElementsAre(Write{0x100C, 0, 2, 0}, Write{0x100D, 0, 1, 0}));
  EXPECT_THAT(m.other->take_writes(), ElementsAre(Write{0x1017, 0, 2, 0}, Write{0x1016, 1, 4, 0x7F0000}));
  // At 500 times the speed this is about 15 seconds for the program, long enough for any
  // supervision to show itself.
  std::this_thread::sleep_for(30ms);
  EXPECT_TRUE(m.Serves());
  // Only the two boot-ups: no guarding requests, no heartbeats of the nodes and none of the
  // master.
  EXPECT_THAT(m.Frames("7"), ElementsAre("707#00", "708#00"));

  TheBus.keepNodes = true;
  TheBus.Disconnect();
  // Two connects, two starts. With `keepNodes` the disconnect sends neither the stop nor the
  // reset.
  EXPECT_THAT(m.Frames("000"), ElementsAre("000#0100", "000#0100"));
}

TEST(DirectBus, AStartThatFailsTellsWhy) {
  // Gives the second node the option that makes the connect write this object, and lets the node
  // refuse it.
  const auto refuse = [](std::uint16_t index, std::uint8_t subIndex, std::uint8_t options) {
    return [=](Machine& m) {
      m.second->device->nodeOptions = options;
      m.other->refuse(index, subIndex);
    };
  };
  struct Case {
    std::function<void(Machine&)> fault;
    const char* error;
    const char* log;
  };
  // An error reads as place, result and node. In "408,4,8,0" the write to 0x100c failed with 4 at
  // node 8; where the board or the library itself fails, the node is 0.
  const Case cases[] = {
      {[](Machine& m) { m.libraries.Remove(4, "COP_AddNode"); }, "401,-1,0,0", "initialization failed (-1)"},
      {[](Machine&) { plat::Module::remove_builtin(cop::file_name_4); }, "401,-1,0,0",
       "initialization failed (-2)"},
      {[](Machine& m) { m.stranger = plat::CanPort::open_or_throw(); }, "401,-31,0,0",
       "board init failed (-31)"},
      {[](Machine& m) { m.libraries.Replace<cop::SetTimeOut>(4, "COP_SetSDOTimeOut", Answer<1>); },
       "403,1,0,0", "sdo timeout failed (1)"},
      {[](Machine& m) { m.libraries.Replace<cop::AddNode>(4, "COP_AddNode", Answer<2>); }, "404,2,7,0",
       "node add failed (2)"},
      {[](Machine& m) { m.Device().AddTxPDO(nullptr, 0x800); }, "405,1,7,0", "pdo create failed (1)"},
      {[](Machine& m) { m.second->device->AddRxPDO(nullptr, 0x17F); }, "406,1,8,0", "pdo create failed (8)"},
      {[](Machine& m) { m.other->go_silent(true); }, "407,5,8,0", "node search failed (5)"},
      {refuse(0x100C, 0, ACC_DEV::nodeGuarding), "408,4,8,0", "sdo write failed (4)"},
      {refuse(0x100D, 0, ACC_DEV::nodeGuarding), "409,4,8,0", "sdo write failed (4)"},
      {refuse(0x1017, 0, ACC_DEV::heartbeat), "450,4,8,0", "sdo write failed (4)"},
      {refuse(0x1016, 1, ACC_DEV::heartbeat), "451,4,8,0", "sdo write failed (4)"},
      {[](Machine& m) { m.libraries.Replace<cop::NodeCall>(4, "COP_StartNode", Answer<10>); }, "410,10,0,0",
       "node start failed (10)"},
      {[](Machine& m) { m.second->init = [] { return initRestartBus; }; }, "400,0,8,0",
       "initialization completed"},
  };
  for (const Case& c : cases) {
    Machine m;
    // The fault comes before the connect, which is what loads the library and so sees the changed
    // functions.
    c.fault(m);
    EXPECT_FALSE(m.Connect());
    EXPECT_EQ(Error(), c.error);
    EXPECT_THAT(m.app.logged("coplib"), Contains(std::string("coplib: ") + c.log));
    TheBus.Disconnect();
    // Whatever step fails, the nodes must not have been started, and the disconnect must not start
    // them either.
    EXPECT_THAT(m.Frames("000#01"), IsEmpty()) << c.error;
  }
}

TEST(DirectBus, ABoardThatIsMissingIsTriedAgain) {
  const auto missing = [](cop::Board*, std::uint64_t selection, void*, std::uint32_t) {
    // The selection is an address passed as a number. The first and the last of its 16 bytes stand
    // for the whole block in the note.
    const auto* const block = reinterpret_cast<const std::uint8_t*>(selection);
    Note(block[0], block[15]);
    return cop::Result{-34};
  };
  Machine m(5);
  m.libraries.Replace<cop::InitBoard5>(5, "COP_InitBoard", missing);
  m.app.commandLine.Parse({"-IXXAT_BOARD_DIALOG"});
  const std::int64_t begin = plat::ticks_ms();
  EXPECT_FALSE(m.Connect());
  // Thirty tries over at least 30 seconds of the program's clock, which takes little real time at
  // this speed.
  EXPECT_GE(plat::ticks_ms() - begin, 30'000);
  EXPECT_EQ(TakeCalls(), Lines(30, "255 255"));
  EXPECT_EQ(Error(), "401,-34,0,0");
  // True means that the board was not found. The probe gives up after ten tries and passes zeros,
  // although the command line still has the option.
  EXPECT_TRUE(TheBus.ProbeBoard("ixxat_can"));
  EXPECT_EQ(TakeCalls(), Lines(10, "0 0"));

  TheBus.stopRequest.set();
  EXPECT_FALSE(m.Connect());
  // A stop request ends the tries after the first one and is no error.
  EXPECT_EQ(TakeCalls().size(), 1u);
  EXPECT_EQ(Error(), "0,0,0,0");
}

TEST(DirectBus, AProbeFindsTheBoardAndLeavesItToTheStart) {
  Machine m;
  // Replaces the shared port by an exclusive one, so the board cannot be opened.
  m.stranger = plat::CanPort::open_or_throw();
  EXPECT_TRUE(TheBus.ProbeBoard("ixxat_can:7"));
  EXPECT_EQ(m.app.logged("board init failed").size(), 1u) << "generation 4 tries once";
  m.stranger = nullptr;
  // Asked twice, because a probe that kept the board open would block the second one or the
  // connect.
  EXPECT_FALSE(TheBus.ProbeBoard("ixxat_can:7"));
  EXPECT_FALSE(TheBus.ProbeBoard("ixxat_can:7"));
  EXPECT_TRUE(m.Connect()) << Error();
}

TEST(DirectBus, ANodeHasARealSecondToBoot) {
  Machine m;
  m.Device().nodeOptions = m.second->device->nodeOptions = ACC_DEV::resetAtConnect;
  // The program's clock runs 500 times too fast, so a second measured by it would be over after 2
  // ms and node 7 would count as silent. The boot-up of node 8 is lost altogether, yet the search
  // still finds the node.
  m.nodes.tamper([](CanFrame& frame) {
    if (frame.id == 0x707) std::this_thread::sleep_for(450ms);  // longer than a search waits
    return frame.id != 0x708;
  });
  ASSERT_TRUE(m.Connect()) << Error();
  EXPECT_TRUE(m.Device().bootupSeen);
  EXPECT_FALSE(m.second->device->bootupSeen);
}

TEST(DirectBus, ANodeMayStillBootWhenTheProgramStarts) {
  const sim::PaceOverride pace({.boot = 1500});
  // At speed 0 the program's clock stands still, so the wait for nodes that take 1500 ms to boot
  // cannot depend on it.
  Machine m(4, 0);
  m.board->command(sim::NodeCommand::reset_node);
  m.other->command(sim::NodeCommand::reset_node);
  EXPECT_TRUE(m.Connect()) << Error();
}

// While the machine runs.

TEST(DirectBus, ObjectsOfANodeThatIsNotThere) {
  Machine m;
  sim::Bytes value(4);
  // Before a connect the error is set even though the caller asked for failures to stay
  // unreported.
  EXPECT_EQ(m.Device().ReadSDO(0x1000, 0, value, unreported), 0);
  EXPECT_EQ(Error(), "426,0,7,0");
  TheBus.ClearError();
  EXPECT_FALSE(m.Device().SendSDO(outputObject, 1, value));
  EXPECT_EQ(Error(), "426,0,7,0");

  // With the node marked as not online, reads and writes claim success and send nothing. A read
  // then gives 1, whatever the size of the buffer.
  m.Device().online = false;
  ASSERT_TRUE(m.Connect()) << Error();
  EXPECT_EQ(m.Device().ReadSDO(0x1000, 0, value, reported), 1);
  EXPECT_TRUE(m.Device().SendSDO(outputObject, 1, value));
  EXPECT_THAT(m.Frames("607"), IsEmpty());
}

TEST(DirectBus, AnAnswerThatIsLateOrWrongGivesNoValue) {
  struct Case {
    int answer;  ///< of the three that carry the object
    bool (*fault)(CanFrame&);
    const char* error;
  };
  // Ten bytes take three answers: the announcement, a segment of 7 and one of 3. In the last,
  // adding 2 to the first byte raises the count of unused bytes from 4 to 5, so only 9 bytes
  // arrive in all. Flipping 0x10 flips the toggle bit. A missing or foreign answer ends in result
  // 5, a broken sequence in 6.
  const Case cases[] = {
      {1, [](CanFrame&) { return std::this_thread::sleep_for(600ms), true; }, "413,5,7,0"},
      {3, [](CanFrame&) { return false; }, "413,5,7,0"},
      {1, [](CanFrame& frame) { return frame.data[1] ^= 1, true; }, "413,5,7,0"},     // of another object
      {3, [](CanFrame& frame) { return frame.data[0] ^= 0x10, true; }, "413,6,7,0"},  // not in its turn
      {3, [](CanFrame& frame) { return frame.data[0] += 2, true; }, "413,6,7,0"},     // a byte short
  };
  for (const Case& c : cases) {
    Machine m;
    m.board->define(0x2000, 0, sim::Bytes(10, 1));
    ASSERT_TRUE(m.Connect()) << Error();
    const auto answers = std::make_shared<int>(0);
    // Only answers of node 7 are counted, because the count stands behind the test of the
    // identifier. It starts after the connect, whose own reads would shift it.
    m.nodes.tamper(
        [=](CanFrame& frame) { return frame.id != 0x587 || ++*answers != c.answer || c.fault(frame); });
    sim::Bytes value(10, 9);
    EXPECT_EQ(m.Device().ReadSDO(0x2000, 0, value, reported), 0);
    // The buffer must be unchanged, even where the first 7 bytes had already arrived.
    EXPECT_EQ(value, sim::Bytes(10, 9));
    EXPECT_EQ(Error(), c.error);
    EXPECT_THAT(m.app.logged("ReadSDO"), ElementsAre("ReadSDO: node=7 id=0x2000 subid=0 failed"));

    EXPECT_TRUE(TheBus.ClearError());
    // A new value, so that bytes of the failed transfer cannot pass for the answer. A late frame
    // may still spoil the first tries, hence the repeated reading.
    m.board->set(0x2000, 0, sim::Bytes(10, 2));
    EXPECT_TRUE(Eventually([&] { return m.Device().ReadSDO(0x2000, 0, value, unreported) != 0; }));
    EXPECT_EQ(value, sim::Bytes(10, 2));
  }
}

TEST(DirectBus, NonsenseAndADisturbedFrameDoNoHarm) {
  Machine m;
  m.Device().logRx = true;
  ASSERT_TRUE(m.Connect()) << Error();
  ASSERT_TRUE(m.Serves());
  plat::cause_can_fault(plat::CanFault::disturbed_frame);
  // Wrong lengths, remote requests, nodes that do not exist and an answer that nobody asked for.
  // None may change an input, be logged or end the cycle.
  for (const char* frame : {"187#", "187#R", "189#ffff", "287#ffff", "087#ff", "089#1081000000000000", "080#",
                            "587#4300100001020304", "707#0505", "709#00", "7ff#ff"}) {
    m.Send(frame);
  }
  // A valid message at last, but with the value that the input already has, so it adds no line to
  // the log. The next value is 2.
  m.Send("187#0100000000000000");
  m.board->raise({});
  ASSERT_TRUE(m.Serves());
  EXPECT_THAT(m.app.logged("RxPDO"), ElementsAre("RxPDO1=0x0000000000000001", "RxPDO1=0x0000000000000002"));
  EXPECT_THAT(m.app.logged("EMCY"), IsEmpty());
  EXPECT_EQ(Error(), "0,0,0,0");
}

TEST(DirectBus, TheLibrarysQueuesBecomeErrors) {
  static std::array<cop::Byte, 3> event;  // kind, detail, node
  static std::atomic<bool> isQueued;
  const auto nextEvent = [](cop::Board, cop::Byte* kind, cop::Byte* detail, cop::Byte* node, cop::Byte*) {
    // Hands the event out once and then reports an empty queue with 9; otherwise a reader that
    // empties the queue would not come to an end.
    if (!isQueued.exchange(false)) return cop::Result{9};
    std::tie(*kind, *detail, *node) = std::tuple_cat(event);
    return cop::Result{0};
  };
  const auto report = [&](cop::Byte kind) {
    return [=](CopLibraries& libraries) {
      // Detail 2 and node 8 for each kind. Kind 5 is reported with the two the other way round, as
      // "424,8,2,0".
      event = {kind, 2, 8};
      isQueued = true;
      libraries.Replace<cop::GetEvent>(4, "COP_GetEvent", nextEvent);
    };
  };
  struct Case {
    std::function<void(CopLibraries&)> fault;
    const char* error;
  };
  const Case cases[] = {
      {[](CopLibraries& l) { l.Replace<cop::ReadPDO4>(4, "COP_ReadPDO", Answer<2>); }, "411,2,0,0"},
      {[](CopLibraries& l) { l.Replace<cop::GetEmergencyObj>(4, "COP_GetEmergencyObj", Answer<2>); },
       "415,2,0,0"},
      {[](CopLibraries& l) { l.Replace<cop::CheckSync4>(4, "COP_CheckSync", Answer<2>); }, "416,2,0,0"},
      {[](CopLibraries& l) { l.Replace<cop::GetEvent>(4, "COP_GetEvent", Answer<2>); }, "417,2,0,0"},
      {report(2), "421,2,8,0"},
      {report(3), "422,2,8,0"},
      {report(4), "423,2,8,0"},
      {report(5), "424,8,2,0"},
  };
  for (const Case& c : cases) {
    Machine m;
    c.fault(m.libraries);
    ASSERT_TRUE(m.Connect()) << Error();
    // One frame for each queue: an emergency, a SYNC and a boot-up, which make the library call
    // for them to be read. Inputs come by themselves when the nodes start.
    for (const char* frame : {"087#1081000000000000", "080#", "707#00"}) m.Send(frame);
    // No cycle is run here, so the error has to come from the library's callbacks.
    EXPECT_TRUE(Eventually([] { return TheBus.PendingError().code != 0; }));
    EXPECT_EQ(Error(), c.error);
  }
}

TEST(DirectBus, AFailedOutputHoldsNoOtherUp) {
  static std::atomic<cop::Result> answer;
  struct Case {
    int generation;
    cop::Result answer;
    unsigned attempts;
    Lines later;  ///< what is sent once the library takes it
  };
  // Result 17 is taken as passing: generation 6 tries four times at once where 5 tries once, and
  // both send the message later. Result 7 is final and is not tried again.
  for (const Case& c : {Case{5, 17, 1, {"7 1"}}, Case{6, 17, 4, {"7 1"}}, Case{6, 7, 1, {}}}) {
    Machine m(c.generation);
    answer = c.answer;
    m.libraries.Replace<cop::WritePDO>(c.generation, "COP_WritePDO",
                                       [](auto, cop::Byte node, cop::Byte number, auto) {
                                         Note(node, number);
                                         // Only the first message of node 7 fails. The second one
                                         // of the same node and that of node 8 must still go out
                                         // in the same pass.
                                         return node == 7 && number == 1 ? answer.load() : cop::Result{0};
                                       });
    m.Device().AddTxPDO();
    ASSERT_TRUE(m.Connect()) << Error();
    EXPECT_FALSE(TheBus.TransmitPDOs());
    EXPECT_EQ(Error(), fmt::format("412,{},7,0", c.answer));
    EXPECT_TRUE(TheBus.ClearError());
    // For generation 6 and result 17 this gives "7 1" four times, then "7 2" and "8 1".
    Lines meant(c.attempts, "7 1");
    meant.insert(meant.end(), {"7 2", "8 1"});
    EXPECT_EQ(TakeCalls(), meant);

    answer = 0;
    // About ten seconds of the program's clock, so the pause before a new attempt is over.
    std::this_thread::sleep_for(20ms);
    EXPECT_TRUE(TheBus.TransmitPDOs());
    EXPECT_EQ(TakeCalls(), c.later);
  }
}

TEST(DirectBus, AShortBreakOfTheLineCostsNoOutput) {
  for (const int generation : {4, 6}) {
    Machine m(generation);
    m.Device().logTx = false;
    ASSERT_TRUE(m.Connect()) << Error();
    ASSERT_TRUE(m.Serves());
    std::uint32_t value = 0;
    plat::cause_can_fault(plat::CanFault::acknowledge_lost);
    // Each new value makes a new message. None leaves the computer, so the queue fills up and the
    // write ends with 17.
    while (TheBus.PendingError().code == 0) {
      m.driver->output.Store(++value);
      TheBus.TransmitPDOs();
    }
    EXPECT_EQ(Error(), "412,17,7,0");
    // Stored after the queue is full. This newest value has to reach the node in the end, although
    // the library refuses it for now.
    m.driver->output.Store(++value);
    EXPECT_TRUE(TheBus.ClearError());
    // The message is still waiting in these cycles, but the failure has been reported and must not
    // come up again.
    for (int cycle = 0; cycle < 10; ++cycle) TheBus.TransmitPDOs();
    EXPECT_EQ(Error(), "0,0,0,0") << "told once";
    EXPECT_NE(m.Device().txPdos[0].lastSent, value) << "the monitors show what the node has";

    plat::cause_can_fault(plat::CanFault::acknowledge_back);
    EXPECT_TRUE(CycleUntil([&] { return m.board->get<std::uint32_t>(outputObject, 1) == value; }));
  }
}

TEST(DirectBus, MessagesAreAsLongAsTheDriverHasMappedThem) {
  using Row = ACC_DEV::PdoCommunication;
  Machine m;
  m.driver->init = [&] {
    // An entry holds index, subindex and length in bits: 0x63000120 is 0x6300, 1 and 32 bits,
    // 0x63000210 is 0x6300, 2 and 16 bits. Together they make a message of 6 bytes.
    const ACC_DEV::PdoMapping mapping[] = {{Row::nodeReceives, 1, {0x63000120, 0x63000210}}};
    return m.Device().ConfigurePDOs({}, mapping) ? initReady : initFailed;
  };
  m.board->define(outputObject, 2, sim::Bytes(2));
  m.driver->output.Store(0x1122334455667788);
  ASSERT_TRUE(m.Connect()) << Error();
  // The upper half of the output is 0x11223344, and only its lower 16 bits are mapped.
  ASSERT_TRUE(CycleUntil([&] { return m.board->get<std::uint32_t>(outputObject, 2) == 0x3344; }));
  EXPECT_THAT(m.Frames("207"), ElementsAre("207#887766554433"));
  // The mapping belongs to one device; the other still sends all 8 bytes.
  EXPECT_THAT(m.Frames("208"), ElementsAre("208#0000000000000000"));
  EXPECT_THAT(m.Frames("087"), IsEmpty());
}

TEST(DirectBus, TheCycleTakesNoMemory) {
  Machine m;
  ASSERT_TRUE(m.Connect()) << Error();
  ASSERT_TRUE(m.Serves());
  m.board->set(inputObject, 1, std::uint32_t{77});
  std::array<std::uint8_t, 5> name{};
  const long before = Allocations();
  // Runs for at least 20 cycles and on until the input has arrived, so receiving, sending and
  // reading an object are all counted.
  for (int cycle = 1; m.driver->input.Load() != 77 || cycle <= 20; ++cycle) {
    TheBus.ReceivePDOs();
    m.driver->output.Store(cycle);
    m.Device().ReadSdo(0x1008, 0, name);
    TheBus.TransmitPDOs();
  }
  m.Device().WriteSdoValue(0x2222, 1, 4, 0);
  // Compared before the checks that follow, since building their texts takes memory.
  EXPECT_EQ(Allocations(), before);
  EXPECT_EQ(Error(), "414,4,7,0");
  EXPECT_THAT(m.app.logged("SendSDO"), ElementsAre("SendSDO: node=7 id=0x2222 subid=1 failed"));
}

// The whole automation, on its own thread and on a clock that yet another one moves.

struct Fault {
  const char* name;
  void (*happens)(Machine&);
  // Compared as a beginning only, because the last number is left open.
  const char* error;
  // 16 times 50 ms is 800 ms. The pulled plug uses 255, or 12,750 ms, so that the bus itself
  // reports the fault before guarding gives a node up.
  int lifeTimeFactor = 16;  ///< of 50 ms
};

void PrintTo(const Fault& fault, std::ostream* stream) {
  *stream << fault.name;
}

const Fault faults[] = {
    {"ANodeDies", [](Machine& m) { m.other->go_silent(true); }, "419,0,8,"},
    {"ANodeLeavesOperation", [](Machine& m) { m.other->command(sim::NodeCommand::enter_pre_operational); },
     "419,0,8,"},
    {"ANodeStallsAndRepeatsItself",
     [](Machine& m) {
       // Each guarding answer now reads 5 and so lacks the changing toggle bit, which makes a
       // living node look stalled. The assignment yields 5, so the frame is still delivered.
       m.nodes.tamper([](CanFrame& frame) { return frame.id != 0x708 || (frame.data[0] = 5); });
     },
     "419,0,8,"},
    {"ANodeBabbles",
     [](Machine& m) {
       // Goes on until the automation has stopped by itself, so a limit that is not reached at
       // once is reached in the end.
       while (TheAutomation->IsRunning()) {
         for (int i = 0; i < 20; ++i) m.Send("188#01");
         std::this_thread::sleep_for(1ms);
       }
     },
     "425,8,1,"},
    {"BusOff", [](Machine&) { plat::cause_can_fault(plat::CanFault::bus_off); }, "421,4,0,"},
    {"ThePlugIsPulled", [](Machine&) { plat::cause_can_fault(plat::CanFault::acknowledge_lost); }, "421,8,0,",
     255},
};

class DirectBusFault : public testing::TestWithParam<Fault> {};
INSTANTIATE_TEST_SUITE_P(Faults, DirectBusFault, testing::ValuesIn(faults),
                         testing::PrintToStringParamName());

TEST_P(DirectBusFault, EndsTheCycleAndANewStartWorks) {
  // Speed 0: only the thread below moves the program's clock.
  Machine m(4, 0);
  // Declared after the machine, so it is stopped and joined before the clock it moves is
  // destroyed.
  const std::jthread time([&](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(250us)) m.clock.advance_ms(5);
  });
  TWFauto automation;
  automation.cyclePeriod = 1;
  TheBus.guardTime = 50;
  TheBus.lifeTimeFactor = GetParam().lifeTimeFactor;
  // Checks both directions: the input reaches the driver and the output reaches the node.
  const auto follows = [&](std::uint8_t on) {
    m.board->set(inputObject, 1, std::uint32_t{on});
    m.driver->out = on;
    return Eventually(
        [&] { return m.driver->in == on && m.board->get<std::uint8_t>(outputObject, 1) == on; });
  };
  // Looks up the drivers at each call, because the second start uses new ones.
  const auto start = [&] {
    m.driver->Bind();
    m.Device().nodeOptions = ACC_DEV::resetAtConnect;
    automation.AddDriver(m.driver);
    automation.AddDriver(m.second);
    return automation.Start();
  };

  ASSERT_TRUE(start()) << Error();
  // A single disturbed frame must not end the cycle.
  plat::cause_can_fault(plat::CanFault::disturbed_frame);
  ASSERT_TRUE(follows(1));
  EXPECT_THAT(m.app.errors(), IsEmpty());

  GetParam().happens(m);
  ASSERT_TRUE(automation.StoppedEvent().wait());
  // Exactly one error: what follows from the first fault must not be reported as well.
  EXPECT_THAT(m.app.errors(), ElementsAre(StartsWith(GetParam().error)));
  EXPECT_TRUE(Eventually(IsBoardFree)) << "the cycle has disconnected";
  automation.Stop();

  // Takes back every kind of fault, whichever one this run has used.
  plat::cause_can_fault(plat::CanFault::acknowledge_back);
  m.nodes.tamper({});
  m.other->go_silent(false);
  m.MakeDrivers();
  ASSERT_TRUE(start()) << Error();
  // Both values are tried, as one of them alone could be left over from before the fault.
  EXPECT_TRUE(follows(1) && follows(0));
}

TEST(DirectBus, AHundredConnectsBesideTrafficLeakNothing) {
  Machine m;
  const auto held = [] {
    const auto count = [](const char* path) {
      return std::ranges::distance(std::filesystem::directory_iterator(path));
    };
    return std::pair(count("/proc/self/fd"), count("/proc/self/task"));
  };
  std::atomic<int> values = 0;
  // As a page does, which knows nothing of the connects.
  const std::jthread page([&](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(200us)) {
      sim::Bytes name(5);
      // Reads fail while the bus is down, which is expected. One that succeeds has to give the
      // right name, even next to a connect or a disconnect.
      if (m.Device().ReadSDO(0x1008, 0, name, unreported) == 0) continue;
      EXPECT_EQ(name, sim::to_bytes("IO224"));
      ++values;
    }
  });
  m.second->device->rxPdos[0].flags = ACC_RXPDO::latestValue;
  // Node 8 adds traffic of its own, so that messages also arrive while the board is being opened
  // and closed.
  m.other->isTalkative = true;
  // One connect before counting, so that what the first use opens for good is not taken for a
  // leak.
  ASSERT_TRUE(m.Connect()) << Error();
  TheBus.Disconnect();
  const auto before = held();
  for (int round = 0; round < 100; ++round) {
    ASSERT_TRUE(m.Connect()) << round << ": " << Error();
    ASSERT_TRUE(m.Serves());
    TheBus.Disconnect();
    static_cast<void>(m.recorder.Frames());
  }
  // Shows that the page did get through; otherwise the test would have had no reads beside the
  // connects.
  EXPECT_GT(values, 0);
  // A few descriptors are opened at their first use and kept; a leak would be one in each round.
  EXPECT_TRUE(Eventually([&] { return held().first < before.first + 10 && held().second <= before.second; }));
}

TEST(DirectBus, ABoardIsFlashedWhileTheMachineStarts) {
  Machine m;
  sim::BootLoader loader(m.board, sim::BootLoader::Protocol::lines);
  const std::string package = SRecords(m.folder, FirmwareImage(700), 3);
  m.folder.write("Updates/IOB224-0200.mhx", package);
  // Atomic because the loader's callback sets it while the program's side reads it.
  std::atomic<int> version = 100;
  loader.on_firmware([&](const auto&) { return (version = 200) != 0; });
  // The first connect offers version 100, finds package 0200 to be newer and flashes it. By the
  // second connect the version is 200, so nothing is left to do.
  m.driver->init = [&] { return m.Device().UpgradeFirmware(version, ACC_DEV::Packages::newer); };

  EXPECT_FALSE(m.Connect());
  // A flashed board has to boot, so this connect ends with a request for a new one.
  EXPECT_EQ(Error(), "400,0,7,0");
  std::string held;
  for (const sim::Bytes& line : loader.firmware()) held.append(line.begin(), line.end());
  EXPECT_EQ(held, package);
  // The pause before a new connect, which gives it time for that, is short in the test's time.
  ASSERT_TRUE(Eventually([&] { return m.board->read(0x1000, 0).abort == sim::Abort::none; }));
  ASSERT_TRUE(m.Connect()) << Error();
  EXPECT_TRUE(m.Serves());
}

TEST(DirectBus, APackageThatASoundBoardDoesNotTakeEndsNoStart) {
  struct Case {
    const char* what;
    std::string package;
    bool isRefused;
  };
  for (const Case& c : {Case{"refused by the board", "S70500000000FA\n", true},
                        Case{"no line fits", std::string(200, 'S') + '\n', false}}) {
    Machine m;
    m.folder.write("Updates/IOB224-0200.mhx", c.package);
    m.board->define(0x4800, 0, sim::Bytes(1));
    m.board->refuse(0x4800, 0);
    // The version stays at 100, so the package looks newer at every connect.
    m.driver->init = [&] { return m.Device().UpgradeFirmware(100, ACC_DEV::Packages::newer); };
    if (c.isRefused) {
      EXPECT_FALSE(m.Connect()) << c.what;
      // Being refused still costs one connect, since the attempt has already been made by then. A
      // package that cannot be sent does not get that far, and the first connect succeeds.
      EXPECT_EQ(Error(), "400,0,7,0") << "the buses connect again";
      ASSERT_TRUE(Eventually([&] { return m.board->read(0x1000, 0).abort == sim::Abort::none; }));
    }
    for (int start = 0; start < 3; ++start) {
      EXPECT_TRUE(m.Connect()) << c.what << ": " << Error();
      EXPECT_TRUE(m.Serves());
      TheBus.Disconnect();
      // The disconnect resets the nodes, so the board has to be up again before the next round.
      ASSERT_TRUE(Eventually([&] { return m.board->read(0x1000, 0).abort == sim::Abort::none; }));
    }
    EXPECT_THAT(m.app.errors(), IsEmpty());
    // Once over four connects: after the refusal the package is not offered to the board again.
    EXPECT_EQ(m.app.logged("keeps its firmware").size(), c.isRefused ? 1u : 0u);
  }
}

}  // namespace
