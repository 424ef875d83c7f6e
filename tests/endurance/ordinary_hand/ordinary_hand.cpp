/*
 * Plays an operator at the panel whose touches, pauses and mishaps are drawn from seeded dice, and
 * fails the test when the machine does not answer as it should. Each round of Work waits until the
 * panel takes a touch, answering windows on the way, then does one thing and pauses. The last
 * control touched and whether a cover stopped the work carry over between rounds: they steer
 * repeats, and decide which boxes and pages count as explained. A fault is reported without an
 * exception, so the loops ask GoesOn and come to their end by themselves.
 */
#include "endurance/ordinary_hand/ordinary_hand.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/ui/dialogs/keyboard.h"
#include "frameworklib/ui/dialogs/msgbox.h"
#include "frameworklib/ui/dialogs/popup.h"
#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/touch.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "frameworklib/ui/window/remote_view.h"
#include "frameworklib/ui/window/revocable.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/modes.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"
#include "support/roll_keys.h"

namespace {

// Both in ms of plat::ticks_ms(), the clock that the waits and limits below are reckoned by.
constexpr std::int64_t lookMs = 50, second = 1000;
/// Of the machine's time: more than the longest cleaning.
constexpr std::int64_t longestBusyMs = 30 * 60 * second;
/// A legacy washer has no sensor, and comes down sooner than the program assumes.
constexpr std::int64_t longestUnseenStepMs = 5500;
// 8500 ms in all. SetsOut allows this much from the last movement of the side it watches, so each
// step of a preparation gets the time anew.
constexpr std::int64_t longestStandstillMs = 3 * second + longestUnseenStepMs;
// Bounds the whole way to the first movement, however often the steps before it renew the
// standstill limit.
constexpr std::int64_t longestPreparationMs = 60 * second;
/// So many touches of an arrow in a row may only end a step of its preparation: the heads leave the capping;
/// washer and pressure roll reach the belt, and the rolls tension the web.
constexpr int carriageSteps = 1, webSteps = 3;
/// Shorter ones may end before the washer's brushes turn.
constexpr int fullTouchMs = 600;

// The first presses, holds and fetches pictures; the second only clicks beside the controls while
// the first or the panel's own finger holds one.
constexpr int browser = 7, otherBrowser = 8;  ///< viewers

/// An error that tells the operator what he has done, or has to do first.
struct Refusal {
  // Looked for anywhere in the box's text, so a part of the message is enough.
  const char* text;
  bool isOfCover;  ///< only after one was opened while the machine worked behind it
};
// Each entry is of a cover, so a box that comes while wasWorkStopped_ is false matches none and
// fails the test.
constexpr Refusal refusals[] = {
    {"Cover opened while moving", true},       // legacy
    {"Motion stopped from SafePLC", true},     // VXK
    {"Driver halted!", true},                  // VX3 and VX4, where the cover cuts the drives' torque,
    {"STO activated while powered", true},     // maybe at once,
    {"Safety function STO activated", true},   // and also while one is woken for a print,
    {"Carriage unit|Driver not ready", true},  // with them that of the heads' lift
    {"Cannot close capping", true},            // and the heads are left for the house
};

// AwaitPanel fails the test if the panel takes touches on another page, unless a cover has stopped
// the work, after which the start-up page may show.
constexpr const char* workPages[] = {"LocalModePage", "Cleaning", "MediaAndAlignments", "TestPrintPage",
                                     "RemoteModePage"};

/// What leads to the service engineer's and the administrator's pages, or ends the day.
constexpr int otherWork[] = {ID_INFO,    ID_SETUP,    ID_PARAMETERS, ID_POWEROFF, ID_EXIT_MAINTENANCE,
                             ID_STANDBY, ID_ADDMEDIA, ID_DELMEDIA};

// After one of these, as after the house, Touch waits for the heads before the next thing is done.
constexpr int cleanings[] = {ID_HEAD_STRONG_PURGE, ID_HEAD_CLEANING, ID_HEAD_CLEANING_SOFT,
                             ID_HEAD_CLEANING_SOFT_2};
constexpr int feedButtons[] = {ID_MEDIA_FEED_FWD, ID_MEDIA_FEED_REV};
// These go through HoldArrow, which releases the finger itself and looks whether the axis follows.
constexpr int arrows[] = {ID_LEFT, ID_RIGHT, ID_UP, ID_DOWN};

/// How often an operator touches a control, beside the others' 1.
constexpr std::pair<int, int> weights[] = {
    {ID_LEFT, 15},
    {ID_RIGHT, 10},
    {ID_UP, 6},
    {ID_DOWN, 15},
    {ID_MEDIA_FEED_FWD, 8},
    {ID_MEDIA_FEED_REV, 4},
    {ID_HOME, 10},
    {ID_WASHER, 4},
    {ID_CLEANING, 6},
    {ID_TESTDRAW, 15},
    {ID_TEST_LOCAL, 5},
    {ID_TEST_REMOTE, 5},
    {ID_ABORTPRINT, 2},
    {ID_ENTER_MENU_MEDIA, 2},
    {ID_BACK_FROM_CLEANING, 5},
    {ID_SAVEMEDIA, 5},
    {ID_HEAD_STRONG_PURGE, 2},
    {ID_HEAD_CLEANING, 3},
    {ID_HEAD_CLEANING_SOFT, 4},
};

// TouchKey leaves out those that the machine does not have.
constexpr const char* keys[] = {"key.feed",   "key.feed_reverse", "key.pause",
                                "key.slower", "key.faster",       "key.pressure_roll"};

template <class List>
bool IsIn(const List& list, const auto& one) {
  return std::ranges::find(list, one) != std::end(list);
}

/// Rather than to drop it. GUI thread.
bool TakesTouch(QPoint place, TWFviewer viewer = {}) {
  // Three cases: another window lies over the panel and gets the touch; nothing waits, and the
  // panel's input and its filter decide; or a command waits, and only a touch that concerns it
  // counts. The viewer matters in the last case alone.
  const TWFpressFilter& filter = TWFpanel::Instance().PressFilter();
  if (&TopWindow() != &TWFpanel::Instance()) return false;
  if (!UI_IsWaiting()) return ThePanel->IsInputEnabled() && !filter.Drops();
  return TWFrevocable::Innermost() && filter.IsHeldUp() &&
         TWFwnd::ConcernsRunningCommand(TWFpointer::down, place.x(), place.y(), viewer);
}

/// Of a browser that is in no hurry, on nothing. Only while the panel waits: it would stop an axis that
/// moves.
bool ClickElsewhere() {
  if (!UI_IsWaiting()) return false;
  // The release follows at once, so that this viewer leaves nothing pressed.
  for (const TWFpointer event : {TWFpointer::down, TWFpointer::up})
    UI_PostToTopWindow(event, 1, 1, otherBrowser);
  return true;
}

}  // namespace

