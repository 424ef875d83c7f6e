// Showing a page of 60 controls, each with a face, a lamp and a caption, has to take less than 16 ms; and
// what the primitives cost that it is drawn with.

#include <benchmark/benchmark.h>

#include <QApplication>
#include <QImage>
#include <QPainter>
#include <string>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/blur.h"
#include "frameworklib/ui/dc.h"
#include "frameworklib/ui/page.h"
#include "frameworklib/ui/panel.h"
#include "frameworklib/ui/skin.h"
#include "frameworklib/ui/widget.h"

namespace {

constexpr int cellWidth = 99, cellHeight = 59;

class ControlsPage : public TWFpage {
 public:
  ControlsPage() : TWFpage("Controls") {}
  void DeclareControls(TWFpage& target, bool) override {
    ClearControls();
    for (int i = 0; i < 60; ++i) {
      AddControls(target, 1, 0, 0, i % 8, i / 8, 1, 1, "", UI_BUTTON | UI_CENTER | 1, 100 + i, "",
                  {"Pressure " + std::to_string(i)});
    }
  }
  void Refresh(bool) override {
    for (int i = 0; i < 60; ++i) GetWidget(100 + i).SetText("Pressure %d", i);
  }
};

/// Has the skin of the build.
class BenchPanel : public TWFpanel {
 public:
  BenchPanel() {
    UI_LoadFonts();
    UI_LoadSkinImages();
    show();
  }
  void OnCommand(int, int, bool) override {}
};

void ShowPageOf60Controls(benchmark::State& state) {
  TWFpanel& panel = *ThePanel;
  for (auto _ : state) {
    panel.ShowPage("Controls");
    panel.repaint();
  }
}
BENCHMARK(ShowPageOf60Controls)->Unit(benchmark::kMillisecond);

void RefreshWithoutChanges(benchmark::State& state) {
  TWFpanel& panel = *ThePanel;
  panel.ShowPage("Controls");
  for (auto _ : state) panel.RefreshPages(panel, false);
}
BENCHMARK(RefreshWithoutChanges);

void LoadSkin(benchmark::State& state) {
  for (auto _ : state) UI_LoadSkinImages();
}
BENCHMARK(LoadSkin)->Unit(benchmark::kMillisecond);

void Frame(benchmark::State& state) {
  TWFpanel& panel = *ThePanel;
  for (auto _ : state)
    panel.Composition().DrawFrameImage(10, 10, cellWidth, cellHeight, UI_Skin()->buttons[0][1], 255);
}
BENCHMARK(Frame);

void Text(benchmark::State& state) {
  TWFpanel& panel = *ThePanel;
  panel.Composition().SelectStyleFont(UI_FONT_DEFAULT);
  for (auto _ : state) {
    panel.Composition().DrawTextBox("Pressure 1234", 10, 10, 200, 30, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
  }
}
BENCHMARK(Text);

void TextExtent(benchmark::State& state) {
  TWFpanel& panel = *ThePanel;
  panel.Composition().SelectStyleFont(UI_FONT_DEFAULT);
  for (auto _ : state) benchmark::DoNotOptimize(panel.Composition().GetTextExtent("Pressure 1234"));
}
BENCHMARK(TextExtent);

void TextByQt(benchmark::State& state) {
  TWFpanel& panel = *ThePanel;
  for (auto _ : state) {
    QPainter painter(&panel.Composition().Picture());
    painter.setFont(*UI_StyleFont(UI_FONT_DEFAULT));
    painter.drawText(QRect(10, 10, 200, 30), Qt::AlignCenter | Qt::TextSingleLine, "Pressure 1234");
  }
}
BENCHMARK(TextByQt);

void Shadow(benchmark::State& state) {
  for (auto _ : state) ThePanel->Composition().DrawShadow(100, 100, 400, 300, 5, 135, 128);
}
BENCHMARK(Shadow);

void BitmapShadow(benchmark::State& state) {
  TWFpanel& panel = *ThePanel;
  const TWFimage face = UI_Skin()->buttons[0][1];
  for (auto _ : state) panel.Composition().DrawBitmapShadow(100, 100, face, 10, 135, TWFdc::fromAlpha);
}
BENCHMARK(BitmapShadow);

/// The whole screen behind a message box.
void BlurScreen(benchmark::State& state) {
  QImage& picture = ThePanel->Composition().Picture();
  for (auto _ : state) {
    for (int channel = 0; channel < 3; ++channel) {
      UI_BlurChannel(picture.bits() + channel, picture.bits() + channel, 0, 0, picture.width(),
                     picture.height(), 5, 0);
    }
  }
}
BENCHMARK(BlurScreen)->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char** argv) {
  qputenv("QT_QPA_PLATFORM", "offscreen");
  benchmark::Initialize(&argc, argv);
  const QApplication application(argc, argv);
  TWFapp app;
  app.dataFolder = DATA_FOLDER;
  ControlsPage page;
  BenchPanel panel;
  benchmark::RunSpecifiedBenchmarks();
}
