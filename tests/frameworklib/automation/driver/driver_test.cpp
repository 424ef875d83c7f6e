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
  void BindDigitalIn(int, int channel, plat::Shared<std::uint8_t>& variable) override {
    AddInputBit(variable, &inputs[0], channel - 1);
  }
  void BindDigitalOut(int, int channel, plat::Shared<std::uint8_t>& variable) override {
    AddOutputBit(&outputs[0], channel - 1, variable);
  }
  void BindAnalogIn(int, int, plat::Shared<std::int16_t>& variable) override {
    AddInputWord(variable, &inputs[1]);
  }
  void BindAnalogOut(int, int, plat::Shared<std::int16_t>& variable) override {
    AddOutputWord(&outputs[1], variable);
  }
  bool GetInfo(std::string_view name, TWFvalues, TWFanswer& answer) override {
    if (name == infoErrorMessage) answer.Set({error});
    if (name == infoWarningMessage) answer.Set({warning});
    return true;
  }

  std::array<std::uint8_t, 8> inputs{}, outputs{};
  std::string error, warning;
};

class Driver : public testing::Test {
 protected:
  Driver() {
    TWFauto_RegisterDriverErrors();
    board->device = device;
  }

  TestApp app;
  std::shared_ptr<sim::Node> node = RunningNode(9);
  std::shared_ptr<NodeDevice> device = std::make_shared<NodeDevice>(node);
  std::shared_ptr<Board> board = std::make_shared<Board>();
};

}  // namespace

