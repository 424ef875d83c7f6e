/*
 * Drives a firmware update over CAN against a simulated board and its boot loader, and compares
 * the frames on the wire, the progress texts, the log and what the loader holds. Each test builds
 * a Bench and calls its Update, which writes the package, runs the update and then checks that the
 * CAN port is free again. Failures are made by tampering with the loader's answers or by taking
 * away what the update needs. The board has to answer on the bus before an update starts, which
 * the constructor of Bench waits for.
 */
#include "frameworklib/automation/canopen/can_firmware.h"

#include <gmock/gmock.h>

#include "frameworklib/automation/machine.h"
#include "frameworklib/core/log/logger.h"
#include "platform/can/bus.h"
#include "platform/clock.h"
#include "simulation/bus/boot_loader.h"
#include "simulation/devices/boards/io_board.h"
#include "support/peers/can_recorder.h"
#include "support/peers/s_records.h"

using plat::CanFrame;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// An I/O board, node 5, whose next version is "0111". The pauses of an update pass in no time.
struct Bench : TWFauto {
  Bench() {
    // Runs when the loader has taken the package. The version changes only here, so reading "0111"
    // later shows that the update went through to its end.
    loader.on_firmware([this](const auto&) {
      board->set_version("0111");
      return true;
    });
    AwaitFirmware();
  }
  void SetProgressText(std::string_view text) override { progress.emplace_back(text); }

  void AwaitFirmware() const {
    // An answer without an abort code is the sign that the firmware runs, and not the loader.
    EXPECT_TRUE(Eventually([&] { return board->read(0x1000, 0).abort == sim::Abort::none; }));
  }
  int Update(const std::string& file, bool request = true) {
    folder.write("board.mhx", file);
    const int result = VCI3_UpdateFirmware("Keypad", 5, "board.mhx", request);
    // Opening the port succeeds only if the update has closed it, whether it ended well or not.
    EXPECT_NO_THROW(static_cast<void>(plat::CanPort::open_or_throw()));
    return result;
  }
  [[nodiscard]] std::string Held() const {
    std::string text;
    for (const sim::Bytes& line : loader.firmware()) text.append(line.begin(), line.end());
    return text;
  }
  /// All but the board's boot-up messages and the loader's greetings.
  [[nodiscard]] std::vector<std::string> Frames() {
    std::vector<std::string> texts = recorder.Texts();
    // Both come at moments of the board's own choosing, so they would make an exact comparison of
    // the sequence unstable.
    std::erase_if(texts, [](const std::string& text) { return text == "705#00" || text == "5c5#6b"; });
    return texts;
  }

  TemporaryFolder folder;
  std::vector<std::string> progress;
  plat::TestClock clock{{}, 1000};
  // Declared before the nodes, so it already listens when the board comes onto the bus.
  CanRecorder recorder;
  std::shared_ptr<sim::IoBoard> board =
      std::make_shared<sim::IoBoard>(5, std::vector<sim::IoBoard::Module>{});
  sim::BootLoader loader{board, sim::BootLoader::Protocol::lines};
  sim::CanNodes nodes{{board}};
};

std::string LastLogLine() {
  TWFlogLine line;
  EXPECT_TRUE(TWFlogger::Instance().ReadLine(TWFlogger::Instance().LineCount() - 1, line));
  // The first character of a stored line is not part of its message.
  return line.text + 1;
}

TEST(CanFirmware, TheBoardHoldsThePackageAndComesBackWithItsVersion) {
  Bench bench;
  const std::string file = SRecords(bench.folder, FirmwareImage(5003), 3);
  ASSERT_EQ(bench.Update(file), VCI3_DONE);
  EXPECT_EQ(bench.Held(), file);
  // The board has to boot again before it can answer with its new version.
  bench.AwaitFirmware();
  EXPECT_EQ(bench.board->read(0x100a, 0).value, sim::to_bytes("0111"));
}

TEST(CanFirmware, SendsEveryLineWithCrLfAndOneRunningSum) {
  Bench bench;
  ASSERT_EQ(bench.Update("1234567\n12345\r\nA"), VCI3_DONE);
  // A line goes out as 0x80 plus its length with CR LF, then its bytes, at most eight to a frame.
  // The first has 7 + 2 = 9 bytes, hence 0x89. The answer 0x63 carries a sum modulo 256 that
  // includes the length byte and runs on over all lines: 0x89 + 0x16c + 0x0d + 0x0a = 0x20c gives
  // 0x0c, and the next lines give 0xa9 and 0x84. The closing frame holds the count of lines, 3,
  // and is summed too: 0x84 + 0x80 + 3 gives 0x07.
  EXPECT_THAT(bench.Frames(), ElementsAre("605#2f00480028000000", "585#6000480000000000",  //
                                          "645#6b", "645#4d", "5c5#4d", "5c5#68",          //
                                          "645#8931323334353637", "645#0d0a", "5c5#630c",  //
                                          "645#8731323334350d0a", "5c5#63a9",              //
                                          "645#83410d0a", "5c5#6384",                      //
                                          "645#8003000000", "5c5#6f07", "645#52", "5c5#72"));
  // Percentages are cut, not rounded: two of three lines are 66%.
  EXPECT_THAT(bench.progress, ElementsAre("Updating Keypad...", "Updating Keypad... 33%",
                                          "Updating Keypad... 66%", "Updating Keypad... 100%"));
}

