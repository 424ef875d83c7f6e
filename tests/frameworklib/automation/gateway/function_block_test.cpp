/*
 * Runs function blocks on a simulated gateway, from binding their inputs and outputs to the values
 * that reach the node. The fixture records each command the gateway gets, and Written looks up in
 * that record what was sent to a block. Blocks are attached, bound and given their parameters
 * before Start, because the connection sends them. After that, CycleUntil moves process data until
 * the expected result shows. Some tests need no connection and check addresses, the list of blocks
 * or the display alone.
 */
#include "frameworklib/automation/gateway/function_block.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>
#include <mutex>

#include "frameworklib/automation/gateway/gateway.h"
#include "frameworklib/automation/machine.h"
#include "platform/clock.h"
#include "simulation/bus/gateway.h"
#include "simulation/bus/wire.h"
#include "support/machine_network.h"

namespace {

/// One 32-bit value in, one out.
struct Board : sim::Node {
  // Object 0x6100 goes out in the first sent PDO and 0x6300 comes in by the first received one, 32
  // bits each.
  explicit Board(int id) : Node(id) {
    define(0x6100, 1, sim::to_bytes(std::uint32_t{0}));
    define(0x6300, 1, sim::to_bytes(std::uint32_t{0}));
    map_sent(1, 0x180, {{0x6100, 1, 32}});
    map_received(1, 0x200, {{0x6300, 1, 32}});
  }
};

struct BoardDriver : TWFdrv {
  BoardDriver() : TWFdrv("Board", 7) {
    device = TheBus.CreateDevice("Board", "tarn_iob:1->can0:7", *this);
    device->AddRxPDO();
    device->AddTxPDO();
    // The negative length makes the 32 bits a signed value, which the negative speed below depends
    // on.
    SetIoTable({{TWFio::rxPdo + 1, ""}, {-32, "speed"}, {TWFio::txPdo + 1, ""}, {-32, "jog"}});
  }
};

struct FunctionBlock : testing::Test {
  FunctionBlock() {
    gateway.attach(0, board);
    // The hook fills the record while a test may be reading it, so both take the mutex.
    gateway.on_command([this](const auto& command, auto&) {
      const std::scoped_lock lock(mutex);
      commands.emplace_back(command.begin(), command.end());
    });
  }
  ~FunctionBlock() override {
    // This runs before the members are destroyed, so the bus lets go of the connection while the
    // simulated gateway still exists.
    TheBus.Disconnect();
    TheBus.Free();
  }
  void Start() {
    ASSERT_TRUE(gateway.power_on());
    ASSERT_TRUE(TheBus.Connect(nullptr)) << TheBus.PendingError().code;
  }
  /// The value written last into an object of a block.
  std::uint32_t Written(std::uint16_t object, std::uint8_t subIndex) {
    const std::scoped_lock lock(mutex);
    // The search goes backwards to find the latest write. It gives 0 when there was none, so an
    // expected 0 would prove nothing.
    for (auto command = commands.rbegin(); command != commands.rend(); ++command) {
      const bool isObject = (*command)[0] == IOB_WRITE_SDO && (*command)[4] == iobBlockLine &&
                            sim::get<std::uint16_t>(*command, 6) == object && (*command)[8] == subIndex;
      if (isObject) return sim::get<std::uint32_t>(*command, 12);
    }
    return 0;
  }

