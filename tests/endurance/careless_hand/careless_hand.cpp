/*
 * Plays a user at random from the test's own thread, while the panel lives on the GUI thread. Work
 * goes in rounds: it opens a page now and then, waits until the panel takes input, has Touch press
 * and release at one place, waits again and books what that cost. Whatever needs the GUI is posted
 * there, and while the panel waits for the machine, the hand moves the simulated clock on. The
 * counts steer the choice of pages, and the waits make slow controls rare.
 */
#include "careless_hand.h"

#include <fmt/format.h>
#include <fmt/ostream.h>
#include <fmt/ranges.h>

#include <QCoreApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QWindow>
#include <algorithm>
#include <chrono>
#include <memory>
#include <optional>

#include "frameworklib/core/app.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/ui/answered.h"
#include "frameworklib/ui/panel/page.h"
#include "held_axis.h"
#include "pages/mechanics/position_keypads.h"

using namespace std::chrono_literals;

namespace {

constexpr int touchesOnAPage = 20;
/// A window that so many touches in a row do not close has locked the panel.
constexpr int mostTouchesOverPanel = 1000;
/// Of the machine's time: more than the longest cleaning.
constexpr std::int64_t longestBusyMs = 30 * 60'000;
// By the computer's clock, unlike the limit above, and counted from when the panel's thread was
// last seen waiting for the machine.
constexpr auto longestSilence = 120s;

/// The machine's time is what a run costs. A control that has taken more than this is hit so much more
/// seldom.
constexpr std::int64_t affordableMs = 100;
/// What the hand expects of those that end the program, or the machine's readiness.
constexpr std::int64_t restartMs = 10'000;
constexpr int restartingControls[] = {ID_EXIT_TO_SHELL, ID_MODEL, ID_EXIT_MAINTENANCE};

constexpr int longPressMs = 3100;
/// Where the hand only waits, time passes as for a cycle that comes this late.
constexpr int strideMs = 25;

/// Of the monitors and, twice as often, of the layout editor.
constexpr int toolKeys[] = {Qt::Key_F1, Qt::Key_F2, Qt::Key_F3, Qt::Key_F4, Qt::Key_F4};
constexpr int arrowKeys[] = {Qt::Key_Left, Qt::Key_Right, Qt::Key_Up, Qt::Key_Down};

/// Not a key, nor the button of a box: these only carry on what such a one has begun.
bool IsControlOfPage(const Aim& aim) {
  return TWFpanel::IsControlId(aim.control);
}

std::pair<std::string, int> KeyOf(const Aim& aim) {
  return {aim.pages.front(), aim.control};
}

/// As the program itself shows it.
void Open(TWFpage& page) {
  const std::string& name = page.Name();
  if (name.ends_with("_Keyboard")) {
    // Comes before the search for a parameter that has this page as its own. Where none has, the
    // keyboard is opened below like any other page.
    AttachPositionKeypads();
    for (TWFparm* parameter : TWFparm::All()) {
      if (parameter->page() == &page)
        return static_cast<void>(ThePanel->ShowKeyboard(name, *parameter, false));
    }
  }
  if (name == "WasherOptions") return ThePanel->OpenFloatingPage(name);
  if (name == "RemoteModePage") return TWFapp::PostPanelUpdate(ID_REMOTE, 0);
  if (name == "TestPrintPage") return TWFapp::PostPanelUpdate(ID_TESTDRAW, 0);
  ThePanel->ShowPage(name);
}

}  // namespace

CarelessHand::CarelessHand(TestProgram& program, std::uint32_t seed, std::ostream& diary)
    : program_(program), dice_(seed), diary_(diary) {
  // Entered with 0, so that a page which no touch has reached still appears in Counts().
  for (const TWFpage* page : TWFpage::All()) counts_["page " + page->Name()] = 0;
  for (const char* tool : {"(monitor)", "(layout editor)", "(edited page)"}) {
    counts_[std::string("page ") + tool] = 0;
  }
}

bool CarelessHand::GoesOn() const {
  // A failed EXPECT counts too, so the hand stops soon after it and the diary ends near the cause.
  return !program_.HasEnded() && !testing::Test::HasFailure();
}

