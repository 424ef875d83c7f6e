/*
 * Checks the parameter catalogue as a whole: its ids and names, its start values, its text forms
 * and the numbering of its runs. The fixture fills a fresh deque for each test, and the tests
 * reach the parameters by walking it or through the static lookups of TWFparm. Setting a parameter
 * can also change the ink channel arrays, which one test reads directly. The file test formats
 * values, resets the parameters and loads the values back from the temporary folder.
 */
#include "app/parameters.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>

#include "model/ink_channels.h"
#include "support/temporary_folder.h"

namespace {

class ParameterCatalogue : public testing::Test {
 protected:
  ParameterCatalogue() { CreateParameterCatalogue(parameters); }

  // Declared before the parameters, so it exists before they are created and goes only after they
  // are destroyed.
  const TemporaryFolder folder;
  // A deque leaves its elements in place when it grows at the end, so references to parameters
  // stay valid while the catalogue is filled.
  std::deque<TWFparm> parameters;
};

/// The trims of the heads' voltages start below their range, which says that nobody has set them yet.
bool IsVoltageTrim(const TWFparm& parm) {
  // Both ends belong to the range, which makes 256 ids.
  return parm.id() >= 662 && parm.id() <= 917;
}

TEST_F(ParameterCatalogue, EachIsFoundAndStartsWithAValueThatAnOperatorMayType) {
  std::set<int> ids;
  std::set<std::string> names;
  for (TWFparm& parm : parameters) {
    SCOPED_TRACE(parm.name() + " " + std::to_string(parm.id()));
    EXPECT_TRUE(parm.id() != 0 || !parm.name().empty());
    // An id of 0 means that there is none and may repeat; for other ids the insertion fails on a
    // duplicate. Empty names are treated alike.
    EXPECT_TRUE(parm.id() == 0 || ids.insert(parm.id()).second);
    EXPECT_TRUE(parm.name().empty() || names.insert(parm.name()).second);

    const std::string shown = parm.Format(TWFparm::forDisplay);
    // These cannot make the round trip through the display text: a trim starts outside its range,
    // and an address may start empty.
    if (IsVoltageTrim(parm) || (parm.type() == TWFparm::address && shown.empty())) continue;
    EXPECT_TRUE(parm.SetFromText(shown)) << shown;
    EXPECT_EQ(parm.Format(TWFparm::forDisplay), shown);
    EXPECT_TRUE(parm.IsText() || parm.min() < parm.max());
  }
  // Adding or removing a parameter means changing this number too.
  EXPECT_EQ(parameters.size(), 1009U);
}

TEST_F(ParameterCatalogue, FilesHoldEveryNamedValue) {
  std::map<std::string, std::string> files;
  std::map<std::string, std::string> stored;
  for (TWFparm& parm : parameters) {
    const std::string name = parm.name();
    if (name.empty()) continue;
    if (parm.type() == TWFparm::address) {
      parm.SetFromText("10.0.0.1");
    } else if (parm.IsText()) {
      parm.SetFromText("Seta è 100%");
    } else {
      // Picks an end of the range that differs from the present value: in 0 to 100, a 20 becomes
      // 100 and a 100 becomes 0.
      parm.SetDouble(parm.GetDouble() == parm.max() ? parm.min() : parm.max(), false);
    }
    stored[name] = parm.Format(TWFparm::forFile);
    // The part before the first dot names the file, while the line keeps the full name:
    // Motion.Belt.JogSpeed goes into Motion.par. A name without a dot is used whole.
    files[name.substr(0, name.find('.')) + ".par"] += name + "=" + stored[name] + "\r\n";
    parm.ResetToDefault();
    // If the default looked the same as the stored text, the comparison after loading would pass
    // without anything having been read.
    EXPECT_NE(parm.Format(TWFparm::forFile), stored[name]) << name;
  }
  for (const auto& [name, content] : files) folder.write(name, content);

  EXPECT_TRUE(TWFparm::Load());
  for (const auto& [name, text] : stored) EXPECT_EQ(TWFparm::FindByName(name).Format(TWFparm::forFile), text) << name;
}

TEST_F(ParameterCatalogue, RunsAreNumberedByColourOrByColumnAndRow) {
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
  // The port's tens digit is the row and its units digit the colour. Ids run through eight colours
  // per row, so 368 is 56 after 312: row 8, colour 1, port 81.
  EXPECT_EQ(TWFparm::GetById(312).GetInt(), 11);
  EXPECT_EQ(TWFparm::GetById(319).GetInt(), 18);
  EXPECT_EQ(TWFparm::GetById(368).GetInt(), 81);

  TWFparm::GetById(259).SetFromText("<Flavine>");
  TWFparm::GetById(269).SetFromText("A-1");
  // Colour 8 sits at index 7, and the name given as text arrives as a number. Its neighbour must
  // stay untouched.
  EXPECT_EQ(InkChannelColour[7], 24);
  EXPECT_EQ(InkChannelColour[6], 0);
  EXPECT_EQ(InkChannelPartNumber[0].get(), "A-1");
}

TEST_F(ParameterCatalogue, ANewMachineIsGuardedSlowAndCold) {
  const auto value = [this](std::string_view name) {
    const auto parm = std::ranges::find(parameters, name, &TWFparm::name);
    // An unknown name gives -1, which none of the checks below accepts, so a misspelt or renamed
    // parameter fails instead of passing unnoticed.
    return parm == parameters.end() ? -1 : parm->GetInt();
  };
  for (const char* guard : {"Devices.Enable.SafetyPLC", "Devices.Enable.FoldSensors", "Options.SafetyPLCvers",
                            "InkSupply.Color1.DisableInkLoading"}) {
    EXPECT_EQ(value(guard), 1) << guard;
  }
  for (const char* off : {"Devices.Debug.IgnoreWarnings", "Status.BeltHeater", "Status.Dryer", "Status.IR",
                          "Motion.Carriage.CappingPosition", "Motion.EL.TensionSetpoint"}) {
    EXPECT_EQ(value(off), 0) << off;
  }
  for (const char* percent : {"Motion.Carriage.JogSpeed", "Motion.Carriage.ReturnSpeed",
                              "Motion.Belt.JogSpeed", "Motion.Belt.MaxSpeed", "Motion.Belt.WinderSpeed"}) {
    // Zero is refused as well: slow still has to move.
    EXPECT_TRUE(value(percent) > 0 && value(percent) <= 20) << percent;
  }
  EXPECT_EQ(TWFparm::GetById(182).GetInt(), 10) << "mm between heads and media";
}

}  // namespace
