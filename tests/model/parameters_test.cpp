/*
 * Builds the catalogue of machine parameters and checks its ids, names, starting values and
 * ranges, and its way through the .par files. A catalogue registers its parameters when it is
 * constructed, after which TWFparm finds them by id or name and Parm by a handle with indexes.
 * Handles count from 0 while the names count from 1. The last test builds one catalogue per
 * machine model, because the model has to be chosen before construction.
 */
#include "model/parameters.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>

#include "model/machine_model.h"
#include "support/host/temporary_folder.h"

namespace {

// The order of the members matters: they are constructed from top to bottom, and the list of all
// parameters is taken only once the catalogue has registered them.
class Catalogue : public testing::Test {
 protected:
  const TemporaryFolder folder;
  const ParameterCatalogue machineParameters;
  const std::vector<TWFparm*> parameters = TWFparm::All();
};

/// The trims of the heads' voltages start below their range, which says that nobody has set them yet.
bool IsVoltageTrim(const TWFparm& parm) {
  // Relies on the trims having consecutive ids: 662 + 32 * row + 4 * colour + trim runs from 662
  // to 917 without a gap.
  return parm.id() >= Parm("Color%dRow%dTrim%d", 0, 0, 0).id() &&
         parm.id() <= Parm("Color%dRow%dTrim%d", 7, 7, 3).id();
}

TEST_F(Catalogue, EachIsFoundAndStartsWithAValueThatAnOperatorMayType) {
  std::set<int> ids;
  std::set<std::string> names;
  for (TWFparm* const one : parameters) {
    TWFparm& parm = *one;
    SCOPED_TRACE(parm.name() + " " + std::to_string(parm.id()));
    // A parameter may lack an id or a name, but not both, and whichever it has must be unique.
    EXPECT_TRUE(parm.id() != 0 || !parm.name().empty());
    EXPECT_TRUE(parm.id() == 0 || ids.insert(parm.id()).second);
    EXPECT_TRUE(parm.name().empty() || names.insert(parm.name()).second);

    const std::string shown = parm.Format(TWFparm::forDisplay);
    // These start with something that an operator could not type: trims lie below their range, and
    // an address may be empty.
    if (IsVoltageTrim(parm) || (parm.type() == TWFparm::address && shown.empty())) continue;
    EXPECT_TRUE(parm.SetFromText(shown)) << shown;
    EXPECT_EQ(parm.Format(TWFparm::forDisplay), shown);
    EXPECT_TRUE(parm.IsText() || parm.min() < parm.max());
  }
  EXPECT_EQ(parameters.size(), 1009U);
}

TEST_F(Catalogue, FilesHoldEveryNamedValue) {
  std::map<std::string, std::string> files;
  std::map<std::string, std::string> stored;
  for (TWFparm* const one : parameters) {
    TWFparm& parm = *one;
    const std::string name = parm.name();
    if (name.empty()) continue;
    if (parm.type() == TWFparm::address) {
      parm.SetFromText("10.0.0.1");
    } else if (parm.IsText()) {
      parm.SetFromText("Seta è 100%");
    } else {
      // Takes the far end of the range, or the near one if the value is already there, so that the
      // stored value differs from the current one.
      parm.SetDouble(parm.GetDouble() == parm.max() ? parm.min() : parm.max(), false);
    }
    stored[name] = parm.Format(TWFparm::forFile);
    // The part of the name before the first dot chooses the file: HeadsLayout.Color1Row1.Port goes
    // to HeadsLayout.par.
    files[name.substr(0, name.find('.')) + ".par"] += name + "=" + stored[name] + "\r\n";
    // After the reset the value must differ from the stored one, or the test could not tell
    // whether Load had restored it.
    parm.ResetToDefault();
    EXPECT_NE(parm.Format(TWFparm::forFile), stored[name]) << name;
  }
  for (const auto& [name, content] : files) folder.write(name, content);

  EXPECT_TRUE(TWFparm::Load());
  for (const auto& [name, text] : stored)
    EXPECT_EQ(TWFparm::FindByName(name).Format(TWFparm::forFile), text) << name;
}

TEST_F(Catalogue, RunsAreNumberedByColourOrByColumnAndRow) {
  // Within a run the colour counts fastest: row 1 of the ports is 312 to 319 and row 2 begins at
  // 320. A run of 8 by 8 has 64 ids, so the offsets end at 312 + 2 * 64 - 1 = 439.
  const std::map<int, std::string> names = {
      {244, "InkSet.Color1.InkWaveform"},
      {259, "InkSet.Color8.ColorIndex"},
      {312, "HeadsLayout.Color1Row1.Port"},
      {319, "HeadsLayout.Color8Row1.Port"},
      {320, "HeadsLayout.Color1Row2.Port"},
      {439, "HeadsLayout.Color8Row8.Offset"},
      {465, "HeadsAlignment.Color1Row1.ForwardAlignment"},
      {592, "HeadsAlignment.Color8Row8.ReverseAlignment"},
      {1108, "InkSupply.Color1.DisableInkLoading"},
      {1195, "InkSupply.Color8.TargetTemperature"},
  };
  for (const auto& [id, name] : names) EXPECT_EQ(TWFparm::GetById(id).name(), name);
  EXPECT_EQ(TWFparm::GetById(312).GetInt(), 11);
  EXPECT_EQ(TWFparm::GetById(319).GetInt(), 18);
  // The default port is ten times the row plus the colour: 368 is 312 + 7 * 8, which is colour 1
  // in row 8, hence 81.
  EXPECT_EQ(TWFparm::GetById(368).GetInt(), 81);

  TWFparm::GetById(259).SetFromText("<Flavine>");
  TWFparm::GetById(269).SetFromText("A-1");
  // Setting a parameter writes straight into the machine's array: id 259 is the eighth colour, so
  // index 7 changes and its neighbour does not.
  EXPECT_EQ(InkChannelColour[7], 24);
  EXPECT_EQ(InkChannelColour[6], 0);
  EXPECT_EQ(InkChannelPartNumber[0].get(), "A-1");
}

TEST_F(Catalogue, ANewMachineIsGuardedSlowAndCold) {
  using Handles = std::initializer_list<ParmHandle>;
  // No file is loaded here, so these are the values of a machine that has never been set up.
  for (const ParmHandle guard :
       Handles{"Devices.Enable.SafetyPLC", "Devices.Enable.FoldSensors", "Options.SafetyPLCvers"}) {
    EXPECT_EQ(Parm(guard).GetInt(), 1) << Parm(guard).name();
  }
  EXPECT_TRUE(Parm("InkSupply.Color%d.DisableInkLoading", 0).IsOn());
  for (const ParmHandle off :
       Handles{"Devices.Debug.IgnoreWarnings", "Status.BeltHeater", "Status.Dryer", "Status.IR",
               "Motion.Carriage.CappingPosition", "Motion.EL.TensionSetpoint"}) {
    EXPECT_FALSE(Parm(off).IsOn()) << Parm(off).name();
  }
  for (const ParmHandle speed :
       Handles{"Motion.Carriage.JogSpeed", "Motion.Carriage.ReturnSpeed", "Motion.Belt.JogSpeed",
               "Motion.Belt.MaxSpeed", "Motion.Belt.WinderSpeed"}) {
    const int percent = Parm(speed).GetInt();
    EXPECT_TRUE(percent > 0 && percent <= 20) << Parm(speed).name();
  }
  EXPECT_EQ(Parm("HeadGap").GetInt(), 10) << "mm between heads and media";
}

TEST_F(Catalogue, AHandleLeadsToItsOwnParameter) {
  EXPECT_EQ(Parm("Motion.Carriage.JogSpeed").id(), 931);
  EXPECT_EQ(Parm("Devices.Enable.PowerControl").name(), "Devices.Enable.PowerControl") << "it has no id";
  EXPECT_EQ(Parm("Settings.Skin").GetText(), "Default");
  EXPECT_EQ(&Parm("HeadGap"), &Parm(182));
  EXPECT_EQ(Parm("HeadGap").name(), "") << "it is not stored";
  EXPECT_EQ(Parm("InkSet.Color%d.ColorIndex", 7).name(), "InkSet.Color8.ColorIndex");
  EXPECT_EQ(Parm(1108, 2).id(), 1110);
  EXPECT_EQ(Parm(1110).id(), 1110);
  EXPECT_EQ(Parm("HeadsLayout.Color%dRow%d.Port", 2, 5).name(), "HeadsLayout.Color3Row6.Port");
  // Row 5, colour 2 and trim 3 give 662 + 160 + 8 + 3 = 833.
  EXPECT_EQ(Parm("Color%dRow%dTrim%d", 2, 5, 3).id(), 662 + 32 * 5 + 4 * 2 + 3);
  static_assert(ParmId("HeadGap") == 182 && ParmId("Color%dTestPrint") == 1310);

  std::set<std::string> names;
  const auto addNames = [&](const auto& rows) {
    for (const auto& row : rows) EXPECT_TRUE(names.insert(row.name).second) << row.name;
  };
  // One set serves all three tables, so a name used in two of them is found as well.
  addNames(catalogue::numberRows);
  addNames(catalogue::choiceRows);
  addNames(catalogue::textRows);
}

TEST_F(Catalogue, AnIndexBeyondItsRunReachesNoOtherParameter) {
  // In a debug build the statement must end the process with this message. In a release build it
  // simply runs, and the inner check demands an invalid parameter instead.
  EXPECT_DEBUG_DEATH(EXPECT_FALSE(Parm("Speed%dBidirectionalAlignment", 4).IsValid()), "beyond the end");
  // Unchecked, colour 8 in row 0 would come to 312 + 8 = 320, which is the port of colour 1 in row
  // 2.
  EXPECT_DEBUG_DEATH(EXPECT_FALSE(Parm("HeadsLayout.Color%dRow%d.Port", 8, 0).IsValid()), "beyond the end");
  EXPECT_DEBUG_DEATH(EXPECT_FALSE(Parm("Color%dRow%dTrim%d", -1, 1, 0).IsValid()), "beyond the end");
}

TEST_F(Catalogue, ARestartKeepsWhatWasMeasuredAndRefusesWhatCannotBe) {
  // Values outside their range must not survive loading: 100000 comes back as 100 and 4 as 2,
  // while the negative measurement is kept.
  folder.write("Settings.par", "Settings.Carriage.SpeedLimit=100000\r\nSettings.LeftInfoPane=4\r\n");
  folder.write("InkSupply.par", "InkSupply.PMU.Calib_InputMbarValue=-60\r\n");
  TWFparm::Load();
  EXPECT_EQ(Parm("Settings.Carriage.SpeedLimit").GetInt(), 100);
  EXPECT_EQ(Parm("Settings.LeftInfoPane").GetInt(), 2);
  EXPECT_EQ(Parm("InkSupply.PMU.Calib_InputMbarValue").GetInt(), -60);
}

TEST(CatalogueOfAModel, KnowsItsNameAndItsRoomForHeads) {
  // Models that are not in this table are expected to have one row of heads.
  const std::map<MachineModel, int> rows = {{MachineModel::VXK, 3},     {MachineModel::VXK2, 3},
                                            {MachineModel::VXKevo, 4},  {MachineModel::ZE7, 2},
                                            {MachineModel::Corvina, 8}, {MachineModel::VXK_20, 4}};
  for (const ModelRow& row : modelRows) {
    SCOPED_TRACE(row.name);
    // Must be set before the catalogue is built, since the ranges and the number of rows depend on
    // it.
    ModelIndex = row.model;
    const ParameterCatalogue catalogue;
    EXPECT_EQ(Parm("Settings.Simulator.Model").choices()->at(static_cast<int>(row.model)), row.name);
    EXPECT_EQ(Parm("MaxHeadRows").GetInt(), rows.contains(row.model) ? rows.at(row.model) : 1);
    EXPECT_EQ(Parm("HeadsLayout.NumberOfColors").max(), row.model == MachineModel::VX3evo ? 4 : 8);
  }
  // The model is global and outlives the test, so it is put back for whatever runs next.
  ModelIndex = MachineModel::VXK;
}

}  // namespace