void CarelessHand::Work(int touches) {
  const std::int64_t start = plat::ticks_ms();
  int untilNextPage = 0, overPanel = 0;
  std::pair<std::string, int> cause;
  while (GoesOn() && counts_["touches"] < touches) {
    StayDeveloper();
    // Only rounds on the bare panel count down, and a page that is due waits until no box is open.
    // The counter starts at 0, so the first round opens a page.
    if (overPanel == 0 && --untilNextPage <= 0 && !program_.Box()) {
      GoToNeglectedPage();
      untilNextPage = touchesOnAPage;
    }
    AwaitInput();
    if (dice_.OneIn(250)) StrikeKey(dice_.AnyOf(toolKeys));
    // Taken once the panel takes input, so that the wait for a new page is charged to no control.
    // The time for which Touch holds is charged.
    const std::int64_t before = plat::ticks_ms();
    const Aim aim = Touch();
    // The aim stays empty if the program ends before the GUI thread has taken it.
    if (aim.pages.empty()) break;
    ++counts_["touches"];
    for (const std::string& page : aim.pages) ++counts_["page " + page];

    AwaitInput();
    if (IsControlOfPage(aim)) cause = KeyOf(aim);
    // A key or the button of a box is charged to the last control before it. If a control opens a
    // box and its answer then takes 4000 ms, the control keeps 4000 and is later let through 100
    // times in 4000, or 1 in 40. The maximum never falls.
    waits_[cause] = std::max(waits_[cause], plat::ticks_ms() - before);
    overPanel = aim.isOnPanel ? 0 : overPanel + 1;
    EXPECT_LT(overPanel, mostTouchesOverPanel) << "locked by " << program_.Box().value_or(aim.pages.front());
  }
  counts_["seconds of the machine"] = (plat::ticks_ms() - start) / 1000;
}

void CarelessHand::Leave() {
  while (GoesOn() && program_.Box()) {
    Call([] {
      // The box may have gone since Box() was asked, and the panel itself must not be ended in its
      // place.
      if (&TopWindow() != &TWFpanel::Instance()) TopWindow().EndModal(TWFwndApi::unanswered);
    });
    // One more turn of the GUI thread, so that Box() is asked again after the window was told to
    // end.
    Call([] {});
  }
}

// From page to page.

void CarelessHand::StayDeveloper() {
  if (TheApp->login.get().userLevel == levelDeveloper) return;
  program_.LogIn(levelDeveloper);
  Post([] { ThePanel->ShowPage(""); });
}

void CarelessHand::GoToNeglectedPage() {
  const auto touchesOn = [&](const TWFpage* page) { return counts_["page " + page->Name()]; };
  // Of two pages drawn, the one with fewer touches wins: 3 beats 40. Neglected pages catch up, yet
  // the choice stays random, and one page may be drawn twice.
  TWFpage* const page =
      std::ranges::min({dice_.AnyOf(TWFpage::All()), dice_.AnyOf(TWFpage::All())}, {}, touchesOn);
  fmt::print(diary_, "{} ms: to {}\n", plat::ticks_ms(), page->Name());
  Post([page] { Open(*page); });
}

// One touch.

Aim CarelessHand::Touch() {
  Aim aim;
  Call([&] { aim = TakeAim(dice_, [this](const Aim& one) { return MayHit(one); }); });
  if (aim.pages.empty()) return aim;
  const int holdingMs = HoldingMs(aim);
  fmt::print(diary_, "{} ms: {} at {},{} on {} \"{}\" for {} ms\n", plat::ticks_ms(), aim.pages.front(),
             aim.at.x(), aim.at.y(), aim.control, aim.caption, holdingMs);
  diary_.flush();
  std::optional<HeldAxis> axis;
  if (aim.style & UI_MOMENTARY) axis.emplace(program_, aim.control);

  Point(QEvent::MouseButtonPress, aim);
  if (holdingMs > 0) {
    ++counts_["holds"];
    // Without an axis to watch, coarse strides do: 3100 ms are 123 strides and a last 25 ms in
    // RunFor. A hold of less than 25 ms makes no stride and lasts 25. A held axis gets its whole
    // time from RunFor.
    if (!axis) StrideFor(holdingMs - strideMs);
    program_.RunFor(axis ? holdingMs : strideMs);
  }
  // Slide moves `aim` itself, so the release below comes where the finger has gone.
  if (dice_.OneIn(aim.isEdited ? 2 : 20)) Slide(aim);
  // The page may change under the finger, and the axis must still stop.
  if (axis && dice_.OneIn(10) && !program_.Box()) GoToNeglectedPage();
  Point(QEvent::MouseButtonRelease, aim);
  // Point returns when the release has only begun. This turn comes after it, or from within a
  // window that it opened, so the axis is not judged too early.
  Call([] {});
  if (aim.isEdited && dice_.OneIn(3)) StrikeKey(dice_.AnyOf(arrowKeys));

  if (axis && GoesOn()) {
    EXPECT_TRUE(axis->ComesToStand()) << "after control " << aim.control << " on " << aim.pages.front();
    counts_["holds that moved an axis"] += axis->HasMoved();
  }
  if (dice_.OneIn(3)) Stride();
  return aim;
}

bool CarelessHand::MayHit(const Aim& aim) {
  if (!IsControlOfPage(aim)) return true;
  const bool restarts = aim.isOnPanel && std::ranges::count(restartingControls, aim.control) != 0;
  // A control not yet tried has a wait of 0 and is let through. A restarting one is charged 10,000
  // ms from the start, so it passes 1 time in 100.
  const std::int64_t wait = restarts ? restartMs : waits_[KeyOf(aim)];
  return wait <= affordableMs || dice_.Between(1, static_cast<int>(wait)) <= affordableMs;
}