OrdinaryHand::OrdinaryHand(TestProgram& program, const sim::Build& build, std::uint32_t seed,
                           std::ostream& diary)
    : program_(program), family_(build.family()), dice_(seed), diary_(diary) {
  // The dice are seeded with the same number, so this line holds what is needed to draw the same
  // day again.
  diary_ << "model " << build.model << ", seed " << seed << std::endl;
}

// The count goes on from one call to the next, so `touches` is a total, not a number to add. A
// round counts even if it found nothing to touch.
void OrdinaryHand::Work(int touches) {
  program_.LogIn(levelNone);
  program_.ShowPage("LocalModePage");
  program_.Watch([this] { plant_.Look(); });
  while (GoesOn() && touches_ < touches) {
    AwaitPanel();
    // While it waited, the program may have ended or a box failed the test.
    if (!GoesOn()) break;
    DoSomething();
    ++touches_;
    Wait(PauseMs());
  }
  // Takes off the function that holds `this`, which would otherwise outlive this object's work.
  program_.Watch({});
}

void OrdinaryHand::Leave() {
  constexpr int mostWindows = 20;
  // The bound ends the loop if a window comes back each time it is dismissed.
  for (int windows = 0; windows < mostWindows && program_.Box(); ++windows) program_.Dismiss();
}

