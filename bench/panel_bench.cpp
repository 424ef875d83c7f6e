// What the operator waits for: a page with 60 controls, shown in less than a frame of 16 ms; its refresh when
// nothing changed; and the way from a press to the picture of the pressed button.
#include <benchmark/benchmark.h>

#include <QApplication>
#include <QMouseEvent>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/page.h"
#include "frameworklib/ui/panel.h"
#include "frameworklib/ui/skin.h"

namespace {

class Page : public TWFpage {
 public:
  Page() : TWFpage("Page") {}
  void DeclareControls(TWFpage& target, bool) override {
    ClearControls();
    for (int row = 0; row < 10; ++row) {
      // Each row takes six ids: three buttons from id, two fields from id + 3 and the label at id
      // + 5. Row 9 starts at 154 and ends at 159.
      const int id = 100 + 6 * row;
      const double y = row;
      AddControls(target, 3, 1, 0, 0, y, 1, 1, "", UI_BUTTON | UI_CENTER | 1, id, "ID_BUTTON",
                  {"Pump", "Valve", "Heater"});
      AddControls(target, 2, 1, 0, 3, y, 1, 1, "", UI_EDIT | UI_RIGHT, id + 3, "ID_FIELD",
                  {"Speed", "Force"});
      AddControls(target, 1, 0, 0, 5, y, 1, 1, "", UI_LABEL | UI_LEFT, id + 5, "ID_TEXT", {"Temperature"});
    }
  }
  void Refresh(bool) override {
    // 105 + 6 * row is the label of that row: row 2 has id 117 and shows "22 °C". The text never
    // changes, which makes the refresh one without news.
    for (int row = 0; row < 10; ++row) GetWidget(105 + 6 * row).SetText("%d °C", 20 + row);
  }
  bool OnCommand(int, bool, int) override { return true; }
};

struct Panel : TWFpanel {
  void OnCommand(int, int, bool) override {}
};

// Members are initialised in the order of their declaration and the constructor's body runs last,
// so the application exists before the page and the panel. Keep that order.
struct Bench {
  Bench() {
    app.dataFolder = DATA_FOLDER;
    UI_LoadFonts();
    UI_LoadSkinImages();
    panel.show();
    panel.ShowPage("Page");
    QCoreApplication::processEvents();
  }

  // A member only so that it runs before `application`: Qt reads the variable when QApplication is
  // constructed.
  const bool inMemory = qputenv("QT_QPA_PLATFORM", "offscreen");
  char name[6] = "bench";
  // QApplication keeps referring to the count and the arguments, so they are members declared
  // before it and live as long.
  char* arguments[2] = {name, nullptr};
  int count = 1;
  QApplication application{count, arguments};
  TWFapp app;
  Page page;
  Panel panel;
};
// Built by the first benchmark that asks for it and never deleted, so no Qt object is destroyed
// during the program's exit.
Bench& TheBench() {
  static Bench& bench = *new Bench;
  return bench;
}

void ShowPage(benchmark::State& state) {
  Panel& panel = TheBench().panel;
  for (auto _ : state) {
    panel.ShowPage("Page");
    // Handles the posted repaints, so that drawing counts as part of showing.
    QCoreApplication::processEvents();
  }
}
BENCHMARK(ShowPage)->Unit(benchmark::kMillisecond);

void RefreshUnchanged(benchmark::State& state) {
  Panel& panel = TheBench().panel;
  // No events are processed here, so a repaint that is merely posted would not be in this figure.
  for (auto _ : state) panel.RefreshPages(panel, true);
}
BENCHMARK(RefreshUnchanged)->Unit(benchmark::kMicrosecond);

void PressAndRelease(benchmark::State& state) {
  Panel& panel = TheBench().panel;
  const QPointF at(50, 30);
  for (auto _ : state) {
    for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
      QMouseEvent event(type, at, at, Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
      QCoreApplication::sendEvent(&panel, &event);
      QCoreApplication::processEvents();
    }
  }
}
BENCHMARK(PressAndRelease)->Unit(benchmark::kMillisecond);

}  // namespace
