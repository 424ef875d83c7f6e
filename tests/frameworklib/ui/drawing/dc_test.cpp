/*
 * Draws with the device context into an off-screen picture and reads single pixels back to judge
 * the result. The fixture starts from opaque white, so ink is whatever is no longer white, and
 * tests that draw several times paint the ground white again in between. Tests of fonts and skins
 * write files under a temporary folder that relative paths such as Skins/Default lead into, then
 * load them and look at the fonts or pictures that come out. Loading has to follow the writing,
 * since a changed table takes effect with the next load.
 */
#include "frameworklib/ui/drawing/dc.h"

#include <gtest/gtest.h>

#include <QFont>
#include <QFontDatabase>
#include <QFontMetrics>
#include <QImage>
#include <filesystem>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "frameworklib/ui/controls/style.h"
#include "frameworklib/ui/drawing/blur.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/offscreen_application.h"
#include "platform/settings.h"
#include "support/host/temporary_folder.h"

namespace {

class DrawingTest : public testing::Test {
 protected:
  // Runs after all members are built, so dc_ can be used here although it is declared last. The
  // ground is opaque because a transparent pixel would count as ink in Inked().
  DrawingTest() { dc_.FillRectAlpha(0, 0, 200, 100, 255, 255, 255, 255); }

  // Gives a picture of one colour behind a shared pointer to const, the form in which the drawing
  // calls take pictures. A colour with alpha below 255 makes a translucent picture.
  static TWFimage Plain(const QColor& colour, int width, int height) {
    QImage picture(width, height, QImage::Format_ARGB32_Premultiplied);
    picture.fill(colour);
    return std::make_shared<const QImage>(picture);
  }
  [[nodiscard]] QColor At(int x, int y) { return dc_.Picture().pixelColor(x, y); }
  /// The smallest rectangle around everything that is not white.
  [[nodiscard]] QRect Inked() {
    // Starts as a null rectangle, which vanishes when it is united with another, so an untouched
    // picture gives an empty result. The comparison includes alpha: a cleared, transparent pixel
    // is ink too.
    QRect inked;
    for (int y = 0; y < 100; ++y) {
      for (int x = 0; x < 200; ++x) {
        if (At(x, y) != QColor(Qt::white)) inked |= QRect(x, y, 1, 1);
      }
    }
    return inked;
  }