bool OrdinaryHand::GoesOn() const {
  // Any failure in the running test ends the day, not only one reported by Fail.
  return !program_.HasEnded() && !testing::Test::HasFailure();
}

// What to do next.

void OrdinaryHand::DoSomething() {
  // The order is one of precedence: first the way back from a cover, then slack rolls, then
  // chance. Without a job and with tight rolls a key comes in 1 of 12 rounds, a cover in 11/12 ×
  // 1/25, about 4 of 100, and a control in the other 88. A die is thrown only if the conditions
  // before it hold, so moving a branch changes the whole day of a given seed.
  if (wasWorkStopped_) {
    ComeBack();
  } else if (const std::vector<UnreadyRoll> rolls = UnreadyRolls(family_);
             !rolls.empty() && !CTRL_IsRemoteMode()) {
    Tell(fmt::format("tightens the {}", rolls.front().name));
    if (!Tighten(program_, rolls.front()))
      Fail(fmt::format("{} is not made ready by its key", rolls.front().name));
  } else if (JobRuns() && dice_.OneIn(6)) {
    AskInBrowser();
  } else if (JobRuns() && !CTRL_IsRemoteMode() && program_.Page() == "TestPrintPage" && dice_.OneIn(4)) {
    // There the pause of a job from elsewhere leads by itself. Only the page of a test print has no arrows.
    Tell("to the main page");
    program_.Give(ID_LOCALMODEPAGE);
  } else if (dice_.OneIn(12)) {
    TouchKey();
  } else if (dice_.OneIn(25)) {
    OpenCover(program_.Has("rear_cover") && dice_.OneIn(2) ? "rear_cover" : "cover");
  } else if (const std::optional<Control> control = Choose()) {
    Touch(*control);
  }
}

std::vector<OrdinaryHand::Control> OrdinaryHand::TakenControls() {
  // Gathered in one call on the panel, as copies that the caller may keep when the page has
  // changed. An empty list means that nothing can be touched now; AwaitPanel goes on waiting then,
  // and OpenCover takes the machine to be busy.
  return program_.OnPanel([] {
    std::vector<Control> controls;
    TWFwnd& panel = TWFpanel::Instance();
    if (panel.Pages().empty()) return controls;
    TWFpage& page = *panel.Pages().front();
    for (const TWFcontrol& control : page.Controls()) {
      const TWFwidget* const widget = panel.FindWidget(control.id);
      if (!widget || !widget->IsVisible() || !widget->IsEnabled() || !widget->IsAccessible()) continue;
      if ((widget->style & UI_KIND_MASK) == UI_LABEL || IsIn(otherWork, control.id)) continue;
      // Asks for the middle of the widget and for the panel's own finger. Press asks again, since
      // a browser may get another answer.
      if (!TakesTouch({widget->x + widget->width / 2, widget->y + widget->height / 2})) continue;
      // Keeps the name up to its first blank; without one, find gives npos and substr the whole
      // name.
      controls.push_back(
          {control.id, widget->style, control.name.substr(0, control.name.find(' ')), page.Name()});
    }
    return controls;
  });
}

