#pragma once

#include <gtest/gtest.h>

#include <QKeyEvent>
#include <QMouseEvent>
#include <QTimer>
#include <QWindow>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "answered.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel.h"
#include "offscreen_application.h"
#include "platform/clock.h"
#include "support/host/temporary_folder.h"
#include "touch.h"

/// As machine control does it.
inline void RaiseError(const std::string& text) {
  TWFpanelPost post{.kind = TWFpanelPost::Kind::error, .error = std::make_unique<TWFerrorEvent>()};
  post.error->text = text;
  TWFpanelPosts::Post(std::move(post));
}

/// A panel in memory that is touched by position or by a control's id, through its system window. Its clock
/// moves only where the test says so.
template <class App, class Panel>
class BasicTouchedPanel {
 public:
  ~BasicTouchedPanel() { panel.DisplayPage(nullptr); }

  void Show(std::string_view page) {
    panel.show();
    panel.ShowPage(page);
    Settle();
  }

  // The pointer, in pixels of the panel. Events wait in the queue as those of a real pointer do.
  void QueuePress(int x, int y) {
    QueuePointer(QEvent::MouseButtonPress, {x, y}, Qt::LeftButton, Qt::LeftButton);
  }
  void QueueRelease(int x, int y) {
    QueuePointer(QEvent::MouseButtonRelease, {x, y}, Qt::NoButton, Qt::LeftButton);
  }
  void Press(int x, int y) {
    QueuePress(x, y);
    Settle();
  }
  void Move(int x, int y, Qt::MouseButtons buttons = Qt::LeftButton) {
    QueuePointer(QEvent::MouseMove, {x, y}, buttons, Qt::NoButton);
    Settle();
  }
  void Release(int x, int y) {
    QueueRelease(x, y);
    Settle();
  }
  void Tap(int x, int y) {
    Press(x, y);
    Release(x, y);
  }

  // A control of the topmost window, where it lies. One that is not shown fails the test; one that lies under
  // another loses the touch, as it would for an operator.
  void Press(int id) {
    const std::optional<QPoint> place = PlaceOfControl(id);
    if (!place) return;
    pressed_ = *place;
    Press(pressed_.x(), pressed_.y());
  }
  void Release() { Release(pressed_.x(), pressed_.y()); }
  void Tap(int id) {
    Press(id);
    Release();
  }
  /// Long enough for the controls that act after 3 s.
  void Hold(int id) {
    Press(id);
    Pass(3100);
    Release();
  }
  /// Types one line into each keyboard that opens then.
  void Tap(int id, std::vector<std::string> lines) {
    QTimer typist;
    QObject::connect(&typist, &QTimer::timeout, [&] {
      if (&TopWindow() == &panel) return;
      if (lines.empty()) {
        ADD_FAILURE() << "a window is still open";
        return TopWindow().EndModal(0);
      }
      const std::string line = lines.front();
      lines.erase(lines.begin());
      Type(line);
    });
    typist.start(0);
    Tap(id);
    EXPECT_TRUE(lines.empty()) << "no keyboard asked for " << lines.front();
  }
  /// Into the topmost window, with Enter.
  static void Type(const std::string& line) { TypeLine(line); }

  // What a control of the topmost window shows.
  [[nodiscard]] static TWFwidget& Widget(int id) { return TopWindow().GetWidget(id); }
  [[nodiscard]] static std::string Text(int id) { return Widget(id).GetCaption(); }
  [[nodiscard]] static bool IsShown(int id) { return Widget(id).IsVisible(); }
  [[nodiscard]] static bool IsEnabled(int id) { return IsShown(id) && Widget(id).IsEnabled(); }

  /// Hands out all that waits now.
  static void Settle() {
    for (int round = 0; round < 5; ++round) QCoreApplication::processEvents();
  }
  /// Lets time pass, in steps that no timer is shorter than.
  void Pass(int ms) {
    constexpr int step = 25;
    for (int passed = 0; passed < ms; passed += step) {
      clock.advance_ms(step);
      // The panel's timers look at a moved clock every millisecond, so they are ahead of this one.
      bool looked = false;
      QTimer::singleShot(3, Qt::PreciseTimer, [&] { looked = true; });
      while (!looked) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }
    Settle();
  }
  /// Lets time pass until `done`; false when it takes longer than a minute of the panel's clock.
  [[nodiscard]] bool PassUntil(const std::function<bool()>& done) {
    for (int passed = 0; passed < 60'000 && !done(); passed += 25) Pass(25);
    return done();
  }

  /// Moves the clock on for as long as the thread lives: for calls that wait.
  [[nodiscard]] std::jthread LetTimeFlow() {
    return std::jthread([this](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        clock.advance_ms(5);
        std::this_thread::yield();
      }
    });
  }

  const TemporaryFolder folder;
  plat::TestClock clock;

 private:
  const OffscreenApplication application_;
  QPoint pressed_;

 public:
  App app;
  Panel panel;
};

/// Notes what no page answers.
class NotingPanel : public TWFpanel {
 public:
  void OnCommand(const TWFcommand& command) override {
    if (onOwnCommand) onOwnCommand(command);
  }
  void OnErrorRecord(const TWFerrorEvent& error) override { onError(error); }
  void OnStart() override {
    if (onStart) onStart();
  }
  bool OnWait(int touched) override {
    if (touched != 0) touchedInWaits.push_back(touched);
    return false;
  }
  [[nodiscard]] bool CountsLater(int control) const override { return control == countingLater; }
  void OnUserTimer(int id) override { userTimers.push_back(id); }
  void OnButtonDown(int kind, int, int) override { buttonDowns.push_back(kind); }
  void OnDoubleClick(int, int, int) override { ++doubleClicks; }

  std::function<void(const TWFcommand&)> onOwnCommand;
  std::function<void(const TWFerrorEvent&)> onError;
  std::function<void()> onStart;
  std::vector<int> userTimers, buttonDowns, touchedInWaits;
  int doubleClicks = 0, countingLater = 0;
};

using TouchedPanel = BasicTouchedPanel<TWFapp, NotingPanel>;
