/*
 * Runs the flash tool as a process of its own against a simulated ink unit, and compares its exit
 * code and output, the frames on the bus and the bytes that arrive in the unit. Bench provides the
 * bus, and the tool finds it through a configuration file named in the environment. Faults are
 * caused by tampering with what the unit or its loader sends. Where a fault must fall between two
 * steps of the tool, FlashDownload runs inside the test, on a FaultyPort. The option parser is
 * called directly.
 */
#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <sstream>

#include "platform/can/bus.h"
#include "platform/processes/program.h"
#include "simulation/bus/boot_loader.h"
#include "simulation/devices/legacy/ink_unit.h"
#include "support/eventually.h"
#include "support/peers/can_recorder.h"
#include "support/peers/s_records.h"
#include "tools/flash/download.h"

using plat::CanFault;
using plat::CanFrame;
using plat::CanResult;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;

namespace {

using Arguments = std::vector<std::string>;

/// An ink unit, node 104, on a bus that other processes can join. Its next version is 111.
struct Bench {
  Bench() {
    folder.write("host.conf", "can = " + plat::can_channel());
    // The tool's process inherits this variable, and so joins the bus that `channel` has set for
    // this one.
    setenv("ELKFW_HOST_CONF", (folder.path() / "host.conf").c_str(), 1);
    // The new version shows only when the loader has taken a whole firmware; true accepts it.
    loader.on_firmware([this](const auto&) {
      unit->set_version(111);
      return true;
    });
    AwaitFirmware();
  }

  // The unit answers this read without an abort when its firmware runs, so this also waits for the
  // end of a restart after flashing.
  void AwaitFirmware() const {
    EXPECT_TRUE(Eventually([&] { return unit->read(0x1000, 0).abort == sim::Abort::none; }));
  }
  [[nodiscard]] int Version() const { return unit->read(0x2510, 0).value.at(27); }

  /// Runs the tool and returns its exit code.
  int Tool(Arguments arguments, std::filesystem::path program = {}) {
    arguments.insert(arguments.begin(), program.empty() ? ToolPath() : program);
    output.clear();
    // The line feed on its input answers the "Press a key to exit." that the tool prints with
    // -log.
    const auto result =
        plat::run(arguments, {.folder = {}, .input = "\n", .output = [this](char c) { output += c; }});
    EXPECT_EQ(result.outcome, plat::RunResult::Outcome::exited);
    return static_cast<int>(result.exit_code);
  }
  int Flash(const std::string& file) {
    folder.write("unit.mhx", file);
    return Tool({"-reset", "-node=104", "unit.mhx"});
  }
  static std::filesystem::path ToolPath() {
    return std::filesystem::path(plat::program_path()).replace_filename("TarnFlash");
  }

  // `id` is any beginning of the text, so it can also include data: "6a8#04" finds the frames to
  // the loader that begin with byte 04.
  [[nodiscard]] std::vector<std::string> Frames(std::string_view id) {
    std::vector<std::string> texts = recorder.Texts();
    std::erase_if(texts, [&](const std::string& text) { return !text.starts_with(id); });
    return texts;
  }

  /// What the unit's memory holds from address 0x1000 on. A count record has no data, and so leaves no trace.
  [[nodiscard]] std::string Memory(std::size_t addressSize) const {
    // Each record is its address, high byte first, and then its data: 10 00 AA puts AA at 0x1000.
    // Every data byte must follow the one before it without a gap, or the expectation in the loop
    // fails.
    std::string memory;
    for (const sim::Bytes& record : loader.firmware()) {
      std::size_t address = 0;
      for (std::size_t i = 0; i < record.size(); ++i) {
        if (i < addressSize) {
          address = address << 8 | record[i];
          continue;
        }
        EXPECT_EQ(address++, 0x1000 + memory.size());
        memory += static_cast<char>(record[i]);
      }
    }
    return memory;
  }

