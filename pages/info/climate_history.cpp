#include "pages/info/climate_history.h"

#include <fmt/format.h>

#include <algorithm>

#include "frameworklib/core/utilities.h"
#include "platform/clock.h"

namespace {

// The measures of both graphs in pixels. `originX` is where the day begins.
constexpr int originX = 180, hourWidth = 24, dayWidth = 24 * hourWidth, quarterWidth = hourWidth / 4,
              axisHeight = 200;

/// One of the two graphs. `panelTop` is the upper edge of the graph's frame, and `baseline` is where the
/// graph's lowest value stands. Both are places on the screen, in pixels from the top.
struct Graph {
  int panelTop, baseline;
  int lowest, highest;  ///< the range of values that the graph shows
  int unitHeight;       ///< the height of one degree or percent, in pixels
  const char* unit;
  std::uint8_t ClimateDay::Sample::*value;  ///< the part of a sample that the graph shows

  /// Returns the place of a value on the screen. Values beyond the range are held at the graph's edge.
  [[nodiscard]] constexpr int Y(int of) const {
    return baseline - (std::clamp(of, lowest, highest) - lowest) * unitHeight;
  }
};
constexpr Graph temperature{65, 280, 15, 37, 9, "°", &ClimateDay::Sample::temperature};
constexpr Graph humidity{305, 520, 30, 70, 5, "%", &ClimateDay::Sample::humidity};

/// Colours the band of one degree or percent, from `value` up to the next.
void DrawBand(TWFdc& dc, const Graph& graph, int value, int red, int green, int blue) {
  dc.FillRectAlpha(originX + 1, graph.Y(value + 1), dayWidth, graph.unitHeight, red, green, blue, 255);
}

/// Colours what does not suit the ink: cold blue, warm red and dry yellow. A colour is the stronger, the
/// further the value is from what suits.
void DrawBands(TWFdc& dc) {
  // The first values that don't suit the ink, in °C and in %.
  constexpr int tooCold = 21, tooWarm = 28, tooDry = 54;
  // `pale` is how much of the other primary colours is mixed into a band, from 0 to 255. The band nearest to
  // the suitable values is the palest.
  constexpr int palest = 220;
  for (int degree = tooCold, pale = palest; degree >= temperature.lowest; --degree, pale -= 15)
    DrawBand(dc, temperature, degree, pale, pale, 255);
  for (int degree = tooWarm, pale = palest; degree < temperature.highest; ++degree, pale -= 15)
    DrawBand(dc, temperature, degree, 255, pale, pale);
  for (int percent = tooDry, pale = palest; percent >= humidity.lowest; --percent, pale -= 8)
    DrawBand(dc, humidity, percent, 255, 255, pale);
}

/// Draws the lines and numbers of a graph. There is a fine line for each degree or percent. Stronger lines,
/// with their numbers beside them, stand for each hour and for every fifth degree or percent.
void DrawGrid(TWFdc& dc, const Graph& graph) {
  constexpr TWFpen fine{UI_RGB(220, 220, 220)}, strong{UI_RGB(160, 160, 160)}, axis{};
  constexpr unsigned centred = DT_SINGLELINE | DT_CENTER | DT_VCENTER;
  const auto level = [&](int value, const TWFpen& pen) {
    dc.DrawLine({originX, graph.Y(value)}, {originX + dayWidth, graph.Y(value)}, pen);
  };
  const auto upright = [&](int x, const TWFpen& pen) {
    dc.DrawLine({x, graph.baseline - axisHeight}, {x, graph.baseline}, pen);
  };

  for (int value = graph.lowest; value <= graph.highest; ++value) level(value, fine);
  for (int hour = 0; hour <= 24; ++hour) {
    const int x = originX + hour * hourWidth;
    upright(x, strong);
    dc.DrawTextBox(std::to_string(hour), x - 7, graph.baseline + 2, 15, 12, centred);
  }
  for (int value = graph.lowest; value <= graph.highest; value += 5) {
    level(value, strong);
    dc.DrawTextBox(fmt::format("{}{}", value, graph.unit), originX - 26, graph.Y(value) - 6, 24, 12, centred);
  }
  level(graph.lowest, axis);
  upright(originX, axis);
}

/// Draws the curve of a day. The curve has a gap where a sample is missing, and is dotted where its values
/// lie beyond the graph's edge.
void DrawCurve(TWFdc& dc, const Graph& graph, const ClimateDay& day) {
  for (int quarter = 1; quarter < std::ssize(day.quarters); ++quarter) {
    const int from = day.quarters[quarter - 1].*graph.value, to = day.quarters[quarter].*graph.value;
    if (from == 0 || to == 0) continue;  // 0 stands for a missing sample
    const bool isOutside = std::min(from, to) > graph.highest || std::max(from, to) < graph.lowest;
    const int x = originX + quarter * quarterWidth;
    dc.DrawLine({x - quarterWidth, graph.Y(from)}, {x, graph.Y(to)}, {.width = 2, .dotted = isOutside});
  }
}

}  // namespace

