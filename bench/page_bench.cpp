// A page with 60 controls on the panel of 800 x 600, in memory: showing it must take less than a frame of the
// screen (16 ms), and refreshing it while nothing changes hardly anything, as nothing is drawn. A
// press is seen within a frame too.

#include <benchmark/benchmark.h>

#include <QCoreApplication>
#include <QMouseEvent>

#include "built_skin.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"
#include "timings.h"

namespace {

// Commands are taken and dropped, so a measured press holds no work of an application.
class Panel : public TWFpanel {
 public:
  void OnCommand(const TWFcommand&) override {}
};

/// Five rows of buttons with icons, captions and lamps, one of read-outs, one of lamps.
class Page : public TWFpage {
 public:
  Page() : TWFpage("Bench") {}

  // The first ids follow from the counts: 100 + 8 = 108, and so on to 132 + 4 = 136 and 136 + 16 =
  // 152, so the 60 controls take 100 to 159 without a gap. Refresh and DrawOneButton address them
  // by number, so a changed count or order must be carried over there.
  void DeclareControls(TWFpage& target, bool) override {
    ClearControls();
    target.AddControls({.id = 100,
                        .name = "ICON",
                        .icon = "Icon_Settings",
                        .style = UI_BUTTON,
                        .width = 1,
                        .height = 1,
                        .count = 8,
                        .stepX = 1});
    target.AddControls({.id = 108,
                        .name = "TEXT",
                        .captions = {"<Start>"},
                        .style = UI_BUTTON | UI_CENTER | UI_FONT_MEDIUM,
                        .y = 1,
                        .width = 1,
                        .height = 1,
                        .count = 8,
                        .stepX = 1});
    target.AddControls({.id = 116,
                        .name = "LAMP",
                        .captions = {"<Vacuum>"},
                        .style = UI_BUTTON | 1,
                        .y = 2,
                        .width = 1,
                        .height = 1,
                        .count = 8,
                        .stepX = 1});
    target.AddControls({.id = 124,
                        .name = "UNIT",
                        .captions = {"<Dryer>"},
                        .style = UI_BUTTON | UI_ALTERNATE_SKIN | 2,
                        .y = 3,
                        .width = 1,
                        .height = 1,
                        .count = 8,
                        .stepX = 1});
    // Four buttons, two units wide and two apart, span the same eight units as the rows of eight.
    target.AddControls({.id = 132,
                        .name = "WIDE",
                        .captions = {"<Info>"},
                        .icon = "Icon_Info",
                        .style = UI_BUTTON | UI_LEFT | UI_ICON_RIGHT,
                        .y = 4,
                        .width = 2,
                        .height = 1,
                        .count = 4,
                        .stepX = 2});
    // Sixteen read-outs at a step of 0.5 span eight units again.
    target.AddControls({.id = 136,
                        .name = "VALUE",
                        .style = UI_LABEL | UI_CENTER | UI_FONT_SMALL,
                        .y = 5,
                        .width = 0.5,
                        .height = 1,
                        .count = 16,
                        .stepX = 0.5});
    target.AddControls({.id = 152,
                        .name = "STATE",
                        .captions = {"<Ready>"},
                        .style = UI_LED | 3,
                        .y = 6,
                        .count = 8,
                        .stepX = 1});
  }
  void Refresh(bool) override {
    // Covers the LAMP and UNIT rows, 116 to 131: an odd id gets 1, an even one 0. The state
    // depends on the id alone, so a repeated refresh sets what is already there.
    for (int id = 116; id < 132; ++id) GetWidget(id).SetState(id % 2);
    // Dividing by 10.0 gives the double that "%.1f" needs: 136 becomes "13.6" and 151 becomes
    // "15.1", the same text at each refresh.
    for (int id = 136; id < 152; ++id) GetWidget(id).SetText("%.1f", id / 10.0);
  }
};

// A static object, so it outlives the panel and the skin, which are locals of main.
Page page;

void ShowPage(benchmark::State& state) {
  for (auto _ : state) ThePanel->DisplayPage(&page);
}
BENCHMARK(ShowPage)->Unit(benchmark::kMillisecond);

void RefreshUnchangedPage(benchmark::State& state) {
  // Displayed ahead of the loop, where the library's clock does not run yet, so only the refreshes
  // count.
  ThePanel->DisplayPage(&page);
  for (auto _ : state) ThePanel->RefreshPages(true);
}
BENCHMARK(RefreshUnchangedPage)->Unit(benchmark::kMillisecond);

/// The yardstick of the refresh: what drawing a single control costs.
void DrawOneButton(benchmark::State& state) {
  ThePanel->DisplayPage(&page);
  // Control 100 is the first button of the ICON row.
  for (auto _ : state) ThePanel->Widget(100).Draw();
}
BENCHMARK(DrawOneButton)->Unit(benchmark::kMillisecond);

/// The way from the finger to the picture of the pressed button, and back.
void PressAndRelease(benchmark::State& state) {
  // Qt paints visible widgets only, so without this a press would lead to no picture.
  TWFpanel::Instance().show();
  ThePanel->DisplayPage(&page);
  const QPointF at(50, 30);
  for (auto _ : state) {
    // The release belongs to the same iteration, so each one starts from an unpressed button, and
    // the reported time is that of both events.
    for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
      QMouseEvent event(type, at, at, Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
      QCoreApplication::sendEvent(&TWFpanel::Instance(), &event);
      // sendEvent returns when the event is handled, but a repaint requested with update() is only
      // posted. Processing the events here brings it into the measured time.
      QCoreApplication::processEvents();
    }
  }
}
BENCHMARK(PressAndRelease)->Unit(benchmark::kMillisecond);

}  // namespace

// The order matters: Timings runs the benchmarks in its constructor, so the skin and the panel
// have to exist before it. None of the benchmarks asks for real time, so the figures are processor
// time.
int main(int argc, char** argv) {
  const BuiltSkin skin;
  Panel panel;
  const Timings times(argc, argv);
  constexpr Limit frame{Limit::under, 16};
  Report("showing a page of 60 controls", times.Ms("ShowPage"), "ms", frame);
  Report("a press and its release", times.Ms("PressAndRelease"), "ms", frame);
  Report("refreshing it unchanged", times.Ms("RefreshUnchangedPage"), "ms", {Limit::under, 1},
         fmt::format("drawing one button: {:.3f} ms", times.Ms("DrawOneButton")));
  // Done while the panel and the skin still exist; on return they are destroyed in reverse order,
  // the panel first.
  panel.DisplayPage(nullptr);
}
