/*
 * Tests what a driver offers around its device: binding variables to bits and words, listing and
 * naming channels, status texts, errors and object dictionaries. The first tests bind variables to
 * the images of a Board and copy them by explicit calls, without a cycle. Dictionary adds objects
 * to a simulated node, dumps them to text files and downloads these again. PlcDrive answers object
 * reads and writes from a map instead, and its files follow other rules for numbers and units.
 */
#include "frameworklib/automation/driver/driver.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/automation/machine.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

/// A board with 8 inputs, 8 outputs and an analog value each way.
struct Board : TWFdrv {
  Board() : TWFdrv("Board", 7) {
    // Rows count in order, and their sizes add up to bit places: D.IN:1 is bit 0, D.IN:2 bit 1 and
    // A.IN:1 the signed bits 2 to 17. The unnamed 4 skips four output bits, so D.OUT:2:1 is bit 4.
    // D.IN:2 stands in both directions, which the lookup by direction relies on.
    SetIoTable({{TWFio::title, "Inputs"},
                {TWFio::rxPdo + 2, ""},
                {1, "D.IN:1"},
                {1, "D.IN:2"},
                {-16, "A.IN:1"},
                {TWFio::title, "Outputs"},
                {TWFio::txPdo + 1, ""},
                {4, ""},
                {1, "D.OUT:2:1"},
                {1, "D.IN:2"}});
  }
  void BindDigitalIn(int, int channel, TWFflag& variable) override {
    // Channels count from 1, bits from 0.
    AddInputBit(variable, inputs, channel - 1);
  }
  void BindDigitalOut(int, int channel, TWFflag& variable) override {
    AddOutputBit(outputs, channel - 1, variable);
  }
  void BindAnalogIn(int, int channel, TWFanalog variable) override {
    // The channel serves as the word number unchanged. Word 0 overlaps digital channels 1 to 16,
    // so analog channel 1 is bits 16 to 31.
    AddInputWord(variable, inputs, ACC_FIELD::Word(channel));
  }
  void BindAnalogOut(int module, int channel, TWFanalog variable) override {
    // Modules other than 0 are left to the base class, which has no place for them.
    if (module != 0) return TWFdrv::BindAnalogOut(module, channel, variable);
    AddOutputWord(outputs, ACC_FIELD::Word(channel), variable);
  }
  bool GetInfo(std::string_view name, TWFvalues, TWFanswer& answer) override {
    if (name == infoErrorMessage) answer.Set({error});
    if (name == infoWarningMessage) answer.Set({warning});
    return true;
  }

  ACC_IMAGE inputs, outputs;
  std::string error, warning;
};

class Driver : public testing::Test {
 protected:
  Driver() {
    TWFauto_RegisterDriverErrors();
    board->device = device;
  }

  TestApp app;
  // Node 9, while the board calls itself 7: the addresses expected below contain the 9.
  std::shared_ptr<sim::Node> node = RunningNode(9);
  std::shared_ptr<NodeDevice> device = std::make_shared<NodeDevice>(node);
  std::shared_ptr<Board> board = std::make_shared<Board>();
};

}  // namespace