std::optional<OrdinaryHand::Control> OrdinaryHand::Choose() {
  constexpr int mostAgain = 6;
  std::vector<Control> controls = TakenControls();
  const auto last = std::ranges::find_if(
      controls, [&](const Control& control) { return last_ && control.id == last_->id; });
  // If the last control is not taken any more, the repeats are dropped and a new one is drawn.
  if (again_ > 0 && last != controls.end()) {
    --again_;
    return *last;
  }
  // Each control lies in it as often as its weight says. If a page took only the house and one
  // control without a weight, the house would be drawn 10 times in 11.
  std::vector<Control> lots;
  for (const Control& control : controls) {
    const auto weight = std::ranges::find(weights, control.id, &std::pair<int, int>::first);
    lots.insert(lots.end(), weight == std::end(weights) ? 1 : weight->second, control);
  }
  if (lots.empty()) return std::nullopt;
  const Control& control = dice_.AnyOf(lots);
  again_ = dice_.OneIn(2) ? dice_.Between(1, mostAgain) : 0;
  isImpatient_ = dice_.OneIn(2);
  const bool isMotion = control.id == ID_HOME || IsIn(feedButtons, control.id) || IsIn(arrows, control.id);
  // Only what moves an axis is touched up to six times more; anything else once more at most.
  if (!isMotion) again_ = std::min(again_, 1);
  return control;
}

int OrdinaryHand::HoldingMs(const Control& control) {
  constexpr int longPressMs = 3100;
  // Comes before the dice, for a control that is set or cleared by holding gets nothing from a
  // short touch.
  if (control.style & (UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR)) return longPressMs;
  const bool isHeld = (control.style & UI_MOMENTARY) != 0;
  // 600 to 1200 ms, so each touch in such a row is long enough for HoldArrow to count it as vain
  // if nothing moves.
  if (isHeld && isImpatient_) return dice_.Between(fullTouchMs, 2 * fullTouchMs);
  if (dice_.OneIn(isHeld ? 3 : 20)) return dice_.Between(1000, 6000);
  return dice_.Between(100, isHeld ? 1000 : 400);
}

