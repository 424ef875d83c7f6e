#include <gmock/gmock.h>

#include <QImage>

#include "frameworklib/ui/controls/widget.h"
#include "frameworklib/ui/panel/page.h"
#include "web/web_pages.h"

namespace {

constexpr int idHome = 26;
constexpr TWFdeclaration homePage[] = {{.id = idHome, .style = UI_BUTTON, .width = 2, .height = 2}};

TEST_F(WebPages, TheRemoteDisplayShowsThePanelAndTouchesIt) {
  const auto ask = [](const std::string& query) { return BodyOf(Get("/remote?" + query, levelDeveloper)); };
  TWFpage page("Home", homePage);
  panel.show();
  panel.ShowPage("Home");
  const auto paint = [&](const QColor& colour) {
    panel.Composition().Picture().fill(colour);
    panel.Present(0, 0, 0, 0);
  };
  const auto shownColour = [&] {
    const QImage shown = QImage::fromData(QByteArray::fromStdString(ask("frame=1")), "JPG");
    EXPECT_EQ(shown.size(), QSize(800, 600));
    return shown.isNull() ? QColor() : shown.pixelColor(400, 300);
  };
  paint(Qt::red);
  EXPECT_GT(shownColour().red(), 240);
  paint(Qt::blue);
  EXPECT_GT(shownColour().blue(), 240);
  EXPECT_THAT(Get("/remote?frame=1", levelDeveloper), testing::HasSubstr("Content-Type: image/jpeg\r\n"));

  const std::string bareFrame = ask("mouse=down&x=50&y=50");
  EXPECT_TRUE(bareFrame.starts_with("<!DOCTYPE HTML>") && bareFrame.ends_with("</head>\r\n</html>\r\n"));
  EXPECT_TRUE(panel.Widget(idHome).IsPressed());
  ask("mouse=move&x=60&y=55");
  EXPECT_TRUE(panel.Widget(idHome).IsPressed());
  ask("mouse=up&x=60&y=55&frame=1");
  EXPECT_FALSE(panel.Widget(idHome).IsPressed());
  EXPECT_EQ(panel.commands, std::vector{idHome});
  panel.DisplayPage(nullptr);
}

}  // namespace