TEST_F(Driver, CopiesBetweenTheDeviceAndBoundVariables) {
  plat::Shared<std::uint8_t> in[3], out[2], ready, power = 1, nothing = 5;
  plat::Shared<std::int16_t> analogIn, analogOut = -2;
  plat::Shared<std::int32_t> position;
  board->BindDigitalInRange(3, 2, 2, in);  // channels 2, 4 and 6
  board->BindDigitalOutRange(2, 1, 1, out);
  board->BindAnalogIn(0, 1, analogIn);
  board->BindAnalogOut(0, 1, analogOut);
  board->BindPosition(2, position);
  board->BindAxisInput(2, "READY", ready);
  board->BindAxisInput(2, "Colour", nothing);
  board->BindAxisOutput(2, "power", power);

  board->inputs = {0b0010'0010, 0xFE, 0xFF};
  board->outputs = {0b1000'0001};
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
  EXPECT_THAT(board->outputs, ElementsAre(0b1000'0010, 0xFE, 0xFF, 0, 0, 0, 0, 0));
}

TEST_F(Driver, FindsItsNamedChannels) {
  device->line = 1;
  const std::uint32_t place = 1 << 1 | 9 << 4;
  EXPECT_EQ(board->GetIoAddress("d.in:2", TWFdrv::IoDirection::any), place | 1 << 10 | 1 << 14 | 1 << 21);
  EXPECT_EQ(board->GetIoAddress("D.IN:2", TWFdrv::IoDirection::transmitted), place | 1 | 5 << 14 | 1 << 21);
  EXPECT_EQ(board->GetIoAddress("D.IN:3", TWFdrv::IoDirection::any), 0u);

  plat::Shared<std::uint8_t> variable;
  board->BindDigitalInNamed(0, 2, variable, "Cover");
  board->BindDigitalOutNamed(2, 1, variable, "Valve");
  board->BindDigitalInNamed(0, 1, variable, "");
  EXPECT_EQ(board->IoTable()[3].name, "Cover");
  EXPECT_EQ(board->IoTable()[8].name, "Valve");
  EXPECT_EQ(board->IoTable()[2].name, "D.IN:1");

  board->SetIoOption("A.IN:1", 300);
  EXPECT_EQ(device->rxPdos[1].option, 300u);
}

TEST_F(Driver, TellsItsStatus) {
  const auto status = [](TWFdrv* driver) {
    const auto [code, text] = TWFdrv::GetStatusText(driver, 0);
    return std::to_string(code) + " " + text;
  };
  EXPECT_EQ(status(nullptr), "-1 Offline");
  EXPECT_EQ(status(board.get()), "0 Not ready!");
  board->axes[0].ready = 1;
  EXPECT_EQ(status(board.get()), "1 Ready");
  board->warning = "hot";
  EXPECT_EQ(status(board.get()), "-2 Warning: hot");
  board->error = std::string(200, 'x');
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
  EXPECT_EQ(board->axes[0].errorCode, 513);
  EXPECT_THAT(app.errors(), ElementsAre(HasSubstr("Lift"), HasSubstr("Board")));
}

TEST_F(Driver, RegistersItsOwnTableOfErrors) {
  static constexpr TWFerrorRow table[] = {{1, "$u|<Too hot>", 0}, {2, "Too cold", 0}};
  board->RegisterErrors("$u|<Driver error>", table);
  board->RegisterError2(errorDriver, 1, 4, "$u|<Zone 4 too hot>", 0);
  board->SetError(errorDriver, 1);
  board->SetError(errorDriver, 1, 4);
  board->SetError(errorDriver, 9);
  TWFdrv("Other", 8).SetError(errorDriver, 1);
  EXPECT_THAT(app.errors(), ElementsAre(HasSubstr("<Too hot>"), HasSubstr("<Zone 4 too hot>"),
                                        HasSubstr("<Driver error>"), testing::Not(HasSubstr("hot"))));
  EXPECT_EQ(TWFdrv_TableText(table, 1), "<Too hot>");
  EXPECT_EQ(TWFdrv_TableText(table, 2), "Too cold");
  EXPECT_EQ(TWFdrv_TableText(table, 3), "");
}

namespace {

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
    board->AddSdoTable(objects, 2, "ccr");
    board->AddSdoTable(objects + 2, 2, "ccr");
    board->AddSdoTable(objects, 1, "cfm");
  }
  ~Dictionary() override { TheBus.ClearError(); }

  int Download(std::string_view content, bool compare = false) {
    folder.write("test.ccr", content);
    writes = 0;
    return board->DownloadDictionary("test.ccr", compare, &changed);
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

  EXPECT_EQ(Download(dump, true), initReady);
  EXPECT_FALSE(changed);
  EXPECT_EQ(writes, 0);

  node->set(0x2000, 120, sim::Bytes(12));
  EXPECT_EQ(Download(dump, true), initReady);
  EXPECT_TRUE(changed);
  EXPECT_EQ(writes, 1);
  EXPECT_EQ(node->value(0x2000, 120).back(), 12);
  EXPECT_EQ(Download(dump), initReady);
  EXPECT_EQ(writes, 3);
}

TEST_F(Dictionary, EndsAtTheFirstDamagedLine) {
  EXPECT_EQ(board->DownloadDictionary("none.ccr", false, nullptr), initNoConfiguration);
  EXPECT_EQ(Download("// begin\r\n\r\n0x6060,  0, 1,06\t// Mode\r\n  \r\n# end\r\n/ end\r\n"), initReady);
  EXPECT_EQ(node->get<int>(0x6060), 6);

  for (const char* line : {"0x6060,  0, 1", "0x6060,  0, 2,01", "0x6060,  0, 1,0G", "0x6060,  0, 1,01,02",
                           "6060, 0, 1,01", "0x6060", "0x6060, 0, 300,01", "garbage"}) {
    EXPECT_EQ(Download(std::string(line) + "\n0x6060,  0, 1,07\n"), initConfigurationDataInvalid) << line;
    EXPECT_EQ(writes, 0) << line;
  }
}

TEST_F(Dictionary, ARefusedObjectIsCalledByItsName) {
  ERR_RegisterAxis(TWFerrorUnit::any, errorNoAxis, 434, "$u|<Invalid parameter>|", 0);
  refuses = true;
  EXPECT_EQ(Download("0x6060,  0, 1,06\n0x6064,  0, 4,00,00,00,00\n"), initConfigurationDataInvalid);
  EXPECT_EQ(writes, 1);
  EXPECT_THAT(app.errors(), ElementsAre(HasSubstr("434,24672,0,<Board unit>")));
  EXPECT_THAT(app.errors().front(), HasSubstr("Mode"));
  EXPECT_EQ(TheBus.PendingError().code, 0);

  TheBus.SetError(ACC_BUS::kindNone, 414, 0, 33);
  EXPECT_FALSE(board->WriteSdo(0x6060, 0, 1, 3));
  EXPECT_EQ(TheBus.PendingError().sub2, 33) << "the error of another device stays";
}