int CarelessHand::HoldingMs(const Aim& aim) {
  if (aim.style & UI_MOMENTARY) return dice_.OneIn(4) ? 0 : dice_.Between(5, dice_.OneIn(10) ? 1500 : 250);
  // Such a control gets either the full long press or a mere tap, nothing between.
  if (aim.style & (UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR)) return dice_.OneIn(4) ? longPressMs : 0;
  return dice_.OneIn(300) ? dice_.Between(5, longPressMs) : 0;
}

void CarelessHand::Point(QEvent::Type type, const Aim& aim) {
  Post([type, window = aim.window, at = aim.at] {
    // The window may have been closed or destroyed between aim and event. Then the event is
    // dropped.
    if (!window || !window->isVisible()) return;
    const Qt::MouseButton button = type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton;
    // Qt's convention: the buttons held no longer include the one just released, and a move names
    // no button of its own.
    const Qt::MouseButtons held = type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton;
    QMouseEvent event(type, at, window->mapToGlobal(at), button, held, Qt::NoModifier);
    // Sent to the native window rather than the widget, so that Qt itself finds the child under
    // the finger.
    QCoreApplication::sendEvent(window->windowHandle(), &event);
  });
}

/// Now and then as far as the swipe that brings the log, and beyond the window.
void CarelessHand::Slide(Aim& aim) {
  aim.at += dice_.OneIn(15) ? QPoint(dice_.Between(-700, 700), 0)
                            : QPoint(dice_.Between(-150, 150), dice_.Between(-150, 150));
  fmt::print(diary_, "  slides to {},{}\n", aim.at.x(), aim.at.y());
  Point(QEvent::MouseMove, aim);
}

void CarelessHand::StrikeKey(int key) {
  const auto modifier = dice_.OneIn(2) ? Qt::ShiftModifier : Qt::NoModifier;
  fmt::print(diary_, "{} ms: key {:#x}\n", plat::ticks_ms(), key);
  Post([key, modifier] {
    QKeyEvent event(QEvent::KeyPress, key, modifier);
    QCoreApplication::sendEvent(&TopWindow(), &event);
  });
}

// Waiting.

void CarelessHand::Post(std::function<void()> work) {
  // Shared with the closure, which may still be queued when the program ends and the wait is given
  // up.
  const auto begun = std::make_shared<std::promise<void>>();
  UI_Post([begun, work = std::move(work)] {
    begun->set_value();
    work();
  });
  AwaitPanel(begun->get_future());
}

void CarelessHand::Call(const std::function<void()>& work) {
  const auto done = std::make_shared<std::promise<void>>();
  UI_Post([done, &work] {
    work();
    done->set_value();
  });
  AwaitPanel(done->get_future());
}

void CarelessHand::AwaitPanel(const std::future<void>& served) {
  const std::int64_t start = plat::ticks_ms();
  auto heardAt = std::chrono::steady_clock::now();
  // While the panel waits for machine time, strides follow without a pause. Otherwise the hand
  // looks again every 5 ms.
  while (served.wait_for(UI_IsWaiting() ? 0ms : 5ms) != std::future_status::ready && !program_.HasEnded()) {
    if (UI_IsWaiting()) {
      Stride();
      heardAt = std::chrono::steady_clock::now();
    }
    // Each limit catches what the other misses: a panel that waits for the machine for ever is
    // never silent, and one that hangs may let no machine time pass.
    if (plat::ticks_ms() - start > longestBusyMs ||
        std::chrono::steady_clock::now() - heardAt > longestSilence) {
      // Such a program cannot be ended, and its threads are what a debugger is to see.
      ADD_FAILURE() << "the panel's thread serves nothing any more";
      std::abort();
    }
  }
}

void CarelessHand::Stride() {
  // The clock jumps first, then the simulation takes one step, which finds itself late. Together
  // they make 25 ms.
  program_.clock.advance_ms(strideMs - sim::Stepper::step_ms);
  program_.time.pass(sim::Stepper::step_ms);
}

void CarelessHand::StrideFor(std::int64_t ms, const std::function<bool()>& isOver) {
  // With `ms` at 0 or less there is no stride. `isOver` is asked before each one, and the last may
  // overshoot the end.
  for (const std::int64_t end = plat::ticks_ms() + ms; plat::ticks_ms() < end && !(isOver && isOver());)
    Stride();
}

void CarelessHand::AwaitInput() {
  const auto takesInput = [&] { return program_.HasEnded() || ThePanel->IsInputEnabled(); };
  const std::int64_t start = plat::ticks_ms();
  while (GoesOn() && !takesInput()) {
    // The command may be waiting for an answer.
    static_cast<void>(Touch());
    ++counts_["touches while busy"];
    // Up to 80 strides between two touches, so that the command can get on, but none once input is
    // back.
    StrideFor(2000, takesInput);
    // Leaves only this method. The callers' loops end through GoesOn.
    ASSERT_LT(plat::ticks_ms() - start, longestBusyMs)
        << "locked by command " << ThePanel->GetPendingCommand();
  }
}
