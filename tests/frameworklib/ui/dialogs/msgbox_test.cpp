/*
 * Opens message boxes on a touched panel and checks which answer comes back, how boxes nest and
 * queue, and how their text is laid out. A box blocks its caller until it is answered, so AnswerOf
 * takes one callback that opens it and another that acts while it is open. Buttons are tapped by
 * index, counted from the right. The layout test writes its own skin and fonts, then measures the
 * lines of text from a picture of the panel.
 */
#include "frameworklib/ui/dialogs/msgbox.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QImage>
#include <array>
#include <filesystem>
#include <string>

#include "frameworklib/core/upward.h"
#include "frameworklib/ui/answered.h"
#include "frameworklib/ui/dialogs/system_message.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/touched_panel.h"

namespace {

using testing::ElementsAre;

class MsgboxTest : public testing::Test {
 protected:
  MsgboxTest() { touch.panel.show(); }

  /// The first button is the rightmost; those that find no place stand in a second row.
  void TapButton(int index) { touch.Tap(650 - index % 4 * 173, 510 + index / 4 * 59); }
  // The -1 is the answer of no button, so a box that returned nothing is noticed.
  int AnswerOf(const std::function<int()>& open, const std::function<void()>& act) {
    int answer = -1;
    Answer([&] { answer = open(); }, act);
    return answer;
  }

