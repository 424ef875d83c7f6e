// What the panel is drawn with, on a surface of 800 x 600: frames, texts, shadows, and the blur behind a
// message box. Drawing a text has Qt's own way beside it.

#include <benchmark/benchmark.h>

#include <QImage>
#include <QPainter>

#include "built_skin.h"
#include "frameworklib/ui/drawing/blur.h"
#include "frameworklib/ui/drawing/dc.h"
#include "frameworklib/ui/drawing/skin.h"
#include "timings.h"

namespace {

constexpr const char* caption = "Pressure 1234";

TWFdc& Surface() {
  static TWFdc dc(800, 600);
  dc.SelectStyleFont(0);
  return dc;
}

void Frame(benchmark::State& state) {
  TWFdc& dc = Surface();
  for (auto _ : state) dc.DrawButtonImage(10, 10, 99, 59, 0, 1);
}
BENCHMARK(Frame);

void Text(benchmark::State& state) {
  TWFdc& dc = Surface();
  for (auto _ : state) dc.DrawTextBox(caption, 10, 10, 200, 30, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
}
BENCHMARK(Text);

void TextByQt(benchmark::State& state) {
  TWFdc& dc = Surface();
  for (auto _ : state) {
    QPainter painter(&dc.Picture());
    painter.setFont(*dc.Font());
    painter.drawText(QRect(10, 10, 200, 30), Qt::AlignCenter | Qt::TextSingleLine, caption);
  }
}
BENCHMARK(TextByQt);

void TextExtent(benchmark::State& state) {
  const TWFdc& dc = Surface();
  // More texts than a surface remembers.
  const std::string texts[] = {std::string(caption) + "1", std::string(caption) + "2",
                               std::string(caption) + "3"};
  std::size_t next = 0;
  for (auto _ : state) benchmark::DoNotOptimize(dc.GetTextExtent(texts[next++ % std::size(texts)]));
}
BENCHMARK(TextExtent);

void Shadow(benchmark::State& state) {
  TWFdc& dc = Surface();
  for (auto _ : state) dc.DrawShadow(100, 100, 400, 300, 5, 135, 128);
}
BENCHMARK(Shadow);

void ShadowOfAPicture(benchmark::State& state) {
  TWFdc& dc = Surface();
  const TWFimage face = UI_Skin()->buttons[0][1];
  for (auto _ : state) dc.DrawBitmapShadow(100, 100, face, 10, 135, TWFdc::fromAlpha);
}
BENCHMARK(ShadowOfAPicture);

void BlurScreen(benchmark::State& state) {
  QImage& picture = Surface().Picture();
  for (auto _ : state) {
    for (int channel = 0; channel < 3; ++channel) {
      std::uint8_t* bytes = picture.bits() + channel;
      UI_BlurChannel(bytes, bytes, 0, 0, picture.width(), picture.height(), 5, 0);
    }
  }
}
BENCHMARK(BlurScreen)->Unit(benchmark::kMillisecond);

void LoadSkin(benchmark::State& state) {
  for (auto _ : state) UI_LoadSkinImages();
}
BENCHMARK(LoadSkin)->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char** argv) {
  const BuiltSkin skin;
  const Timings times(argc, argv);
  ReportRatio("drawing a text", times.Us("Text"), "Qt", times.Us("TextByQt"), "us");
  Report("the frame of a button", times.Us("Frame"), "us");
  Report("blurring the screen", times.Ms("BlurScreen"), "ms");
}
