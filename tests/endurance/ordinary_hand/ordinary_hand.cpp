#include "endurance/ordinary_hand/ordinary_hand.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <stdexcept>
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
#include "machine/commands/modes.h"
#include "model/machine_model.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/warnings.h"

namespace {

constexpr std::int64_t lookMs = 50, boxLookMs = 250;
/// Of the machine's time: more than the longest cleaning.
constexpr std::int64_t longestBusyMs = 30 * 60'000;

/// An arrow whose machine has stood for so long moves nothing any more: 3 s longer than a legacy washer is
/// given to come down. It has no sensor, and gets there sooner.
constexpr std::int64_t longestStandstillMs = 3000 + 5500;
constexpr std::int64_t longestPreparationMs = 60'000;
/// One for each step that may come before its axis moves, and one for that.
constexpr int touchesOfAPreparation = 5;
/// Shorter ones may end before the brushes turn.
constexpr int fullTouchMs = 600;

constexpr int browser = 7;  ///< the viewer's number

/// Pages that an operator works on.
constexpr std::string_view pages[] = {"LocalModePage", "Cleaning", "MediaAndAlignments", "TestPrintPage",
                                      "RemoteModePage"};

/// They lead to the service engineer's and the administrator's pages, or end the day.
constexpr int otherWork[] = {
    ID_INFO,     ID_SETUP,      ID_PARAMETERS, ID_POWEROFF, ID_STANDBY, ID_EXIT_MAINTENANCE,
    ID_HEADS_UP, ID_HEADS_DOWN, ID_ADDMEDIA,   ID_DELMEDIA};

/// How often an operator touches them, beside the others' 1.
constexpr std::pair<int, int> weights[] = {
    {ID_LEFT, 15},      {ID_RIGHT, 10},           {ID_UP, 6},
    {ID_DOWN, 15},      {ID_MEDIA_FEED_FWD, 8},   {ID_MEDIA_FEED_REV, 4},
    {ID_HOME, 10},      {ID_WASHER, 4},           {ID_CLEANING, 6},
    {ID_TESTDRAW, 15},  {ID_TEST_LOCAL, 5},       {ID_TEST_REMOTE, 5},
    {ID_ABORTPRINT, 2}, {ID_ENTER_MENU_MEDIA, 2}, {ID_BACK_FROM_CLEANING, 5},
    {ID_SAVEMEDIA, 5}};

/// Minutes of the machine each.
constexpr int cleanings[] = {ID_HEAD_STRONG_PURGE, ID_HEAD_CLEANING, ID_HEAD_CLEANING_SOFT,
                             ID_HEAD_CLEANING_SOFT_2};

/// Those that are touched again and again.
constexpr int repeated[] = {ID_LEFT,           ID_RIGHT, ID_UP,         ID_DOWN,       ID_MEDIA_FEED_FWD,
                            ID_MEDIA_FEED_REV, ID_HOME,  ID_TEST_LOCAL, ID_TEST_REMOTE};

struct Arrow {
  int control;
  const char* axis;
};
constexpr Arrow arrows[] = {{ID_LEFT, "x"}, {ID_RIGHT, "x"}, {ID_UP, "belt"}, {ID_DOWN, "belt"}};

constexpr std::string_view keys[] = {"key.feed",           "key.feed_reverse",     "key.pause",
                                     "key.pressure_roll",  "key.unwinder_forward", "key.unwinder_reverse",
                                     "key.winder_forward", "key.winder_reverse",   "key.slower",
                                     "key.faster"};

/// Whatever moves before an axis can set out.
constexpr std::string_view movingParts[] = {"x",
                                            "z",
                                            "z2",
                                            "belt",
                                            "capping.up",
                                            "washer.up",
                                            "blade.up",
                                            "wiper",
                                            "wiper.down",
                                            "pressure_roll.down",
                                            "moving_roll",
                                            "unwinder",
                                            "second_unwinder",
                                            "winder",
                                            "feeder",
                                            "front_winder",
                                            "external_unwinder",
                                            "external_winder"};

/// mm, and turns.
constexpr double standstill = 0.02;

bool HasValue(const TestProgram& program, std::string_view name) {
  try {
    static_cast<void>(program.Value(name));
    return true;
  } catch (const std::out_of_range&) {
    return false;
  }
}

template <class List>
bool IsIn(const List& list, int id) {
  return std::ranges::find(list, id) != std::end(list);
}

/// GUI thread.
bool TakesTouch(QPoint place) {
  if (&TopWindow() != &TWFpanel::Instance()) return false;
  const TWFpressFilter& filter = TWFpanel::Instance().PressFilter();
  if (UI_IsWaiting()) {
    return TWFrevocable::Innermost() && filter.IsHeldUp() &&
           TWFwnd::ConcernsRunningCommand(TWFpointer::down, place.x(), place.y());
  }
  return ThePanel->IsInputEnabled() && !filter.Drops();
}

}  // namespace

