// The keys that turn the rolls and feed the media, in every family.

#include <gmock/gmock.h>

#include <optional>
#include <string>
#include <tuple>

#include "../feeding.h"
#include "machine/commands/automatic_rolls.h"
#include "machine/commands/modes.h"
#include "model/codes/machine_keys.h"
#include "model/words/job_state.h"
#include "model/words/plotter_words.h"
#include "support/test_machine.h"

namespace {

// One row of a parameter table, a key on one model. The roll tests read the value called roll to
// see whether the key turns anything. Rows without a roll belong to the feed key test, which looks
// at panel commands and leaves this field alone.
struct Key {
  int model;
  const char *name, *roll = nullptr;
  sim::Variant variant = sim::Variant::none;

  // GoogleTest finds this by argument lookup when it names a failed parameter. Without it the
  // struct would be printed as raw bytes.
  friend void PrintTo(const Key& key, std::ostream* out) { *out << key.model << ' ' << key.name; }
};
class RollKeys : public testing::TestWithParam<Key> {};

constexpr Key keysOfFollowers[] = {
    {8, "winder_forward", "winder"},
    {8, "unwinder_forward", "unwinder"},
    {11, "winder_forward", "winder"},
    {11, "unwinder_forward", "unwinder"},
    {13, "external_winder_forward", "external_winder", sim::Variant::external_rolls},
};
INSTANTIATE_TEST_SUITE_P(OfFollowers, RollKeys, testing::ValuesIn(keysOfFollowers));
// This key is checked after stops and restarts but not in automatic mode, because
// RollKeysInAutomaticMode takes its values from keysOfFollowers alone.
INSTANTIATE_TEST_SUITE_P(OfOwnUnwinder, RollKeys, testing::Values(Key{13, "unwinder_forward", "unwinder"}));

TEST_P(RollKeys, HaveToBeReleasedAfterAStopOrARestart) {
  const auto& [model, name, roll, variant] = GetParam();
  TestMachine machine({model, variant});
  const auto hold = [&](bool on) {
    machine.Do(std::string("set key.") + name + (on ? " 1" : " 0"));
    machine.RunFor(300);
  };
  // The comparison is exact on purpose: a roll that stands has to keep its very value for 500 ms,
  // so even slow creeping counts as turning.
  const auto turns = [&, roll = roll] {
    const double before = machine.Value(roll);
    machine.RunFor(500);
    return machine.Value(roll) != before;
  };
  if (model == 13) machine.Do("set key.unwinder_runs_forward 0");
  ASSERT_TRUE(machine.Start());
  machine.RunFor(3000);

  // In each round the key stays down through the stop, so the roll may not start again by itself
  // once the stop is over. The release at the end makes the hold of the next round a fresh press.
  for (const int stopMs : {0, 20, 2000}) {
    hold(true);
    EXPECT_TRUE(turns());
    // The stop of 0 ms is no emergency, but an error of another device.
    stopMs != 0 ? machine.StopFor(stopMs, "emergency") : CTRL_HandleError(nullptr);
    machine.RunFor(2000);
    EXPECT_FALSE(turns()) << stopMs;
    hold(false);
    machine.TakeErrors();
    machine.CloseErrorBox();
  }
  hold(true);
  machine.RunFor(1500);
  EXPECT_TRUE(turns());

  // The key is still down from the lines above, so the restarted machine finds it pressed. It has
  // to ignore that and obey only after a release and a new press.
  ASSERT_TRUE(machine.Restart());
  machine.RunFor(3000);
  EXPECT_FALSE(turns()) << "it was held all along";
  hold(false);
  hold(true);
  machine.RunFor(1500);
  EXPECT_TRUE(turns());
  hold(false);
}

// A fixture of its own gives these tests their own parameters. GoogleTest binds tests to the
// fixture's name, so the tests of RollKeys are not run a second time here.
class RollKeysInAutomaticMode : public RollKeys {};
INSTANTIATE_TEST_SUITE_P(, RollKeysInAutomaticMode, testing::ValuesIn(keysOfFollowers));

TEST_P(RollKeysInAutomaticMode, HaveToBeReleasedAfterIt) {
  const auto& [model, name, roll, variant] = GetParam();
  TestMachine machine({model, variant});
  const std::string key = std::string("set key.") + name;
  const auto turns = [&, roll = roll] {
    const double before = machine.Value(roll);
    machine.RunFor(500);
    return machine.Value(roll) != before;
  };
  // The mode is read at the winder even when the key belongs to the unwinder. As a reference, unit
  // shows the current mode at the check below.
  const RollUnit& unit = variant == sim::Variant::none ? machine.plotter.winder : machine.plotter.extWinder;
  ASSERT_TRUE(machine.StartAndHome());
  // Automatic mode is entered in two ways, by a feed and by an AutomaticRolls object that lives as
  // long as the optional holds it.
  for (const bool isFeed : {true, false}) {
    SCOPED_TRACE(isFeed ? "a feed" : "a move");
    std::optional<AutomaticRolls> rolls;
    if (isFeed) {
      ASSERT_TRUE(Feed(feedingForward));
    } else {
      rolls.emplace();
    }
    machine.Do(key + " 1");  // on some models it makes the belt faster in a feed
    machine.RunFor(500);
    EXPECT_EQ(unit.EnableAutoMode, rollsAutomatic);
    if (isFeed) {
      ASSERT_TRUE(Feed(feedingStopped));
    }
    // This ends automatic mode in the round of the move. In the round of the feed the optional is
    // empty and nothing happens.
    rolls.reset();
    // Four seconds let the rolls finish what the end of automatic mode still makes them do, so
    // that turns() sees the effect of the held key alone.
    machine.RunFor(4000);
    EXPECT_FALSE(turns()) << "it is still held";
    machine.Do(key + " 0");
    machine.RunFor(300);
    machine.Do(key + " 1");
    EXPECT_TRUE(turns());
    machine.Do(key + " 0");
    machine.RunFor(1500);
  }
}

class FeedKey : public testing::TestWithParam<Key> {};

constexpr Key feedKeys[] = {
    {1, "feed"},
    {8, "feed"},
    {11, "feed"},
    {11, "module_feed", "feeder", sim::Variant::big_roll},
    {13, "feed"},
    {13, "external_unwinder_feed", "external_unwinder", sim::Variant::external_rolls},
    {13, "external_winder_feed", "external_winder", sim::Variant::external_rolls},
};
INSTANTIATE_TEST_SUITE_P(, FeedKey, testing::ValuesIn(feedKeys));

TEST_P(FeedKey, HasToBeReleasedAfterAStartOrAJob) {
  const auto& [model, name, roll, variant] = GetParam();
  // Matches a list with a feed in either direction, so its negation rules out both the forward
  // feed and the reverse one.
  const auto feeds = testing::Contains(testing::AnyOf(keyMediaForward, keyMediaReverse));
  TestMachine machine({model, variant});
  const std::string key = std::string("set key.") + name;
  // Returns the panel commands gathered up to the end of the 3 s, which leaves the machine time to
  // judge a press as long.
  const auto hold = [&](bool on) {
    machine.Do(key + (on ? " 1" : " 0"));
    machine.RunFor(3000);
    return machine.TakePanelCommands();
  };
  // Pressed before the start, so the machine comes up with the key down. In the second round
  // hold(true) of the first has left it down for the restart.
  machine.Do(key + " 1");
  for (const bool isRestart : {false, true}) {
    ASSERT_TRUE(isRestart ? machine.Restart() : machine.Start());
    machine.RunFor(3000);
    EXPECT_THAT(hold(false), testing::Not(feeds)) << isRestart;
    EXPECT_THAT(hold(true), feeds) << isRestart;
  }
  hold(false);
  JobState = JobStateCode::printing;
  // A press made in remote mode must not become a feed in local mode, neither when the key is let
  // go there (false) nor when it stays down (true).
  for (const bool isHeldOn : {false, true}) {
    CTRL_EnterRemoteMode();
    machine.Do(key + " 1");
    machine.RunFor(500);
    // Drops what came while the machine was remote, so the next check judges only what follows the
    // return to local mode.
    std::ignore = machine.TakePanelCommands();
    CTRL_EnterLocalMode();
    EXPECT_THAT(hold(isHeldOn), testing::Not(feeds)) << "in a job's pause, " << isHeldOn;
    EXPECT_THAT(hold(false), testing::Not(feeds));
  }
  // JobState is a global and outlives this machine, so it is put back for the tests that follow.
  JobState = JobStateCode::idle;
}

}  // namespace