TEST(CanFirmware, ABoardInItsLoaderNeedsNoRequestAndTakesTheLongestLine) {
  Bench bench;
  bench.loader.enter();
  // 125 characters and CR LF make 127 bytes, the most that fits beside the 0x80 in the length
  // byte.
  const std::string file = std::string(125, 'S') + "\r\n";
  EXPECT_EQ(bench.Update(file, false), VCI3_DONE);
  EXPECT_EQ(bench.Held(), file);
  EXPECT_EQ(bench.Frames().at(0), "645#6b");
}

TEST(CanFirmware, LeavesTheBoardAloneWhenItCannotGoThrough) {
  Bench bench;
  EXPECT_EQ(VCI3_UpdateFirmware("Keypad", 5, "missing.mhx", true), VCI3_FAILED);
  EXPECT_EQ(bench.Update(""), VCI3_FAILED);
  // The first line would fit. That no frame is sent shows that the whole package is checked before
  // the board is touched.
  EXPECT_EQ(bench.Update("S0\n" + std::string(126, 'S') + "\n"), VCI3_FAILED);
  EXPECT_EQ(LastLogLine(), "Firmware \"board.mhx\": a line is too long");

  TheBus.stopRequest.set();
  EXPECT_EQ(bench.Update("S0\n"), VCI3_FAILED);
  // The bus object is shared by all tests of the process, so the request must not stay set.
  TheBus.stopRequest.reset();

  const auto taken = plat::CanPort::open_or_throw();
  // Calls the function directly, since Update expects to find the port free. The package from the
  // call before is still there, so the taken port is the only obstacle.
  EXPECT_EQ(VCI3_UpdateFirmware("Keypad", 5, "board.mhx", true), VCI3_FAILED);
  EXPECT_THAT(bench.Frames(), IsEmpty());
}

TEST(CanFirmware, ARefusedRequestIsNoFailure) {
  Bench bench;
  bench.board->refuse(0x4800, 0);
  EXPECT_EQ(bench.Update("S0\n"), VCI3_REFUSED);
  // The abort answer ends the exchange: nothing is sent to the loader.
  EXPECT_THAT(bench.Frames(), ElementsAre("605#2f00480028000000", testing::StartsWith("585#80")));
}

TEST(CanFirmware, FailsAtTheFirstAnswerThatIsWrongOrMissing) {
  using Fault = bool (*)(CanFrame&);
  // A fault changes the frame in place and returns whether it is still delivered. The assignment
  // yields '?', which is not zero, so this one is.
  const Fault otherLetter = [](CanFrame& frame) { return (frame.data[0] = '?') != 0; };
  const Fault otherSum = [](CanFrame& frame) { return frame.data[1] ^= 1, true; };
  const Fault noSum = [](CanFrame& frame) { return (frame.size = 1) != 0; };
  const Fault lost = [](CanFrame&) { return false; };
  const Fault busOff = [](CanFrame&) { return plat::cause_can_fault(plat::CanFault::bus_off), false; };
  // `answer` is the first letter of the loader's frame to spoil, and `lastSent` the last frame the
  // update may send after that.
  struct Case {
    char answer;
    Fault fault;
    std::string lastSent;
    std::string log{};
  };
  // With 'c' spoiled, the line "A" is the last one out and "B" is never sent. The closing frame of
  // the 'o' case counts both lines.
  const Case cases[] = {
      {'M', otherLetter, "645#4d"},
      {'h', otherLetter, "645#4d"},
      {'c', otherSum, "645#83410d0a"},
      {'c', noSum, "645#83410d0a"},
      {'c', lost, "645#83410d0a", "VCI3_RecvMessage: timeout"},
      {'c', busOff, "645#83410d0a", "VCI3_RecvMessage: Bus off"},
      {'o', otherSum, "645#8002000000"},
      {'r', otherLetter, "645#52"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.answer);
    Bench bench;
    // Frames with another first letter pass unchanged, because the fault is then not called at
    // all.
    bench.loader.tamper([&](CanFrame& frame) { return frame.data[0] != c.answer || c.fault(frame); });
    EXPECT_EQ(bench.Update("A\nB\n"), VCI3_FAILED);
    auto sent = bench.Frames();
    std::erase_if(sent, [](const std::string& text) { return !text.starts_with("645"); });
    EXPECT_EQ(sent.back(), c.lastSent);
    if (!c.log.empty()) {
      EXPECT_EQ(LastLogLine(), c.log);
    }
  }
}

TEST(CanFirmware, OtherFramesDoNotProlongTheWaitForTheGreeting) {
  Bench bench;
  // Every frame of the loader now begins with '?', so the greeting never comes although frames do.
  // The time limit has to cover the whole wait; if each frame started it anew, the update would
  // not end.
  bench.loader.tamper([](CanFrame& frame) { return (frame.data[0] = '?') != 0; });
  EXPECT_EQ(bench.Update("S0\n"), VCI3_FAILED);
  EXPECT_EQ(LastLogLine(), "VCI3_RecvMessage: timeout");
}

}  // namespace
