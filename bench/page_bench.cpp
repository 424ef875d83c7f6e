// A page with 60 controls on the panel of 800 x 600, in memory: showing it must take less than a frame of the
// screen (16 ms), and refreshing it while nothing changes hardly anything, as nothing is drawn. A
// press is seen within a frame too.

#include <benchmark/benchmark.h>

#include <QCoreApplication>
#include <QMouseEvent>

#include "built_skin.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

class Panel : public TWFpanel {
 public:
  void OnCommand(int, int, bool) override {}
};

/// Five rows of buttons with icons, captions and lamps, one of read-outs, one of lamps.
class Page : public TWFpage {
 public:
  Page() : TWFpage("Bench") {}

  void DeclareControls(TWFpage& target, bool) override {
    ClearControls();
    AddControls(target, 8, 1, 0, 0, 0, 1, 1, "Icon_Settings", UI_BUTTON, 100, "ICON", {""});
    AddControls(target, 8, 1, 0, 0, 1, 1, 1, "", UI_BUTTON | UI_CENTER | UI_FONT_MEDIUM, 108, "TEXT",
                {"<Start>"});
    AddControls(target, 8, 1, 0, 0, 2, 1, 1, "", UI_BUTTON | 1, 116, "LAMP", {"<Vacuum>"});
    AddControls(target, 8, 1, 0, 0, 3, 1, 1, "", UI_BUTTON | UI_ALTERNATE_SKIN | 2, 124, "UNIT", {"<Dryer>"});
    AddControls(target, 4, 2, 0, 0, 4, 2, 1, "Icon_Info", UI_BUTTON | UI_LEFT | UI_ICON_RIGHT, 132, "WIDE",
                {"<Info>"});
    AddControls(target, 16, 0.5, 0, 0, 5, 0.5, 1, "", UI_LABEL | UI_CENTER | UI_FONT_SMALL, 136, "VALUE",
                {""});
    AddControls(target, 8, 1, 0, 0, 6, 0, 0, "", UI_LED | 3, 152, "STATE", {"<Ready>"});
  }
  void Refresh(bool) override {
    for (int id = 116; id < 132; ++id) GetWidget(id).SetState(id % 2);
    for (int id = 136; id < 152; ++id) GetWidget(id).SetText("%.1f", id / 10.0);
  }
};

Page page;

void ShowPage(benchmark::State& state) {
  for (auto _ : state) ThePanel->DisplayPage(&page);
}
BENCHMARK(ShowPage)->Unit(benchmark::kMillisecond);

void RefreshUnchangedPage(benchmark::State& state) {
  ThePanel->DisplayPage(&page);
  for (auto _ : state) ThePanel->RefreshPages(*ThePanel, true);
}
BENCHMARK(RefreshUnchangedPage)->Unit(benchmark::kMillisecond);

/// The yardstick of the refresh: what drawing a single control costs.
void DrawOneButton(benchmark::State& state) {
  ThePanel->DisplayPage(&page);
  for (auto _ : state) ThePanel->Widget(100).Draw();
}
BENCHMARK(DrawOneButton)->Unit(benchmark::kMillisecond);

/// The way from the finger to the picture of the pressed button, and back.
void PressAndRelease(benchmark::State& state) {
  ThePanel->show();
  ThePanel->DisplayPage(&page);
  const QPointF at(50, 30);
  for (auto _ : state) {
    for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
      QMouseEvent event(type, at, at, Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
      QCoreApplication::sendEvent(ThePanel, &event);
      QCoreApplication::processEvents();
    }
  }
}
BENCHMARK(PressAndRelease)->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char** argv) {
  const BuiltSkin skin;
  Panel panel;
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  panel.DisplayPage(nullptr);
}