int OrdinaryHand::PauseMs() {
  if (again_ > 0 && isImpatient_) return dice_.Between(1000, 5000);
  // Five pauses in ten last up to 0.7 s, three up to 3 s, and two up to 10 s.
  const int kind = dice_.Between(1, 10);
  return kind <= 5   ? dice_.Between(0, 700)
         : kind <= 8 ? dice_.Between(700, 3000)
                     : dice_.Between(3000, 10'000);
}

// The panel.

void OrdinaryHand::Touch(const Control& control) {
  const int ms = HoldingMs(control);
  // Vain touches count only in a row on the same control.
  if (!last_ || last_->id != control.id) vainTouches_ = 0;
  // Set before the press, because AnswerWindow looks here for what has opened a keyboard.
  last_ = control;
  Tell(fmt::format("{} {} for {:.1f} s", control.page, control.name, ms / 1000.0));

  if (IsIn(arrows, control.id)) return HoldArrow(control, ms);
  const std::optional<Finger> finger = Press(control);
  // The control has gone, or the panel has ceased to take touches, since it was chosen. The touch
  // is skipped and is no fault.
  if (!finger) return;
  Wait(ms);
  Release(*finger);
  if (IsIn(feedButtons, control.id) && finger->startsFeed) CheckFeed(control);
  if (control.id == ID_HOME || IsIn(cleanings, control.id)) AwaitHeads(control);
}

std::optional<OrdinaryHand::Finger> OrdinaryHand::Press(const Control& control) {
  const bool isRemote = dice_.OneIn(12);
  // Looks and presses within one call on the GUI thread, so that the answer still holds when the
  // finger goes down.
  return program_.OnPanel([&]() -> std::optional<Finger> {
    const TWFwidget* const widget = TWFpanel::Instance().FindWidget(control.id);
    if (!widget || !widget->IsVisible() || !widget->IsEnabled()) return std::nullopt;
    const std::optional<QPoint> place = PlaceOfControl(control.id);
    if (!place || !TakesTouch(*place, isRemote ? browser : TWFviewer{})) return std::nullopt;
    if (isRemote) {
      UI_PostToTopWindow(TWFpointer::down, place->x(), place->y(), browser);
    } else {
      QueuePointer(QEvent::MouseButtonPress, *place, Qt::LeftButton, Qt::LeftButton);
    }
    // If a command waits, media is fed or diameters are searched, a feed button need not start a
    // feed, and Touch does not check for one.
    const bool isBeltInUse = UI_IsWaiting() || MediaIsFed() || actions::IsSearchingDiameters();
    return Finger{*place, isRemote, !isBeltInUse};
  });
}

void OrdinaryHand::Release(const Finger& finger) {
  program_.OnPanel([&] {
    // It must go up the same way and at the same place as it went down.
    if (finger.isRemote) {
      UI_PostToTopWindow(TWFpointer::up, finger.place.x(), finger.place.y(), browser);
    } else {
      QueuePointer(QEvent::MouseButtonRelease, finger.place, Qt::NoButton, Qt::LeftButton);
    }
  });
  program_.OnPanel([] {});  // the panel has met it then
}

void OrdinaryHand::HoldArrow(const Control& control, int ms) {
  constexpr double carriageEnd = 2900, besideCapping = 100;  // mm
  const bool isCarriage = control.id == ID_LEFT || control.id == ID_RIGHT;
  const std::string axis = isCarriage ? "x" : "belt";
  const PlantWatch::Side side = isCarriage ? PlantWatch::carriage : PlantWatch::web;
  const double before = program_.Value(axis);
  // Compares with the place before the press; 0.1 keeps a tremble of the reading from passing for
  // a movement.
  const auto hasMoved = [&] { return std::abs(program_.Value(axis) - before) > 0.1; };
  // A VX3 feeds back only web that hangs slack behind its belt.
  const bool isBlocked = (control.id == ID_LEFT && before > carriageEnd) ||
                         (control.id == ID_RIGHT && (program_.IsOn("capped") || before < besideCapping)) ||
                         (control.id == ID_UP && family_ == sim::Family::vx3);
  // The oldest machines' capping shows only at the end that it has gone down.
  const bool foundRest =
      plat::ticks_ms() - plant_.StandsSince(side) > second / 2 && !program_.OnPanel(UI_IsWaiting);

  const std::int64_t start = plat::ticks_ms();
  const std::optional<Finger> finger = Press(control);
  if (!finger) return;
  Wait(ms);
  // No release here: the browser is gone with its finger still down, and the machine has to notice
  // by itself.
  if (finger->isRemote && dice_.OneIn(3)) return LoseBrowser(control, axis);
  // One time in four the arrow is held beyond the drawn time, until the axis sets out or SetsOut
  // gives up.
  if (!isBlocked && dice_.OneIn(4)) {
    if (dice_.OneIn(4) && program_.OnPanel(ClickElsewhere)) Tell("  somebody clicks in another browser");
    const bool setsOut = SetsOut(side, hasMoved);
    const double heldSeconds = static_cast<double>(plat::ticks_ms() - start) / second;
    if (!setsOut)
      return Fail(fmt::format("{} is held for {:.1f} s, and {} stands", control.name, heldSeconds, axis));
    // Told only if the axis needed more than one look beyond the planned time.
    if (heldSeconds * second > ms + lookMs) Tell(fmt::format("  {} moves after {:.1f} s", axis, heldSeconds));
  }
  const std::int64_t heldMs = plat::ticks_ms() - start;
  Release(*finger);
  if (isBlocked || hasMoved()) {
    // A movement, or an arrow from which none is expected, begins the count anew. A touch is vain
    // only if it lasted 600 ms and found the side at rest with no command waiting. The carriage
    // may have one such touch and fails at the second; the web may have three and fails at the
    // fourth.
    vainTouches_ = 0;
  } else if (foundRest && heldMs >= fullTouchMs && ++vainTouches_ > (isCarriage ? carriageSteps : webSteps)) {
    Fail(fmt::format("{} was touched {} times in a row, and {} stands", control.name, vainTouches_, axis));
  }
}

/// Its network fails with the finger on the arrow.
void OrdinaryHand::LoseBrowser(const Control& control, const std::string& axis) {
  constexpr std::int64_t longestWayMs = 5 * second;  // it is missed after 2 s
  Tell("  the browser is lost");
  // While this is false, Wait fetches no picture for the browser, which is how its loss is played.
  isBrowserThere_ = false;
  Wait(longestWayMs);
  isBrowserThere_ = true;
  // A legacy machine cannot break off the way to the printing position.
  if (family_ == sim::Family::legacy || program_.Value(axis + ".speed") == 0) return;
  Fail(fmt::format("{} goes on with nobody on {}", axis, control.name));
}

bool OrdinaryHand::SetsOut(PlantWatch::Side side, const std::function<bool()>& hasMoved) {
  const std::int64_t start = plat::ticks_ms();
  // An opened window or the end of the day also leads to true: the result means that there is
  // nothing to blame, not that the axis has moved.
  while (GoesOn() && !hasMoved() && TopKind() == Window::none) {
    // Reckoned from the later of the two. If the side last stirred 7 s after the start, the
    // standstill limit runs out at 15.5 s.
    const std::int64_t now = plat::ticks_ms(), standsSince = std::max(start, plant_.StandsSince(side));
    if (now - standsSince > longestStandstillMs || now - start > longestPreparationMs) return false;
    Wait(lookMs);
  }
  return true;
}

void OrdinaryHand::CheckFeed(const Control& control) {
  if (dice_.OneIn(2) || (control.id == ID_MEDIA_FEED_REV && family_ == sim::Family::vx3)) return;
  // Looks at the speed and not at the place, as the feed has begun once the belt runs.
  if (!SetsOut(PlantWatch::web, [&] { return program_.Value("belt.speed") != 0; }))
    Fail(control.name + " feeds nothing");
}

/// Whoever waits for the heads may reach for his print, which hangs behind the rear cover.
void OrdinaryHand::AwaitHeads(const Control& control) {
  constexpr std::int64_t limit = 5 * second;
  if (dice_.OneIn(3)) {
    // The house takes less time than a cleaning, so its cover comes within 8 s and the other's
    // within 60 s, at a moment when the heads may still be under way.
    Wait(dice_.Between(500, control.id == ID_HOME ? 8000 : 60'000));
    OpenCover(program_.Has("rear_cover") && !dice_.OneIn(3) ? "rear_cover" : "cover");
  }
  AwaitPanel();
  // Only an undisturbed house has to end with capped heads. After a cover, ComeBack touches the
  // house again and the check is made there.
  if (control.id != ID_HOME || wasWorkStopped_) return;
  // The 5 s begin when the panel takes touches again. A window ends the wait without a fault, and
  // the next AwaitPanel answers it.
  for (const std::int64_t end = plat::ticks_ms() + limit;
       GoesOn() && !program_.IsOn("capped") && TopKind() == Window::none;) {
    if (plat::ticks_ms() > end) return Fail("the house leaves the heads uncapped");
    Wait(lookMs);
  }
}

// Beside it.

void OrdinaryHand::TouchKey() {
  std::vector<std::string> fitted;
  for (const char* const key : keys) {
    if (program_.Has(key)) fitted.emplace_back(key);
  }
  const std::string key = dice_.AnyOf(fitted);
  const int ms = dice_.Between(100, 2500);
  // Forgets the last control, so no repeat follows and the next arrow's vain touches count from
  // nothing.
  last_.reset();
  Tell(fmt::format("{} for {:.1f} s", key, ms / 1000.0));
  program_.Do(fmt::format("set {} 1", key));
  Wait(ms);
  program_.Do(fmt::format("set {} 0", key));
}

/// The rear one covers belt and rolls, the other one the carriage, and on a VX3 all.
void OrdinaryHand::OpenCover(const std::string& cover) {
  // Leaves the cover shut while the belt runs, and wasWorkStopped_ as it was.
  if (program_.Value("belt.speed") != 0) return;
  // Rolls that make ready for a feed finish their step when the arrow is let go.
  const std::int64_t standsSince =
      std::max(plant_.StandsSince(PlantWatch::carriage), plant_.StandsSince(PlantWatch::web));
  // Busy also means that carriage or web has moved within the last 2 s, since a step may just be
  // ending or the next one about to begin.
  const bool isBusy =
      JobIsPrinting() || plat::ticks_ms() - standsSince < 2 * second || TakenControls().empty();
  // From here on the boxes in `refusals` count as explained, until ComeBack has closed them.
  wasWorkStopped_ = cover == "cover" && isBusy;
  const int ms = dice_.Between(1000, 6000);
  const bool isRelayQuick = dice_.OneIn(2);
  Tell(fmt::format("opens {} for {:.1f} s, {} relay", cover, ms / 1000.0, isRelayQuick ? "quick" : "slow"));
  // {:d} writes the bool as 1 or 0.
  program_.Do(fmt::format("set quick_relay {:d}", isRelayQuick));
  program_.Do(fmt::format("set {} 1", cover));
  Wait(ms);
  program_.Do(fmt::format("set {} 0", cover));
}

void OrdinaryHand::ComeBack() {
  if (program_.Page() == "StartupPage") {
    Tell("homes");
    if (const testing::AssertionResult homed = program_.Home(); !homed) return Fail(homed.message());
  }
  program_.Give(ID_LOCALMODEPAGE);
  AwaitPanel();
  Wait(second);  // the page follows the cover at its next refresh, and a box may tell of the heads
  AwaitPanel();
  // Must stay behind the second AwaitPanel, for until then late boxes and the start-up page are
  // excused by it. It must come before the house is touched, or AwaitHeads would not check that
  // the heads are capped.
  wasWorkStopped_ = false;
  const std::vector<Control> controls = TakenControls();
  const auto house = std::ranges::find(controls, int{ID_HOME}, &Control::id);
  house != controls.end() ? Touch(*house) : Fail("the house cannot be touched");
}

void OrdinaryHand::AskInBrowser() {
  const char* const path = dice_.OneIn(3) ? "/abort_job" : "/pause_job";
  // What was touched before says nothing about windows that this brings, and is not repeated.
  last_.reset();
  Tell(fmt::format("browser: {}", path));
  program_.Get(path);
}

// Windows over the panel.

OrdinaryHand::Window OrdinaryHand::TopKind() {
  return program_.OnPanel([] {
    TWFwnd& top = TopWindow();
    if (&top == &TWFpanel::Instance()) return Window::none;
    if (dynamic_cast<TWFpopup*>(&top)) return Window::list;
    if (dynamic_cast<TWFkeyboard*>(&top)) return Window::keyboard;
    if (!dynamic_cast<TWFmsgbox*>(&top)) return Window::page;
    // The first button tells a question from a plain box. A window that is none of the known kinds
    // has been taken for a page above.
    return top.GetWidget(TWFmsgbox::firstButton).GetCaption() == "No" ? Window::question : Window::box;
  });
}

void OrdinaryHand::AnswerWindow() {
  const Window kind = TopKind();
  const std::string text = program_.Box().value_or("");
  if (kind == Window::none) return;
  // Judged before any pause, so that a box without a cause fails the test at once.
  if (kind == Window::box) return AnswerBox(text);
  program_.RunFor(dice_.Between(300, 3000));
  // In the time he takes to read, the window may have closed or given way to another kind; the
  // next round of AwaitPanel looks afresh.
  if (TopKind() != kind) return;
  if (kind == Window::question) {
    // He makes a roll ready before he prints.
    const bool isOfRoll = text.find("not ready") != text.npos;
    // Otherwise he refuses one question in four.
    const char* const answer = isOfRoll || dice_.OneIn(4) ? "No" : "Yes";
    Tell(fmt::format("  {} {}", text, answer));
    program_.Answer(answer);
  } else if (kind == Window::keyboard && last_ && last_->id == ID_HEAD_HEIGHT) {
    const int height = dice_.Between(2, 6);
    Tell(fmt::format("  {} {}", text, height));
    program_.Type(std::to_string(height));
  } else {
    Tell(fmt::format("  closes {}", text));
    program_.Dismiss();
  }
}

void OrdinaryHand::AnswerBox(const std::string& text) {
  const bool isRefusal = std::ranges::any_of(refusals, [&](const Refusal& refusal) {
    // A text alone does not excuse a box of the cover; the cover must also have been opened during
    // work.
    return text.find(refusal.text) != text.npos && (wasWorkStopped_ || !refusal.isOfCover);
  });
  if (!isRefusal) return Fail("a box without a cause: " + text);
  Tell("  " + text);
  if (!program_.AnswerMildly()) Fail("only a restart leads on from " + text);
}

// Time.

void OrdinaryHand::Wait(std::int64_t ms) {
  const std::int64_t end = plat::ticks_ms() + ms;
  // Besides telling the end, it fetches a picture for the browser in the first step of each
  // second: with steps of 10 ms, at the remainders 0 to 9. This keeps the browser from being
  // missed. The time is reached before the limit given to RunUntil, so its result may be ignored,
  // and an ended program is left for GoesOn to find.
  const auto isOver = [&] {
    if (isBrowserThere_ && plat::ticks_ms() % second < sim::Stepper::step_ms) (void)UI_CopyTopWindow(browser);
    return plat::ticks_ms() >= end || program_.HasEnded();
  };
  (void)program_.RunUntil(isOver, ms + second);
}

void OrdinaryHand::AwaitPanel() {
  const std::int64_t end = plat::ticks_ms() + longestBusyMs;
  while (GoesOn()) {
    // One window in each round; if another lies beneath or follows, the list below is empty and
    // the next round answers it.
    AnswerWindow();
    if (const std::vector<Control> controls = TakenControls(); !GoesOn() || !controls.empty()) {
      // All controls in the list come from the same page, so the first one tells which it is.
      if (!controls.empty() && !wasWorkStopped_ && !IsIn(workPages, controls.front().page))
        Fail("the operator stands before " + controls.front().page);
      return;
    }
    if (plat::ticks_ms() > end) return Fail("the panel takes no touch any more");
    Wait(5 * lookMs);
  }
}

// The diary.

void OrdinaryHand::Tell(const std::string& what) {
  constexpr std::size_t toldLines = 25;
  const double seconds = static_cast<double>(plat::ticks_ms() - start_) / second;
  lastLines_.push_back(fmt::format("{:8.2f} s  {:<50}  {}", seconds, what, State()));
  // The oldest line goes, so that Fail shows the last 25; the diary keeps them all.
  if (lastLines_.size() > toldLines) lastLines_.pop_front();
  // std::endl flushes, so the diary is complete to this line even if the program dies in the next
  // step.
  diary_ << lastLines_.back() << std::endl;
}

std::string OrdinaryHand::State() {
  // A hidden or absent status line gives an empty text, so this can be called on any page.
  const std::string status = program_.OnPanel([] {
    const TWFwidget* const line = TWFpanel::Instance().FindWidget(ID_STATUS);
    return line && line->IsVisible() ? line->GetCaption() : "";
  });
  return fmt::format("x {:.0f}, z {:.1f}, belt {:.0f} at {:.0f} mm/s, {}, job {}, \"{}\"",
                     program_.Value("x"), program_.Value("z"), program_.Value("belt"),
                     program_.Value("belt.speed"), program_.IsOn("capped") ? "capped" : "uncapped",
                     static_cast<int>(JobState.load()), status);
}

void OrdinaryHand::Fail(const std::string& what) {
  // Told first, so that the fault stands last among the lines printed below, with the machine's
  // state at that moment.
  Tell("FAULT: " + what);
  // It tells the end of the log.
  const std::string circumstances = program_.RunUntil([] { return false; }, 0).message();
  // Does not leave the function that calls Fail; callers return by themselves, and GoesOn is false
  // from now on.
  ADD_FAILURE() << what << "\nthe last touches:\n"
                << fmt::format("{}", fmt::join(lastLines_, "\n")) << "\n"
                << circumstances;
}
