/*
 * Drives the recorder and the graph window with a test clock and checks the numbers and pixels
 * that come out. The recorder is sampled directly and judged by its copy. The window is fed in two
 * ways: by hand through Sample while it is closed, or by itself once its run button has been
 * clicked. What it recorded is then read back by clicking into the plot and by looking for the red
 * of the curve.
 */
#include "frameworklib/ui/monitors/graph.h"

#include <gtest/gtest.h>

#include <climits>

#include "frameworklib/ui/monitors/hud_touch.h"
#include "frameworklib/ui/offscreen_application.h"
#include "platform/clock.h"

namespace {

using Mark = TWFrecorder::Tick::Mark;

// The second "plain" is ignored, so the first one's range of 0 to 200 still turns 150 into 75
// percent. "from 100" gives (150 - 100) / (300 - 100) = 25, and 0 to -300 gives 150 / 300 = 50. A
// result too large for an int stops at INT_MAX.
TEST(Recorder, KeepsPercentOfEightDifferentTraces) {
  plat::TestClock clock;
  TWFrecorder recorder;
  const TWFrecorder::Word word = 150, huge = INT_MAX;
  recorder.AddTrace("plain", word, 0, 200, false);
  recorder.AddTrace("plain", word, 0, 1, false);
  recorder.AddTrace("from 100", word, 100, 300, false);
  recorder.AddTrace("no range", word, -50, 50, false);
  recorder.AddTrace("on request", word, 0, 200, true);
  recorder.AddTrace("beyond", huge, -1, 2, false);
  // Five different names are in by now, so "6" to "8" fill the eight places and "9" finds none.
  for (const char* name : {"6", "7", "8", "9"}) recorder.AddTrace(name, word, 0, -300, false);
  // With samples due every 100 ms, a gap of 200 still passes and 201 is marked late. Eleven
  // samples are needed to see the whole-second mark twice, at 0 and 10.
  for (const int ms : {0, 100, 200, 201, 100, 100, 100, 100, 100, 100, 100}) {
    clock.advance_ms(ms);
    recorder.Sample(100);
  }

  const TWFrecorder::Recording recording = recorder.Copy();
  ASSERT_EQ(recording.traces.size(), 8u);
  EXPECT_EQ(recording.traces[3].now, 150);
  EXPECT_EQ(recording.ticks.back().percent, (std::array{75, 25, 0, 0, INT_MAX, 50, 50, 50}));
  for (int i = 0; const auto& tick : recording.ticks) {
    EXPECT_EQ(tick.mark, i % 10 == 0 ? Mark::wholeSecond : i == 3 ? Mark::late : Mark::none) << i;
    ++i;
  }
  recorder.RemoveTraces();
  EXPECT_TRUE(recorder.Copy().traces.empty() && recorder.Copy().ticks.empty());
}

class Graph : public testing::Test {
 protected:
  enum Button { run = 1, times2 = 3, every100ms = 11, timeScale = 12 };
  /// The window's x of the newest sample.
  static constexpr int newest = 859;

  Graph() {
    graph.AddTrace("Ramp", &word, 0, 400);
    graph.Open(0, 0);
  }

  /// Sample n has the value 100 * (n / 10 % 5). Taken by hand, while the window and its thread are gone.
  void RecordStairs(int count) {
    ClickButton(graph, run);
    graph.Close();
    for (int n = 0; n < count; ++n) {
      word = 100 * (n / 10 % 5);
      graph.Sample();
    }
    graph.Open(0, 0);
  }
  std::optional<std::int64_t> ReadOutAt(int x) {
    Click(*graph.Window(), x, 200);
    return graph.ReadOut();
  }
  bool IsRed(int x, int plotY) { return IsRedAt(graph, x, TWFchart::plotTop + plotY); }

  // The graph keeps a pointer to word and owns a window. Declared last, it is destroyed first,
  // while the word, the clock and the application still exist.
  const OffscreenApplication application;
  plat::TestClock clock;
  TWFrecorder::Word word = 0;
  TWFgraph graph;
};

TEST_F(Graph, DrawsAndReadsOutWhatItHasSampledAlsoBeforeItsRingIsFull) {
  ClickButton(graph, timeScale);
  // Both counts are multiples of 50, so the newest ten samples are 400 either way. With one pixel
  // per sample, newest - 10 falls on the step of 300, and 50 samples leave newest - 52 empty.
  for (const int count : {50, 2350}) {
    RecordStairs(count);
    EXPECT_FALSE(ReadOutAt(newest)) << "no trace is selected";
    ClickRow(graph, 0);
    EXPECT_EQ(ReadOutAt(newest), 400);
    EXPECT_EQ(ReadOutAt(newest - 9), 400);
    EXPECT_EQ(ReadOutAt(newest - 10), 300);
    EXPECT_EQ(ReadOutAt(newest - 49), 0);
    EXPECT_EQ(ReadOutAt(newest - 52).has_value(), count > 50);
    EXPECT_EQ(ReadOutAt(160).has_value(), count > 50);
    EXPECT_FALSE(ReadOutAt(159));
    EXPECT_FALSE(ReadOutAt(newest + 1));
    // The plot is 130 pixels high for 0 to 400: 400 lies at 0, 200 at 65 and 0 at 130.
    EXPECT_TRUE(IsRed(newest - 5, 0));
    EXPECT_TRUE(IsRed(newest - 25, 65));
    EXPECT_TRUE(IsRed(newest - 45, 130));
  }
  ClickButton(graph, times2);
  // The sample 35 back is 100, a quarter of the range. Doubled, it reaches half the height, which
  // is 65.
  EXPECT_TRUE(IsRed(newest - 35, 65));
  ClickRow(graph, 0, 10);
  EXPECT_FALSE(IsRed(newest - 35, 65)) << "switched off";
  ClickButton(graph, run);
  EXPECT_FALSE(ReadOutAt(newest)) << "it runs";
}

TEST_F(Graph, SamplesByItselfOnATimeScaleAndShowsWhereItCameLate) {
  ClickButton(graph, every100ms);
  word = 200;
  ClickButton(graph, run);
  ASSERT_TRUE(clock.advance_until([&] { return IsRed(newest - 20, 65); }));

  // One jump of 30 s makes a single late sample. Time then runs on until its mark has moved 150
  // pixels to the left.
  clock.advance_ms(30'000);
  EXPECT_TRUE(
      clock.advance_until([&] { return Picture(graph).pixelColor(newest - 150, 200) == QColor(0x161616); }));

  graph.Close();
  graph.Open(0, 0);
  EXPECT_TRUE(IsRed(newest - 150, 65)) << "the samples stay";
  graph.AddTrace(nullptr, nullptr, 0, 0);
  EXPECT_FALSE(IsRed(newest - 150, 65));
}

}  // namespace
