/*
 * Tests the devices of the bus, from their addresses and process images to object transfers, the
 * set-up of process data in a node, and bus errors. Devices are made either through the global
 * TheBus or directly around a simulated node, whose objects then show what was written. TheBus
 * keeps its pending error from one call to the next, so the order of steps within a test matters.
 */
#include "frameworklib/automation/bus/device.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/bus/object_handle.h"
#include "frameworklib/automation/machine.h"
#include "platform/clock.h"

using testing::ElementsAre;

namespace {

// The device is registered with TheBus by the constructor, even for a bad address. It refers to
// this driver, so a Unit has to live as long as the bus works with it.
struct Unit : TWFdrv {
  explicit Unit(std::string_view address) : TWFdrv("Unit", 7) {
    device = TheBus.CreateDevice(Name(), address, *this);
  }
};

class Device : public testing::Test {
 protected:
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
  // The Unit is gone at the end of this statement; the copied pointer keeps the device for the
  // checks. With a gateway, its number stands before the arrow.
  const ACC_DEVptr behindGateway = Unit("tarn_iob:2->can1:15").device;
  ASSERT_TRUE(behindGateway);
  EXPECT_EQ(behindGateway->gateway, 2);
  EXPECT_EQ(behindGateway->line, 1);
  EXPECT_EQ(behindGateway->node, 15);
  // A bad address shows only in Connect, as error 407. Until then there is a device, which refuses
  // writes. Among the refused ones are gateway 33 and node 64.
  for (const char* address : {"", "virtual_can:", "virtual_can:can0:", "virtual_can:can2:4", "laser:1",
                              "tarn_iob:33->can0:1", "tarn_iob:1->can0:64"}) {
    TheBus.Free();
    const Unit unit(address);
    EXPECT_FALSE(TheBus.Connect({})) << address;
    EXPECT_EQ(TheBus.PendingError().code, 407) << address;
    EXPECT_FALSE(unit.device->WriteSdoValue(0x2000, 0, 1, 1)) << address;
  }
}

// The limit counts devices and not nodes, since here they share one address. The 65th can still be
// made, and it is Connect that fails.
TEST_F(Device, ThereIsRoomForSixtyFour) {
  std::vector<std::unique_ptr<Unit>> units;
  for (int i = 0; i < 64; ++i) units.push_back(std::make_unique<Unit>("virtual_can:can0:1"));
  EXPECT_TRUE(TheBus.Connect({}));
  const Unit tooMany("virtual_can:can0:1");
  EXPECT_FALSE(TheBus.Connect({}));
}

TEST_F(Device, BusesAreDrivenInTheirOrderAndOnlyWhenInUse) {
  struct NotingBus : ACC_FIELDBUS {
    NotingBus(std::string& allNotes, ACC_BUSTYPE busType) : notes(allNotes), type(busType) {}
    ACC_DEVptr CreateDevice(std::string_view) override {
      auto device = std::make_shared<ACC_DEV_VIRTUAL>();
      device->busType = type;
      return device;
    }
    bool IsBoardMissing() override { return true; }
    bool Connect() override { return Note('c'); }
    void Receive() override { Note('r'); }
    void Transmit() override { Note('t'); }
    void Shutdown() override { Note('s'); }
    void Disconnect() override { Note('d'); }
    // Appends the step and the number of the bus type, as in "c8". The result is true in any case,
    // because the notes cannot be empty after that, and so the steps that return it succeed.
    bool Note(char step) { return !(notes += step + std::to_string(type)).empty(); }

    std::string& notes;
    const ACC_BUSTYPE type;
  };
  std::string notes;
  const auto kind = [&](std::string_view scheme, ACC_BUSTYPE type) {
    return ACC_BUSKIND{scheme, type, std::make_shared<NotingBus>(notes, type)};
  };
  ResetBus({kind("can", busCanopen), kind("shm", busSoftPlc), kind("modbus", busModbus)});
  const Unit plc("modbus:52"), softPlc("shm:1->1");
  // The probe succeeds for a known scheme whose IsBoardMissing returns true, and fails for a
  // scheme that has no bus. It leaves no note.
  EXPECT_TRUE(TheBus.ProbeBoard("can"));
  EXPECT_FALSE(TheBus.ProbeBoard("laser:1"));
  EXPECT_TRUE(TheBus.Connect({}) && TheBus.ReceivePDOs() && TheBus.TransmitPDOs());
  TheBus.Disconnect();
  TheBus.Free();
  // Both buses finish a step before the next step begins. Shutdown keeps the order of Connect,
  // while Disconnect runs in reverse. The "can" bus leaves no note because no device uses it.
  EXPECT_EQ(notes, "c8c4r8r4t8t4s8s4d4d8");
}

TEST(Image, FieldsAreReadAndWrittenInTheirPlace) {
  // Read from the low end: Byte(1) is 0x01, Word(1) is 0xFFFE or -2 when signed, and the four bits
  // from 52 on are 0xF, which is -1 when signed.
  constexpr std::uint64_t word = 0x80F1'0000'FFFE'0102;
  const struct {
    ACC_FIELD field;
    std::int64_t value;
  } fields[] = {{ACC_FIELD::Bit(1), 1},
                {ACC_FIELD::Byte(1), 1},
                {ACC_FIELD::Word(1), 0xFFFE},
                {ACC_FIELD::Word(1).Signed(), -2},
                {ACC_FIELD::Dword(1), 0x80F1'0000},
                {{52, 4, true}, -1},
                {{0, 64}, static_cast<std::int64_t>(word)}};
  ACC_IMAGE image;
  image.Store(word);
  for (const auto& [field, value] : fields) {
    EXPECT_EQ(image.Get(field), value) << field.offset;
    // The complement flips each bit of the field, so the image must differ from the word by
    // exactly the field's mask. A bit written outside the field would show. The second Set
    // restores the word for the next row.
    image.Set(field, ~value);
    EXPECT_EQ(image.Load(), word ^ field.Mask()) << field.offset;
    image.Set(field, value);
  }
  // A field that does not fit is ignored as a whole. The one at 56 with 16 bits would end at bit
  // 72, and not even its lower half is written.
  for (const ACC_FIELD beyond :
       {ACC_FIELD::Bit(-1), ACC_FIELD::Bit(64), ACC_FIELD{56, 16}, ACC_FIELD{0, 0}}) {
    image.Set(beyond, 1);
    EXPECT_EQ(image.Get(beyond), 0);
  }
  EXPECT_EQ(image.Load(), word);
}

// Both halves lie in the same 64-bit word, so Set has to change its field atomically or one thread
// would overwrite the other's count. Reading and adding outside of Set is fine here, because each
// field has a single writer.
TEST(Image, WritersOfDifferentFieldsLoseNothing) {
  constexpr int count = 200'000;
  ACC_IMAGE image;
  const auto countUp = [&](ACC_FIELD field) {
    for (int i = 0; i < count; ++i) image.Set(field, image.Get(field) + 1);
  };
  std::jthread other(countUp, ACC_FIELD::Dword(0));
  countUp(ACC_FIELD::Dword(1));
  other.join();
  EXPECT_EQ(image.Load(), std::uint64_t{count} << 32 | count);
}

TEST_F(Device, FieldsAreCountedThroughAllObjects) {
  NodeDevice device(RunningNode(3));
  for (int i = 0; i < 2; ++i) {
    device.AddRxPDO();
    device.AddTxPDO();
  }
  // Objects count 64 bits each, so bit 70 is bit 6 of the second one, set by 0x40, and Word(5)
  // starts at bit 80, which is its bit 16.
  device.ReceivePDO(2, 0x1234'0040);
  // The third slot exists but was not added to the device, so bit 128 must read 0 in spite of this
  // value.
  device.rxPdos[2].value.Store(1);
  device.TakeInputs();
  EXPECT_EQ(device.GetInput(ACC_FIELD::Bit(70)), 1);
  EXPECT_EQ(device.GetInput(ACC_FIELD::Word(5)), 0x1234);
  EXPECT_EQ(device.GetInput(ACC_FIELD::Bit(128)), 0);
  // Only byte 9 lies within the two objects. It is the second byte of the second one, and 0x1AB is
  // cut to 0xAB, which gives 0xAB00. The other offsets change nothing.
  for (const int byte : {-9, 9, 16, 800}) device.SetOutput(ACC_FIELD::Byte(byte), 0x1AB);
  EXPECT_EQ(device.txPdos[0].value.Load() | device.txPdos[2].value.Load(), 0u);
  EXPECT_EQ(device.txPdos[1].value.Load(), 0xAB00u);
}

TEST_F(Device, ReceivedValuesAreTracedAndWatched) {
  plat::TestClock clock;
  Unit unit("virtual_can:can0:1");
  unit.device->AddRxPDO();
  unit.SetPdoWatch(1, {.shift = 8, .mask = 0xFF, .minimumInterval = 5000, .lower = 10, .upper = 20});
  unit.device->logRx = true;
  // Pairs of the wait in ms and the watched value. The values 10 and 20 lie on the bounds and do
  // not count as inside. From the second 11 to the first 19 it is 3 + 3 + 3 ms, hence the delta of
  // 9000 microseconds. The gap of exactly 5000 gives no line, nor does the full second at the end.
  const std::pair<int, int> arrivals[] = {{2000, 11}, {5, 11}, {3, 10}, {3, 20}, {3, 19}, {1000, 19}};
  for (const auto& [ms, value] : arrivals) {
    clock.advance_ms(ms);
    unit.device->ReceivePDO(1, 0xFF00FF | value << 8, ACC_DEV::Trace::changes);
  }
  EXPECT_THAT(app.logged("+ PDO"), ElementsAre("++++++++++++++++++++++++++++ PDO1, delta=9000, val=19"));
  // The trace has a line for a changed value only: 11, 10, 20 and 19, without the two repeats.
  EXPECT_EQ(app.logged("RxPDO1=0x0000000000FF").size(), 4u);
}

TEST_F(Device, ReceivedValuesComeOneByOneAndTheNewestOfSomeAtOnce) {
  NodeDevice device(RunningNode(3));
  ACC_IMAGE queued, newest;
  device.AddRxPDO(&queued);
  device.AddRxPDO(&newest, 0, ACC_RXPDO::latestValue);

  device.ReceivePDO(1, 10);
  device.ReceivePDO(1, 11);
  device.ReceivePDO(2, 20);
  device.ReceivePDO(2, 21);
  device.TakeInputs();
  EXPECT_EQ(queued.Load(), 10u);
  EXPECT_EQ(newest.Load(), 21u);
  // One bit for each object, the first in bit 0. Here 3 means that both brought something; in the
  // next round only the queue still has a value, which gives 1.
  EXPECT_EQ(device.rxChanged, 3u);
  device.TakeInputs();
  EXPECT_EQ(queued.Load(), 11u);
  EXPECT_EQ(device.rxChanged, 1u);
  device.TakeInputs();
  EXPECT_EQ(device.rxChanged, 0u);
}

TEST_F(Device, ForcedBitsHoldUntilTheForceEnds) {
  NodeDevice device(RunningNode(3));
  ACC_IMAGE input, output;
  output.Store(0x0F);
  device.AddRxPDO(&input);
  device.AddTxPDO(&output);
  device.ReceivePDO(1, 0xF0);
  device.TakeInputs();

  // The mask is applied to the received value and the set bits are added: 0xF0 without 0x80 is
  // 0x70, and with 0x01 it is 0x71.
  device.rxPdos[0].set = 0x01;
  device.rxPdos[0].mask = ~std::uint64_t{0x80};
  device.TakeInputs();
  EXPECT_EQ(input.Load(), 0x71u);
  device.rxPdos[0].set = 0;
  device.rxPdos[0].mask = ~std::uint64_t{0};
  // Nothing new has arrived, yet 0xF0 is back, so the received value has to be kept apart from the
  // forced one.
  device.TakeInputs();
  EXPECT_EQ(input.Load(), 0xF0u);

  EXPECT_EQ(device.txPdos[0].TakeChange(), 0x0Fu) << "the first time in any case";
  EXPECT_EQ(device.txPdos[0].TakeChange(), std::nullopt);
  // A force alone counts as a change and is sent, though the output image is still 0x0F.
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
  // The digits of a pattern are the lengths of groups whose bytes are reversed: 1 2 | 3 4 5 6
  // becomes 2 1 | 6 5 4 3. Writing with the same pattern undoes it.
  EXPECT_EQ(device.ReadSdo(0x2000, 0, data, "24"), 6);
  EXPECT_THAT(data, ElementsAre(2, 1, 6, 5, 4, 3));
  EXPECT_TRUE(device.WriteSdo(0x2000, 0, data, "24"));
  EXPECT_THAT(node->value(0x2000), ElementsAre(1, 2, 3, 4, 5, 6));

  TheBus.ClearCycleCounters();
  // Values go out with the low byte first, so 0x0304 would be 4, 3; the pattern "2" turns it into
  // 3, 4. The skipped row is neither sent nor counted, which leaves two writes of two bytes.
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

TEST_F(Device, AHandleCarriesAnObjectToAndFromItsVariable) {
  const auto node = RunningNode(5);
  node->define(0x2500, 0, {1, 2, 3, 4, 5, 6, 7, 8});
  const auto device = std::make_shared<NodeDevice>(node);
  std::array<std::uint8_t, 7> variable{};
  ACC_DEV_SDO status = ACC_DEV_SDO::CreateRead(device, 0x2500, 0, 8, variable);
  ACC_DEV_SDO block = ACC_DEV_SDO::CreateWrite(device, 0x2500, 0, 8, variable);
  // The pattern covers 6 of the 8 bytes, so the seventh byte of the variable stays 0. The write
  // has no pattern: it takes the 7 bytes as they are and fills the eighth with 0.
  status.SetPattern("24");
  EXPECT_TRUE(status.Read());
  EXPECT_THAT(variable, ElementsAre(2, 1, 6, 5, 4, 3, 0));
  EXPECT_TRUE(block.Write());
  EXPECT_THAT(node->value(0x2500), ElementsAre(2, 1, 6, 5, 4, 3, 0, 0));
  block.SetPattern("12");
  // The pattern "12" takes three bytes, 7 | 8 9, and sends 7, 9, 8. The 10 is dropped, and the
  // rest of the object is filled with 0.
  EXPECT_TRUE(block.Write(sim::Bytes{7, 8, 9, 10}));
  EXPECT_THAT(node->value(0x2500), ElementsAre(7, 9, 8, 0, 0, 0, 0, 0));
  EXPECT_FALSE(ACC_DEV_SDO::CreateRead(device, 0x2500, 0, 129, variable).Read());

  device->connected = false;
  EXPECT_FALSE(status.Read());
  EXPECT_EQ(TheBus.PendingError().code, 426);
  // This also fills the object with zeros, so that the last check can tell a real read from none.
  EXPECT_TRUE(device->WriteSdo(0x2500, 0, sim::Bytes(8))) << "without a handle it is the bus that decides";
  device->online = false;
  // Offline, a read reports success without touching the variable. It still holds 2, where the
  // object would have given 0.
  EXPECT_TRUE(status.Read());
  EXPECT_EQ(variable[0], 2);
}

TEST_F(Device, ProcessDataAreSetUpInTheNode) {
  using Row = ACC_DEV::PdoCommunication;
  const auto node = RunningNode(5);
  node->define(0x6041, 0, sim::Bytes(2));
  node->define(0x6064, 0, sim::Bytes(4));
  for (int number = 1; number <= 3; ++number) {
    node->map_sent(number, sim::usual_identifiers[number - 1u].sent, {{0x6041, 0, 16}});
    node->map_received(number, sim::usual_identifiers[number - 1u].received, {{0x6064, 0, 32}});
  }
  node->define(0x1801, 0, {2});
  node->set(0x1400, 1, std::uint32_t{0x40000205});  // with a bit that is no part of the identifier
  NodeDevice device(node);
  for (const int identifier : {0x200, 0x340}) device.AddTxPDO(nullptr, identifier);

  // A row gives direction, number, identifier, transmission type, inhibit time and event time. The
  // node's number is added to the identifier, so 0x1C0 becomes 0x1C5 for node 5. An identifier of
  // 0 switches the object off, which sets bit 31, and a type of -1 leaves the node's own.
  const Row communication[] = {{Row::nodeTransmits, 1, 0x1C0, -1, 500, 20},
                               {Row::nodeTransmits, 2, 0x280, 254, 500, 20},
                               {Row::nodeTransmits, 3, 0},
                               {Row::nodeReceives, 3, 0x340, 254}};
  // An entry holds index, subindex and length in bits: 0x60640020 is object 0x6064, subindex 0,
  // with 32 bits.
  const ACC_DEV::PdoMapping mapping[] = {{Row::nodeTransmits, 1, {0x60410010, 0x60640020}},
                                         {Row::nodeReceives, 1, {0x60410010}},
                                         {Row::nodeReceives, 3, {0x60410010, 0x60640020}}};
  EXPECT_TRUE(device.ConfigurePDOs(communication, mapping));

  const auto number = [&](int index, int sub) { return node->get<std::uint32_t>(index, sub); };
  EXPECT_EQ(number(0x1800, 1), 0x1C5u);
  EXPECT_EQ(number(0x1800, 2), 255u) << "untouched";
  EXPECT_EQ(number(0x1800, 3), 500u);
  EXPECT_EQ(number(0x1800, 5), 20u);
  EXPECT_EQ(number(0x1801, 2), 254u);
  EXPECT_EQ(number(0x1801, 3), 0u) << "the node has no such entry";
  EXPECT_EQ(number(0x1802, 1), 0x80000005u);
  EXPECT_EQ(number(0x1400, 1), 0x40000205u) << "mapped without a row, it has the identifier that it had";
  EXPECT_EQ(number(0x1402, 1), 0x345u);
  EXPECT_EQ(number(0x1A00, 0), 2u);
  EXPECT_EQ(number(0x1A00, 2), 0x60640020u);
  // The sizes follow from the mapping: 16 bits are 2 bytes, 16 + 32 bits are 6. The device's
  // second object belongs to the node's third, because they are matched by the identifier 0x340
  // and not by their position.
  EXPECT_EQ(device.txPdos[0].size, 2);
  EXPECT_EQ(device.txPdos[1].size, 6);
}

TEST_F(Device, ANodeKeepsWhatItKnowsAndGetsBackAnIdentifierThatItIsRefused) {
  using Row = ACC_DEV::PdoCommunication;
  constexpr std::uint32_t noRemoteRequests = 0x40000000;
  const auto node = RunningNode(5);
  node->define(0x6041, 0, sim::Bytes(2));
  for (int number = 1; number <= 3; ++number)
    node->map_sent(number, sim::usual_identifiers[number - 1u].sent, {{0x6041, 0, 16}});
  node->refuse_remote_requests();
  NodeDevice device(node);
  const Row rows[] = {
      {Row::nodeTransmits, 1, 0x180}, {Row::nodeTransmits, 2, 0x2C0}, {Row::nodeTransmits, 3, 0}};
  EXPECT_TRUE(device.ConfigurePDOs(rows));
  EXPECT_EQ(node->get<std::uint32_t>(0x1800, 1), noRemoteRequests | 0x185);
  EXPECT_EQ(node->get<std::uint32_t>(0x1801, 1), noRemoteRequests | 0x2C5);
  EXPECT_EQ(node->get<std::uint32_t>(0x1802, 1) >> 31, 1u);

  // From here on the node accepts only its old identifier. The comparison leaves out the upper
  // bits, so switching the object off under 0x185 is still accepted, and only the move to 0x1C5 is
  // refused.
  node->on_write(0x1800, 1, [](const sim::Bytes& value) {
    const auto identifier = sim::to_number<std::uint32_t>(value) & 0x7FF;
    return identifier == 0x185 ? sim::Abort::none : sim::Abort::wrong_value;
  });
  const Row other[] = {{Row::nodeTransmits, 1, 0x1C0}};
  EXPECT_FALSE(device.ConfigurePDOs(other));
  // The whole entry is compared, so bit 31 must be clear again: after the refusal the object has
  // to be switched on with its old identifier, or it would stay silent.
  EXPECT_EQ(node->get<std::uint32_t>(0x1800, 1), noRemoteRequests | 0x185) << "in use as before";
}

TEST_F(Device, ARefusedMappingFailsAndOtherRefusalsDoNot) {
  using Row = ACC_DEV::PdoCommunication;
  constexpr Row communication[] = {{Row::nodeTransmits, 1, 0x1C0, 255, 500, 20}};
  constexpr ACC_DEV::PdoMapping mapping[] = {{Row::nodeTransmits, 1, {0x60410010}}};
  struct Case {
    const char* what;
    int index, sub;
    bool isFine;
  };
  // A node may refuse the transmission type and the times, and the set-up still succeeds. Without
  // the mapping or the identifier the data would be wrong or absent, so those refusals make it
  // fail. Each case gets a fresh node, and the failure is told by the result alone, with no bus
  // error.
  for (const Case& test : {Case{"transmission type", 0x1800, 2, true}, Case{"inhibit time", 0x1800, 3, true},
                           Case{"event time", 0x1800, 5, true}, Case{"mapping", 0x1A00, 0, false},
                           Case{"its entry", 0x1A00, 1, false}, Case{"switching on", 0x1800, 1, false}}) {
    const auto node = RunningNode(5);
    node->define(0x6041, 0, sim::Bytes(2));
    node->map_sent(1, 0x180, {{0x6041, 0, 16}});
    node->refuse(static_cast<std::uint16_t>(test.index), static_cast<std::uint8_t>(test.sub));
    NodeDevice device(node);
    EXPECT_EQ(device.ConfigurePDOs(communication, mapping), test.isFine) << test.what;
    EXPECT_EQ(TheBus.PendingError().code, 0) << test.what;
  }
}

TEST_F(Device, ANodeThatCannotBeSwitchedOffIsSetUpAsItIs) {
  using Row = ACC_DEV::PdoCommunication;
  const auto node = RunningNode(5);
  node->define(0x6041, 0, sim::Bytes(2));
  node->map_sent(1, 0x180, {{0x6041, 0, 16}});
  node->on_write(0x1800, 1, [](const sim::Bytes&) { return sim::Abort::read_only; });
  NodeDevice device(node);
  // The identifier cannot be written. That does no harm when the node already has the wanted one,
  // as with 0x180, and the type is still set. With 0x1C0 the set-up has to fail.
  for (const auto& [identifier, isThere] : {std::pair(0x180, true), {0x1C0, false}}) {
    const Row row[] = {{Row::nodeTransmits, 1, identifier, 254}};
    EXPECT_EQ(device.ConfigurePDOs(row), isThere) << identifier;
  }
  EXPECT_EQ(node->get<int>(0x1800, 2), 254);
}

TEST_F(Device, TheFirstBusErrorWaitsUntilItIsCleared) {
  TheBus.SetError(ACC_BUS::kindGateway, 413, 0, 4);
  TheBus.SetError(ACC_BUS::kindGateway, 426, 0, 5);
  EXPECT_EQ(TheBus.PendingError().code, 413);
  // Drops nothing, since the pending error has another code; reception stays blocked until
  // ClearError.
  TheBus.DropError(414, 4);
  EXPECT_FALSE(TheBus.ReceivePDOs());
  EXPECT_TRUE(TheBus.ClearError());
  EXPECT_TRUE(TheBus.ReceivePDOs());

  TheBus.SetError(ACC_BUS::kindGateway, 413, 0, 4);
  TheBus.SetError(ACC_BUS::kindCanopen, 420, 0, 5);
  // Comes after 420 and does not replace it: of the errors that end the cycle, the first is kept
  // too.
  TheBus.SetError(ACC_BUS::kindCanopen, 421);
  EXPECT_EQ(TheBus.PendingError().code, 413);
  EXPECT_TRUE(TheBus.ClearError());
  EXPECT_EQ(TheBus.PendingError().code, 420) << "an error that ends the cycle is not lost behind another";
  // 420 cannot be cleared. It is still pending when the loop below begins, and the first Connect
  // there removes it.
  EXPECT_FALSE(TheBus.ClearError());

  for (const int code : {419, 420, 421, 427}) {
    EXPECT_TRUE(TheBus.Connect({})) << "a new start begins without it";
    EXPECT_EQ(TheBus.PendingError().code, 0);
    TheBus.SetError(ACC_BUS::kindGateway, code);
    EXPECT_FALSE(TheBus.ClearError()) << code;
    EXPECT_EQ(TheBus.PendingError().code, code);
  }
}