  // Declared first so that the application exists before dc_ is built and is destroyed after it;
  // members are torn down in reverse order.
  const OffscreenApplication application_;
  const TemporaryFolder folder_;
  TWFdc dc_{200, 100};
};

// Black with alpha 128 over white leaves 255 * (1 - 128/255) = 127. Drawn with a further 128 of
// 255 its weight falls to about a quarter, which leaves 191.
TEST_F(DrawingTest, BlendsOrCopiesPictures) {
  const TWFimage half = Plain(QColor(0, 0, 0, 128), 10, 10);
  dc_.DrawBitmap(0, 0, half, 255);
  dc_.DrawBitmap(20, 0, half, 128);
  // An alpha of -1 copies the pixels instead of blending them, so the picture's own alpha of 128
  // replaces the opaque ground. A null picture, as in the next call, draws nothing.
  dc_.DrawBitmap(40, 0, half, -1);
  dc_.DrawBitmap(60, 0, nullptr, 255);
  EXPECT_NEAR(At(5, 5).red(), 127, 1);
  EXPECT_NEAR(At(25, 5).red(), 191, 2);
  EXPECT_EQ(At(45, 5).alpha(), 128);
  EXPECT_EQ(At(65, 5), QColor(Qt::white));

  // Covers x 100 to 149 and y 0 to 29, so (149, 29) is the last red pixel and (150, 29) the first
  // white one.
  dc_.DrawBitmapStretched(100, 0, 50, 30, Plain(Qt::red, 2, 2), 255);
  EXPECT_EQ(At(149, 29), QColor(Qt::red));
  EXPECT_EQ(At(150, 29), QColor(Qt::white));
}

TEST_F(DrawingTest, FramesKeepTheirBordersInEverySize) {
  // Blue corners of 10 x 10, a red line round the picture's edge, green within.
  QImage picture(60, 60, QImage::Format_ARGB32_Premultiplied);
  picture.fill(Qt::green);
  for (int i = 0; i < 60; ++i) {
    for (const QPoint at : {QPoint(i, 0), QPoint(i, 59), QPoint(0, i), QPoint(59, i)}) {
      picture.setPixelColor(at, Qt::red);
    }
  }
  // One blue pixel diagonally inside each corner. It shows whether corners are copied unscaled,
  // because any scaling would move or mix it.
  for (const int x : {1, 58}) {
    for (const int y : {1, 58}) picture.setPixelColor(x, y, Qt::blue);
  }
  const TWFimage frame = std::make_shared<const QImage>(picture);

  // Smaller than the picture, equal to it and larger; then 15 high and 7 wide, where two corners
  // of 10 do not fit beside each other and have to be cut short.
  for (const QSize size : {QSize(40, 40), QSize(60, 60), QSize(150, 80), QSize(100, 15), QSize(7, 90)}) {
    // Clears to transparent rather than white, which is why the pixel to the right of the frame is
    // tested for alpha 0 at the end of the loop.
    dc_.Clear();
    dc_.DrawFrameImage(5, 5, size.width(), size.height(), frame, 255);
    // QRect counts its last pixel in: a width of 7 from x = 5 gives right() = 11. The loops below
    // therefore run up to and including right() and bottom().
    const QRect drawn(QPoint(5, 5), size);
    for (int x = drawn.left(); x <= drawn.right(); ++x) {
      ASSERT_EQ(At(x, drawn.top()), QColor(Qt::red)) << size.width();
      ASSERT_EQ(At(x, drawn.bottom()), QColor(Qt::red)) << size.width();
    }
    for (int y = drawn.top(); y <= drawn.bottom(); ++y) {
      ASSERT_EQ(At(drawn.left(), y), QColor(Qt::red)) << size.width();
      ASSERT_EQ(At(drawn.right(), y), QColor(Qt::red)) << size.width();
    }
    EXPECT_EQ(At(drawn.left() + 1, drawn.top() + 1), QColor(Qt::blue)) << size.width();
    EXPECT_EQ(At(drawn.right() - 1, drawn.bottom() - 1), QColor(Qt::blue)) << size.width();
    EXPECT_EQ(At(drawn.center().x(), drawn.center().y()), QColor(Qt::green)) << size.width();
    EXPECT_EQ(At(drawn.right() + 1, drawn.top()).alpha(), 0);
  }
}

TEST_F(DrawingTest, ShadowsLieBehindOrToTheRightAndDown) {
  // Paints the ground white before each shadow, so the centre of the ink belongs to this shadow
  // alone.
  const auto middle = [&](int direction) {
    dc_.FillRectAlpha(0, 0, 200, 100, 255, 255, 255, 255);
    dc_.DrawShadow(60, 40, 40, 20, 5, direction, 200);
    return Inked().center();
  };
  // Direction -1 puts the shadow straight behind. The rectangle spans x 60 to 99 and y 40 to 59,
  // whose centre QRect rounds to (79, 49); blurring may shift it by one pixel. Direction 135 moves
  // the same shadow by the distance 5 both to the right and down.
  const QPoint behind = middle(-1);
  EXPECT_LE((behind - QPoint(79, 49)).manhattanLength(), 1);
  EXPECT_EQ(middle(135) - behind, QPoint(5, 5));

  dc_.FillRectAlpha(0, 0, 200, 100, 255, 255, 255, 255);
  dc_.DrawBitmapShadow(60, 40, Plain(QColor(0, 0, 0, 255), 40, 20), 2, -1, TWFdc::fromBrightness);
  EXPECT_TRUE(Inked().isEmpty()) << "black has no brightness";
  // Needs no fresh ground, since the black picture has just been shown to leave none of its own
  // ink. Where the source is white, a shadow of strength 192 darkens the ground to 63.
  dc_.DrawBitmapShadow(60, 40, Plain(Qt::white, 40, 20), 2, -1, TWFdc::fromBrightness);
  EXPECT_EQ(At(79, 49).red(), 255 - 192);
}

TEST_F(DrawingTest, TextsLieInTheirRectangle) {
  dc_.SelectFont(UI_MakeFont("Liberation Sans", 20));
  const TWFsize size = dc_.GetTextExtent("Hxg");
  EXPECT_EQ(size.height, 20);
  constexpr unsigned line = DT_SINGLELINE;
  // The box spans x 20 to 180 and y 10 to 90. With a text height of 20 the bottom line starts at
  // 90 - 20 = 70 and the centred one at 50 - 10 = 40. The last case lacks DT_SINGLELINE, without
  // which DT_BOTTOM has no effect, so the text stays at the top.
  struct {
    unsigned format;
    int x, y;  ///< of the text's cell
  } const cases[] = {
      {line, 20, 10},
      {line | DT_RIGHT | DT_BOTTOM, 180 - size.width, 70},
      {line | DT_CENTER | DT_VCENTER, 100 - size.width / 2, 40},
      {DT_BOTTOM, 20, 10},
  };
  for (const auto& [format, x, y] : cases) {
    dc_.FillRectAlpha(0, 0, 200, 100, 255, 255, 255, 255);
    dc_.DrawTextBox("Hxg", 20, 10, 160, 80, format);
    // One pixel of slack on either side allows for glyphs that reach slightly over their cell. The
    // check of the width after it catches text that lies in the right place but was cut.
    EXPECT_TRUE(QRect(x, y, size.width, size.height).adjusted(-1, 0, 1, 0).contains(Inked())) << format;
    EXPECT_GE(Inked().width(), size.width - 4) << format;
  }

  const std::string longText = "A text that is longer than its place";
  // The box is 100 by 12 and the font 20 high, so the text overflows in both directions, with each
  // alignment and with an ellipsis.
  for (const unsigned format : {line, line | DT_CENTER, line | DT_END_ELLIPSIS}) {
    dc_.FillRectAlpha(0, 0, 200, 100, 255, 255, 255, 255);
    dc_.DrawTextBox(longText, 50, 30, 100, 12, format | DT_VCENTER);
    EXPECT_TRUE(QRect(50, 30, 100, 12).contains(Inked())) << "what does not fit is cut off";
  }

  dc_.FillRectAlpha(0, 0, 200, 100, 255, 255, 255, 255);
  // The line break in the format must not start a second line, which would make the ink taller
  // than 20. The %n arrives as an argument and is plain text, not a conversion.
  dc_.DrawTextF(0, 0, 200, 100, "%d %%\n%s", 5, "%n is data");
  EXPECT_LT(Inked().height(), 20) << "one line";
}

TEST_F(DrawingTest, ClippingSetsAndCuts) {
  dc_.SetClip(50, 20, 100, 60, TWFdc::set);
  // Takes x 90 to 109 out of the clip. Ink on both sides of the gap still spans the whole first
  // rectangle, so only the pixel at (100, 50) proves the cut.
  dc_.SetClip(90, 0, 20, 100, TWFdc::cut);
  dc_.FillRectAlpha(0, 0, 200, 100, 0, 0, 0, 255);
  EXPECT_EQ(Inked(), QRect(50, 20, 100, 60));
  EXPECT_EQ(At(100, 50), QColor(Qt::white));
  // Setting an empty rectangle lifts the clip altogether instead of hiding everything.
  dc_.SetClip(0, 0, 0, 0, TWFdc::set);
  dc_.FillRectAlpha(0, 0, 200, 100, 0, 0, 0, 255);
  EXPECT_EQ(At(100, 50), QColor(Qt::black));
}

TEST_F(DrawingTest, StyleFontsComeFromTheSkinsTable) {
  // Mixes line endings and spoils some entries: TINY has no size and gets no font, huge is not
  // matched in lower case, and MEDIUM has a size that is no number and still gets a readable one.
  folder_.write("Skins/Default/Fonts.txt",
                "DEFAULT,Liberation Sans,15\r\nBIG,Liberation Sans,32\nTINY,Liberation Sans,\n"
                "huge,Liberation Sans,40\n\nMEDIUM,Liberation Sans,x\nSMALL,Liberation Sans,16");
  UI_LoadFonts();
  // Adds style bits that have nothing to do with fonts, so the lookup has to pick out the font
  // bits. A style without a font gives 0.
  const auto height = [](std::uint32_t style) {
    const TWFfont font = UI_StyleFont(style | UI_RIGHT | UI_BUTTON);
    return font ? QFontMetrics(*font).height() : 0;
  };
  EXPECT_EQ(height(UI_FONT_DEFAULT), 15);
  EXPECT_NEAR(height(UI_FONT_BIG), 32, 1);
  EXPECT_EQ(height(UI_FONT_SMALL), 16);
  EXPECT_EQ(height(UI_FONT_TINY), 0);
  EXPECT_EQ(height(UI_FONT_HUGE), 0);
  EXPECT_GT(height(UI_FONT_MEDIUM), 10) << "a size that can be read";

  folder_.write("Skins/Modern/Fonts.txt", "SMALL,Liberation Sans,20\n");
  UI_SelectSkin("Modern");
  UI_LoadFonts();
  EXPECT_EQ(height(UI_FONT_SMALL), 20);
  EXPECT_EQ(height(UI_FONT_DEFAULT), 15) << "fonts that the new table lacks stay";
}

TEST_F(DrawingTest, BlurChangesOneChannelOfARectangle) {
  QImage& picture = dc_.Picture();
  // Blurring in place an even picture has to leave it as it is, up to the corners, even with
  // radius 60, which is more than half the height. The offset of 1 selects the green byte of each
  // pixel.
  for (const int radius : {1, 2, 5, 10, 60}) {
    picture.fill(QColor(255, 77, 200));
    UI_BlurChannel(picture.bits() + 1, picture.bits() + 1, 0, 0, 200, 100, radius, 0);
    EXPECT_EQ(At(0, 0), QColor(255, 77, 200)) << radius;
    EXPECT_EQ(At(199, 99), QColor(255, 77, 200)) << radius;
  }

  // A line of 255 spreads as a Gaussian does: its height in the middle is 255 / (radius * sqrt(2 pi)).
  picture.fill(Qt::black);
  for (int y = 0; y < 100; ++y) picture.setPixelColor(100, y, Qt::white);
  // Shares its pixels with picture until picture.bits() below detaches them, so the blur reads the
  // sharp line while it writes the soft one.
  const QImage before = picture;
  // Works on the red bytes at offset 2, in rows 30 to 69 only. In the middle 255 / (5 * 2.507)
  // gives 20, and one radius aside that times exp(-0.5) gives 12. Green, and red in rows 29 and
  // 70, must stay 255.
  UI_BlurChannel(before.constBits() + 2, picture.bits() + 2, 60, 30, 80, 40, 5, 200);
  EXPECT_NEAR(At(100, 50).red(), 20, 2);
  EXPECT_NEAR(At(105, 50).red(), 12, 2);
  EXPECT_EQ(At(100, 50).green(), 255);
  EXPECT_EQ(At(100, 29).red(), 255);
  EXPECT_EQ(At(100, 70).red(), 255);
}

TEST_F(DrawingTest, ManyThreadsDrawAtOnceEachIntoItsOwn) {
  // Creates the folders, which QImage::save does not do by itself; the pictures could not be
  // stored without this file.
  folder_.write("Skins/Default/TWF/x", "");
  for (const char* name : {"Button1_enabled", "Icon", "Rect1_empty"}) {
    ASSERT_TRUE(Plain(Qt::darkCyan, 60, 60)->save(QString("Skins/Default/TWF/%1.png").arg(name)));
  }
  folder_.write("Skins/Default/Fonts.txt", "DEFAULT,Liberation Sans,15\n");
  UI_LoadSkinImages();
  UI_LoadFonts();

  const auto draw = [] {
    TWFdc dc(200, 100);
    for (int i = 0; i < 20; ++i) {
      dc.SelectStyleFont(UI_FONT_DEFAULT);
      dc.DrawShadow(10, 10, 99, 59, 5, 135, 128);
      // The width grows from 90 to 109, so each round asks for the frame in another size while
      // other threads ask for the same ones.
      dc.DrawButtonImage(10, 10, 90 + i, 59, 0, 1);
      dc.DrawRectImage(10, 10, 99, 59, 0, false);
      dc.DrawBitmap(20, 20, UI_LoadImage("TWF/Icon[20,20]"), 255);
      dc.DrawBitmapShadow(10, 10, dc.Copy(), 2, 135, TWFdc::fromBrightness);
      dc.DrawTextBox("Pressure", 10, 10, 99, 59, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
    }
    return dc.Copy();
  };
  // Has its full size before the threads start. Each thread writes through a reference to its own
  // element, which a growing vector would invalidate.
  std::vector<TWFimage> pictures(4);
  std::vector<std::thread> threads;
  for (TWFimage& picture : pictures) threads.emplace_back([&] { picture = draw(); });
  // Reloads the same skin and fonts while the threads draw. The content does not change, so the
  // pictures may not depend on the moment of a reload.
  for (int i = 0; i < 5; ++i) {
    UI_SelectSkin("Default");
    UI_LoadSkinImages();
    UI_LoadFonts();
  }
  // Joining comes first, as the pictures may be read only when their threads are done. They are
  // then compared with one drawn by this thread alone.
  for (std::thread& thread : threads) thread.join();
  for (const TWFimage& picture : pictures) EXPECT_EQ(*picture, *draw());
}

TEST_F(DrawingTest, LevelLinesAndOutlinesAreSharp) {
  // Turns pixels x 9 to 18 of a row into text. A question mark stands for any colour but black and
  // white, so a smoothed edge shows up in the comparison.
  const auto row = [&](int y) {
    std::string pixels;
    for (int x = 9; x < 19; ++x) pixels += At(x, y) == Qt::black ? '#' : At(x, y) == Qt::white ? '.' : '?';
    return pixels;
  };
  // Both ends belong to the line: from 10 to 16 makes 7 pixels.
  dc_.DrawLine({10, 10}, {16, 10}, {});
  EXPECT_EQ(row(10), ".#######..");
  EXPECT_EQ(Inked(), QRect(10, 10, 7, 1));
  dc_.DrawLine({10, 12}, {16, 12}, {.dotted = true});
  EXPECT_EQ(row(12), ".#.#.#.#..");
  dc_.DrawLine({10, 15}, {16, 15}, {.width = 2, .dotted = true});
  EXPECT_EQ(row(14) + row(15) + row(16),
            ".##..##..."
            ".##..##..."
            "..........");
  // Right and bottom lie outside the outline: 17 and 23 give x 10 to 16 and y 20 to 22, and row 23
  // stays empty.
  dc_.DrawOutline({10, 20, 17, 23}, {});
  EXPECT_EQ(row(20) + row(21) + row(22) + row(23),
            ".#######.."
            ".#.....#.."
            ".#######.."
            "..........");
}

TEST_F(DrawingTest, CurvesAreSmoothAndShapesStayInTheirRectangles) {
  const TWFpaint paint{.fill = UI_RGB(255, 0, 0), .outline = TWFpen{.colour = UI_RGB(0, 0, 255), .width = 2}};
  dc_.DrawEllipse({10, 10, 50, 50}, paint);
  dc_.DrawRoundRect({60, 10, 100, 50}, 7.5, paint);
  // Its right and bottom are less than its left and top, so nothing may appear. Any ink from it
  // would widen the rectangle tested next, which ends at x = 99.
  dc_.DrawEllipse({150, 50, 140, 40}, paint);
  EXPECT_EQ(Inked(), QRect(10, 10, 90, 40));
  for (const int left : {10, 60}) {
    EXPECT_EQ(At(left, 10), Qt::white);
    EXPECT_EQ(At(left + 20, 30), Qt::red);
    EXPECT_GT(At(left + 20, 10).blue() - At(left + 20, 10).red(), 200);
  }

  const TWFpoint peak[] = {{10, 90}, {40, 70}, {70, 90}};
  dc_.SetClip(0, 0, 60, 100, TWFdc::set);
  dc_.DrawPolyline(peak, {.width = 2});
  // Counts the smoothed pixels of a column. It looks at rows 60 to 99 only, below the shapes drawn
  // before. The clip ends at x = 59, so column 65 has none although the line runs on to 70.
  const auto greysAt = [&](int x) {
    int greys = 0;
    for (int y = 60; y < 100; ++y) greys += At(x, y) != Qt::black && At(x, y) != Qt::white;
    return greys;
  };
  EXPECT_GT(greysAt(25), 0);
  EXPECT_GT(greysAt(55), 0);
  EXPECT_EQ(greysAt(65), 0);
}

TEST_F(DrawingTest, TakesFontFilesOfTheSkinAndOfThePanelComputer) {
  const auto install = [&](const std::string& folder) {
    std::filesystem::create_directories(folder);
    std::filesystem::copy("/usr/share/fonts/truetype/liberation/LiberationMono-Regular.ttf", folder);
  };
  install("Fonts");
  // The folder Fonts is there, but without the setting panel_computer its files are not
  // registered. Id 0 is the first font that the process registers, so the test relies on no
  // earlier one.
  UI_LoadFonts();
  EXPECT_TRUE(QFontDatabase::applicationFontFamilies(0).isEmpty());
  const plat::SettingOverride panelComputer("panel_computer", "on");
  UI_LoadFonts();
  EXPECT_EQ(QFontDatabase::applicationFontFamilies(0), QStringList{"Liberation Mono"});

  // The family is known to Qt by now, yet the skin has no font file of its own, so the name is
  // refused and another family comes back. Once the file lies in the skin's folder, the same name
  // is taken.
  EXPECT_NE(UI_CreateSkinFont("Liberation Mono", 20, "", UI_SkinFontFiles())->family(), "Liberation Mono");
  install("Skins/Default/Fonts");
  const TWFfont font = UI_CreateSkinFont("Liberation Mono", 20, "Bold", UI_SkinFontFiles());
  EXPECT_EQ(font->family(), "Liberation Mono");
  EXPECT_EQ(font->pixelSize(), 20);
  EXPECT_TRUE(font->bold());
}

}  // namespace
