#include "frameworklib/ui/monitors/graph.h"

#include <algorithm>
#include <string>

TWFgraph TheGraph;

namespace {

using Mark = TWFrecorder::Tick::Mark;

constexpr TWFsize windowSize{870, 285}, plotSize{720, 260};
/// How many records fit into the plot when each takes one pixel.
constexpr int shownTicks = plotSize.width - TWFchart::scaleWidth;

constexpr std::array<TWFcolour, TWFrecorder::maxTraces> traceColours = {
    0x0000FF, 0xFF0000, 0x00FF00, 0xFF00FF, 0x0080FF, 0x010101, 0x00FFFF, 0xFFFF00};
constexpr TWFcolour selection = 0x209BC8, cursorLine = 0x8080D4, readOutText = 0xDCDCDC;
constexpr TWFcolour tenthLine = 0x707070, halfLine = 0x6E6E6E, lateBand = 0x161616;

}  // namespace

TWFgraph::TWFgraph() : TWFchart(plotSize, {1, 2, 5, 10, 20, 100}, 20) {}

TWFgraph::~TWFgraph() {
  Close();
}

void TWFgraph::AddTrace(const char* name, const TWFrecorder::Word* data, int minimum, int maximum,
                        bool onRequest) {
  if (name == nullptr) return RemoveTraces();
  if (data != nullptr) recorder_.AddTrace(name, *data, minimum, maximum, onRequest);
}

void TWFgraph::Open(int x, int y) {
  if (IsOpen()) return;
  // The sampling thread records nothing until the operator presses "RUN".
  isRunning_ = false;
  selected_.reset();
  // The plot reaches from -100 to 100 percent at first.
  zoom_ = 100;
  HUDwnd::Open({x, y}, windowSize, "Graph", {.refreshMs = 120, .titleFormat = DT_LEFT, .isOpaque = true});
  // Close ends the sampling thread. But a panel that is destroyed takes the graph's window with it, without a
  // call of Close. The thread then still runs, and serves the new window.
  if (thread_.joinable()) return;
  stop_.reset();
  thread_ = plat::Thread("Graph", plat::Priority::normal, [this] { SamplingThread(); });
}

void TWFgraph::Close() {
  stop_.set();
  if (thread_.joinable()) thread_.join();
  HUDwnd::Close();
}

void TWFgraph::SamplingThread() {
  // Each turn of the outer loop makes a timer for the period that the operator has chosen last.
  for (;;) {
    const int period = period_;
    // The timer takes its period in µs.
    plat::PeriodicTimer timer(period * 1000L);
    while (period == period_) {
      // Item 0 is `stop_`: the window is being closed.
      if (plat::wait_any({&stop_, &timer}) == 0) return;
      Sample();
    }
  }
}

void TWFgraph::Sample() {
  if (isRunning_) recorder_.Sample(period_);
}

void TWFgraph::DrawFrame(TWFdc& dc) {
  std::vector<TitleButton> buttons = ChartButtons();
  buttons.insert(buttons.end(), {{"T/S", timeScale_}, {"Grid", grid_}, {"Zx2", doubleWidth_}});
  DrawTitleButtons(dc, buttons);
  DrawScale(dc);
  for (int row = 0; const TWFrecorder::Trace& trace : shown_.traces) {
    // The selected trace has a coloured band behind its name.
    if (row == selected_) Fill(dc, {19, RowTop(row) + 2, 89, RowTop(row) + 12}, selection);
    DrawCell(dc, trace.name, 20, 115, row, DT_LEFT);
    DrawLegendBox(dc, row, trace.isVisible ? std::optional(traceColours[row]) : std::nullopt);
    ++row;
  }
}

void TWFgraph::DrawValues(TWFdc& dc) {
  for (int row = 0; const TWFrecorder::Trace& trace : shown_.traces) {
    DrawLegendValue(dc, row++, std::to_string(trace.now));
  }
  timeScale_ ? DrawByTime(dc) : DrawBySamples(dc);
}

void TWFgraph::DrawBySamples(TWFdc& dc) {
  // Each record has a column of one pixel. `age` counts from the newest record back.
  std::vector<int> columns;
  for (int age = 0; age < std::min<int>(std::ssize(shown_.ticks), shownTicks); ++age) {
    columns.push_back(plot_.width - 1 - age);
    if (shown_.ticks.rbegin()[age].mark == Mark::wholeSecond) DrawMark(dc, columns.back(), grey);
  }
  DrawTraces(dc, columns);

  // When there is a value to read out, a line marks the place of the operator's last click, and the value is
  // written at the plot's lower edge.
  const auto value = ReadOut();
  if (!value) return;
  DrawMark(dc, cursor_.x - plotLeft, cursorLine);
  dc.SelectFont(SmallFont());
  dc.SetTextColor(readOutText);
  dc.DrawTextBox(std::to_string(*value), plotLeft + 30, plotTop + plot_.height - 14, 70, 12, DT_LEFT);
}

std::optional<std::int64_t> TWFgraph::ReadOut() const {
  // Each record takes one pixel, and the newest stands at the right edge of the plot.
  const int age = plotLeft + plot_.width - 1 - cursor_.x;
  if (timeScale_ || isRunning_ || !selected_ || age >= shownTicks) return std::nullopt;
  // To the right of the plot `age` is negative, and ValueAt returns nothing.
  return shown_.ValueAt(*selected_, age);
}

