// What a page costs: 60 controls, each with a face, a lamp, a caption and its own copy to the screen, in less
// than 16 ms; and the primitives that they are drawn with.

#include <benchmark/benchmark.h>

#include <QApplication>
#include <QImage>
#include <QPainter>
#include <filesystem>
#include <string>
#include <string_view>

#include "frameworklib/ui/blur.h"
#include "frameworklib/ui/dc.h"
#include "frameworklib/ui/style.h"

namespace {

constexpr int designWidth = 800, designHeight = 600;
constexpr int cellWidth = 99, cellHeight = 59;

struct Panel {
  Panel() { background.FillRectAlpha(0, 0, designWidth, designHeight, 220, 225, 230, 255); }

  /// A picture with soft corners, as a skin holds it.
  static TWFimage Face(int width, int height) {
    QImage picture(width, height, QImage::Format_ARGB32_Premultiplied);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(QColor(250, 250, 250));
    painter.drawRoundedRect(QRectF(1.5, 1.5, width - 3, height - 3), 8, 8);
    painter.end();
    return std::make_shared<const QImage>(picture);
  }

  TWFdc background{designWidth, designHeight};
  TWFdc composition{designWidth, designHeight};
  QImage presented{designWidth, designHeight, QImage::Format_RGB32};
  TWFimage button = Face(60, 60), lamp = Face(13, 13);
  TWFfont font = UI_MakeFont("Liberation Sans", 16);
};
Panel& ThePanel() {
  static const bool inMemory = qputenv("QT_QPA_PLATFORM", "offscreen");
  static int count = inMemory;
  static char name[] = "bench";
  static char* arguments[] = {name, nullptr};
  static const QApplication application(count, arguments);
  static Panel panel;
  return panel;
}

void PageOf60Controls(benchmark::State& state) {
  Panel& panel = ThePanel();
  TWFdc& dc = panel.composition;
  dc.SelectFont(panel.font);
  int counter = 0;
  for (auto _ : state) {
    for (int i = 0; i < 60; ++i) {
      const int x = i % 8 * cellWidth, y = i / 8 * cellHeight;
      dc.CopyRect(panel.background, x, y, cellWidth, cellHeight);
      dc.DrawFrameImage(x, y, cellWidth, cellHeight, panel.button, 255);
      dc.DrawBitmap(x + 6, y + 6, panel.lamp, 255);
      dc.DrawTextBox("Pressure " + std::to_string(++counter), x, y, cellWidth, cellHeight,
                     DT_CENTER | DT_VCENTER | DT_SINGLELINE);
      QPainter(&panel.presented).drawImage(x, y, dc.Picture(), x, y, cellWidth, cellHeight);
    }
  }
}
BENCHMARK(PageOf60Controls)->Unit(benchmark::kMillisecond);

void Frame(benchmark::State& state) {
  Panel& panel = ThePanel();
  for (auto _ : state) panel.composition.DrawFrameImage(10, 10, cellWidth, cellHeight, panel.button, 255);
}
BENCHMARK(Frame);

void Text(benchmark::State& state) {
  Panel& panel = ThePanel();
  panel.composition.SelectFont(panel.font);
  for (auto _ : state) {
    panel.composition.DrawTextBox("Pressure 1234", 10, 10, 200, 30, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
  }
}
BENCHMARK(Text);

void TextExtent(benchmark::State& state) {
  Panel& panel = ThePanel();
  panel.composition.SelectFont(panel.font);
  for (auto _ : state) benchmark::DoNotOptimize(panel.composition.GetTextExtent("Pressure 1234"));
}
BENCHMARK(TextExtent);

void TextByQt(benchmark::State& state) {
  Panel& panel = ThePanel();
  for (auto _ : state) {
    QPainter painter(&panel.composition.Picture());
    painter.setFont(*panel.font);
    painter.drawText(QRect(10, 10, 200, 30), Qt::AlignCenter | Qt::TextSingleLine, "Pressure 1234");
  }
}
BENCHMARK(TextByQt);

void Shadow(benchmark::State& state) {
  for (auto _ : state) ThePanel().composition.DrawShadow(100, 100, 400, 300, 5, 135, 128);
}
BENCHMARK(Shadow);

void BitmapShadow(benchmark::State& state) {
  Panel& panel = ThePanel();
  const TWFimage face = Panel::Face(cellWidth, cellHeight);
  for (auto _ : state) panel.composition.DrawBitmapShadow(100, 100, face, 10, 135, TWFdc::fromAlpha);
}
BENCHMARK(BitmapShadow);

/// The whole screen behind a message box.
void BlurScreen(benchmark::State& state) {
  QImage& picture = ThePanel().composition.Picture();
  for (auto _ : state) {
    for (int channel = 0; channel < 3; ++channel) {
      UI_BlurChannel(picture.bits() + channel, picture.bits() + channel, 0, 0, designWidth, designHeight, 5,
                     0);
    }
  }
}
BENCHMARK(BlurScreen)->Unit(benchmark::kMillisecond);

}  // namespace
