/*
 * Tests a Modbus TCP device of TheBus against a simulated PLC and a server of libmodbus. The
 * fixture connects, moves a test clock and runs cycles, while a handler at the PLC notes the
 * requests and counts them; both sides are at rest when that count equals the device's count of
 * answers. Requests 0xE1 to 0xE3 poll inputs and 0xF1 to 0xF3 write outputs. Request handlers of
 * single tests refer to local variables, so they are taken off before those end.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "frameworklib/automation/allocations.h"
#include "frameworklib/automation/machine.h"
#include "platform/clock.h"
#include "simulation/bus/pace.h"
#include "simulation/devices/controllers/plc.h"
#include "support/machine_network.h"
#include "support/modbus_driver.h"
#include "support/peers/libmodbus_server.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

using enum ACC_DEV::Failure;

/// Takes the pending error, as the cycle does: "code/sub1/sub2"; empty when there is none.
std::string TakeError() {
  ACC_ERROR error;
  TheBus.ClearError(&error);
  return error.code == 0 ? "" : fmt::format("{}/{}/{}", error.code, error.sub1, error.sub2);
}

/// The PLC 52 and its driver. Time stands still, so the test says when something is due.
struct Modbus : testing::Test {
  Modbus() {
    // Whoever waits on the clock moves it by 10 ms, so timeouts run out fast; the real sleep of 1
    // ms lets the other threads get on.
    clock.on_wait([this] {
      clock.advance_ms(10);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    });
    plc.on_request([this](const sim::Bytes& request, sim::Bytes&) {
      // The comparison adds 1 or 0. The last request, 0xF8, counts as well, because the device
      // counts its answer too.
      served.fetch_add(request[0] >= 0xE0);
      hasServedLast = request[0] == lastRequest;
      if (!hasServedLast) requests.with([&](auto& all) { all.push_back(request); });
    });
    EXPECT_TRUE(plc.power_on());
  }
  // The bus lets go of the PLC and the driver before the members that they use are destroyed.
  ~Modbus() override { TheBus.Disconnect(); }

  /// Connects anew, and cycles until the first three outputs are answered.
  [[nodiscard]] bool Connect() {
    TheBus.Disconnect();
    clock.advance_ms(3000);
    // Taken after Disconnect, when no more answers come in. The count of served requests starts
    // from the same number, so that AwaitAnswers can compare the two.
    const std::uint32_t before = device.rxMessages;
    served = before;
    return TheBus.Connect({}) && CycleUntil([&] { return device.rxMessages == before + 3; });
  }
  /// What these cycles send, each request by its first byte. Each is answered before the next cycle.
  [[nodiscard]] std::vector<int> Cycles(int count) {
    requests.set({});
    // Answers to earlier requests are awaited first, so that none of them is still under way in
    // the first cycle counted here.
    AwaitAnswers();
    for (int i = 0; i < count; ++i) {
      TheBus.TransmitPDOs();
      AwaitAnswers();
    }
    std::vector<int> firsts;
    for (const sim::Bytes& request : requests.get()) firsts.push_back(request[0]);
    return firsts;
  }
  /// The PLC has answered all that it was sent when it answers this one.
  void AwaitAnswers() {
    // Cleared before sending, or a quick answer would be wiped out and the wait would fail.
    hasServedLast = false;
    SendLastRequest();
    EXPECT_TRUE(Eventually([&] { return hasServedLast && device.rxMessages == served; }));
  }
  // Goes to the socket past the driver's own order of requests. The length 9 covers unit, function
  // 16, register 99, a count of 1, 2 data bytes announced and the 2 bytes themselves.
  void SendLastRequest() {
    const std::uint8_t last[] = {lastRequest, 0, 0, 0, 0, 9, 255, 16, 0, 99, 0, 1, 2, 0, 0};
    EXPECT_TRUE(driver->socket->Write(std::as_bytes(std::span(last))));
  }
  // Moves time without touching the bus, for use while another thread is connecting it.
  [[nodiscard]] bool PassTimeUntil(const std::function<bool()>& done) {
    return Eventually([&] {
      clock.advance_ms(10);
      return done();
    });
  }
  /// Cycles as CycleUntil, while 10 ms pass in each.
  [[nodiscard]] bool PassUntil(const std::function<bool()>& done) {
    return CycleUntil([&] {
      clock.advance_ms(10);
      return done();
    });
  }
  // The log is kept for the whole test, so a test that connects repeatedly has to ask for one more
  // ending each time.
  [[nodiscard]] bool ThreadEnds(std::size_t times = 1) {
    return Eventually([&] { return app.logged("Callback Thread ended.").size() >= times; });
  }

  TemporaryFolder folder;
  plat::TestClock clock;
  MachineNetwork network;
  TestApp app;
  static constexpr std::uint8_t lastRequest = 0xF8;
  plat::Guarded<std::vector<sim::Bytes>> requests;  ///< but for that one
  plat::Shared<std::uint32_t> served = 0;           ///< of the exchange
  plat::Shared<bool> hasServedLast = false;
  // Declared after what its handler writes to, so that it is destroyed before that.
  sim::Plc plc{52};
  std::shared_ptr<ModbusDriver> driver = std::make_shared<ModbusDriver>(52);
  // Keeps the device alive when a test lets go of the driver, which the reference below relies on.
  const ACC_DEVptr held = driver->device;
  ACC_DEV& device = *held;
};

// Registers carry 64-bit values with the lowest word first. The first output starts at register
// 100, the second at 104 and the third at 108, and the inputs start at 0, 4 and 8.
TEST_F(Modbus, ExchangesRegistersWithAServerOfLibmodbus) {
  plc.power_off();
  LibmodbusServer server(52);
  for (int i = 0; i < 14; ++i) server.Set(i, static_cast<std::uint16_t>(0xA100 + i));
  // The lowest word 0x7701 arrives as 0x7781, because bit 7 of the first output is set on the way
  // out. The other words arrive unchanged.
  driver->outputs[0].Store(0x1122'3344'5566'7701);
  driver->outputs[2].Store(0x8000'0000'0000'0001);
  EXPECT_TRUE(Connect());
  EXPECT_THAT(driver->diagnostics, ElementsAre(0xA1, 12, 0xA1, 13));
  EXPECT_THAT(
      (std::array{server.Get(100), server.Get(101), server.Get(103), server.Get(108), server.Get(111)}),
      ElementsAre(0x7781, 0x5566, 0x1122, 1, 0x8000));

  clock.advance_ms(800);
  EXPECT_TRUE(CycleUntil([&] { return driver->inputs[2].Load() != 0; }));
  EXPECT_EQ(driver->inputs[0].Load(), 0xA103'A102'A101'A100);
  EXPECT_EQ(driver->inputs[2].Load(), 0xA10B'A10A'A109'A108);

  // An output changes much faster than it answers.
  server.SetDelay(20);
  // Values that change while a request is under way are merged: 1000 stores must take fewer than
  // 500 requests, yet the last value has to arrive.
  const std::uint32_t before = device.txMessages;
  for (int i = 1; i <= 1000; ++i) {
    driver->outputs[1].Store(i);
    TheBus.TransmitPDOs();
  }
  EXPECT_TRUE(CycleUntil([&] { return server.Get(104) == 1000; }));
  EXPECT_LT(device.txMessages - before, 500);
  server.SetDelay(0);

  // Registers that it does not have.
  device.WriteSdoValue(0x1A00, 2, 4, 0x0200'0004);
  EXPECT_TRUE(PassUntil([] { return TakeError() == "462/52/2"; }));
  // Five refusals in a row are borne and the sixth raises the error. 0x83 is function 3 with the
  // top bit set, which marks a refusal.
  EXPECT_THAT(app.logged("MODBUS EMCY: value=0x0083 AlarmCode=0x0002"), SizeIs(6));
  EXPECT_EQ(device.emergency.get().code, 0x83);
  EXPECT_EQ(device.emergency.get().errorRegister, 2);
  device.WriteSdoValue(0x1A00, 2, 4, 0x0000'0004);
  server.Set(0, 1);
  EXPECT_TRUE(PassUntil([&] { return driver->inputs[0].Load() == 0xA103'A102'A101'0001; }));
  // The same for a write: the first output is moved to registers that don't exist, then back to
  // 0x64, which is 100.
  device.WriteSdoValue(0x1600, 2, 4, 0x0200'0004);
  EXPECT_TRUE(PassUntil([] { return TakeError() == "462/52/2"; }));
  device.WriteSdoValue(0x1600, 2, 4, 0x0064'0004);
  driver->outputs[0].Store(0x4400);
  EXPECT_TRUE(PassUntil([&] { return server.Get(100) == 0x4480; }));
  TheBus.Disconnect();
  EXPECT_EQ(TakeError(), "");
}

TEST_F(Modbus, HasOneRequestUnderWayAndSendsOutputsFirst) {
  driver->outputs[1].Store(0x0807'0605'0403'0201);
  ASSERT_TRUE(Connect());
  // The first two requests of a connection have gone by, so this is the second output. Each word
  // is sent with its high byte first, so 0x0201 goes as 2, 1; the length 15 is 7 bytes of unit,
  // function, register, count and size, and 8 of data.
  EXPECT_EQ(requests.get().at(2),
            (sim::Bytes{0xF2, 0, 0, 0, 0, 15, 255, 16, 0, 104, 0, 4, 8, 2, 1, 4, 3, 6, 5, 8, 7}));
  EXPECT_TRUE(plc.output(0, 8));
  EXPECT_THAT(Cycles(5), IsEmpty());

  // Each output leaves a poll its turn.
  clock.advance_ms(700);
  driver->outputs[1].Store(1);
  driver->outputs[2].Store(1);
  // A cycle sends at most one request, so two outputs and two polls take four cycles and the fifth
  // has nothing to send.
  EXPECT_THAT(Cycles(5), ElementsAre(0xF2, 0xE1, 0xF3, 0xE2));
  EXPECT_EQ(requests.get().at(1), (sim::Bytes{0xE1, 0, 0, 0, 0, 6, 255, 3, 0, 0, 0, 4}));

  // The first output goes every second. One that changes all the time does not keep the others waiting.
  clock.advance_ms(300);
  driver->outputs[1].Store(2);
  EXPECT_THAT(Cycles(1), ElementsAre(0xF1));
  // The poll 0xE3 goes before 0xF2, although the second output had changed earlier.
  EXPECT_THAT(Cycles(5), ElementsAre(0xE3, 0xF2));

  plc.stall(true);
  driver->outputs[0].Store(0x200);
  driver->outputs[1].Store(3);
  clock.advance_ms(1000);
  const std::uint32_t before = device.txMessages;
  // With the PLC stalled, one request goes out and the other 99 cycles must neither send nor
  // allocate memory.
  const long allocations = Allocations();
  for (int i = 0; i < 100; ++i) {
    TheBus.ReceivePDOs();
    TheBus.TransmitPDOs();
  }
  EXPECT_EQ(device.txMessages, before + 1);
  EXPECT_EQ(Allocations(), allocations);
  plc.stall(false);
}

// Damaged or unexpected answers are skipped without losing the place in the stream, so a good
// answer that follows is still taken, even if it comes byte by byte.
TEST_F(Modbus, TakesAnswersInPiecesAndPassesOverWhatIsNone) {
  ASSERT_TRUE(Connect());
  const sim::Bytes passedOver[] = {
      {0xD0, 0xD0, 0, 0, 0, 3, 1, 3, 0},
      {0xE1, 7, 1, 2},
      {0xE0, 0, 0, 0, 0, 5, 255, 3, 2, 9, 9},  // no such object
      {0xE4, 0, 0, 0, 0, 5, 255, 3, 2, 9, 9},
      {0xE1, 0, 0, 0, 0, 5, 255, 3, 8, 9, 9},  // fewer bytes than it says
      {0xE1, 0, 0, 0, 0, 3, 255, 3, 0},
  };
  const sim::Bytes twoRegisters = {0xE3, 0, 0, 0, 0, 11, 255, 3, 4, 1, 2, 3, 4, 5, 6, 7, 8};
  // Five retries are allowed, and an answer forgives them.
  for (int round = 0; round < 2; ++round) {
    for (const sim::Bytes& bytes : passedOver) plc.send(bytes);
    for (const std::uint8_t& byte : twoRegisters) plc.send({&byte, 1});
  }
  // Three answers come from connecting and one from each round.
  ASSERT_TRUE(Eventually([&] { return device.rxMessages == 5; }));
  EXPECT_TRUE(TheBus.ReceivePDOs());
  EXPECT_EQ(driver->inputs[0].Load(), 0);
  // The answer announces 4 data bytes but carries 8. Only the announced ones have their bytes
  // swapped, giving 0x0102 and 0x0304; the others are taken as they lie, giving 0x0605 and 0x0807.
  EXPECT_EQ(driver->inputs[2].Load(), 0x0807'0605'0304'0102);
  EXPECT_THAT(app.logged("5- Callback: invalid format 225-7-1-2!"), SizeIs(2));
}

TEST_F(Modbus, IsLostWhenTheAnswersMakeNoSense) {
  sim::Bytes sixRetries;
  // One more than the five retries that are allowed, with no good answer in between to forgive
  // them.
  for (int i = 0; i < 6; ++i) sixRetries.insert(sixRetries.end(), {0xEF, 0, 0, 0, 0, 5, 255, 3, 2, 9, 9});
  const struct {
    sim::Bytes bytes;
    const char* logged;
  } cases[] = {
      {{0xE1, 0, 0, 0, 0, 5, 1, 3, 2, 9, 9}, "invalid UnitID (1)"},
      {{0xE1, 0, 0, 0, 0, 5, 255, 4, 2, 9, 9}, "invalid functionID (4)"},
      {{0xE1, 0, 0, 0, 0, 2, 255, 3}, "(rx_len=2)"},
      {{0xE1, 0, 0, 0, 0, 255}, "(rx_len=255)"},
      {{0xE1, 0, 0, 0, 0xFF, 0xFF}, "packet size larger than 1500 bytes! (rx_len=65535)"},
      {sixRetries, "Ritentattivi maggiore di 5"},
      {sim::Bytes(300, 0x55), "start byte non valid 85"},
  };
  for (const auto& [bytes, logged] : cases) {
    SCOPED_TRACE(logged);
    // Each case ends the exchange, so the next one needs a new connection.
    ASSERT_TRUE(Connect());
    plc.send(bytes);
    ASSERT_TRUE(Eventually([] { return !TheBus.ReceivePDOs(); }));
    EXPECT_EQ(TakeError(), "460/52/91");
    EXPECT_THAT(app.logged(logged), testing::Not(IsEmpty()));
    // The data bytes 9, 9 of a rejected answer must not reach the input.
    EXPECT_EQ(driver->inputs[0].Load(), 0);
  }
}

// The PLC stops at different places: within the 6 bytes up to the length, within data of which 8
// bytes are announced and 2 come, and after 2 bytes.
TEST_F(Modbus, IsLostWhenThePlcFallsSilent) {
  driver->periodsMs = {100, 100, 100};
  const struct {
    sim::Bytes lastBytes;
    const char* logged;
  } cases[] = {
      {{0xE1, 0, 0, 0, 0}, "6- Callback"},
      {{0xE1, 0, 0, 0, 0, 11, 255, 3, 8, 1, 2}, "8- Callback"},
      {{0xE1, 0}, "Ritentativi=5"},
  };
  for (std::size_t ended = 0; const auto& [lastBytes, logged] : cases) {
    SCOPED_TRACE(logged);
    ASSERT_TRUE(Connect());
    plc.send(lastBytes);
    device.WriteSdoValue(0x1807, 5, 4, 100);  // the driver's patience ends
    ASSERT_TRUE(ThreadEnds(++ended));
    EXPECT_EQ(TakeError(), "460/52/91");
    EXPECT_THAT(app.logged(logged), SizeIs(1));
    EXPECT_EQ(driver->inputs[0].Load(), 0);
  }
}

TEST_F(Modbus, IsNotLostWhileAnotherPlcTakesItsTime) {
  struct SlowDriver : ModbusDriver {
    explicit SlowDriver(ACC_DEV& before) : ModbusDriver(53), other(before) {}
    bool Connect() override {
      // The other's patience is 20 ms meanwhile, and it still has an answer to take.
      for (int i = 0; i < ACC_DEV::maxPdos; ++i) other.WriteSdoValue(0x1800 + i, 5, 4, 10);
      other.RequestPDO(1);
      std::this_thread::sleep_for(std::chrono::milliseconds(400));
      other.WriteSdoValue(0x1807, 5, 4, 60'000);
      return ModbusDriver::Connect();
    }
    ACC_DEV& other;
  } slow(device);
  sim::Plc slowPlc(53);
  ASSERT_TRUE(slowPlc.power_on());

  EXPECT_TRUE(Connect());
  TheBus.Disconnect();
  EXPECT_EQ(TakeError(), "");
}

// Builds a Modbus exception with code 4: the request's first byte is repeated and the top bit of
// its function is set, so 16 becomes 0x90 and 3 becomes 0x83. The length 3 covers unit, function
// and code.
void Refuse(const sim::Bytes& request, sim::Bytes& answer) {
  answer = {request[0], 0, 0, 0, 0, 3, 255, static_cast<std::uint8_t>(request[7] | 0x80), 4};
}

/// It obeys all the same.
TEST_F(Modbus, AnUnansweredRequestHoldsBackTheOutputsForASecond) {
  driver->periodsMs = {100, 100, 100};
  const struct {
    std::uint8_t first, last;  ///< requests that get no answer
    bool once;
  } cases[] = {
      {0xF2, 0xF2, true}, {0xE1, 0xE1, true}, {0xF2, 0xF2, false}, {0xE1, 0xE1, false}, {0xE1, 0xF3, false}};
  for (const auto& [first, last, once] : cases) {
    SCOPED_TRACE(testing::Message() << int{first} << (once ? " once" : ""));
    plc.on_request({});
    ASSERT_TRUE(Connect());
    device.WriteSdoValue(0x1807, 5, 4, 1000);
    plat::Shared<int> dropped = 0, count = 0;
    // Clearing the answer silences the PLC but doesn't keep it from carrying out the request. With
    // once set, only the first matching request is dropped.
    plc.on_request([&](const sim::Bytes& request, sim::Bytes& answer) {
      count.fetch_add(1);
      if (request[0] < first || request[0] > last || (once && dropped != 0)) return;
      dropped.fetch_add(1);
      answer.clear();
    });
    driver->outputs[1].Store(driver->outputs[1].Load() + 1);
    ASSERT_TRUE(PassUntil([&] { return dropped != 0; }));
    const std::int64_t begin = plat::ticks_ms();
    for (const int output : {1, 2}) driver->outputs[output].Store(driver->outputs[output].Load() + 100);
    // Output 1 is read back at module 5 and output 2 at module 6, as the lowest word of each.
    const auto has = [&](int output) {
      return plc.analog_output(output + 4, 1) == static_cast<std::int16_t>(driver->outputs[output].Load());
    };
    EXPECT_TRUE(PassUntil([&] { return has(1) || has(2); }));
    // Neither new value may arrive before the lost request has been given up, a second after it.
    EXPECT_NEAR(plat::ticks_ms() - begin, 1000, 50);
    const int before = count;
    EXPECT_TRUE(PassUntil([&] { return has(1) && has(2); }));
    if (first != last) {  // it is mute, and each request waits for it
      EXPECT_LE(count - before, 3);
      // A mute PLC costs a second for each request: one for that already lost and up to three for
      // those that follow, with 50 ms to spare.
      EXPECT_LE(plat::ticks_ms() - begin, 4050);
      plc.on_request({});
      continue;
    }
    EXPECT_LE(plat::ticks_ms() - begin, 1200);
    std::string error;
    // The limit of 10 s ends the wait if no error comes, which is the expected result after a
    // single lost answer. An object that stays unanswered must bring the error after about 6 s.
    EXPECT_TRUE(
        PassUntil([&] { return !(error = TakeError()).empty() || plat::ticks_ms() - begin > 10'000; }));
    EXPECT_EQ(error, once ? "" : "460/52/91");
    EXPECT_NEAR(plat::ticks_ms() - begin, once ? 10'000 : 6000, 500);
    plc.on_request({});
  }
}

TEST_F(Modbus, AsksAnewForWhatWasLost) {
  ASSERT_TRUE(Connect());
  plat::Shared<int> count = 0;
  plc.on_request([&](const sim::Bytes& request, sim::Bytes& answer) {
    // Only the first 0xF2 goes unanswered. The repetition has to come after a second and, being
    // answered, must be the last, as the output doesn't change again.
    if (request[0] == 0xF2 && count.fetch_add(1) == 0) answer.clear();
  });
  driver->outputs[1].Store(1);
  const std::int64_t begin = plat::ticks_ms();
  EXPECT_TRUE(PassUntil([&] { return count == 2; }));
  EXPECT_NEAR(plat::ticks_ms() - begin, 1000, 100);
  EXPECT_TRUE(PassUntil([&] { return plat::ticks_ms() - begin > 5000; }));
  EXPECT_EQ(count, 2);
  plc.on_request({});
}

TEST_F(Modbus, TellsItsLastOutputsAlthoughAnAnswerIsAwaited) {
  // One silence ends within the second that Disconnect waits at most, the other lasts far beyond
  // it.
  for (const int silenceMs : {300, 60'000}) {
    SCOPED_TRACE(silenceMs);
    ASSERT_TRUE(Connect());
    const std::int64_t begin = plat::ticks_ms();
    // The start and the length are copied, because this handler stays on the clock after the round
    // has ended.
    clock.on_wait([this, begin, silenceMs] {
      clock.advance_ms(10);
      plc.stall(plat::ticks_ms() - begin < silenceMs);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    });
    plc.stall(true);
    for (const int value : {1, silenceMs / 100}) {
      for (const int output : {1, 2}) driver->outputs[output].Store(value);
      TheBus.TransmitPDOs();
    }
    TheBus.Disconnect();
    EXPECT_EQ(TakeError(), "");
    EXPECT_NEAR(plat::ticks_ms() - begin, std::min(silenceMs, 1000), 100);
    // After the short silence the value is 300 / 100 = 3. In the long one 600 never arrives, so
    // the outputs still show the 3 of the first round.
    const int told = silenceMs < 1000 ? silenceMs / 100 : 3;
    EXPECT_EQ(plc.analog_output(5, 1), told);
    EXPECT_EQ(plc.analog_output(6, 1), told);
    plc.stall(false);
  }
}

TEST_F(Modbus, TellsItsLastOutputsAlthoughThePlcHasJustRefusedThem) {
  for (const bool goesOnRefusing : {false, true}) {
    SCOPED_TRACE(goesOnRefusing);
    ASSERT_TRUE(Connect());
    const std::size_t before = app.logged("MODBUS EMCY").size();
    plc.fail(4);
    for (const int output : {1, 2}) driver->outputs[output].Store(driver->outputs[output].Load() + 7);
    ASSERT_TRUE(CycleUntil([&] { return app.logged("MODBUS EMCY").size() == before + 2; }));
    if (!goesOnRefusing) plc.fail(0);
    requests.set({});
    TheBus.Disconnect();
    // In the first round the PLC accepts 7 in the end. In the second it goes on refusing 14, so
    // the 7 from before remains.
    for (const int module : {5, 6}) EXPECT_EQ(plc.analog_output(module, 1), 7);
    // Disconnect must not repeat refused outputs without end.
    EXPECT_LE(requests.get().size(), 3);
    plc.fail(0);
  }
}

TEST_F(Modbus, AnOutputThatIsRefusedAfterAnUnansweredOneStaysDue) {
  ASSERT_TRUE(Connect());
  plat::Shared<int> count = 0;
  plc.on_request([&](const sim::Bytes& request, sim::Bytes& answer) {
    if (request[0] != 0xF2) return;
    // The first request is lost, the second refused and the third accepted. The refusal must not
    // clear what the loss had left due, or the third would not come.
    const int number = count.fetch_add(1);
    if (number == 0) answer.clear();
    if (number == 1) Refuse(request, answer);
  });
  driver->outputs[1].Store(1);
  ASSERT_TRUE(PassUntil([&] { return count == 1; }));
  driver->outputs[1].Store(2);
  const std::int64_t begin = plat::ticks_ms();
  EXPECT_TRUE(PassUntil([&] { return count == 3 || plat::ticks_ms() - begin > 5000; }));
  EXPECT_EQ(count, 3);
  plc.on_request({});
}

TEST_F(Modbus, FollowsAPlcThatAnswersOnceInEachOfItsScans) {
  // The fixture's PLC has the same number 52 and has to make way for the slow one.
  plc.power_off();
  for (const int scan : {30, 900, 1200}) {
    SCOPED_TRACE(scan);
    const sim::PaceOverride pace({.scan = scan});
    sim::Plc slow(52);
    ASSERT_TRUE(slow.power_on());
    // Connecting needs answers that depend on the clock, so it runs in another thread while this
    // one moves the time.
    std::future<bool> connects = std::async([&] { return Connect(); });
    ASSERT_TRUE(PassTimeUntil(
        [&] { return connects.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
    ASSERT_TRUE(connects.get());

    const std::int64_t begin = plat::ticks_ms();
    const std::uint32_t before = device.rxMessages;
    std::uint64_t count = 0;
    EXPECT_TRUE(PassUntil([&] {
      driver->outputs[1].Store(++count);
      return plat::ticks_ms() - begin > 5000;
    }));
    // At most one answer for each scan begun: a little over 5000 ms at a scan of 900 gives 5 + 1 =
    // 6.
    EXPECT_LE(device.rxMessages - before, (plat::ticks_ms() - begin) / scan + 1);
    slow.set_analog_input(4, 4, 99);
    std::int64_t changed = plat::ticks_ms();
    EXPECT_TRUE(PassUntil([&] {
      driver->outputs[1].Store(++count);
      // The fourth word of the module is the top word of the input, hence the shift by 48.
      return driver->inputs[2].Load() >> 48 == 99;
    }));
    // An input must get through although an output changes in each cycle. The limit is 1210 ms at
    // a scan of 30 and 9400 ms at 1200.
    EXPECT_LT(plat::ticks_ms() - changed, 1000 + 7 * scan);
    changed = plat::ticks_ms();
    EXPECT_TRUE(PassUntil([&] { return slow.analog_output(5, 1) == static_cast<std::int16_t>(count); }));
    // Its last value waits for the one before, a poll, the first output and another poll.
    EXPECT_LT(plat::ticks_ms() - changed, 100 + 5 * scan);
    EXPECT_EQ(TakeError(), "");
    TheBus.Disconnect();
  }
}

TEST_F(Modbus, IsLostWhenThePlcCanNotFollow) {
  plc.power_off();
  // Each answer takes longer than the second after which a request counts as unanswered, so the
  // exchange can't keep up and must end in an error.
  const sim::PaceOverride pace({.scan = 2200});
  sim::Plc slow(52);
  ASSERT_TRUE(slow.power_on());
  std::future<bool> connects = std::async([&] { return Connect(); });
  ASSERT_TRUE(
      PassTimeUntil([&] { return connects.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
  ASSERT_TRUE(connects.get());
  device.WriteSdoValue(0x1807, 5, 4, 800);
  std::string error;
  const std::int64_t begin = plat::ticks_ms();
  EXPECT_TRUE(PassUntil([&] {
    driver->outputs[1].Store(driver->outputs[1].Load() + 1);
    return !(error = TakeError()).empty() || plat::ticks_ms() - begin > 60'000;
  }));
  EXPECT_EQ(error, "460/52/91");
}

TEST_F(Modbus, KeepsARefusedOutputDueAndTellsOfAPlcThatGoesOnRefusing) {
  const struct {
    std::uint8_t refused;
    const char* error;
  } cases[] = {{0xF0, "462/52/4"}, {0xE0, "462/52/4"}};
  for (const auto& [refused, expected] : cases) {
    SCOPED_TRACE(refused);
    plat::Shared<int> refusals = 0, pardoned = 6;
    std::array<int, 256> counts{};  // each object for itself
    ASSERT_TRUE(Connect());
    plc.on_request([&](const sim::Bytes& request, sim::Bytes& answer) {
      if ((request[0] & 0xF0) != refused) return;
      refusals.fetch_add(1);
      // With 6, each object is refused five times and granted the sixth, so it never reaches six
      // refusals in a row. With a million, it is no longer granted at all. Granted requests are
      // counted in refusals too.
      if (++counts[request[0]] % pardoned != 0) Refuse(request, answer);
    });
    // One that is granted in between forgives five.
    EXPECT_TRUE(PassUntil([&] { return refusals >= 30; }));
    EXPECT_EQ(TakeError(), "");

    pardoned = 1'000'000;
    const int before = refusals;
    std::string error;
    EXPECT_TRUE(PassUntil([&] { return !(error = TakeError()).empty(); }));
    EXPECT_EQ(error, expected);
    // Three objects take turns, so six refusals in a row of one of them come within about 18
    // requests.
    EXPECT_LE(refusals - before, 20);
    EXPECT_TRUE(PassUntil([&] { return refusals >= before + 30; }));
    EXPECT_EQ(TakeError(), "") << "once";
    plc.on_request({});
  }

  // One block alone, which may be that of a module that the PLC does not have.
  TheBus.Disconnect();
  clock.advance_ms(3000);
  plat::Shared<int> refusals = 0;
  plc.on_request([&](const sim::Bytes& request, sim::Bytes& answer) {
    if (request[0] != 0xF2) return;
    refusals.fetch_add(1);
    Refuse(request, answer);
  });
  EXPECT_TRUE(TheBus.Connect({}));
  EXPECT_TRUE(PassUntil([&] { return refusals >= 20; }));
  // An output that has been refused since connecting and has not been changed raises no error,
  // however often it is refused. Storing a value makes the refusal matter.
  EXPECT_EQ(TakeError(), "");
  driver->outputs[1].Store(7);
  EXPECT_TRUE(PassUntil([] { return TakeError() == "462/52/4"; }));
  plc.on_request({});

  ASSERT_TRUE(Connect());
  plc.fail(4);
  driver->outputs[1].Store(77);
  // The value counts as sent although the PLC has refused it, so lastSent alone doesn't show that
  // it has arrived.
  EXPECT_TRUE(PassUntil([&] { return device.txPdos[1].lastSent == 77; }));
  EXPECT_TRUE(PassUntil([] { return TakeError() == "462/52/4"; }));
  EXPECT_NE(plc.analog_output(5, 1), 77);
  plc.fail(0);
  // Nothing is stored again here: the refused value has stayed due and goes out once the PLC
  // accepts it.
  EXPECT_TRUE(PassUntil([&] { return plc.analog_output(5, 1) == 77; }));
}

// An input refused from the start is passed over quietly. Once it has given a value, further
// refusals are a fault and raise the error.
TEST_F(Modbus, TellsOfAnInputThatIsRefusedAfterItHasAnswered) {
  plat::Shared<int> requested = 0;
  plat::Shared<bool> isRefused = true;
  plc.set_analog_input(3, 1, 7);
  plc.on_request([&](const sim::Bytes& request, sim::Bytes& answer) {
    if (request[0] != 0xE2) return;
    requested.fetch_add(1);
    if (isRefused) Refuse(request, answer);
  });
  EXPECT_TRUE(Connect());
  EXPECT_TRUE(PassUntil([&] { return requested >= 20; }));
  EXPECT_EQ(TakeError(), "") << "the PLC may not have that module";
  isRefused = false;
  EXPECT_TRUE(PassUntil([&] { return driver->inputs[1].Load() == 7; }));
  isRefused = true;
  EXPECT_TRUE(PassUntil([] { return TakeError() == "462/52/4"; }));
  plc.on_request({});
}

TEST_F(Modbus, TellsOfADeadPlcOnceAlthoughAnotherErrorWasPending) {
  ASSERT_TRUE(Connect());
  // The pending error is set before the PLC dies, to show that the later one is neither lost nor
  // put in its place.
  TheBus.SetError(ACC_BUS::kindGateway, accSdoReadFailed);
  plc.power_off();
  ASSERT_TRUE(ThreadEnds());

  std::vector<std::string> errors;
  const auto cycle = [&] {
    if (const std::string error = TakeError(); !error.empty()) errors.push_back(error);
    driver->outputs[1].Store(driver->outputs[1].Load() + 1);
    return TheBus.TransmitPDOs();
  };
  // It is told its outputs now and then, in case that it still obeys.
  for (int second = 0; second < 5; ++second) {
    clock.advance_ms(1000);
    const std::uint32_t before = device.txMessages;
    for (int i = 0; i < 20; ++i) cycle();
    // Although the output changes in each of the 20 cycles, only about two requests go out in a
    // second.
    EXPECT_NEAR(device.txMessages, before + 2, 1);
  }

  // Closing the socket makes sending itself fail, which gives an error of its own, and that only
  // once in ten cycles.
  driver->socket->Close();
  for (int i = 0; i < 10; ++i) EXPECT_FALSE(cycle());
  EXPECT_THAT(errors, ElementsAre("413/0/0", "460/52/91", HasSubstr("461/52")));
  EXPECT_THAT(app.logged("in SendPdos al polling"), SizeIs(1));

  ASSERT_TRUE(plc.power_on());
  ASSERT_TRUE(Connect());
  // The value stored while the PLC was away is delivered by connecting, without another store.
  EXPECT_EQ(plc.analog_output(5, 1), driver->outputs[1].Load());
}

TEST_F(Modbus, NeverWaitsForAPlcThatReadsNoMoreAndLeavesItNoTornFrame) {
  plc.on_request({});
  ASSERT_TRUE(Connect());
  plc.stall(true);
  SendLastRequest();  // which it does not get beyond
  // Until the connection holds no more: either a frame is refused whole, or a part of it is taken.
  const std::string other(1000, 'x');
  while (driver->socket->SendNow(other) > 0) {
  }
  driver->outputs[2].Store(7);
  TheBus.TransmitPDOs();
  // Whatever the socket did with the frame, the output has not been delivered and must stay due.
  EXPECT_TRUE(device.txPdos[2].due);
  // A frame refused whole leaves the stream intact, so the connection is kept. After a part of
  // one, the next frame would be read in the wrong place, so the connection is given up with an
  // error.
  if (driver->socket->IsConnected()) {
    EXPECT_THAT(app.logged("the socket is not writable"), SizeIs(1));
    EXPECT_EQ(TakeError(), "");
  } else {
    EXPECT_THAT(TakeError(), HasSubstr("464/52"));
  }
  plc.power_off();
}

TEST_F(Modbus, ReadsObjectsOnlyBeforeTheExchange) {
  std::array<std::uint8_t, 2> word{};
  // Without a connection nothing can be read: the result is 0 bytes and a reported error.
  EXPECT_EQ(device.ReadSDO(12, 0, word, reported), 0);
  EXPECT_EQ(TakeError(), "463/0/52");
  EXPECT_THAT(ERR_Describe(463, 0, 52, 0, {}).text, HasSubstr("Not connected with modbus PLC"));

  ASSERT_TRUE(Connect());
  EXPECT_EQ(device.ReadSDO(12, 0, word, unreported), 0);
  EXPECT_EQ(TakeError(), "");
  EXPECT_EQ(device.ReadSDO(12, 0, word, reported), 0);
  EXPECT_EQ(TakeError(), "465/0/52");
  // No cycle runs here; the wait inside shows that the exchange still answers after the rejected
  // reads.
  EXPECT_THAT(Cycles(0), IsEmpty());

  TheBus.Disconnect();
  clock.advance_ms(3000);
  // A refused read while connecting is reported, but the connection is made all the same.
  plc.fail(4);
  EXPECT_TRUE(TheBus.Connect({}));
  EXPECT_EQ(TakeError(), "465/0/52");
}

TEST_F(Modbus, DoesNotConnectWithoutAPlcOrAReadyDriver) {
  driver->initResult = initDeviceMismatch;
  EXPECT_FALSE(Connect());
  EXPECT_THAT(app.errors(), ElementsAre(HasSubstr("435,")));
  TheBus.Disconnect();
  EXPECT_FALSE(driver->socket->IsConnected());

  // The driver would still report its mismatch, but the connection fails first and that is the
  // error to be told.
  plc.power_off();
  EXPECT_FALSE(Connect());
  EXPECT_EQ(TakeError(), "461/52/10061");
  EXPECT_THAT(ERR_Describe(461, 52, 0, 0, {}).text, HasSubstr("modbus PLC connection failed"));
}

TEST_F(Modbus, AHundredConnectionsLeaveNothingAndTheLastOutlivesItsDriver) {
  const auto descriptors = [] {
    // The iterator holds a descriptor of its own, which both counts include, so it doesn't matter
    // to the comparison.
    return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd"));
  };
  ASSERT_TRUE(Connect());
  const auto before = descriptors();
  for (int i = 0; i < 100; ++i) {
    ASSERT_TRUE(Connect());
    TheBus.Disconnect();
    ASSERT_EQ(TakeError(), "");
  }
  // The first count was taken while connected, so the second has to be as well.
  ASSERT_TRUE(Connect());
  EXPECT_EQ(descriptors(), before);

  // The bus must go on with the device alone, and disconnect it without an error.
  driver = nullptr;
  EXPECT_TRUE(TheBus.TransmitPDOs());
  TheBus.Disconnect();
  EXPECT_EQ(TakeError(), "");
}

}  // namespace
