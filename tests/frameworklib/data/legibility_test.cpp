// What an operator can read, measured in the pixels that widgets draw with the real skins.
#include <gtest/gtest.h>

#include <QImage>
#include <algorithm>
#include <cmath>
#include <functional>
#include <string>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/offscreen_application.h"
#include "frameworklib/ui/panel/panel.h"

namespace {

// Combined with a style by OR to pick the colour of its lamp.
constexpr std::uint32_t green = 1, grey = 5;

/// Not the program's own formula, which is under test.
double Luminance(const QColor& colour) {
  // Undoes the sRGB curve, which is a straight line near black, because the weights below apply to
  // linear light.
  const auto linear = [](double v) { return v <= 0.04045 ? v / 12.92 : std::pow((v + 0.055) / 1.055, 2.4); };
  return 0.2126 * linear(colour.redF()) + 0.7152 * linear(colour.greenF()) + 0.0722 * linear(colour.blueF());
}

// The order of the colours does not matter, since the ratio or its inverse is taken, whichever is
// above 1. Equal colours give 1; black and white give 1.05 / 0.05 = 21.
double Contrast(const QColor& a, const QColor& b) {
  const double ratio = (Luminance(a) + 0.05) / (Luminance(b) + 0.05);
  return std::max(ratio, 1 / ratio);
}

/// The pixels in which two pictures differ.
struct Difference {
  // Both pictures must have the same size, since the loops follow the first one only.
  Difference(const QImage& with, const QImage& without) {
    for (int y = 0; y < with.height(); ++y) {
      for (int x = 0; x < with.width(); ++x) {
        const QColor colour = with.pixelColor(x, y), ground = without.pixelColor(x, y);
        if (colour == ground) continue;
        area |= QRect(x, y, 1, 1);
        contrast = std::max(contrast, Contrast(colour, ground));
        if (Luminance(colour) < Luminance(darkest)) darkest = colour;
        if (Luminance(colour) > Luminance(lightest)) lightest = colour;
        darker += Luminance(colour) < Luminance(ground);
      }
    }
  }

  QRect area;
  double contrast = 1;  ///< the highest
  // The extremes start at the opposite ends so that differing pixels can replace them. If nothing
  // differs, the contrast stays 1 and the area empty, so a check for a minimum contrast fails when
  // a caption was not drawn at all.
  QColor darkest = Qt::white, lightest = Qt::black;
  int darker = 0;
};

// One widget to draw. The set function runs after the widget is created and before it is drawn, so
// it can change state, colour or text.
struct Sample {
  std::uint32_t style;
  std::function<void(TWFwidget&)> set = [](TWFwidget&) {};
  QSize size = {150, 59};
  const char* icon = "";
};

void On(TWFwidget& widget) {
  widget.SetState(1);
}
void Off(TWFwidget& widget) {
  widget.SetState(0);
}
void Disabled(TWFwidget& widget) {
  widget.Enable(false);
}
auto Coloured(int red, int green, int blue) {
  return [=](TWFwidget& widget) { widget.SetTextColor(red, green, blue); };
}

// Draws single widgets on a real panel and hands back their pixels. Each test runs once per skin,
// whose name is the test parameter. Tests mostly draw a widget twice with one thing changed and
// measure the Difference, which isolates a caption, an icon or a lamp from its ground.
class LegibilityTest : public testing::TestWithParam<const char*> {
 protected:
  LegibilityTest() {
    app_.dataFolder = DATA_FOLDER;
    UI_SelectSkin(GetParam());
    UI_LoadFonts();
    UI_LoadSkinImages();
    panel_.SetBackground(nullptr);
  }

  /// The page is shaded: this is its dark end.
  static constexpr QPoint place{100, 520};

  [[nodiscard]] QImage Drawn(const Sample& sample, const std::string& caption = "") {
    constexpr auto px = TWFwnd::InPixels;
    // All samples share one place on one panel, so the ground is restored first; otherwise the
    // previous sample could show up in the next picture.
    panel_.RestoreBackground(0, 0, 0, 0);
    TWFwidget& widget =
        panel_.NewWidget({1, sample.style, px(place.x()), px(place.y()), px(sample.size.width()),
                          px(sample.size.height()), sample.icon, "", caption});
    sample.set(widget);
    widget.Draw();
    return panel_.Composition().Picture().copy({place, sample.size});
  }
  // Both pictures share style, state and size, so only the pixels of the caption differ.
  [[nodiscard]] Difference Caption(const Sample& sample, const std::string& caption = "HELD") {
    return {Drawn(sample, caption), Drawn(sample)};
  }
  // Drawn without a caption, so the centre shows the widget's own surface or its lamp.
  [[nodiscard]] QColor Middle(const Sample& sample) {
    const QImage picture = Drawn(sample);
    return picture.pixelColor(picture.rect().center());
  }