OrdinaryHand::OrdinaryHand(TestProgram& program, std::uint32_t seed, std::ostream& diary)
    : program_(program), dice_(seed), diary_(diary), start_(plat::ticks_ms()) {
  for (const std::string_view part : movingParts) {
    if (HasValue(program, part)) parts_.emplace_back(part);
  }
  places_.resize(parts_.size());
}

bool OrdinaryHand::GoesOn() const {
  return !program_.HasEnded() && !testing::Test::HasFailure();
}

void OrdinaryHand::Work(int touches) {
  program_.LogIn(levelNone);
  program_.ShowPage("LocalModePage");
  program_.Watch([this] { Look(); });
  while (GoesOn() && touches_ < touches) {
    AwaitPanel();
    if (!GoesOn()) break;
    if (HasMachineWarning(warningUnwinderNotReady)) {
      Tighten("unwinder", warningUnwinderNotReady);
    } else if (HasMachineWarning(warningWinderNotReady)) {
      Tighten("winder", warningWinderNotReady);
    } else if (dice_.OneIn(12)) {
      TouchKey();
    } else if (JobRuns() && dice_.OneIn(12)) {
      AskInBrowser();
    } else if (JobRuns() && !CTRL_IsRemoteMode() && dice_.OneIn(4) && program_.Page() == "TestPrintPage") {
      // Where the pause of a job from elsewhere leads. Only that of a test print has a page without arrows.
      Tell("to the main page");
      program_.Give(ID_LOCALMODEPAGE);
    } else if (const std::optional<Target> target = Choose()) {
      Touch(*target);
    } else {
      Wait(lookMs);
      continue;
    }
    ++touches_;
    const int kind = dice_.Between(1, 10);
    Wait(kind <= 5   ? dice_.Between(0, 700)
         : kind <= 8 ? dice_.Between(700, 3000)
                     : dice_.Between(3000, 10'000));
  }
  program_.Watch({});
}

void OrdinaryHand::Leave() {
  for (int windows = 0; windows < 20 && program_.Box(); ++windows) program_.Dismiss();
}

// What to touch.

std::vector<OrdinaryHand::Target> OrdinaryHand::TakenTargets() {
  std::vector<Target> targets;
  program_.OnPanel([&] {
    TWFwnd& panel = TWFpanel::Instance();
    if (panel.Pages().empty()) return;
    TWFpage& page = *panel.Pages().front();
    for (const TWFcontrol& control : page.Controls()) {
      const TWFwidget* const widget = panel.FindWidget(control.id);
      if (!widget || !widget->IsVisible() || !widget->IsEnabled() || !widget->IsAccessible()) continue;
      if ((widget->style & UI_KIND_MASK) == UI_LABEL || IsIn(otherWork, control.id)) continue;
      if (!TakesTouch({widget->x + widget->width / 2, widget->y + widget->height / 2})) continue;
      targets.push_back(
          {control.id, widget->style, control.name.substr(0, control.name.find(' ')), page.Name()});
    }
  });
  return targets;
}

std::optional<OrdinaryHand::Target> OrdinaryHand::Choose() {
  std::vector<Target> targets = TakenTargets();
  if (targets.empty()) return std::nullopt;
  if (std::ranges::find(pages, targets.front().page) == std::end(pages)) {
    Fail("the operator stands before the page " + targets.front().page);
    return std::nullopt;
  }
  const auto isLast = [&](const Target& target) { return last_ && target.id == last_->id; };
  const auto again = std::ranges::find_if(targets, isLast);
  if (again_ > 0 && again != targets.end()) {
    --again_;
    return *again;
  }
  std::vector<Target> lots;
  for (const Target& target : targets) {
    const auto weight = std::ranges::find(weights, target.id, &std::pair<int, int>::first);
    lots.insert(lots.end(), weight == std::end(weights) ? 1 : weight->second, target);
  }
  const Target& target = dice_.AnyOf(lots);
  again_ = IsIn(repeated, target.id) && dice_.OneIn(2) ? dice_.Between(1, 6) : 0;
  return target;
}

int OrdinaryHand::HoldingMs(const Target& target) {
  constexpr int longPressMs = 3100;
  if (target.style & UI_MOMENTARY) {
    return dice_.OneIn(3) ? dice_.Between(1000, 6000) : dice_.Between(100, 1000);
  }
  if (target.style & (UI_HOLD_TO_SET | UI_HOLD_TO_CLEAR)) return longPressMs;
  return dice_.OneIn(20) ? dice_.Between(1000, 6000) : dice_.Between(100, 400);
}

// One touch.

void OrdinaryHand::Touch(const Target& target) {
  const int ms = HoldingMs(target);
  if (!last_ || last_->id != target.id) vainTouches_ = 0;
  last_ = target;
  Tell(fmt::format("{} {} for {:.1f} s", target.page, target.name, ms / 1000.0));
  const auto arrow = std::ranges::find(arrows, target.id, &Arrow::control);
  if (arrow != std::end(arrows)) return HoldArrow(target, arrow->axis, ms);

  const std::optional<Finger> finger = Press(target);
  if (!finger) return;
  Wait(ms);
  Release(*finger);
  if (target.id == ID_HOME || IsIn(cleanings, target.id)) CheckHeads(target);
}

void OrdinaryHand::HoldArrow(const Target& target, const char* axis, int ms) {
  constexpr double carriageEnd = 2900, besideCapping = 100;  // mm
  const double before = program_.Value(axis);
  const std::int64_t start = plat::ticks_ms();
  const bool stood = start - movedAt_ >= 500;
  // A VX3 feeds back only the web that hangs slack behind its belt.
  const bool isBlocked = (target.id == ID_UP && ModelIs({MachineModel::VX3})) ||
                         (target.id == ID_LEFT && before > carriageEnd) ||
                         (target.id == ID_RIGHT && (program_.IsOn("capped") || before < besideCapping));
  const bool waits = !isBlocked && dice_.OneIn(4);

  const std::optional<Finger> finger = Press(target);
  if (!finger) return;
  const auto hasMoved = [&] { return std::abs(program_.Value(axis) - before) > 0.1; };
  const auto heldMs = [&] { return plat::ticks_ms() - start; };
  while (GoesOn() && !program_.Box() && (heldMs() < ms || (waits && !hasMoved()))) {
    Wait(lookMs);
    if (isBlocked || hasMoved()) continue;
    const std::int64_t since = std::max(start, movedAt_);
    if (plat::ticks_ms() - since > longestStandstillMs || heldMs() > longestPreparationMs) {
      Fail(fmt::format("{} has been held for {:.1f} s, and {} does not move", target.name, heldMs() / 1000.0,
                       axis));
    }
  }
  const bool moved = hasMoved();
  Release(*finger);
  if (waits && moved) Tell(fmt::format("  {} moves after {:.1f} s", axis, heldMs() / 1000.0));
  if (moved || isBlocked) {
    vainTouches_ = 0;
  } else if (stood && heldMs() >= fullTouchMs && ++vainTouches_ >= touchesOfAPreparation) {
    Fail(fmt::format("{} touches of {} in a row, and {} does not move", vainTouches_, target.name, axis));
  }
}

std::optional<OrdinaryHand::Finger> OrdinaryHand::Press(const Target& target) {
  const bool isRemote = dice_.OneIn(12);
  return program_.OnPanel([&]() -> std::optional<Finger> {
    const TWFwidget* const widget = TWFpanel::Instance().FindWidget(target.id);
    if (!widget || !widget->IsVisible() || !widget->IsEnabled()) return std::nullopt;
    const std::optional<QPoint> place = PlaceOfControl(target.id);
    if (!place || !TakesTouch(*place)) return std::nullopt;
    if (isRemote) {
      UI_PostToTopWindow(TWFpointer::down, place->x(), place->y(), browser);
    } else {
      QueuePointer(QEvent::MouseButtonPress, *place, Qt::LeftButton, Qt::LeftButton);
    }
    return Finger{*place, isRemote};
  });
}

void OrdinaryHand::Release(const Finger& finger) {
  program_.OnPanel([&] {
    if (finger.isRemote) {
      UI_PostToTopWindow(TWFpointer::up, finger.place.x(), finger.place.y(), browser);
    } else {
      QueuePointer(QEvent::MouseButtonRelease, finger.place, Qt::NoButton, Qt::LeftButton);
    }
  });
  program_.OnPanel([] {});  // the panel has met it then
}

void OrdinaryHand::CheckHeads(const Target& target) {
  constexpr std::int64_t limit = 5000;
  AwaitPanel();
  if (!GoesOn() || (JobRuns() && target.id != ID_HOME) || CTRL_IsRemoteMode()) return;
  const std::int64_t end = plat::ticks_ms() + limit;
  while (GoesOn() && !program_.IsOn("capped") && plat::ticks_ms() < end) Wait(lookMs);
  if (GoesOn() && !program_.IsOn("capped")) Fail(target.name + " leaves the heads uncapped");
}

void OrdinaryHand::TouchKey() {
  std::vector<std::string_view> fitted;
  for (const std::string_view key : keys) {
    if (HasValue(program_, key)) fitted.push_back(key);
  }
  if (fitted.empty()) return;
  const std::string_view key = dice_.AnyOf(fitted);
  const bool isRoll = key.find("winder") != key.npos;
  const int ms = dice_.Between(100, isRoll ? 800 : 2500);
  last_.reset();
  Tell(fmt::format("{} for {:.1f} s", key, ms / 1000.0));
  program_.Do(fmt::format("set {} 1", key));
  Wait(ms);
  program_.Do(fmt::format("set {} 0", key));
}

/// The status line asks for it. A key of the roll teaches the machine which way it turns.
void OrdinaryHand::Tighten(const std::string& roll, std::uint32_t warning) {
  constexpr std::int64_t limit = 20'000;
  const bool isReverse = roll == "unwinder" || ModelIs({MachineModel::VX3});
  const std::string key = fmt::format("key.{}_{}", roll, isReverse ? "reverse" : "forward");
  Tell("tightens the " + roll);
  program_.Do(fmt::format("set {}.dancer 300", roll));
  Wait(100);
  program_.Do(fmt::format("set {} 1", key));
  for (const std::int64_t end = plat::ticks_ms() + limit; GoesOn() && HasMachineWarning(warning);) {
    if (plat::ticks_ms() > end) Fail(key + " does not make the roll ready");
    Wait(lookMs);
  }
  program_.Do(fmt::format("set {} 0", key));
  Wait(1000);
}

void OrdinaryHand::AskInBrowser() {
  const char* const path = dice_.OneIn(3) ? "/abort_job" : "/pause_job";
  last_.reset();
  Tell(fmt::format("browser {}", path));
  program_.Get(path);
}

// Windows over the panel.

void OrdinaryHand::Answer() {
  enum class Kind { none, list, keyboard, question, page, box };
  const Kind kind = program_.OnPanel([&] {
    TWFwnd& top = TopWindow();
    if (&top == &TWFpanel::Instance()) return Kind::none;
    if (dynamic_cast<TWFpopup*>(&top)) return Kind::list;
    if (dynamic_cast<TWFkeyboard*>(&top)) return Kind::keyboard;
    if (!dynamic_cast<TWFmsgbox*>(&top)) return Kind::page;
    const TWFwidget* const first = top.FindWidget(TWFmsgbox::firstButton);
    return first && first->GetCaption() == "No" ? Kind::question : Kind::box;
  });
  if (kind == Kind::none) return;
  const std::string text = program_.Box().value_or("");
  if (kind == Kind::box) return Fail("a box without a cause: " + text);

  program_.RunFor(dice_.Between(300, 3000));
  if (!program_.Box()) return;
  if (kind == Kind::question) {
    const char* const answer = dice_.OneIn(4) ? "No" : "Yes";
    Tell(fmt::format("  {} {}", text, answer));
    program_.Answer(answer);
  } else if (kind == Kind::keyboard && last_ && last_->id == ID_HEAD_HEIGHT) {
    const int height = dice_.Between(2, 6);
    Tell(fmt::format("  {} {}", text, height));
    program_.Type(std::to_string(height));
  } else {
    Tell(fmt::format("  closes {}", text));
    program_.Dismiss();
  }
}

// Time.

void OrdinaryHand::Wait(std::int64_t ms) {
  const std::int64_t end = plat::ticks_ms() + ms;
  static_cast<void>(program_.RunUntil([&] { return plat::ticks_ms() >= end || !GoesOn(); }, ms + 1000));
}

void OrdinaryHand::AwaitPanel() {
  const std::int64_t end = plat::ticks_ms() + longestBusyMs;
  while (GoesOn()) {
    Answer();
    if (!GoesOn() || !TakenTargets().empty()) return;
    if (plat::ticks_ms() > end) return Fail("the panel takes no touch any more");
    Wait(boxLookMs);
  }
}

void OrdinaryHand::Look() {
  const std::int64_t now = plat::ticks_ms();
  if (now - lookedAt_ < lookMs) return;
  lookedAt_ = now;
  for (std::size_t i = 0; i < parts_.size(); ++i) {
    const double place = program_.Value(parts_[i]);
    if (std::abs(place - places_[i]) < standstill) continue;
    places_[i] = place;
    movedAt_ = now;
  }
  if (now - boxLookedAt_ < 1000) return;
  boxLookedAt_ = now;
  static_cast<void>(UI_CopyTopWindow(browser));  // it still looks
}

// The diary.

std::string OrdinaryHand::State() const {
  const std::string status = program_.OnPanel([] {
    const TWFwidget* const line = TWFpanel::Instance().FindWidget(ID_STATUS);
    return line && line->IsVisible() ? line->GetCaption() : "";
  });
  return fmt::format("x {:.0f}, z {:.1f}, belt {:.0f} at {:.0f} mm/s, {}, job {}, \"{}\"",
                     program_.Value("x"), program_.Value("z"), program_.Value("belt"),
                     program_.Value("belt.speed"), program_.IsOn("capped") ? "capped" : "uncapped",
                     static_cast<int>(JobState.load()), status);
}

void OrdinaryHand::Tell(const std::string& what) {
  constexpr std::size_t toldLines = 25;
  lastLines_.push_back(
      fmt::format("{:9.2f} s  {:<50}  {}", (plat::ticks_ms() - start_) / 1000.0, what, State()));
  if (lastLines_.size() > toldLines) lastLines_.pop_front();
  diary_ << lastLines_.back() << std::endl;
}

void OrdinaryHand::Fail(const std::string& what) {
  Tell("FAULT: " + what);
  const std::string failure = program_.RunUntil([] { return false; }, 0).message();
  ADD_FAILURE() << what << "\nthe last touches:\n"
                << fmt::format("{}", fmt::join(lastLines_, "\n")) << "\n"
                << failure;
}
