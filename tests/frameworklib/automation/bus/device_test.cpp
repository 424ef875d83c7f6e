#include "frameworklib/automation/bus/device.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/machine.h"

using testing::ElementsAre;

namespace {

struct Unit : TWFdrv {
  explicit Unit(std::string_view address) : TWFdrv("Unit", 7) {
    device = TheBus.CreateDevice(Name(), address, *this);
  }
};

class Device : public testing::Test {
 protected:
  ~Device() override { TheBus.Free(); }

  TestApp app;
};

}  // namespace

TEST_F(Device, AddressesLeadToTheirBus) {
  const struct {
    const char* address;
    int line, node;
  } good[] = {{"virtual_can:can0:8", 0, 8}, {"virtual:can3:12", 3, 12}};
  for (const auto& row : good) {
    const Unit unit(row.address);
    ASSERT_TRUE(unit.device) << row.address;
    EXPECT_EQ(unit.device->line, row.line);
    EXPECT_EQ(unit.device->node, row.node);
    EXPECT_EQ(unit.device->name, "Unit");
    EXPECT_FALSE(unit.device->online);
  }
  const ACC_DEVptr behindGateway = Unit("tarn_iob:2->can1:15").device;
  ASSERT_TRUE(behindGateway);
  EXPECT_EQ(behindGateway->gateway, 2);
  EXPECT_EQ(behindGateway->line, 1);
  EXPECT_EQ(behindGateway->node, 15);
  for (const char* address : {"", "virtual_can:", "virtual_can:can0:", "virtual_can:can2:4", "laser:1",
                              "tarn_iob:33->can0:1", "tarn_iob:1->can0:64"}) {
    EXPECT_FALSE(Unit(address).device) << address;
  }
}

TEST_F(Device, ThereIsRoomForSixtyFour) {
  std::vector<std::unique_ptr<Unit>> units;
  for (int i = 0; i < 64; ++i) units.push_back(std::make_unique<Unit>("virtual_can:can0:1"));
  EXPECT_TRUE(units.back()->device);
  EXPECT_FALSE(Unit("virtual_can:can0:1").device);
}

TEST_F(Device, ReceivedValuesComeOneByOneAndTheNewestOfSomeAtOnce) {
  NodeDevice device(RunningNode(3));
  std::uint64_t queued = 0, newest = 0;
  device.AddRxPDO(&queued);
  device.AddRxPDO(&newest, 0, ACC_RXPDO::latestValue);

  device.rxQueue.Put({0, 10});
  device.rxQueue.Put({0, 11});
  device.rxPdos[1].latest = 20;
  device.rxPdos[1].latest = 21;
  device.TakeInputs();
  EXPECT_EQ(queued, 10u);
  EXPECT_EQ(newest, 21u);
  EXPECT_EQ(device.rxChanged, 3u);
  device.TakeInputs();
  EXPECT_EQ(queued, 11u);
  EXPECT_EQ(device.rxChanged, 1u);
  device.TakeInputs();
  EXPECT_EQ(device.rxChanged, 0u);
}

TEST_F(Device, AFullQueueLosesNoLastValue) {
  ACC_RXQUEUE queue;
  for (std::uint32_t i = 0; i < 128; ++i) ASSERT_TRUE(queue.Put({0, i}));
  EXPECT_FALSE(queue.Put({0, 128}));
  EXPECT_TRUE(queue.Put({1, 500})) << "it is told once";
  queue.Put({0, 130});
  std::uint64_t last = 0;
  for (int i = 0; i < 128; ++i) last = queue.Take(0)->value;
  EXPECT_EQ(last, 127u);
  queue.Put({0, 131});  // does not overtake 130, which waits outside

  std::vector<std::uint64_t> rest;
  while (const auto entry = queue.Take(0)) rest.push_back(entry->value);
  EXPECT_THAT(rest, ElementsAre(131, 500));
  EXPECT_TRUE(queue.Put({0, 132}));
  EXPECT_EQ(queue.Take(0)->value, 132u);
}

TEST_F(Device, TheQueueKeepsOrderBetweenThreads) {
  constexpr std::uint32_t count = 200'000;
  ACC_RXQUEUE queue;
  std::jthread bus([&] {
    for (std::uint32_t i = 1; i <= count; ++i) queue.Put({static_cast<std::uint8_t>(i % 2), i});
  });
  std::array<std::uint64_t, 2> last{};
  while (last[0] != count || last[1] != count - 1) {
    const auto entry = queue.Take(0);
    if (!entry) continue;
    ASSERT_GE(entry->value, last[entry->pdo]);
    last[entry->pdo] = entry->value;
  }
}

TEST_F(Device, ForcedBitsHoldUntilTheForceEnds) {
  NodeDevice device(RunningNode(3));
  std::uint64_t input = 0, output = 0x0F;
  device.AddRxPDO(&input);
  device.AddTxPDO(&output);
  device.rxQueue.Put({0, 0xF0});
  device.TakeInputs();

  device.rxPdos[0].set = 0x01;
  device.rxPdos[0].mask = ~std::uint64_t{0x80};
  device.TakeInputs();
  EXPECT_EQ(input, 0x71u);
  device.rxPdos[0].set = 0;
  device.rxPdos[0].mask = ~std::uint64_t{0};
  device.TakeInputs();
  EXPECT_EQ(input, 0xF0u);

  EXPECT_EQ(device.txPdos[0].TakeChange(), 0x0Fu) << "the first time in any case";
  EXPECT_EQ(device.txPdos[0].TakeChange(), std::nullopt);
  device.txPdos[0].set = 0x100;
  EXPECT_EQ(device.txPdos[0].TakeChange(), 0x10Fu);
}