  TouchedPanel touch;
  TWFpanel& panel = touch.panel;
};

TEST_F(MsgboxTest, AnswersWithThePressedButton) {
  for (const int button : {0, 1}) {
    EXPECT_EQ(AnswerOf(
                  [&] {
                    return panel.ConfirmBox("Go on?", {"<No>  ", "<Yes>  "});
                  },
                  [&] {
                    // A touch beside the buttons must not answer the box; otherwise the tap on the
                    // button would come too late.
                    touch.Tap(100, 100);
                    TapButton(button);
                  }),
              button);
  }
  EXPECT_EQ(panel.GetTopModalBox(), nullptr);
}

TEST_F(MsgboxTest, ShowsTheMessagesOfTheCoreLibrary) {
  for (const auto kind : {tw::system::MessageKind::error, tw::system::MessageKind::information}) {
    bool wasOpen = false;
    Answer([&] { UI_ShowSystemMessage(kind, "Caption", "Text"); },
           [&] {
             // Noted while the box is open, since it is gone once Answer returns.
             wasOpen = panel.GetTopModalBox() != nullptr;
             TapButton(0);
           });
    EXPECT_TRUE(wasOpen);
  }
}

TEST_F(MsgboxTest, OffersTheActionsOfAnError) {
  struct Case {
    unsigned flags;
    int button, action;
  };
  // Each flag offers one action, lowest bit first from the right, except 0x40, which has no
  // button. With 0x3FF the buttons are therefore 1, 2, 4, 8, 16, 32, 128 and 256, and index 7
  // yields 256. That button stands in the second row, at 650 - 3 * 173 = 131 and 510 + 59 = 569.
  // Without any action a single button remains, which answers 0.
  for (const Case& one :
       {Case{1 + 8, 0, 1}, Case{1 + 8, 1, 8}, Case{0x3FF, 7, 256}, Case{0, 0, 0}, Case{0x40, 0, 0}}) {
    TWFerrorEvent error;
    error.text = "Belt";
    error.flags = one.flags;
    EXPECT_EQ(AnswerOf([&] { return panel.ShowErrorDialog(error); }, [&] { TapButton(one.button); }),
              one.action)
        << "flags " << one.flags;
  }
}

TEST_F(MsgboxTest, NestsAndIsAnsweredFromOutside) {
  std::vector<int> answers;
  answers.push_back(AnswerOf(
      [&] {
        return panel.ConfirmBox("Outer", {"A", "B"});
      },
      [&] {
        // The inner answer is stored before the outer box returns, hence the order 77, 1.
        answers.push_back(AnswerOf([&] { return panel.InfoBox("Inner", {"C"}); },
                                   [&] {
                                     // Answers only the topmost box, with 77 as its result. The
                                     // outer box stays open and still takes its own tap.
                                     TWFapp::PostPanelEvent(FourCC("COMM"), 77, 0);
                                     touch.Settle();
                                   }));
        TapButton(1);
      }));
  EXPECT_THAT(answers, ElementsAre(77, 1));
}

TEST_F(MsgboxTest, ShowsAFloodOfErrorsOneByOne) {
  std::vector<std::string> shown;
  std::size_t closed = 0;
  touch.panel.onError = [&](const TWFerrorEvent& error) {
    shown.push_back(error.text);
    panel.ShowErrorDialog(error);
    // Counted after the dialog has returned, so it lags behind shown while a box is open.
    ++closed;
  };
  // A thousand posts carry only seven different texts, and repeated texts must not open further
  // boxes.
  for (int i = 0; i < 1000; ++i) {
    TWFpanelPost post{.kind = TWFpanelPost::Kind::error, .error = std::make_unique<TWFerrorEvent>()};
    post.error->text = "Error " + std::to_string(i % 7);
    TWFpanelPosts::Post(std::move(post));
  }
  // The operator presses the same place again and again.
  std::function<void()> press = [&] {
    touch.QueuePress(650, 510);
    touch.QueueRelease(650, 510);
    // Queues itself anew until all seven are closed. The timer also fires inside the event loop of
    // an open box, which is what gets that box answered.
    if (closed < 7) QTimer::singleShot(0, press);
  };
  QTimer::singleShot(0, press);
  EXPECT_TRUE(touch.PassUntil([&] { return closed == 7; }));
  EXPECT_EQ(shown.size(), 7U);
  EXPECT_EQ(&TopWindow(), &panel);
}

TEST_F(MsgboxTest, LaysOutItsText) {
  // A white frame; the message stands at 300, 165 in it.
  QImage frame(750, 400, QImage::Format_RGB32);
  frame.fill(Qt::white);
  std::filesystem::create_directories("Skins/Default/TWF");
  ASSERT_TRUE(frame.save("Skins/Default/TWF/Info_frame.png"));
  touch.folder.write("Skins/Default/Fonts.txt",
                     "TINY,Liberation Sans,12\nSMALL,Liberation Sans,16\nMEDIUM,Liberation Sans,20\n"
                     "BIG,Liberation Sans,28\n");
  // Both loaders read the files written above, so they have to run after them.
  UI_LoadFonts();
  UI_LoadSkinImages();

  struct Line {
    int middle, height;
  };
  // Opens a box with the text and returns its lines from top to bottom, with middles measured from
  // the top of the message.
  const auto linesOf = [&](const std::string& text) {
    std::vector<Line> lines;
    AnswerOf([&] { return panel.InfoBox(text, {"OK"}); },
             [&] {
               // The frame stands at 25, 36 on the panel. The picture begins 65 above the message,
               // so text that strays upward is caught too.
               const QImage shown = panel.grab({25 + 300, 36 + 100, 430, 300}).toImage();
               // Holds the first inked row of the current line, or -1 between lines. Ink from 140
               // to 149 ends at the clean row 150 and gives the middle 145 - 65 = 80 and the
               // height 10.
               int start = -1;
               for (int y = 0; y < shown.height(); ++y) {
                 bool inked = false;
                 for (int x = 0; x < shown.width(); ++x) inked |= shown.pixelColor(x, y).lightness() < 100;
                 if (inked && start < 0) start = y;
                 if (inked || start < 0) continue;
                 lines.push_back({(start + y) / 2 - 65, y - start});
                 start = -1;
               }
               TapButton(0);
             });
    return lines;
  };

  const std::vector<Line> one = linesOf("HHH");
  ASSERT_EQ(one.size(), 1U);
  EXPECT_NEAR(one[0].middle, 80, 3);

  const std::vector<Line> three = linesOf("HHH|HHH\nHHH");
  // Both "|" and a newline break the line. Several lines start at the top, the first middle being
  // half of the line pitch of 36, whereas a single line is centred at 80.
  ASSERT_EQ(three.size(), 3U);
  EXPECT_NEAR(three[0].middle, 18, 3);
  EXPECT_EQ(three[1].middle - three[0].middle, 36);
  EXPECT_EQ(three[2].middle - three[1].middle, 36);

  const std::string word(10, 'H');
  EXPECT_EQ(linesOf(word + " " + word + " " + word + " " + word).size(), 2U) << "wrapped between words";
  // Up to 80 characters keep the large font and 81 get a smaller one. Spaces count, though only
  // "HH" leaves ink to measure.
  EXPECT_EQ(linesOf(std::string(80, ' ').replace(0, 2, "HH"))[0].height, one[0].height);
  EXPECT_LT(linesOf(std::string(81, ' ').replace(0, 2, "HH"))[0].height, one[0].height);

  std::string manyWords;
  for (int i = 0; i < 300; ++i) manyWords += "HHHHHH ";
  const std::vector<Line> many = linesOf(manyWords);
  EXPECT_GT(many.size(), 10U);
  // The picture reaches 235 below the top of the message, so lines running past 180 would be seen.
  EXPECT_LT(many.back().middle, 180) << "never beyond the frame";
}

}  // namespace
