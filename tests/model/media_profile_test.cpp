/*
 * Loads, saves, lists and removes media profiles in the Media folder and checks both the bytes on
 * disk and the values that reach the machine. A profile is a record of 104 bytes followed by a CRC
 * of four. Loading fills CurrentMedia and the parameters tied to it, edits are made through those
 * parameters, and saving writes them back into the record. Naming another profile in
 * Status.CurrentMediaName does both: it stores the edits of the former one and loads the new one.
 */
#include "model/media_profile.h"

#include <cmath>

#include "frameworklib/core/data_files.h"
#include "frameworklib/core/utilities.h"
#include "model/data_fixture.h"
#include "platform/files/files.h"
#include "support/host/full_disk.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Media = DataTest;

// The CRC covers the record alone and is appended to it, which makes 108 bytes.
std::string WithCrc(const Layout& record) {
  return record.Bytes() + Layout(4).Number(0, CRC32_Compute(record.Bytes())).Bytes();
}

// Uses values that differ from the defaults, so that a field not loaded shows. The four alignments
// are two bytes each from offset 12, which puts index 3 at 18; the bytes at 40 are tension 60,
// lamp power 70 and one lamp. The words at 20 and 100 must come through a save unchanged.
Layout Cotton() {
  return Layout(104)
      .Number(0, std::int16_t{1500})
      .Number(4, 2.5F)
      .Number(8, -7.0F)
      .Number(18, std::int16_t{-30})
      .Text(20, "unused")
      .Text(28, "\x03\x04")
      .Text(40, "\x3C\x46\x01")
      .Text(100, "rest");
}

std::vector<std::string> Listed() {
  return *Parm("Status.CurrentMediaName").choices();
}

TEST_F(Media, AnEmptyFolderGetsTheDefault) {
  Parm("Status.CurrentMediaName").SetFromText("Gone");
  EXPECT_EQ(MEDIA_LoadProfile("Gone"), -1);
  MEDIA_ScanProfiles(true);
  EXPECT_EQ(folder.read("Media/Default"), WithCrc(Layout(104).Number(0, 1800).Number(4, 1.0F)));
  EXPECT_THAT(Listed(), ElementsAre("Default"));
  EXPECT_EQ(MEDIA_CurrentName(), "Default");
  EXPECT_THAT(app.errors(), IsEmpty());
}

TEST_F(Media, ASoundProfileIsLoadedAndSavedWithAllItsBytes) {
  folder.write("Media/Cotton", WithCrc(Cotton()));
  // Names are found whatever their case, but the current name takes the spelling of the file.
  EXPECT_EQ(MEDIA_LoadProfile("cotton"), 0);
  EXPECT_EQ(MEDIA_CurrentName(), "Cotton");
  // Making the missing "Default" has left it alone.
  EXPECT_EQ(Parm("HeadGap").GetDouble(), 2.5);
  EXPECT_EQ(CurrentMedia.feedingCompensation, -7);
  EXPECT_EQ(Parm("Speed%dBidirectionalAlignment", 3).GetInt(), -30);
  EXPECT_EQ(CurrentMedia.antiFoamFrequency, 4);
  EXPECT_EQ(CurrentMedia.uvLampPower, 70);

  Parm("MediaTension").SetInt(80);
  EXPECT_EQ(MEDIA_SaveProfile("Copy"), 0);
  // Only the tension differs from the loaded record: 0x50 is the 80 set above.
  EXPECT_EQ(folder.read("Media/Copy"), WithCrc(Cotton().Text(40, "\x50")));

  // The CRC matches here, yet values out of range are still replaced: width 4000 by 1800, gap -1
  // by 10 and tension 5 by 50.
  folder.write("Media/Odd", WithCrc(Cotton().Number(0, 4000).Number(4, -1.0F).Text(40, "\x05")));
  EXPECT_EQ(MEDIA_LoadProfile("Odd"), 0);
  EXPECT_EQ(CurrentMedia.width, 1800);
  EXPECT_EQ(CurrentMedia.headGap, 10);
  EXPECT_EQ(CurrentMedia.tension, 50);
}