TEST_F(Device, ObjectsAreReadAndWrittenInTheDevicesOrder) {
  const auto node = RunningNode(5);
  node->define(0x2000, 0, {1, 2, 3, 4, 5, 6});
  node->define(0x2001, 0, {0, 0});
  NodeDevice device(node);

  std::array<std::uint8_t, 6> data{};
  EXPECT_EQ(device.ReadSdo(0x2000, 0, data), 6);
  EXPECT_THAT(data, ElementsAre(1, 2, 3, 4, 5, 6));
  EXPECT_EQ(device.ReadSdo(0x2000, 0, data, "24"), 6);
  EXPECT_THAT(data, ElementsAre(2, 1, 6, 5, 4, 3));
  EXPECT_TRUE(device.WriteSdo(0x2000, 0, data, "24"));
  EXPECT_THAT(node->value(0x2000), ElementsAre(1, 2, 3, 4, 5, 6));

  TheBus.ClearCycleCounters();
  const ACC_DEV::SdoWrite list[] = {{0x2001, 0, 2, 0x0102},
                                    {0x7777, 0, 2, 1, "", true},  // skipped
                                    {0x2001, 0, 2, 0x0304, "2"}};
  EXPECT_TRUE(device.SendSdoList(list));
  EXPECT_THAT(node->value(0x2001), ElementsAre(3, 4));
  EXPECT_EQ(TheBus.counters.sdoWrites, 2u);
  EXPECT_EQ(TheBus.counters.sdoWriteBytes, 4u);
  const ACC_DEV::SdoWrite failing[] = {{0x7777, 0, 2, 1}, {0x2001, 0, 2, 5}};
  EXPECT_FALSE(device.SendSdoList(failing));
  EXPECT_EQ(node->get<int>(0x2001), 5) << "a failure does not stop the list";
}

TEST_F(Device, ProcessDataAreSetUpInTheNode) {
  const auto node = RunningNode(5);
  node->accept_parameters(0x1400, 0x1AFF);
  node->define(0x1800, 0, {5});
  node->define(0x1801, 0, {2});
  node->define(0x6041, 0, sim::Bytes(2));
  node->define(0x6064, 0, sim::Bytes(4));
  NodeDevice device(node);
  using Row = ACC_DEV::PdoCommunication;
  const Row communication[] = {{Row::nodeTransmits, 1, 0x180, -1, 500, 20},
                               {Row::nodeTransmits, 2, 0x280, 255, 500, 20},
                               {Row::nodeTransmits, 3, 0},
                               {Row::nodeReceives, 1, 0x200, 255}};
  const ACC_DEV::PdoMapping mapping[] = {{Row::nodeTransmits, 1, {0x60410010, 0x60640020}}};
  EXPECT_TRUE(device.ConfigurePDOs(communication, mapping));

  const auto number = [&](int index, int sub) { return node->get<std::uint32_t>(index, sub); };
  const auto untouched = [&](int index, int sub) { return node->value(index, sub).empty(); };
  EXPECT_EQ(number(0x1800, 1), 0x185u);
  EXPECT_TRUE(untouched(0x1800, 2));
  EXPECT_EQ(number(0x1800, 3), 500u);
  EXPECT_EQ(number(0x1800, 5), 20u);
  EXPECT_EQ(number(0x1801, 2), 255u);
  EXPECT_TRUE(untouched(0x1801, 3)) << "the node has no such entry";
  EXPECT_EQ(number(0x1802, 1), 0x80000005u);
  EXPECT_EQ(number(0x1400, 1), 0x205u);
  EXPECT_EQ(number(0x1A00, 0), 2u);
  EXPECT_EQ(number(0x1A00, 2), 0x60640020u);
}

TEST_F(Device, TheFirstBusErrorWaitsUntilItIsCleared) {
  TheBus.SetError(ACC_BUS::kindGateway, 413, 0, 4);
  TheBus.SetError(ACC_BUS::kindGateway, 426, 0, 5);
  EXPECT_EQ(TheBus.PendingError().code, 413);
  TheBus.DropError(414, 4);
  EXPECT_FALSE(TheBus.ReceivePDOs());
  EXPECT_TRUE(TheBus.ClearError());
  EXPECT_TRUE(TheBus.ReceivePDOs());

  TheBus.SetError(ACC_BUS::kindGateway, 413, 0, 4);
  TheBus.SetError(ACC_BUS::kindCanopen, 420, 0, 5);
  TheBus.SetError(ACC_BUS::kindCanopen, 421);
  EXPECT_EQ(TheBus.PendingError().code, 413);
  EXPECT_TRUE(TheBus.ClearError());
  EXPECT_EQ(TheBus.PendingError().code, 420) << "an error that ends the cycle is not lost behind another";
  EXPECT_FALSE(TheBus.ClearError());

  for (const int code : {419, 420, 421, 427}) {
    EXPECT_TRUE(TheBus.Connect({})) << "a new start begins without it";
    EXPECT_EQ(TheBus.PendingError().code, 0);
    TheBus.SetError(ACC_BUS::kindGateway, code);
    EXPECT_FALSE(TheBus.ClearError()) << code;
    EXPECT_EQ(TheBus.PendingError().code, code);
  }
}