void TWFgraph::DrawByTime(TWFdc& dc) {
  // The longest period that the operator can choose, in ms. A period is the time between two records.
  constexpr int longestPeriod = 100;
  // At one pixel for each period, the plot has room for `shownTicks` periods. So many periods lie between
  // `shownTicks` + 1 records.
  const int count = std::min<int>(std::ssize(shown_.ticks), shownTicks + 1);
  if (count < 2) return;
  const auto ticks = shown_.ticks.rbegin();
  const std::int64_t now = ticks->ms;
  DrawSecondLines(dc, now);

  // If each record had come in time, none of these records would be older than `oldest`, even at the longest
  // period. So an older record is taken for one from before a long pause in the recording. The curves lead
  // back to the newest such record, and leave out the records before it.
  const std::int64_t oldest = now - std::int64_t{std::min(count, shownTicks)} * longestPeriod;
  // `columns` gets the x of each record, from the newest back. The newest stands at the plot's right edge.
  // The loop ends after the first record that is too old, or lies at the numbers of the scale or further
  // left. So the curves still lead to that record.
  std::vector<int> columns = {plot_.width};
  for (int age = 1; age < count && columns.back() > scaleWidth && ticks[age - 1].ms > oldest; ++age) {
    // After a pause of weeks the number of periods would be too large for an int. The limit lies far beyond
    // the left edge of the plot.
    const auto periods = static_cast<int>(std::min<std::int64_t>((now - ticks[age].ms) / period_, 10'000));
    const int x = plot_.width - (doubleWidth_ ? 2 : 1) * periods;
    // A dark band fills the gap before a record that came late.
    if (ticks[age - 1].mark == Mark::late) FillPlot(dc, {x, 2, columns.back(), plot_.height - 2}, lateBand);
    columns.push_back(x);
  }
  DrawTraces(dc, columns);
}

void TWFgraph::DrawSecondLines(TWFdc& dc, std::int64_t now) {
  const int period = period_;
  // The number of records in a second. Each record takes one pixel, or two with "Zx2".
  const int perSecond = 1000 / period;
  // With "Zx2" the lines for whole and half seconds stand twice as far apart. The lines for tenths keep
  // their distance, so they fill only the first half of each second.
  const int stretch = doubleWidth_ ? 2 : 1;
  // The lines show how long a second is, and not where a second begins. They move one pixel to the left in
  // each period, and after a second they begin at the right again. So it does no harm that the loop begins up
  // to `scaleWidth` pixels to the right of the plot, where nothing is drawn, and ends as many pixels before
  // the numbers of the scale.
  const int rightmost = plot_.width + scaleWidth - static_cast<int>(now / period % perSecond);
  for (int x = rightmost; x > 2 * scaleWidth; x -= stretch * perSecond) {
    DrawMark(dc, x, grey);
    // At a period of 100 ms a tenth of a second is one pixel, so the lines would fill the plot.
    for (int tenth = 1; grid_ && period < 100 && tenth < 10; ++tenth) {
      DrawMark(dc, x + tenth * perSecond / 10, tenthLine);
    }
    DrawMark(dc, x - stretch * (perSecond / 2), halfLine);
  }
}

void TWFgraph::DrawTraces(TWFdc& dc, const std::vector<int>& columns) {
  for (std::size_t trace = 0; trace < shown_.traces.size(); ++trace) {
    if (!shown_.traces[trace].isVisible) continue;
    std::vector<TWFpoint> points;
    for (auto tick = shown_.ticks.rbegin(); const int x : columns) {
      points.push_back({x, YOf(tick++->percent[trace])});
    }
    DrawCurve(dc, points, traceColours[trace]);
  }
}

void TWFgraph::OnClick(bool /*withControlKey*/, TWFpoint point) {
  // ReadOut reads its value at the place of the last click. After a click on the legend it finds no record
  // there, so no value is shown until the next click into the plot.
  cursor_ = point;
  const int row = RowAt(point.y);
  // The legend at the left has eight rows (`traceCount`), one for each possible trace: first a box with the
  // trace's colour, then the trace's name. A click on the box shows or hides the trace. A click on the name
  // selects the trace for ReadOut, or ends the selection. A click below the eight rows starts or stops the
  // recording. In a row that has no trace, a click on the box does nothing, and after a click on the name
  // ReadOut finds no value.
  const bool onBox = point.x < 16;
  const bool onName = point.x > 20 && point.x < 130;
  if (!onBox && !onName) return;
  if (row >= traceCount) {
    isRunning_ = !isRunning_;
  } else if (onBox) {
    recorder_.ToggleVisible(row);
  } else {
    selected_ = row == selected_ ? std::nullopt : std::optional(row);
  }
}

void TWFgraph::OnTitleButton(int index) {
  if (index < chartButtonCount) return TWFchart::OnTitleButton(index);
  bool* const switches[] = {&timeScale_, &grid_, &doubleWidth_};
  *switches[index - chartButtonCount] ^= true;
}