TEST_F(Media, WhoeverNamesAProfileGivesTheMachineItsValuesAndTheFormerOneKeepsItsEdits) {
  TWFparm& name = Parm("Status.CurrentMediaName");
  folder.write("Media/Cotton", WithCrc(Cotton()));
  folder.write("Media/Silk", WithCrc(Cotton().Number(4, 5.0F)));
  folder.write("Media/Short", "short");
  ASSERT_EQ(MEDIA_LoadProfile("Cotton"), 0);
  Parm("MediaTension").SetInt(80);

  name.SetFromText("silk");
  EXPECT_EQ(MEDIA_CurrentName(), "Silk");
  EXPECT_EQ(CurrentMedia.headGap, 5);
  const std::string edited = WithCrc(Cotton().Text(40, "\x50"));
  EXPECT_EQ(folder.read("Media/Cotton"), edited);

  Parm("MediaTension").SetInt(60);
  // Another spelling of the current name must not load the file again, which would undo the edit
  // to 60.
  name.SetFromText("SILK");
  EXPECT_EQ(CurrentMedia.tension, 60) << "it is the same profile";

  // A name without a file is refused, and the parameter goes back to the profile in use.
  name.SetFromText("Gone");
  EXPECT_EQ(MEDIA_CurrentName(), "Silk");
  EXPECT_EQ(CurrentMedia.headGap, 5);

  const std::string silk = folder.read("Media/Silk");
  name.SetFromText("Short");
  EXPECT_EQ(CurrentMedia.headGap, 10) << "its own gap is not known";
  Parm("HeadGap").SetDouble(3, true);
  MEDIA_SaveChanges();
  EXPECT_EQ(folder.read("Media/Short").size(), 108U);

  EXPECT_TRUE(MEDIA_RemoveProfile("Short"));
  // Changing profiles saves the former one, so this checks that a removed profile is not written
  // back.
  name.SetFromText("Cotton");
  EXPECT_FALSE(MEDIA_ProfileExists("Short"));
  EXPECT_EQ(folder.read("Media/Silk"), silk);
  EXPECT_EQ(folder.read("Media/Cotton"), edited);
}

TEST_F(Media, WhatIsNoNumberNeverReachesTheMachineWhateverTheCrcSays) {
  // NaN compares false with both limits, so a check for too small or too large would let it pass;
  // the CRC is right and gives no warning either.
  for (const float odd : {NAN, INFINITY, -INFINITY}) {
    folder.write("Media/Odd", WithCrc(Cotton().Number(4, odd).Number(8, odd)));
    EXPECT_EQ(MEDIA_LoadProfile("Odd"), 0);
    EXPECT_EQ(CurrentMedia.headGap, 10) << odd;
    EXPECT_EQ(CurrentMedia.feedingCompensation, 0) << odd;
  }
}

TEST_F(Media, ADamagedProfileIsToldHeldInRangeAndLeftOnDisk) {
  // The values at 8, 12 and 40 to 42 are all wild, and they lie within the first 50 bytes, so even
  // the shortest case carries them.
  const std::string wild =
      Cotton().Number(8, NAN).Number(12, std::int16_t{30000}).Text(40, "\x01\xFF\xFF").Bytes();
  const struct {
    std::string bytes, reason, current;
  } cases[] = {
      {wild.substr(0, 50), "Incomplete structure", "Default"},
      {wild + "12", "Missing CRC", "Default"},
      {wild + "1234", "CRC mismatch", "Bad"},
  };
  for (const auto& [bytes, reason, current] : cases) {
    folder.write("Media/Bad", bytes);
    MEDIA_ScanProfiles(true);
    // Starts every case from the same profile, so that the name expected afterwards comes from
    // this load alone. Wild values are held at a limit in all three cases, for example 30000 at
    // 1000, but only the complete record with a wrong CRC becomes current.
    ASSERT_EQ(MEDIA_LoadProfile("Default"), 0);
    EXPECT_EQ(MEDIA_LoadProfile("Bad"), -1);
    EXPECT_EQ(app.errors().back(), "202,0,0,<Invalid parameter data>|Media: Bad\n" + reason);
    EXPECT_EQ(MEDIA_CurrentName(), current);
    EXPECT_EQ(CurrentMedia.headGap, 10);
    EXPECT_EQ(CurrentMedia.feedingCompensation, 0);
    EXPECT_EQ(CurrentMedia.bidirectionalAlignment[0], 1000);
    EXPECT_EQ(CurrentMedia.tension, 10);
    EXPECT_EQ(CurrentMedia.uvLampPower, 100);
    EXPECT_EQ(CurrentMedia.uvLamps, 1);
    MEDIA_SaveChanges();
    EXPECT_EQ(folder.read("Media/Bad"), bytes);
  }
  // Only this forced save replaces the damaged file; it writes a matching CRC, so the next load
  // succeeds.
  MEDIA_SaveChanges(/*evenUnchanged=*/true);
  EXPECT_EQ(MEDIA_LoadProfile("Bad"), 0);
}