 private:
  class Panel : public TWFpanel {
    void OnCommand(const TWFcommand&) override {}
  };

  // Members are built in this order and destroyed in reverse, so the application exists before the
  // panel and outlives it.
  const OffscreenApplication application_;
  TWFapp app_;
  Panel panel_;
};

INSTANTIATE_TEST_SUITE_P(Skins, LegibilityTest, testing::Values("Default", "Modern"));

TEST_P(LegibilityTest, TextsStandOffTheirGround) {
  // Usable states need a contrast of 4.5, disabled ones only 3. Each of the ten states is tried on
  // each of the five styles below.
  const struct {
    const char* what;
    std::function<void(TWFwidget&)> set;
    double least;
  } states[] = {
      {"plain", Off, 4.5},
      {"on", On, 4.5},
      {"pressed", [](TWFwidget& w) { w.busyLook = 1; }, 4.5},
      {"busy", [](TWFwidget& w) { w.busyLook = 2; }, 4.5},
      {"red", Coloured(255, 0, 0), 4.5},
      {"blue", Coloured(0, 0, 255), 4.5},
      {"yellow", Coloured(255, 255, 0), 4.5},
      {"blue and on", [](TWFwidget& w) { On(w), w.SetTextColor(0, 0, 255); }, 4.5},
      {"disabled", Disabled, 3},
      {"disabled and on", [](TWFwidget& w) { On(w), Disabled(w); }, 3},
  };
  for (const std::uint32_t kind :
       {UI_LABEL, UI_BUTTON, UI_BUTTON | UI_ALTERNATE_SKIN | green, UI_EDIT, UI_LED}) {
    for (const auto& [what, set, least] : states) {
      EXPECT_GE(Caption({kind, set}).contrast, least) << what << ", style " << std::hex << kind;
    }
  }
  const Sample locked{UI_BUTTON, Disabled, {99, 59}, "Icon_Settings"};
  // The second picture is the same locked button without its icon, which leaves the icon alone to
  // be measured.
  EXPECT_GE(Difference(Drawn(locked), Drawn({UI_BUTTON, Disabled, locked.size})).contrast, 3) << "an icon";
}

TEST_P(LegibilityTest, YellowStaysYellowInADarkOutline) {
  const Difference text = Caption({UI_SHADOW | UI_LEFT_FIT | UI_FONT_HUGE, Coloured(255, 255, 0)});
  // The lightest pixel has to be pure yellow, so neither the outline nor an adjustment for
  // contrast may tint the letters; the darkest one belongs to the outline.
  EXPECT_EQ(text.lightest, QColor(Qt::yellow));
  EXPECT_GE(Contrast(text.lightest, text.darkest), 4.5);
  EXPECT_GE(text.contrast, 4.5) << "the outline on the ground";
}

TEST_P(LegibilityTest, ShadowAddsNothingDarkToDarkText) {
  // Counts the pixels darker than the ground, with and without the shadow.
  EXPECT_LE(Caption({UI_CENTER | UI_SHADOW}).darker, Caption({UI_CENTER}).darker);
}

TEST_P(LegibilityTest, LockedFieldKeepsABlackValue) {
  const auto value = [](bool enabled, const char* text) {
    return [=](TWFwidget& field) { field.Enable(enabled), field.ShowText(text); };
  };
  // A field can be locked in two ways here: by being disabled, or by a level while still enabled.
  // Both must show the value in full black.
  for (const auto& [style, enabled] : {std::pair{UI_EDIT, false}, {UI_EDIT | UI_LEVEL(3), true}}) {
    const Difference text(Drawn({style, value(enabled, "1414")}), Drawn({style, value(enabled, "")}));
    EXPECT_EQ(text.darkest, QColor(Qt::black));
    EXPECT_GE(text.contrast, 7);
  }
}

TEST_P(LegibilityTest, ButtonsStandOffThePageAndShowThatTheyAreOnWithoutColour) {
  const QColor page = Middle({UI_LABEL});
  for (const std::uint32_t style : {UI_BUTTON, UI_BUTTON | UI_ALTERNATE_SKIN | green}) {
    const QColor off = Middle({style}), on = Middle({style, On});
    // The surface alone may be as faint as 2, because the edge measured next has to reach 4.5.
    EXPECT_GE(Contrast(off, page), 2);
    EXPECT_GE(Contrast(Difference(Drawn({style}), Drawn({UI_LABEL})).darkest, page), 4.5) << "its edge";
    EXPECT_GE(Contrast(on, page), 3);
    // Contrast depends on luminance alone, so a mere change of hue between off and on would not
    // pass.
    EXPECT_GE(Contrast(on, off), 7);
    EXPECT_EQ(UI_RGB(on.red(), on.green(), on.blue()), UI_Skin()->accent);
    EXPECT_GE(Contrast(Middle({style, [](TWFwidget& w) { On(w), Disabled(w); }}), Middle({style, Disabled})),
              3)
        << "a unit that runs and may not be stopped";
  }

  for (const char* icon : {"Icon_Play", "Icon_InkDrop#FF404040[20,28]"}) {
    const Sample with{UI_BUTTON | green, On, {99, 59}, icon}, without{with.style, On, with.size};
    EXPECT_GE(Difference(Drawn(with), Drawn(without)).contrast, 4.5) << icon;
  }
}

TEST_P(LegibilityTest, LampsAreLargeAndGreyOnesLight) {
  // Both buttons are on and differ only in the lamp style, so the area is the lamp itself.
  const QRect lamp = Difference(Drawn({UI_BUTTON | green, On}), Drawn({UI_BUTTON, On})).area;
  EXPECT_GE(lamp.width(), 24);
  EXPECT_GE(lamp.height(), 12);
  // Middle reads the centre pixel, so each size has to put the lamp there.
  for (const auto& [style, size] : {std::pair{UI_LED, QSize(17, 17)}, {UI_LABEL, QSize(36, 23)}}) {
    EXPECT_GE(Contrast(Middle({style | grey, On, size}), Middle({style | grey, Off, size})), 3) << style;
  }
}

// The buttons of nine units side by side.
TEST_P(LegibilityTest, CaptionsGiveWayAndAreNeverCut) {
  // Gives the size of the box around the caption's pixels. Equal sizes at different widths serve
  // as evidence that the same font and line breaks were chosen.
  const auto drawn = [&](std::uint32_t font, const char* caption, int width, int height = 76) {
    return Caption({UI_BUTTON | font, Off, {width, height}}, caption).area.size();
  };
  EXPECT_GE(drawn(UI_FONT_DEFAULT, "H", 346).height(), 11) << "pixels of a capital";
  // At 346 pixels the caption has room to spare, so it shows the smaller font's natural size. The
  // narrow button must match it, which means it stepped down from medium to small.
  EXPECT_EQ(drawn(UI_FONT_MEDIUM, "Extraction", 86), drawn(UI_FONT_SMALL, "Extraction", 346));
  EXPECT_EQ(drawn(UI_FONT_DEFAULT, "Recirculation", 86), drawn(UI_FONT_TINY, "Recirculation", 346));
  // The space becomes a line break when the caption is too wide; the expected text spells out that
  // break with a bar.
  EXPECT_EQ(drawn(UI_FONT_MEDIUM, "Pressure roll 45.0°", 86),
            drawn(UI_FONT_SMALL, "<Pressure|roll 45.0°>", 346));
  EXPECT_EQ(drawn(UI_FONT_DEFAULT, "Apply", 86, 23), drawn(UI_FONT_DEFAULT, "Apply", 346)) << "a low button";

  // Of a word that fits in no font, dots are the last thing.
  const Sample narrow{UI_BUTTON, Off, {60, 76}};
  const QImage cut = Drawn(narrow, "HHHHHHHHHHHH"), empty = Drawn(narrow);
  // A strip of the last four columns of the text: if it ends at column 50, columns 47 to 50. Ink
  // at most 3 pixels high there means a dot, whereas a letter H would stand much taller.
  const QRect end(Difference(cut, empty).area.right() - 3, 0, 4, cut.height());
  EXPECT_LE(Difference(cut.copy(end), empty.copy(end)).area.height(), 3);
}

}  // namespace
