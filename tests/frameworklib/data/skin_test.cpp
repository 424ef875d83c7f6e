/*
 * Checks the pictures of the skins, both as PNG files on disk and as freshly drawn images. The
 * fixture sets up a QGuiApplication without a screen and a TWFapp whose data folder is the
 * compiled-in DATA_FOLDER. Two tests walk the table from Pictures(): one compares it with the
 * sizes of the files, the other draws the stretched entries and compares their rows and columns.
 * The rest load a picture in a given colour and look at one pixel, or ask Symbols for a shape it
 * does not have.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QGuiApplication>
#include <QImageReader>
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <set>
#include <string>

#include "frameworklib/core/app.h"
#include "frameworklib/data/skin/pictures.h"
#include "frameworklib/ui/drawing/image.h"

namespace {

class SkinTest : public testing::Test {
 protected:
  SkinTest() {
    // QGuiApplication keeps referring to the count and the arguments, so both must outlive it.
    static int count = 1;
    static char name[] = "skin_test";
    static char* arguments[] = {name, nullptr};
    // Has to come before the application is constructed, which is when Qt picks its platform.
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    application_ = std::make_unique<QGuiApplication>(count, arguments);
    app_.dataFolder = DATA_FOLDER;
  }

  /// The picture in a colour "AARRGGBB", as the program asks for it.
  [[nodiscard]] static QImage Recoloured(const std::string& name, const std::string& colour) {
    return *UI_LoadImage(name + "#" + colour, {.cached = false});
  }

 private:
  std::unique_ptr<QGuiApplication> application_;
  TWFapp app_;
};

TEST_F(SkinTest, TheBuildWritesEveryPictureInItsSize) {
  for (const std::string skin : {"Default", "Modern"}) {
    std::set<std::string_view> names;
    for (const Picture& picture : Pictures()) {
      // The set starts afresh for each skin, so only a name repeated within the table counts as a
      // duplicate.
      EXPECT_TRUE(names.insert(picture.name).second) << picture.name << " stands in the table twice";
      const std::string file = DATA_FOLDER "/Skins/" + skin + "/" + std::string(picture.name) + ".png";
      // A file that cannot be read gives an invalid size, so a picture that was not written fails
      // here too.
      EXPECT_EQ(QImageReader(QString::fromStdString(file)).size(), QSize(picture.width, picture.height))
          << file;
    }
  }
}

// The program draws the outer pixels as they are and stretches what lies between. A frame 20 pixels high is
// only its borders, one of 30 has little more.
TEST_F(SkinTest, FramesHaveNoSeamInAnySize) {
  const Symbols symbols;
  for (const Picture& picture : Pictures()) {
    if (!picture.stretched) continue;
    for (const Palette& colours : {defaultPalette, modernPalette}) {
      const QImage frame = Draw(picture, colours, symbols);
      // With a border of 10, a picture 30 high has its bottom at 20: rows 10 to 20 must equal row
      // 9, the last of the upper border. Row 20 already belongs to the lower one.
      const int right = frame.width() - frameBorder;
      const int bottom = frame.height() - frameBorder;
      const QImage row = frame.copy(0, frameBorder - 1, frame.width(), 1);
      for (int y = frameBorder; y <= bottom; ++y) {
        EXPECT_EQ(frame.copy(0, y, frame.width(), 1), row) << picture.name << ", row " << y;
      }
      const QImage column = frame.copy(frameBorder - 1, 0, 1, frame.height());
      for (int x = frameBorder; x <= right; ++x) {
        EXPECT_EQ(frame.copy(x, 0, 1, frame.height()), column) << picture.name << ", column " << x;
      }
    }
  }
}

// Each ink must come out as a grey of its own, at about nine tenths of the value asked for: 255
// gives 229, 192 gives 172.
TEST_F(SkinTest, InksWithoutColourStayApart) {
  const struct {
    const char* ink;
    int grey;
  } inks[] = {{"FFFFFFFF", 229}, {"FFC0C0C0", 172}, {"FFA0A0A0", 143}, {"FF404040", 57}};
  for (const auto& [ink, grey] : inks) {
    const QImage drop = Recoloured("Icon_InkDrop", ink);
    EXPECT_EQ(drop.pixel(drop.width() * 3 / 4, drop.height() * 2 / 3), qRgb(grey, grey, grey)) << ink;
  }
}

TEST_F(SkinTest, LampsTakeTheirColourPure) {
  for (const char* name : {"TWF/Led_Round", "TWF/Button_led", "TWF/Button_vled"}) {
    for (const char* colour : {"FF00FF00", "FFFF0000", "FFFFFF00", "FF0000FF"}) {
      const QImage lampPicture = Recoloured(name, colour);
      // QColor reads eight digits as AARRGGBB, the order the loader's suffix has, so the alpha
      // value is compared as well.
      EXPECT_EQ(lampPicture.pixelColor(lampPicture.rect().center()), QColor(QString("#") + colour)) << name;
    }
  }
}

TEST_F(SkinTest, AnUnknownSymbolIsNamed) {
  try {
    (void)Symbols().Shape("no-such-symbol", {10, 10});
    // Reached only when Shape returned instead of throwing.
    FAIL();
  } catch (const std::exception& error) {
    EXPECT_THAT(error.what(), testing::HasSubstr("no-such-symbol"));
  }
}

}  // namespace