TEST_F(Media, TheScanSortsUpgradesAndSkips) {
  for (const std::string& name :
       std::vector<std::string>{"b", "A", "a", ".hidden", "folder/x", std::string(64, 'l')}) {
    folder.write("Media/" + name, Cotton().Bytes());
  }
  // Without the flag the scan leaves a record that has no CRC at 104 bytes; with it the CRC is
  // added. Hidden files, folders and names of 64 letters are not listed.
  MEDIA_ScanProfiles(false);
  EXPECT_EQ(folder.read("Media/a").size(), 104U);
  MEDIA_ScanProfiles(true);
  EXPECT_EQ(folder.read("Media/a"), WithCrc(Cotton()));
  EXPECT_THAT(Listed(), ElementsAre("Default", "A", "a", "b"));

  // These and the four listed before make 524 names, of which the list takes 512.
  for (int i = 0; i < 520; ++i) folder.write("Media/" + std::to_string(i), "");
  MEDIA_ScanProfiles(false);
  EXPECT_EQ(Listed().size(), 512U);
}

TEST_F(Media, NoNameLeadsOutOfTheFolder) {
  MEDIA_ScanProfiles(false);
  folder.write("victim", WithCrc(Cotton()));
  for (const std::string& name :
       std::vector<std::string>{"../victim", "..\\victim", "", ".x", "a\nb", std::string(64, 'l')}) {
    EXPECT_EQ(MEDIA_LoadProfile(name), -1) << name;
    EXPECT_EQ(MEDIA_SaveProfile(name), -1) << name;
    EXPECT_FALSE(MEDIA_RemoveProfile(name)) << name;
  }
  EXPECT_FALSE(MEDIA_RemoveProfile("default"));
  EXPECT_EQ(folder.read("victim"), WithCrc(Cotton()));
  // The one file is the Default made by the scan, so no refused save has left anything behind.
  EXPECT_EQ(plat::list_files("Media/*").size(), 1U);

  Parm("Status.CurrentMediaName").SetFromText("../victim");
  MEDIA_ScanProfiles(false);
  EXPECT_EQ(MEDIA_CurrentName(), "Default");
}

TEST_F(Media, AFailedSaveKeepsTheFileAndIsTold) {
  folder.write("Media/Cotton", WithCrc(Cotton()));
  const FullDisk full(50);
  EXPECT_EQ(MEDIA_SaveProfile("Cotton"), -1);
  EXPECT_EQ(folder.read("Media/Cotton"), WithCrc(Cotton()));
  EXPECT_THAT(app.errors(), ElementsAre("211,0,0,<Cannot save file>|Media/Cotton"));
}

TEST_F(Media, WhatTheDiskRefusesOfTheCurrentProfileIsSavedLater) {
  folder.write("Media/Cotton", WithCrc(Cotton()));
  ASSERT_EQ(MEDIA_LoadProfile("Cotton"), 0);
  // The full disk ends with this function, so a retry succeeds only after it has returned.
  const auto changeOnFullDisk = [] {
    Parm("MediaTension").SetInt(80);
    const FullDisk full(50);
    EXPECT_EQ(MEDIA_SaveProfile("Cotton"), -1);
    MEDIA_SaveUnsavedProfile();
    EXPECT_TRUE(IsUnsaved("Media/Cotton"));  // for backups
  };
  changeOnFullDisk();
  MEDIA_SaveUnsavedProfile();
  EXPECT_FALSE(IsUnsaved("Media/Cotton"));
  EXPECT_EQ(folder.read("Media/Cotton"), WithCrc(Cotton().Text(40, "\x50")));

  // Whoever loads another profile gives the change up.
  changeOnFullDisk();
  ASSERT_EQ(MEDIA_LoadProfile("Default"), 0);
  EXPECT_FALSE(IsUnsaved("Media/Cotton"));
}

}  // namespace