TEST_F(Driver, CopiesBetweenTheDeviceAndBoundVariables) {
  plat::Shared<std::uint8_t> in[3], out[2], ready, power = 1, nothing = 5;
  plat::Shared<std::int16_t> analogIn, analogOut = -2;
  plat::Shared<std::uint16_t> rawIn[2], rawOut = 0x8001;
  plat::Shared<std::int32_t> position;
  board->BindDigitalInRange(2, 2, in);  // channels 2, 4 and 6
  board->BindDigitalOutRange(1, 1, out);
  board->BindAnalogIn(0, 1, analogIn);
  board->BindAnalogOut(0, 1, analogOut);
  // First channel 1 in steps of 2, so the two variables get words 1 and 3.
  board->BindAnalogInRange(1, 2, rawIn);
  board->BindAnalogOut(0, 3, rawOut);
  board->BindPosition(2, position);
  board->BindAxisInput(2, "READY", ready);
  // There is no axis input of this name, so the variable keeps its 5.
  board->BindAxisInput(2, "Colour", nothing);
  board->BindAxisOutput(2, "power", power);

  // 0x22 sets bits 1 and 5, that is channels 2 and 6 but not 4. FFFE in word 1 is -2 for a signed
  // variable and stays 0xFFFE for an unsigned one.
  board->inputs.Store(0x9000'0000'FFFE'0022);
  // Bit 7 is bound to nothing and has to survive the copy: out clears bit 0 and sets bit 1, which
  // turns 0x81 into 0x82. The 7 in out[1] counts as a set bit and does not spill into its
  // neighbours.
  board->outputs.Store(0x81);
  board->axes[2].position = -70'000;
  board->axes[2].ready = 1;
  out[1] = 7;
  board->CopyInputs();
  board->CopyAxisOutputs();
  board->CopyOutputs();

  EXPECT_EQ(in[0], 1);
  EXPECT_EQ(in[1], 0);
  EXPECT_EQ(in[2], 1);
  EXPECT_EQ(analogIn, -2);
  EXPECT_EQ(position, -70'000);
  EXPECT_EQ(ready, 1);
  EXPECT_EQ(nothing, 5);
  EXPECT_EQ(board->axes[2].power, 1);
  EXPECT_EQ(rawIn[0], 0xFFFE);
  EXPECT_EQ(rawIn[1], 0x9000);
  EXPECT_EQ(board->outputs.Load(), 0x8001'0000'FFFE'0082);
}

TEST_F(Driver, ABindingWithoutAPlaceIsIgnoredWithOneLine) {
  TWFflag flag = 5;
  plat::Shared<std::int16_t> analog = 5;
  plat::Shared<std::int32_t> position = 5;
  // The image has 64 bits, or words 0 to 3, so channels 65 and 0 and words 4 and -1 lie outside
  // it. The other four calls name a module, an axis or a signal that does not exist.
  board->BindDigitalIn(0, 65, flag);
  board->BindDigitalOut(0, 0, flag);
  board->BindAnalogIn(0, 4, analog);
  board->BindAnalogOut(0, -1, analog);
  board->BindAnalogOut(2, 1, analog);
  board->BindPosition(6, position);
  board->BindAxisInput(-1, "Ready", flag);
  board->BindAxisOutput("Colour", flag);
  board->CopyInputs();
  board->CopyAxisOutputs();
  board->CopyOutputs();
  // Three variables, each still at its 5.
  EXPECT_EQ(flag + analog + position, 15);
  EXPECT_EQ(board->outputs.Load(), 0u);
  EXPECT_EQ(app.logged("Board: no place to bind").size(), 8u);
}

TEST_F(Driver, ListsItsChannelsWithTheirValues) {
  for (int i = 0; i < 2; ++i) device->AddRxPDO();
  device->online = false;
  board->SimulatePDO(TWFdrv::IoDirection::received, 2, 1);
  EXPECT_EQ(device->rxPdos[1].latest, 0u) << "only without buses";
  app.debugAutomation = true;
  // Bit 0 is clear, bit 1 is set, and the 16 bits above them are FFFE, which the signed A.IN:1
  // shows as -2.
  board->SimulatePDO(TWFdrv::IoDirection::received, 2, 0x3FFFA);
  board->SimulatePDO(TWFdrv::IoDirection::transmitted, 1, 0x10);
  device->TakeInputs();

  const TWFioList list = board->GetIoList();
  EXPECT_EQ(list.groups, 2);
  // A group counts its title and its PDO row too: 2 + 3 channels. The unnamed filler gets no row.
  EXPECT_EQ(list.longestGroup, 5);
  std::vector<std::string> shown;
  for (const TWFioList::Row& row : list.rows)
    shown.push_back(row.name + "=" + std::to_string(board->GetIoValue(row)));
  EXPECT_THAT(shown, ElementsAre("Inputs=0", "=262138", "D.IN:1=0", "D.IN:2=1", "A.IN:1=-2", "Outputs=0",
                                 "=16", "D.OUT:2:1=1", "D.IN:2=0"));
}

TEST_F(Driver, FindsItsNamedChannels) {
  device->line = 1;
  const std::uint32_t place = 1 << 1 | 9 << 4;
  // Case does not matter, and a search in any direction finds the input first. The PDO, counted
  // from 0, stands at bit 10 and the channel's bit place at bit 14. The input is therefore PDO 1,
  // bit 1; the output of the same name is PDO 0, bit 5, with the lowest bit marking its direction.
  EXPECT_EQ(board->GetIoAddress("d.in:2", TWFdrv::IoDirection::any), place | 1 << 10 | 1 << 14 | 1 << 21);
  EXPECT_EQ(board->GetIoAddress("D.IN:2", TWFdrv::IoDirection::transmitted), place | 1 | 5 << 14 | 1 << 21);
  EXPECT_EQ(board->GetIoAddress("D.IN:3", TWFdrv::IoDirection::any), 0u);

  plat::Shared<std::uint8_t> variable;
  // Module 0 leaves no module part in the name: (0, 2) is D.IN:2, while (2, 1) is D.OUT:2:1. An
  // empty name keeps the old one.
  board->BindDigitalInNamed(0, 2, variable, "Cover");
  board->BindDigitalOutNamed(2, 1, variable, "Valve");
  board->BindDigitalInNamed(0, 1, variable, "");
  EXPECT_EQ(board->GetIoList().rows[3].name, "Cover");
  EXPECT_EQ(board->GetIoList().rows[7].name, "Valve");
  EXPECT_EQ(board->GetIoList().rows[2].name, "D.IN:1");

  board->SetIoOption("A.IN:1", 300);
  // A.IN:1 stands under the second receive PDO, so the option lands at index 1.
  EXPECT_EQ(device->rxPdos[1].reportIntervalMs, 300u);
}

TEST_F(Driver, TellsItsStatus) {
  const auto status = [](TWFdrv* driver) {
    const auto [code, text] = TWFdrv::GetStatusText(driver, 0);
    return std::to_string(code) + " " + text;
  };
  // What is set later in this test outranks what came before: ready over not ready, a warning over
  // ready, an error over the warning.
  EXPECT_EQ(status(nullptr), "-1 Offline");
  EXPECT_EQ(status(board.get()), "0 Not ready!");
  board->axes[0].ready = 1;
  EXPECT_EQ(status(board.get()), "1 Ready");
  board->warning = "hot";
  EXPECT_EQ(status(board.get()), "-2 Warning: hot");
  board->error = std::string(200, 'x');
  // Cut so that "Error: " and the message make 79 characters together; the message on its own is
  // cut at 127.
  EXPECT_EQ(status(board.get()), "-3 Error: " + std::string(72, 'x'));
  EXPECT_EQ(TWFdrv_ErrorText(board.get()), std::string(127, 'x'));
  EXPECT_EQ(TWFdrv_WarningText(board.get()), "hot");
  EXPECT_EQ(TWFdrv_ErrorText(nullptr), "");
}

TEST_F(Driver, RaisesErrorsUnderItsNameAndItsAxis) {
  board->axes[1].name = "Lift";
  board->SetAxisError(1, 507);
  board->SetError(513);
  EXPECT_EQ(board->axes[1].errorCode, 507);
  // Without an axis, the error is stored on axis 0 and reported under the name of the driver.
  EXPECT_EQ(board->axes[0].errorCode, 513);
  EXPECT_THAT(app.errors(), ElementsAre(HasSubstr("Lift"), HasSubstr("Board")));
}

TEST_F(Driver, RegistersItsOwnTableOfErrors) {
  static constexpr TWFerrorRow table[] = {{1, "$u|<Too hot>", 0}, {2, "Too cold", 0}};
  board->RegisterErrors("$u|<Driver error>", table);
  board->RegisterError2(errorDriver, 1, 4, "$u|<Zone 4 too hot>", 0);
  // The three calls find, in turn, the row of the table, the entry for 1 with 4, and the general
  // text, because 9 has no entry.
  board->SetError(errorDriver, 1);
  board->SetError(errorDriver, 1, 4);
  board->SetError(errorDriver, 9);
  // The table belongs to Board, so another driver that raises the same code does not get its
  // texts.
  TWFdrv("Other", 8).SetError(errorDriver, 1);
  EXPECT_THAT(app.errors(), ElementsAre(HasSubstr("<Too hot>"), HasSubstr("<Zone 4 too hot>"),
                                        HasSubstr("<Driver error>"), testing::Not(HasSubstr("hot"))));
  EXPECT_EQ(TWFdrv_TableText(table, 1), "<Too hot>");
  EXPECT_EQ(TWFdrv_TableText(table, 2), "Too cold");
  EXPECT_EQ(TWFdrv_TableText(table, 3), "");
}

namespace {

// The last object is not defined on the node, so reading it fails.
constexpr TWFsdoName objects[] = {
    {0x6060, 0, "Mode"}, {0x6064, 0, "Position"}, {0x2000, 120, "Serial"}, {0x2001, 0, "Missing"}};

class Dictionary : public Driver {
 protected:
  Dictionary() {
    node->define(0x6060, 0, {1});
    node->define(0x6064, 0, {0xFE, 0xFF, 0xFF, 0xFF});
    node->define(0x2000, 120, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
    for (const TWFsdoName& object : objects) {
      if (object.index == 0x2001) continue;
      node->on_write(object.index, object.subIndex, [this](sim::Bytes&) {
        ++writes;
        return refuses ? sim::Abort::wrong_value : sim::Abort::none;
      });
    }
    board->AddSdoTable(std::span(objects).first(2), "ccr");
    // A second table with the same ending is appended to the first, while "cfm" gets a file of its
    // own.
    board->AddSdoTable(std::span(objects).last(2), "ccr");
    board->AddSdoTable(std::span(objects).first(1), "cfm");
  }

  int Download(std::string_view content, TWFdrv::Download what = TWFdrv::Download::all) {
    folder.write("test.ccr", content);
    // Set back here, so that writes counts the latest download alone.
    writes = 0;
    return board->DownloadDictionary("test.ccr", what, &changed);
  }

  TemporaryFolder folder;
  int writes = 0;
  bool refuses = false, changed = false;
};

}  // namespace

TEST_F(Dictionary, IsDumpedAndDownloadedAgainToTheSameEffect) {
  board->DumpDictionaries();
  const std::string dump = folder.read("Board.ccr");
  EXPECT_EQ(dump,
            "0x6060,  0, 1,01\t\t\t// Mode = 1\n"
            "0x6064,  0, 4,FE,FF,FF,FF\t// Position = -2\n"
            "0x2000, 120, 12,01,02,03,04,05,06,07,08,09,0A,0B,0C// Serial\n"
            "0x2001,  0, 0\t\t\t// Read Error!\n");
  EXPECT_EQ(folder.read("Board.cfm"), "0x6060,  0, 1,01\t\t\t// Mode = 1\n");
  device->online = false;
  board->DumpDictionaries();
  EXPECT_EQ(folder.read("Board.cfm"), "0x6060,  0, 0\t\t\t// Read Error!\n");
  device->online = true;

  // The dump contains a line of length 0, left by the read error; it is skipped and does not fail
  // the download.
  EXPECT_EQ(Download(dump, TWFdrv::Download::differences), initReady);
  EXPECT_FALSE(changed);
  EXPECT_EQ(writes, 0);

  // Now the serial alone differs, so a single object is written and gets its last byte, 12, back.
  node->set(0x2000, 120, sim::Bytes(12));
  EXPECT_EQ(Download(dump, TWFdrv::Download::differences), initReady);
  EXPECT_TRUE(changed);
  EXPECT_EQ(writes, 1);
  EXPECT_EQ(node->value(0x2000, 120).back(), 12);
  EXPECT_EQ(Download(dump), initReady);
  // Without the comparison, the three objects that could be dumped are written, equal or not.
  EXPECT_EQ(writes, 3);
}

TEST_F(Dictionary, EndsAtTheFirstDamagedLine) {
  EXPECT_EQ(board->DownloadDictionary("none.ccr"), initNoConfiguration);
  EXPECT_EQ(Download("// begin\r\n\r\n0x6060,  0, 1,06\t// Mode\r\n  \r\n# end\r\n/ end\r\n"), initReady);
  EXPECT_EQ(node->get<int>(0x6060), 6);

  for (const char* line :
       {"0x6060,  0, 1", "0x6060,  0, 2,01", "0x6060,  0, 1,0G", "0x6060,  0, 1,0",
        "0x6064,  0, 4,01,2,03,04", "6060, 0, 1,01", "0x6060", "0x6060, 0, 300,01", "garbage"}) {
    // A good line follows the damaged one. With writes still 0, neither that line nor a part of
    // the damaged one has reached the node.
    EXPECT_EQ(Download(std::string(line) + "\n0x6060,  0, 1,07\n"), initConfigurationDataInvalid) << line;
    EXPECT_EQ(writes, 0) << line;
  }
}

TEST_F(Dictionary, WhatFollowsTheLastByteDoesNotMatter) {
  for (const char* rest : {",02", ",", "# Mode", "7", ";"}) {
    // Cleared first, or the 1A from the pass before would satisfy the check.
    node->set(0x6060, 0, std::uint8_t{0});
    EXPECT_EQ(Download("0x6060,  0, 1,1A" + std::string(rest)), initReady) << rest;
    EXPECT_THAT(node->value(0x6060), ElementsAre(0x1A)) << rest;
  }
}

TEST_F(Dictionary, ARefusedObjectIsCalledByItsName) {
  ERR_RegisterAxis(TWFerrorUnit::any, errorNoAxis, 434, "$u|<Invalid parameter>|", 0);
  refuses = true;
  // Ends at the first refused object, so the second line is not tried. The 24672 expected in the
  // error is 0x6060 in decimal.
  EXPECT_EQ(Download("0x6060,  0, 1,06\n0x6064,  0, 4,00,00,00,00\n"), initConfigurationDataInvalid);
  EXPECT_EQ(writes, 1);
  EXPECT_THAT(app.errors(), ElementsAre(HasSubstr("434,24672,0,<Board unit>")));
  EXPECT_THAT(app.errors().front(), HasSubstr("Mode"));
  // The driver has reported the refusal itself, so no bus error may stay pending for it.
  EXPECT_EQ(TheBus.PendingError().code, 0);

  // An error that is already pending for another device must be neither cleared nor overwritten by
  // a refusal here.
  TheBus.SetError(ACC_BUS::kindNone, 414, 0, 33);
  EXPECT_FALSE(board->WriteSdo(0x6060, 0, 1, 3));
  EXPECT_EQ(TheBus.PendingError().sub2, 33) << "the error of another device stays";
}

namespace {

/// A driver behind a soft PLC, which reaches its objects by itself.
struct PlcDrive : TWFdrv {
  PlcDrive() : TWFdrv("Drive", 3) {
    device = TheBus.CreateDevice(Name(), "virtual_can:can0:1", *this);
    device->busType = busSoftPlc;
  }
  int ReadObject(int index, int subIndex, std::span<std::uint8_t> buffer) override {
    // An unknown object is inserted empty, so the returned size is 0, which the dump shows as a
    // read error.
    const sim::Bytes& value = held[{index, subIndex}];
    std::copy_n(value.begin(), std::min(value.size(), buffer.size()), buffer.begin());
    // The full size is returned even if the buffer took fewer bytes.
    return static_cast<int>(value.size());
  }
  bool WriteObject(int index, int subIndex, std::span<const std::uint8_t> data) override {
    held[{index, subIndex}].assign(data.begin(), data.end());
    // Index 0x7777 plays an object that refuses to be written, although the map keeps the data.
    return index != 0x7777;
  }

  std::map<std::pair<int, int>, sim::Bytes> held;
};

struct PlcDictionary : testing::Test {
  sim::Bytes& Held(int index, int subIndex) { return drive.held[{index, subIndex}]; }

  TemporaryFolder folder;
  TestApp app;
  PlcDrive drive;
};

}  // namespace

TEST_F(PlcDictionary, IsDumpedInItsOwnFormAndUnits) {
  static constexpr TWFsdoName names[] = {{0x3022, 4, "Left out"},
                                         {0x305D, 1, "Gain"},
                                         {0x305D, 24, "Limit"},
                                         {0x60, 10, "Mode"},
                                         {0x2001, 0, "Missing"}};
  drive.AddSdoTable(names, "ccr");
  Held(0x305D, 1) = {101, 0};
  Held(0x305D, 24) = {0xE9, 3, 0, 0};
  Held(0x60, 10) = {0xFE};
  drive.DumpDictionaries();
  // Scaled objects are dumped in converted units, in the bytes as well as in the remark: 101
  // appears as 253 and 1001 as 400. Object 0x3022 gets no line, unlike Missing, whose failed read
  // is noted.
  EXPECT_EQ(folder.read("Drive.ccr"),
            "0x305D, 0x01, 2,0xFD,0x00\t\t// Gain = 253 (Scaled)\n"
            "0x305D, 0x18, 4,0x90,0x01,0x00,0x00\t// Limit = 400 (Scaled)\n"
            "0x0060, 0x0A, 1,0xFE\t\t\t// Mode = 254\n"
            "0x2001, 0x00, 0\t\t\t// Read Error!\n");
  EXPECT_EQ(drive.WriteDictionaryFile("Drive.ccr"), initReady);
  // Nothing is converted back on writing: Limit now holds 400, or 0x0190, where it held 1001
  // before the dump.
  EXPECT_THAT(Held(0x305D, 24), ElementsAre(0x90, 1, 0, 0));
}

TEST_F(PlcDictionary, IsWrittenFromAFileOfBytesOrNumbers) {
  const auto write = [&](std::string_view content) {
    folder.write("a.ccr", content);
    return drive.WriteDictionaryFile("a.ccr");
  };
  EXPECT_EQ(drive.WriteDictionaryFile("none.ccr"), initNoConfiguration);
  // One decimal number can stand for the whole value here: -2 in two bytes is FE FF, and 70000 is
  // 0x11170, stored from its low byte. Single bytes need their 0x, and the title line is passed
  // over.
  EXPECT_EQ(write("Title\n0x2000, 12, 2,-2\t// Offset\n0x2000, 120, 2,0x01,0x02\n0x2000, 0x1F, 4,70000\n"),
            initReady);
  EXPECT_THAT(Held(0x2000, 12), ElementsAre(0xFE, 0xFF));
  EXPECT_THAT(Held(0x2000, 120), ElementsAre(1, 2));
  EXPECT_THAT(Held(0x2000, 31), ElementsAre(0x70, 0x11, 1, 0));
  // In turn: refused by the drive, one byte short, bytes without 0x, and a hex digit in a decimal
  // number.
  for (const char* line :
       {"0x7777,  0, 1,1", "0x2001,  0, 2,0x01", "0x2001,  0, 2,01,02", "0x2001,  0, 1,0A"}) {
    EXPECT_EQ(write(line), initConfigurationDataInvalid) << line;
  }
  EXPECT_THAT(Held(0x2001, 0), IsEmpty());
}

TEST_F(PlcDictionary, IsComparedWithAListAndWrittenFromIt) {
  constexpr TWFsdoValue list[] = {
      {0x2000, 1, 2, -2}, {0x2000, 2, 1, 7, "1 after a restart"}, {0x7777, 0, 1, 0}};
  const auto good = std::span(list).first(2);
  // Both begin as true, so the calls themselves have to clear them.
  bool changed = true, restart = true;
  EXPECT_FALSE(drive.CompareDictionary(good, changed));
  EXPECT_TRUE(drive.WriteDictionaryList(good.first(1), restart));
  EXPECT_FALSE(restart);
  // Fails at 0x7777, but the two entries before it have been written, and the second carries the
  // note about a restart.
  EXPECT_FALSE(drive.WriteDictionaryList(list, restart));
  EXPECT_TRUE(restart);
  EXPECT_TRUE(drive.CompareDictionary(good, changed));
  EXPECT_FALSE(changed);
  Held(0x2000, 2) = {8};
  // A difference is not a failure: the result stays true and changed tells of it. False is left
  // for an object that cannot be read, as in the first comparison, which ended at entry 0.
  EXPECT_TRUE(drive.CompareDictionary(good, changed));
  EXPECT_TRUE(changed);
  EXPECT_THAT(
      app.logged("Driver:Drive Compare"),
      ElementsAre(
          HasSubstr("(read error): i=0,"),
          HasSubstr(
              "(Mismatch): i=1,  list[i].id=2000, list[i].subid=2, list[i].value=7,    ValoreLetto=8")));
}
