/*
 * Writes small pictures into a temporary folder, loads them by name and compares pixels. A name is
 * more than a file: it can carry a size in square brackets, a colour after #, and overlays after +
 * with their position in round brackets. Most tests switch the cache off; the one about skins uses
 * it to show that a picture is shared until another skin is loaded. The option optional decides
 * what a failed load gives: a null pointer with it, an empty picture without it.
 */
#include "frameworklib/ui/drawing/image.h"

#include <gtest/gtest.h>

#include <QImage>
#include <string>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/drawing/skin.h"
#include "support/host/temporary_folder.h"

namespace {

class ImageTest : public testing::Test {
 protected:
  // A failed ASSERT leaves only this function, not the test that called it, which runs on with the
  // failure recorded. The folder must exist already, and the ending of the path selects the file
  // format.
  static void Save(const std::string& path, const QColor& colour, int width, int height) {
    QImage picture(width, height, QImage::Format_ARGB32);
    picture.fill(colour);
    ASSERT_TRUE(picture.save(QString::fromStdString(path)));
  }
  static QColor At(const TWFimage& image, int x, int y) { return image->pixelColor(x, y); }

  const TemporaryFolder folder_;
};

TEST_F(ImageTest, NamesAskForSizeColourAndOverlays) {
  Save("wide.png", Qt::red, 100, 50);
  Save("small.png", Qt::blue, 5, 5);

  // Keeps the proportions: 100 x 50 shrinks to 40 x 20 and is centred, so rows 10 to 29 hold the
  // picture and those above and below are transparent.
  const TWFimage fitted = UI_LoadImage("wide[40,40]", {.cached = false});
  EXPECT_EQ(fitted->size(), QSize(40, 40));
  EXPECT_EQ(At(fitted, 20, 9).alpha(), 0);
  EXPECT_EQ(At(fitted, 0, 10), QColor(Qt::red));
  EXPECT_EQ(At(fitted, 39, 29), QColor(Qt::red));
  EXPECT_EQ(At(fitted, 20, 30).alpha(), 0);

  // The first overlay lies at (10, 5) and covers x 10 to 14 and y 5 to 9. The second has no
  // position and goes to the top left corner, shrunk to 2 x 2 and painted green. The result keeps
  // the size of the base picture.
  const TWFimage composed = UI_LoadImage("wide+small(10,5)+small[2,2]#0000FF00", {.cached = false});
  EXPECT_EQ(composed->size(), QSize(100, 50));
  EXPECT_EQ(At(composed, 1, 1), QColor(Qt::green));
  EXPECT_EQ(At(composed, 9, 5), QColor(Qt::red));
  EXPECT_EQ(At(composed, 10, 5), QColor(Qt::blue));
  EXPECT_EQ(At(composed, 14, 9), QColor(Qt::blue));
  EXPECT_EQ(At(composed, 15, 9), QColor(Qt::red));
}

TEST_F(ImageTest, ReadsEveryKindOfFile) {
  // The smallest grey picture, as other programs write it: header, one byte of picture, eight entries.
  using namespace std::string_literals;
  // Makes an entry of twelve bytes, with tag, type and value each given by its low byte.
  const auto entry = [](char tag, char type, char value) {
    return std::string{tag, '\x01', type, 0, 1, 0, 0, 0, value, 0, 0, 0};
  };
  // The suffix s keeps the zero bytes, at the first of which a plain literal would end when turned
  // into a string.
  folder_.write("scan.tif", "II*\0\x0a\0\0\0\x80\0\x08\0"s + entry(0, 3, 1) + entry(1, 3, 1) +
                                entry(2, 3, 8) + entry(3, 3, 1) + entry(6, 3, 1) + entry(17, 4, 8) +
                                entry(22, 3, 1) + entry(23, 4, 1) + "\0\0\0\0"s);
  Save("drawn.png", QColor(128, 128, 128), 1, 1);
  Save("photo.jpg", QColor(128, 128, 128), 1, 1);
  for (const char* name : {"drawn", "photo", "scan"}) {
    // With optional a file that cannot be read gives null, which the next line catches by name
    // before the pixel is read.
    const TWFimage image = UI_LoadImage(name, {.cached = false, .optional = true});
    ASSERT_NE(image, nullptr) << name;
    EXPECT_EQ(At(image, 0, 0), QColor(128, 128, 128)) << name;
  }
}

TEST_F(ImageTest, RecoloursByHueOrByShape) {
  // The colour that lamps are painted in, a darker shade of it, grey, and a soft edge.
  QImage picture(4, 1, QImage::Format_ARGB32);
  picture.setPixelColor(0, 0, QColor(255, 89, 0));
  picture.setPixelColor(1, 0, QColor(128, 45, 0));
  picture.setPixelColor(2, 0, QColor(100, 100, 100));
  picture.setPixelColor(3, 0, QColor(255, 255, 255, 128));
  ASSERT_TRUE(picture.save("lamp.png"));

  struct {
    const char* colour;
    std::array<QColor, 4> expected;
  } const cases[] = {
      {"#00FF0000", {Qt::red, Qt::red, Qt::red, QColor(255, 0, 0, 128)}},
      {"#FF00FF00", {Qt::green, QColor(0, 128, 0), QColor(200, 200, 200), QColor(255, 255, 255, 128)}},
      {"#80FF0000", {QColor(255, 0, 0, 128), QColor(128, 0, 0, 128), QColor(200, 200, 200, 128), {}}},
      {"#FFB0B0B0", {QColor(158, 158, 158), QColor(79, 79, 79), QColor(138, 138, 138), {}}},
  };
  for (const auto& [colour, expected] : cases) {
    const TWFimage image = UI_LoadImage(std::string("lamp") + colour, {.cached = false});
    for (int x = 0; x < 4; ++x) {
      // An empty {} in the table is an invalid colour and marks a pixel that is not checked.
      if (!expected[x].isValid()) continue;
      const QColor found = At(image, x, 0);
      const auto near = [](int a, int b) { return std::abs(a - b) <= 2; };
      EXPECT_TRUE(near(found.red(), expected[x].red()) && near(found.green(), expected[x].green()) &&
                  near(found.blue(), expected[x].blue()) && near(found.alpha(), expected[x].alpha()))
          << colour << " pixel " << x << ": " << found.name(QColor::HexArgb).toStdString();
    }
  }
}

TEST_F(ImageTest, LooksInTheSkinThenInTheDefaultSkinThenInTheFrameworksData) {
  TWFapp app;
  app.dataFolder = "data";
  // The three files x only create folders for Save. Popup_frame exists in both default skins, and
  // the local green one wins; Popup_ground exists only in the framework's data and is found there
  // as the last resort.
  folder_.write("data/Skins/Default/TWF/x", "");
  folder_.write("Skins/Modern/TWF/x", "");
  folder_.write("Skins/Default/TWF/x", "");
  Save("data/Skins/Default/TWF/Popup_frame.png", Qt::red, 3, 3);
  Save("data/Skins/Default/TWF/Popup_ground.png", Qt::red, 3, 3);
  Save("Skins/Default/TWF/Popup_frame.png", Qt::green, 3, 3);
  Save("Skins/Modern/TWF/popup_frame.JPG", Qt::blue, 3, 3);

  UI_LoadSkinImages();
  EXPECT_EQ(At(UI_Skin()->popupFrame, 0, 0), QColor(Qt::green));
  EXPECT_EQ(At(UI_Skin()->popupGround, 0, 0), QColor(Qt::red));
  // Holds on to the old skin, so that its pictures outlive the change below.
  const auto before = UI_Skin();
  const TWFimage cached = UI_LoadImage("TWF/Popup_frame");
  // Other options but the same name still give the same cached picture.
  EXPECT_EQ(UI_LoadImage("TWF/Popup_frame", {.optional = true}), cached);

  UI_SelectSkin("Modern");
  UI_LoadSkinImages();
  // JPEG loses a little, so blue is only nearly 255. The file differs from the name asked for in
  // its letters' case and in its ending.
  EXPECT_GT(At(UI_Skin()->popupFrame, 0, 0).blue(), 250) << "file names in other letters are found";
  EXPECT_EQ(At(UI_Skin()->popupGround, 0, 0), QColor(Qt::red));
  EXPECT_NE(UI_LoadImage("TWF/Popup_frame"), cached);
  EXPECT_EQ(At(before->popupFrame, 0, 0), QColor(Qt::green)) << "who draws with the old skin still can";
  EXPECT_EQ(UI_Skin()->keyboardGround, UI_Skin()->background);
}

TEST_F(ImageTest, MissingAndBrokenPicturesAreEmpty) {
  folder_.write("broken.png", "no picture");
  // A size without a name counts as no picture when the load is optional; without that option, as
  // below, it gives a transparent picture that reserves the space.
  for (const std::string name : {"missing", "broken", "", "[17,17]"}) {
    EXPECT_EQ(UI_LoadImage(name, {.optional = true}), nullptr) << name;
  }
  EXPECT_TRUE(UI_LoadImage("broken", {.cached = false})->isNull());
  const TWFimage reserved = UI_LoadImage("[17,12]");
  EXPECT_EQ(reserved->size(), QSize(17, 12));
  EXPECT_EQ(At(reserved, 8, 6).alpha(), 0);
  // Names with open brackets, impossible sizes or nothing between the signs must still give a
  // picture object, which callers can use without a test for null.
  for (const char* name : {"+", "missing+missing(3,3)", "x[-5,99999999]", "x[3", "x#12", "x(1"}) {
    EXPECT_NE(UI_LoadImage(name, {.cached = false}), nullptr) << name;
  }
}

}  // namespace