  TemporaryFolder folder;
  plat::TestClock clock{{1'700'000'000, 0}, 500};
  MachineNetwork network;
  TestApp app;
  // The mutex and the record are declared before the gateway, so they are destroyed after it and
  // outlive the hook that uses them.
  std::mutex mutex;
  std::vector<sim::Bytes> commands;
  sim::Gateway gateway{1};
  std::shared_ptr<Board> board = std::make_shared<Board>(7);
  std::shared_ptr<BoardDriver> driver = std::make_shared<BoardDriver>();
};

}  // namespace

TEST_F(FunctionBlock, ComputesBetweenTheNodes) {
  const auto select = std::make_shared<IOB_FB_SELECTOR>();
  const auto delta = std::make_shared<IOB_FB_DELTA>();
  select->Attach(1, "select");
  delta->Attach(1, "delta");
  delta->BindInput("value1", driver->GetIoAddress("speed", TWFdrv::IoDirection::any));
  delta->BindInput("value2", select->GetIoAddress("result"));
  delta->BindOutput(driver->GetIoAddress("jog", TWFdrv::IoDirection::any), "result");
  *select->Find("value[2]") = 30;
  *select->Find("index") = 2;
  *delta->Find("result_mul") = 3;
  Start();

  board->set(0x6100, 1, std::int32_t{-70});
  // The selector passes on value[2], which is 30, and the delta block computes (-70 - 30) * 3 =
  // -300.
  EXPECT_TRUE(CycleUntil([&] { return board->get<std::int32_t>(0x6300, 1) == -300; }));
  EXPECT_EQ(Written(0xF001, 5), 3u);
  // Node 7's first object, signed; the result of block 1; both into block 2.
  EXPECT_EQ(Written(0xF101, 1), 0x80000000u | 32 << 16 | 6 * 16);
  EXPECT_EQ(Written(0xF101, 2), 0xC5000000u | 32 << 16 | 0);
  EXPECT_EQ(Written(0xF102, 2), 0x85000000u | 32 << 16 | 9);

  // The monitor sees inputs and results; a parameter counts once it is sent.
  EXPECT_EQ(*delta->Find("result"), 0);
  delta->SetOutputMode(5);
  EXPECT_TRUE(CycleUntil([&] { return *delta->Find("result") == -300 && *delta->Find("value1") == -70; }));
  EXPECT_EQ(*delta->Find("max_clamp"), 0x7FFFFFFF);
  *delta->Find("result_mul") = 1;
  EXPECT_TRUE(Eventually([&] { return delta->WriteParameter(4); }));
  // With the factor now 1, the same inputs give (-70 - 30) * 1 = -100.
  EXPECT_TRUE(CycleUntil([&] { return *delta->Find("result") == -100; }));
  delta->SetOutputMode(0);

  // Whoever keeps a block keeps no gateway.
  TheBus.Disconnect();
  TheBus.Free();
  driver = nullptr;
  // The test still holds the block, but its gateway is gone. The write has to return false and not
  // reach for it.
  EXPECT_FALSE(delta->WriteParameter(4));
}

TEST_F(FunctionBlock, EvaluatesExpressions) {
  const auto block = std::make_shared<IOB_FB_COMPUTE>();
  block->Attach(1, "compute");
  // With the values below, r1 is 20 + 3 = 23, t1 is 20 * 2 = 40 and r3 is 40 - 3 = 37. The f
  // before r2 makes that sum a real one, 0.5 + 0.5 = 1.0, kept as the bits of a float.
  block->AddExpressions("r1=v1+v2; t1 = v1 * p1; r3 = t1 - v2; fr2 = v3 + v3;");
  *block->Find("v1") = 20;
  *block->Find("v2") = 3;
  *block->Find("v3") = std::bit_cast<std::int32_t>(0.5f);
  *block->Find("p1") = 2;
  Start();
  EXPECT_EQ(Written(0xF003, 1), 1u << 22 | 1u << 8 | '+');
  block->SetOutputMode(5);
  EXPECT_TRUE(CycleUntil([&] { return *block->Find("r1") == 23; }));
  EXPECT_TRUE(CycleUntil(
      [&] { return *block->Find("r3") == 37 && *block->Find("r2") == std::bit_cast<std::int32_t>(1.0f); }));
}

TEST_F(FunctionBlock, TellsWhereItsValuesLie) {
  // Two selectors come first, so the delta block is the third, which is the 3 << 4 in both
  // addresses. The name is found in capitals too, and an unknown one gives 0.
  for (int i = 0; i < 2; ++i) std::make_shared<IOB_FB_SELECTOR>()->Attach(1, "select");
  const auto block = std::make_shared<IOB_FB_DELTA>();
  block->Attach(1, "delta");
  EXPECT_EQ(block->GetIoAddress("RESULT"), 1u | 5 << 1 | 3 << 4 | 32u << 21);
  EXPECT_EQ(block->GetIoAddress("max_threshold"), 5u << 1 | 3 << 4 | 1 << 10 | 32 << 14 | 32u << 21);
  EXPECT_EQ(block->GetIoAddress("nothing"), 0u);

  const auto lost = std::make_shared<IOB_FB_PID>();
  lost->Attach(2, "lost");
  EXPECT_FALSE(lost->WriteParameter(0));
}

TEST_F(FunctionBlock, AMonitorListsThemWhileTheyAreAttached) {
  constexpr std::size_t count = 50;
  const auto link = TheBus.Gateway(1);
  // This reference is taken while no block is attached and must stay empty. Attaching puts a new
  // list in place and keeps the old one alive, so a monitor can walk its list undisturbed.
  const auto& before = link->Blocks();
  // The thread ends only when all 50 are listed. It is joined at the end of the test, which would
  // hang if one were lost.
  const std::jthread monitor([&] {
    while (link->Blocks().size() < count) std::this_thread::yield();
  });
  for (std::size_t i = 0; i < count; ++i) std::make_shared<IOB_FB_SELECTOR>()->Attach(1, "select");
  EXPECT_TRUE(before.empty());
}

TEST_F(FunctionBlock, ShowsTheControllerInItsOwnUnits) {
  IOB_FB_PID pid;
  pid.SetSetPoint(2.5);
  *pid.Find("value") = 30;
  *pid.Find("value_div") = 4;
  *pid.Find("p") = std::bit_cast<std::int32_t>(1.5f);
  *pid.Find("f") = std::bit_cast<std::int32_t>(-1.0f);
  const IOB_FB::Display display = pid.UpdateDisplay();
  ASSERT_EQ(display.computed.size(), 3u);
  EXPECT_EQ(std::bit_cast<float>(display.computed[0].value), 0.5f);
  // The measured value is shown after its divisor, 30 / 4 = 7.5.
  EXPECT_EQ(std::bit_cast<float>(display.computed[1].value), 7.5f);
  EXPECT_EQ(std::bit_cast<float>(display.values[2].value), 2.5f);
  EXPECT_TRUE(display.values[2].isReal);
  EXPECT_EQ(display.parameters.size(), 13u);

  *pid.Find("setp_is_int") = 1;
  // The set point is given again after the flag has changed, and 2.5 is now held as the whole
  // number 2.
  pid.SetSetPoint(2.5);
  EXPECT_EQ(pid.UpdateDisplay().values[2].value, 2);
  EXPECT_FALSE(pid.UpdateDisplay().values[2].isReal);
}
