#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QGuiApplication>
#include <QImageReader>
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <set>
#include <string>

#include "frameworklib/data/skin/pictures.h"
#include "frameworklib/data/skin/preview.h"

namespace {

class SkinTest : public testing::Test {
 protected:
  SkinTest() {
    static int count = 1;
    static char name[] = "skin_test";
    static char* arguments[] = {name, nullptr};
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    application_ = std::make_unique<QGuiApplication>(count, arguments);
  }

  [[nodiscard]] static QImage Load(std::string_view name) {
    return Draw(*std::ranges::find(Pictures(), name, &Picture::name), defaultPalette, Symbols());
  }

 private:
  std::unique_ptr<QGuiApplication> application_;
};

TEST_F(SkinTest, TheBuildWritesEveryPictureInItsSize) {
  for (const std::string skin : {"Default", "Modern"}) {
    std::set<std::string_view> names;
    for (const Picture& picture : Pictures()) {
      EXPECT_TRUE(names.insert(picture.name).second) << picture.name << " stands in the table twice";
      const std::string file = SKINS_FOLDER "/" + skin + "/" + std::string(picture.name) + ".png";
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

TEST_F(SkinTest, InksWithoutColourStayApart) {
  const QImage drop = Load("Icon_InkDrop");
  const struct {
    QRgb ink;
    int grey;
  } inks[] = {{0xFFFFFFFF, 229}, {0xFFC0C0C0, 172}, {0xFFA0A0A0, 143}, {0xFF404040, 57}};
  for (const auto& [ink, grey] : inks) {
    const QRgb body = Recoloured(drop, ink).pixel(drop.width() * 3 / 4, drop.height() * 2 / 3);
    EXPECT_EQ(body, qRgb(grey, grey, grey)) << std::hex << ink;
  }
}

TEST_F(SkinTest, LampsTakeTheirColourPure) {
  for (const char* name : {"TWF/Led_Round", "TWF/Button_led", "TWF/Button_vled"}) {
    const QImage lampPicture = Load(name);
    for (const QRgb colour : {0xFF00FF00, 0xFFFF0000, 0xFFFFFF00, 0xFF0000FF}) {
      EXPECT_EQ(Recoloured(lampPicture, colour).pixel(lampPicture.rect().center()), colour) << name;
    }
  }
}

TEST_F(SkinTest, AnUnknownSymbolIsNamed) {
  try {
    (void)Symbols().Shape("no-such-symbol", {10, 10});
    FAIL();
  } catch (const std::exception& error) {
    EXPECT_THAT(error.what(), testing::HasSubstr("no-such-symbol"));
  }
}

}  // namespace