void UI_PAGE_Info_EnvHistory::Declare(PageBuilder& page) {
  page.Embed("MenuInfo", ID_ENVHISTORY);
  page.Add(ID_TEXT1, "", UI_RIGHT | UI_FONT_BIG, {5, 0, 3, 1});
  page.Add(ID_SCROLL, "", UI_SCROLLBAR, {Pixels(147), Pixels(546), Pixels(625), 0.7});
}

/// Draws what is the same for every day: frames, bands, and the lines with their numbers. ShowDay draws the
/// curves of a day over that.
void UI_PAGE_Info_EnvHistory::Draw(TWFwndApi& window) {
  const auto drawing = window.LockDrawing();
  window.SetBackground(nullptr);  // the skin's own background
  TWFdc& dc = window.Background();
  dc.SelectFont(UI_MakeFont("Arial", 12));
  dc.SetTextColor(0);
  constexpr int frameLeft = 147, frameWidth = 625, frameHeight = 231;  // pixels
  for (const Graph& graph : {temperature, humidity}) {
    dc.DrawSkinImage(frameLeft, graph.panelTop, frameWidth, frameHeight, /*bevel=*/0, /*filled=*/true);
  }
  DrawBands(dc);
  for (const Graph& graph : {temperature, humidity}) DrawGrid(dc, graph);
  window.RestoreBackground(0, 0, 0, 0);  // in the whole window
}

/// Reads the log when a new quarter of an hour has begun since the last time, because the log gets one sample
/// in each quarter. The page then begins with the latest day.
void UI_PAGE_Info_EnvHistory::OnEnter() {
  constexpr int secondsPerQuarter = 900;
  const std::int64_t quarter = plat::now().seconds / secondsPerQuarter;
  if (days_.empty() || quarter != loadedQuarter_) {
    days_ = ReadEnvLog();
    loadedQuarter_ = quarter;
    shownDay_ = static_cast<int>(days_.size()) - 1;
  }
  // The scroll bar has a step for each day, and its pages are weeks.
  SetScrollRange(
      {.total = static_cast<int>(days_.size()), .visible = 1, .position = shownDay_, .pageStep = 7});
}

void UI_PAGE_Info_EnvHistory::Refresh(bool timerTick) {
  // Nothing on this page changes as time goes by, so the refreshes by the timer have nothing to do.
  if (!timerTick) ShowDay();
}

void UI_PAGE_Info_EnvHistory::ShowDay() {
  if (days_.empty()) return;
  const ClimateDay& day = days_[shownDay_];
  constexpr bool utc = true;  // the day's number already counts local days
  GetWidget(ID_TEXT1).ShowText(TIME_Format(timeDate, std::int64_t{day.day} * 24 * 3600, 0, utc));
  // A page that is only kept up to date for browsers must not draw, because the panel shows another page
  // then.
  if (!IsShown()) return;

  // The curves lie in this part of the screen, in pixels.
  constexpr int x = 140, y = 65, width = 640, height = 475;
  TWFwndApi& window = Window();
  const auto drawing = window.LockDrawing();
  window.RestoreBackground(x, y, width, height);
  for (const Graph& graph : {temperature, humidity}) DrawCurve(window.Composition(), graph, day);
  window.Present(x, y, width, height);
}

bool UI_PAGE_Info_EnvHistory::OnCommand(const TWFcommand& command) {
  const auto scroll = [this] {
    shownDay_ = ScrollPosition();
    ShowDay();
  };
  return RunCommand(command, {{ID_SCROLL, atOnce, scroll}});
}