  // The order of these members counts: `channel` needs the folder's path, and `loader` and `nodes`
  // need the unit.
  TemporaryFolder folder;
  plat::SettingOverride channel{"can", "unix:" + (folder.path() / "can").string()};
  CanRecorder recorder;
  std::shared_ptr<sim::InkUnit> unit = std::make_shared<sim::InkUnit>(104);
  sim::BootLoader loader{unit, sim::BootLoader::Protocol::blocks};
  sim::CanNodes nodes{{unit}};
  std::string output;
};

/// Changes the first byte of the loader's frame with that number, counted from the one after its greeting.
sim::CanNodes::Tampering SpoilAnswer(int number) {
  // The count is shared because the call operator is const, and so that copies of the function go
  // on counting together. After a greeting 'k' and the answers a and b, number 2 spoils b alone.
  // Once counting has begun, a further 'k' counts too.
  return [count = std::make_shared<int>(0), number](CanFrame& frame) {
    if (*count == 0 && frame.data[0] == 'k') return true;
    if (++*count == number) frame.data[0] ^= 1;
    return true;
  };
}

// Its false becomes the result of the tampering for that frame, where a frame that may pass gets
// true.
bool BusOffInstead() {
  plat::cause_can_fault(CanFault::bus_off);
  return false;
}

TEST(FlashOptions, AreSearchedBeforeTheFileOnly) {
  // Options are found inside an argument too, so "--reset-log" sets both. The first node counts, a
  // leading zero doesn't mean octal, and 4294967301, which is 2^32 + 5, stops at INT32_MAX instead
  // of wrapping to 5. The last argument is the file, whatever its path contains.
  const std::tuple<Arguments, bool, bool, int> cases[] = {
      {{"-reset", "-node=5", "f"}, true, false, 5},
      {{"", "-node=0x1A", "-log", "f"}, false, true, 26},
      {{"--reset-log", "-node=012", "f"}, true, true, 12},
      {{"-node=5", "-node=", "--node=7", "f"}, false, false, 5},
      {{"-node=4294967301", "f"}, false, false, INT32_MAX},
      {{"/a-log/-reset/-node=3.mhx"}, false, false, 0},
  };
  for (const auto& [arguments, reset, log, node] : cases) {
    const auto options = FlashOptions::Parse(arguments);
    EXPECT_EQ(std::tie(options.reset, options.log, options.node, options.file),
              std::tie(reset, log, node, arguments.back()));
  }
}

TEST(FlashTool, PutsTheFilesBytesIntoTheUnit) {
  // Addresses of two bytes make S1 records, those of three bytes S2 records.
  for (const int addressSize : {2, 3}) {
    Bench bench;
    const std::string image = FirmwareImage(5003);
    ASSERT_EQ(bench.Flash(SRecords(bench.folder, image, addressSize)), 0);
    // The header is skipped, so it never quite reaches 100 percent before the last dot.
    EXPECT_EQ(bench.output, std::string(100, '.'));
    EXPECT_EQ(bench.Memory(addressSize), image);
    bench.AwaitFirmware();
    EXPECT_EQ(bench.Version(), 111);
  }
}

TEST(FlashTool, CutsFramesAtRecordsAndBlocks) {
  Bench bench;
  // The last data record has one byte, and with it the count that means the end.
  ASSERT_EQ(bench.Flash(SRecords(bench.folder, std::string(81, '\xaa'), 2)), 0);
  // The reset is a single write to the unit's object 0x4800. Its identifier is 0x600 + 104 =
  // 0x668.
  EXPECT_THAT(bench.Frames("668"), ElementsAre("668#2f00480028000000"));
  // A record goes out as its count byte and then address and data, at most 8 bytes to a frame. The
  // count 0x13 = 19 is 2 + 16 + 1, with the checksum, which itself is not sent.
  std::vector<std::string> expected{"6a8#6b", "6a8#4d"};
  for (const std::string address : {"1000", "1010", "1020", "1030"}) {
    expected.insert(expected.end(),
                    {"6a8#13", "6a8#" + address + "aaaaaaaaaaaa", "6a8#aaaaaaaaaaaaaaaa", "6a8#aaaa"});
  }
  // Four records of 1 + 18 bytes make 76. A block has 80, so the fifth record is cut after its
  // count and three more bytes, and its other 15 follow in the next block.
  expected.insert(expected.end(), {"6a8#13", "6a8#1040aa", "6a8#aaaaaaaaaa", "6a8#aaaaaaaaaaaaaaaa",
                                   "6a8#aaaa", "6a8#03", "6a8#0006", "6a8#03", "6a8#1000", "6a8#04"});
  EXPECT_EQ(bench.Frames("6a8"), expected);
}

TEST(FlashTool, EndByteMayFillTheBlock) {
  Bench bench;
  // 3 * 19 + 16 bytes of data records, 6 of the count and the end record.
  const std::string image = FirmwareImage(3 * 16 + 13);
  const std::string file = SRecords(bench.folder, image, 2);
  // Without the header the file starts at its first data record. The 57 + 16 + 6 bytes make 79,
  // and the end byte is the 80th of the block.
  ASSERT_EQ(bench.Flash(file.substr(file.find("S1"))), 0);
  EXPECT_EQ(bench.output, std::string(101, '.'));
  EXPECT_EQ(bench.Memory(2), image);
  EXPECT_EQ(bench.Frames("628").back(), "628#00");
}

TEST(FlashTool, TakesNoOptionsFromPathsAndLogsOnRequest) {
  Bench bench;
  std::string file = SRecords(bench.folder, FirmwareImage(1600), 2);
  // Lines may end with a line feed alone.
  std::erase(file, '\r');
  bench.folder.write("a-log/-node=3.mhx", file + "what follows the end record");
  // Both the program's path and the file's contain "-log", and the file's also "-node=3". The
  // output of dots alone and the success at node 0x68 = 104 show that neither path was searched.
  const auto program = bench.folder.path() / "a-log/TarnFlash";
  std::filesystem::create_symlink(Bench::ToolPath(), program);
  EXPECT_EQ(bench.Tool({"-reset", "-node=0x68", "a-log/-node=3.mhx"}, program), 0);
  EXPECT_EQ(bench.output, std::string(102, '.'));

  bench.AwaitFirmware();
  EXPECT_EQ(bench.Tool({"-log", "-reset", "-node=104", "missing.mhx"}), 2);
  EXPECT_EQ(bench.output,
            "TarnFlash Version: 2.0.0\nTrying board type 98 index 0\nError code 2: Can't open file\n"
            "Press a key to exit.\n");
}

TEST(FlashTool, NeverEndsACorruptedFile) {
  // Both lines are valid by themselves: 05 + 10 + 00 + AA + BB is 17A, and the complement of 7A is
  // 85.
  const std::string data = "S1051000AABB85\r\n", end = "S9031000EC\r\n";
  std::vector<std::string> files{"", data, end, SRecords(TemporaryFolder(), FirmwareImage(40), 4)};
  for (const std::string& line :
       Arguments{"", "S", "S1", "S100", "S1051000AABB", "S1051000AAGB85", "S1051000AA-185", "SX051000AABB85",
                 "s1051000AABB85", "S13E" + std::string(124, '0')}) {
    // The bad line stands between good ones, so that it alone can be the reason for the failure.
    files.push_back(data + line + "\r\n" + end);
  }
  for (const std::string& file : files) {
    Bench bench;
    EXPECT_EQ(bench.Flash(file), 3) << file;
    // 04 is the byte that ends a transfer. Without it the loader can't take a corrupted file for a
    // complete firmware.
    EXPECT_THAT(bench.Frames("6a8#04"), ElementsAre()) << file;
  }
}

TEST(FlashTool, TellsWhatWentWrongOnTheBus) {
  struct Case {
    const char* name;
    std::function<void(Bench&)> fault;
    int exitCode;
    // How often the tool asks for the reset. It asks six times when that fails, and otherwise
    // once.
    std::size_t requests = 1;
  };
  const Case cases[] = {
      {"wrong mode", [](Bench& b) { b.loader.tamper(SpoilAnswer(1)); }, 1},
      {"not ready", [](Bench& b) { b.loader.tamper(SpoilAnswer(2)); }, 1},
      {"bus off at the reset",
       [](Bench& b) {
         b.unit->refuse(0x4800, 0);
         // 0x5e8 is 0x580 + 104, the unit's answer to the request. Other frames pass.
         b.nodes.tamper([](CanFrame& frame) { return frame.id != 0x5e8 || BusOffInstead(); });
       },
       12, 6},
      {"reset refused", [](Bench& b) { b.unit->refuse(0x4800, 0); }, 13, 6},
      {"bus off at the greeting",
       [](Bench& b) {
         // At the second, when the reset is surely over.
         b.loader.tamper(
             [count = std::make_shared<int>(0)](CanFrame&) { return ++*count > 1 && BusOffInstead(); });
       },
       16},
      {"wrong sum of a block", [](Bench& b) { b.loader.tamper(SpoilAnswer(3)); }, 18},
      {"firmware refused", [](Bench& b) { b.loader.on_firmware([](const auto&) { return false; }); }, 18},
      {"disturbed frames",
       [](Bench& b) {
         // The frame itself still passes, and the tool has to finish in spite of the disturbance.
         b.loader.tamper([](CanFrame&) {
           plat::cause_can_fault(CanFault::disturbed_frame);
           return true;
         });
       },
       0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    Bench bench;
    c.fault(bench);
    EXPECT_EQ(bench.Flash(SRecords(bench.folder, FirmwareImage(200), 3)), c.exitCode);
    // Without -log a failure shows in the exit code alone, and no message gets between the dots.
    EXPECT_THAT(bench.output, testing::Each('.'));
    EXPECT_EQ(bench.Frames("668").size(), c.requests);
    EXPECT_EQ(bench.loader.firmware().empty(), c.exitCode != 0);
  }
}

TEST(FlashTool, NeedsTheInterfaceForItselfAndANodeThatHasIdentifiers) {
  Bench bench;
  // 0x600 + 2152 is 0xE68, more than the 11 bits of an identifier. Cut to these it would be 0x668,
  // the reset of node 104. The file doesn't exist yet, but the reset fails before that matters.
  EXPECT_EQ(bench.Tool({"-reset", "-node=2152", "unit.mhx"}), 11);
  // Held to the end of the test, so that the tool finds the interface occupied.
  const auto taken = plat::CanPort::open_or_throw();
  EXPECT_EQ(bench.Flash(""), 1);
  EXPECT_EQ(bench.output, "");
  EXPECT_EQ(bench.Tool({"-log", "unit.mhx"}), 1);
  EXPECT_THAT(bench.output, HasSubstr("Trying board type 0 index 9\nError code 1: Board not found\n"));
}

TEST(FlashTool, ASecondRunWithoutResetMendsABrokenTransfer) {
  Bench bench;
  const std::string image = FirmwareImage(200);
  // The first two answers come before the blocks, so the fourth breaks off a transfer that is
  // already under way.
  bench.loader.tamper(SpoilAnswer(4));
  ASSERT_EQ(bench.Flash(SRecords(bench.folder, image, 3)), 18);
  EXPECT_TRUE(bench.unit->is_silent());
  // The unit is still silent and could not answer a reset. The tampering is still set, but its
  // count is past 4 and it changes nothing more.
  EXPECT_EQ(bench.Tool({"-node=104", "unit.mhx"}), 0);
  EXPECT_EQ(bench.Memory(3), image);
}

TEST(FlashTool, GivesUpOnALoaderThatTalksButNeverGreets) {
  Bench bench;
  // The assignment is meant: it overwrites the first byte, and as '?' is not 0, the frame passes.
  bench.loader.tamper([](CanFrame& frame) { return (frame.data[0] = '?') != 0; });
  EXPECT_EQ(bench.Flash(""), 15);
}

/// What has to happen between two steps of the tool cannot be timed from another process: this port stands
/// between the tool's code and the bus, and lets one step go wrong.
class FaultyPort : public plat::CanPort {
 public:
  enum class Fault { none, takenMeanwhile, bitRate, start, offAtStart, offAtWrite, unplugged, overrun };

  explicit FaultyPort(Fault fault) : fault_(fault) {}

  bool set_bit_rate(int rate) override { return rate == 125'000 && fault_ != Fault::bitRate; }
  bool start() override {
    // The queue sizes and the filter were set on this object. The real port has to get them before
    // it starts.
    port_->size_queues(receive_queue_, transmit_queue_);
    if (accepted_id_ != every_id) port_->accept_only(accepted_id_);
    if (fault_ == Fault::start || !port_->start()) return false;
    // Only after the start, so that starting succeeds and the next step meets the fault.
    if (fault_ == Fault::offAtStart) plat::cause_can_fault(CanFault::bus_off);
    return true;
  }
  void stop() override { port_->stop(); }
  CanResult read(CanFrame& frame) override {
    const CanResult result = port_->read(frame);
    // Only a frame that has really arrived is reported as an overrun; an empty queue stays empty.
    return result == CanResult::done && fault_ == Fault::overrun ? CanResult::overrun : result;
  }
  CanResult write(const CanFrame& frame) override {
    if (fault_ == Fault::offAtWrite) plat::cause_can_fault(CanFault::bus_off);
    // When unplugged, nothing reaches the bus and the queue stays full, however often the tool
    // tries.
    return fault_ == Fault::unplugged ? CanResult::full : port_->write(frame);
  }
  [[nodiscard]] int wait_descriptor() const override { return port_->wait_descriptor(); }

 private:
  const Fault fault_;
  // Takes the real interface as soon as the object is made.
  const std::unique_ptr<CanPort> port_ = open_or_throw();
};

TEST(FlashDownload, EachStepOfTheInterfaceHasItsResult) {
  using enum FaultyPort::Fault;
  // The fault, whether there is a reset, the result, and how the log ends. The same fault at
  // writing gives 11 with a reset and 17 without, where the greeting is the first thing written.
  const std::tuple<FaultyPort::Fault, bool, int, const char*> cases[] = {
      {takenMeanwhile, true, 5, "VCI2_PrepareBoard failed (index=0 handle=-1)\n"},
      {bitRate, true, 6, "VCI_InitCan error code -1\n"},
      {start, true, 9, "VCI_StartCan error code -1\n"},
      {offAtStart, true, 10, "VCI_ReadQueObj error code -1\n"},
      {offAtWrite, true, 11, "index 0\n"},
      {unplugged, true, 11, "index 0\n"},
      {none, true, 12, "CAN_Recv timeout\n"},
      {overrun, false, 16, "VCI_ReadQueObj Queue Overrun\n"},
      {offAtWrite, false, 17, "index 0\n"},
      {unplugged, false, 17, "index 0\n"},
  };
  for (const auto& [fault, reset, result, lastLine] : cases) {
    Bench bench;
    // The unit is in its loader from the start, so a reset gets no answer: without a fault that is
    // result 12.
    bench.loader.enter();
    int opened = 0;
    const auto open = [&, fault = fault] {
      // The first opening succeeds and the second finds the port gone, as if another process had
      // taken it in between.
      return fault == takenMeanwhile && ++opened > 1 ? nullptr : std::make_unique<FaultyPort>(fault);
    };
    FlashLimits limits;
    // Short limits, because several cases end only when one of them has run out.
    limits.confirmation = limits.send = 20;
    std::ostringstream progress, log;
    FlashDownload download({.reset = reset, .node = 104, .file = {}}, open, progress, log, limits);
    EXPECT_EQ(static_cast<int>(download.Run()), result);
    EXPECT_THAT(log.str(), EndsWith(lastLine));
  }
}

}  // namespace
