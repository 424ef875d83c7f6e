/*
 * Writes events and the list of event reasons, and compares the files with bytes laid out by
 * offset. Events are appended to events.log as records of 128 bytes, and a record's place there is
 * the index that logging returns and reading takes. The reasons are 40 records of 40 bytes, loaded
 * and saved as a whole in events2.dat, or taken once from the older events.dat. Logging through
 * AddEvent also depends on a setting, which LogEvent does not need here.
 */
#include "model/records/events.h"

#include <thread>

#include "model/data_fixture.h"
#include "model/records/counters.h"
#include "platform/files/files.h"

namespace {

using Events = DataTest;

// The text starts at byte 2 and keeps its last byte for the ending zero, which leaves 37
// characters.
std::string Reason(std::uint8_t code, std::uint8_t remarks, std::string_view text) {
  return Layout(40).Number(0, code).Number(1, remarks).Text(2, text).Bytes();
}

TEST_F(Events, AreStoredByteForByteAndCutToTheirFields) {
  EXPECT_TRUE(ReadEventLog().empty());
  EXPECT_EQ(LogEvent(eventInitializing, std::string(50, 'n'), std::string(200, 't')), 0);
  const EventLogRecord cleaning{77, 45, 1.5F, 141, "Velocità", "Inks: 1, 2"};
  EXPECT_EQ(AppendEvent(cleaning, 77), 1);

  // The description has 37 characters from byte 13 and the notes 76 from byte 51, each followed by
  // a zero. On disk an accented letter is a single byte: the à is E0.
  EXPECT_EQ(folder.read("events.log"), Layout(128)
                                               .Number(0, start)
                                               .Text(12, "\x78")
                                               .Text(13, std::string(37, 'n'))
                                               .Text(51, std::string(76, 't'))
                                               .Bytes() +
                                           Layout(128)
                                               .Number(0, 77)
                                               .Number(4, 45)
                                               .Number(8, 1.5F)
                                               .Text(12, "\x8DVelocit\xE0")
                                               .Text(51, "Inks: 1, 2")
                                               .Bytes());
  EXPECT_EQ(ReadEventLog()[1], cleaning);
}

TEST_F(Events, ATornEndAndTextsWithoutAnEndShiftNothing) {
  // One whole record and 50 bytes of another, without any zero to end the texts; reading must stop
  // at the width of each field.
  folder.write("events.log", std::string(128 + 50, 'x'));
  ASSERT_EQ(ReadEventLog().size(), 1U);
  EXPECT_EQ(ReadEventLog()[0].description.size(), 37U);
  EXPECT_EQ(ReadEventLog()[0].notes.size(), 76U);

  // Index 1 shows that the torn bytes were written over; appending behind them would shift every
  // later record by 50 bytes.
  EXPECT_EQ(LogEvent(eventMachineReady, "Machine ready"), 1);
  EXPECT_EQ(ReadEventLog()[1].description, "Machine ready");
  EXPECT_EQ(ReadEventLog()[2], EventLogRecord());
}

TEST_F(Events, ASnapshotOutlivesAppendingAndARestore) {
  std::string records;
  for (int i = 0; i < 1500; ++i) records += Layout(128).Number(0, i).Bytes();
  folder.write("events.log", records);
  const EventLog log = ReadEventLog();
  LogEvent(eventError, "later");
  ASSERT_TRUE(plat::replace_file("events.log", ""));

  ASSERT_EQ(log.size(), 1500U);
  // The file has been emptied by now, so every record has to come from the snapshot itself.
  for (int i = 1499; i >= 0; --i) ASSERT_EQ(log[i].time, i);
  EXPECT_EQ(LogEvent(eventError, "first of the restored"), 0);
}

TEST_F(Events, EachThreadLearnsTheIndexOfItsOwn) {
  const auto write = [](const char* name) {
    for (int i = 0; i < 20; ++i) {
      const int index = LogEvent(eventError, name);
      // The other thread may append between the two calls, so the index must be that of this
      // thread's record and not just the last one.
      EXPECT_EQ(ReadEventLog()[index].description, name);
    }
  };
  std::jthread other(write, "other");
  write("this");
}

TEST_F(Events, TheSwitchHoldsBackAllButTheJobsAndThePower) {
  EXPECT_EQ(AddEvent(eventInkLow, 1), -1);
  // Jobs, pauses and power-off are logged even while the switch is off; the ink event above was
  // refused with -1.
  for (const int code : {eventPowerOff, eventJobStart, eventJobEnd, eventPause}) EXPECT_GE(AddEvent(code), 0);

  Parm("Settings.EventLog.EnableLog").SetInt(1);
  SetInk(1, "A.wf", 8);
  MediaCounter = 12.5F;
  const auto added = [](int code, int row) {
    const int index = AddEvent(code, row);
    return ReadEventLog()[index];
  };
  // Row 1 appears as Ink 2, since the text counts from 1, and colour 8 set above appears as Cyan.
  EXPECT_EQ(added(eventInkLow, 1), (EventLogRecord{start, 0, 12.5F, 38, "Ink low", "Ink 2: Cyan"}));
  EXPECT_EQ(added(eventInformationPage, 0).code, 152);
  EXPECT_EQ(added(eventCleaningPage, 0).code, 160);
}

TEST_F(Events, ReasonsAreSavedAsTheyAreRead) {
  TheEventList.Load();
  EXPECT_EQ(TheEventList.GetReasons(), EventList::Reasons());
  // Loading without a file gives blank reasons and must not create one.
  EXPECT_TRUE(plat::list_files("*.dat").empty());

  // The second reason is cut off after its code. It is read as far as it goes, and saving fills
  // the list up to 1600 bytes.
  folder.write("events2.dat", Reason(7, 1, "Lunch") + "\x09");
  TheEventList.Load();
  EventList::Reasons reasons = TheEventList.GetReasons();
  EXPECT_EQ(reasons[0], (EventReason{7, true, "Lunch"}));
  reasons[39] = {99, false, std::string(40, 'd')};
  TheEventList.SetReasons(reasons);
  EXPECT_EQ(TheEventList.GetReasons()[39].description.size(), 37U);
  EXPECT_TRUE(SaveEventList());
  // Reason 39 begins at 39 * 40 = 1560, and its text of 40 letters is cut to 37.
  EXPECT_EQ(folder.read("events2.dat"), Layout(1600)
                                            .Text(0, Reason(7, 1, "Lunch") + "\x09")
                                            .Text(1560, Reason(99, 0, std::string(37, 'd')))
                                            .Bytes());
}

TEST_F(Events, TheOlderListIsTakenOverOnce) {
  // The older list holds 35 reasons, 1400 / 40, which move up by five: the first goes to index 5
  // and the last, at 1360, to 39. Built-in reasons fill the places before them.
  folder.write("events.dat",
               Layout(1400).Text(0, Reason(10, 0, "First")).Text(1360, Reason(44, 1, "Last")).Bytes());
  TheEventList.Load();
  // The older file changes after it was taken over, so a second load that still read it would show
  // the new text.
  folder.write("events.dat", Reason(11, 0, "Changed"));
  TheEventList.Load();

  const EventList::Reasons reasons = TheEventList.GetReasons();
  EXPECT_EQ(reasons[1], (EventReason{2, true, "Pausa non programmata"}));
  EXPECT_EQ(reasons[5], (EventReason{10, false, "First"}));
  EXPECT_EQ(reasons[39], (EventReason{44, true, "Last"}));
}

}  // namespace
