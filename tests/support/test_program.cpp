/*
 * Runs the whole program on a thread of its own, with a panel drawn in memory, while the test's
 * thread moves the clock and acts as the operator. Launch starts that thread and waits for its
 * display; End asks the program to finish, and the destructor joins. CallOnPanel carries a look or
 * an input over to the panel's thread, Settle waits until the panel has dealt with what was
 * posted, and Act settles before and after an input. KeepUp settles now and then while RunUntil
 * passes time, so that the panel follows the clock.
 */
#include "support/test_program.h"

#include <fmt/format.h>

#include <QApplication>
#include <QTimer>
#include <chrono>
#include <filesystem>

#include "app/start_list.h"
#include "frameworklib/core/crash.h"
#include "frameworklib/http/web.h"
#include "frameworklib/ui/dialogs/popup.h"
#include "frameworklib/ui/offscreen_application.h"
#include "frameworklib/ui/touch.h"
#include "machine/commands/startup.h"
#include "model/machine_model.h"
#include "model/words/head_state.h"
#include "platform/files/files.h"
#include "platform/processes/process.h"
#include "platform/text.h"

using namespace std::chrono_literals;

namespace {

constexpr std::int64_t longestStart = 600'000, longestHoming = 300'000;
/// Half the period of the panel's refresh, so that it misses none.
constexpr std::int64_t settlePeriod = 250;
/// The tasks begin after 20 cycles, and the panel follows at its next refresh.
constexpr std::int64_t warmUp = 600;
// The buttons of a box are sought from this id upwards until one is missing, so their ids must
// follow without a gap.
constexpr int firstBoxButton = 10000;

const std::filesystem::path sources = SOURCE_FOLDER;

std::vector<std::string> Arguments(const sim::Build& build, const std::string& switches) {
  std::vector<std::string> arguments = plat::split_command_line(switches);
  // The build's model needs its row in modelRows, as the result of the search is used directly.
  arguments.emplace_back(
      std::ranges::find(modelRows, static_cast<MachineModel>(build.model), &ModelRow::model)->option);
  return arguments;
}

/// Behind what is posted now, and behind what that posts in turn.
void PostLast(int rounds, const std::shared_ptr<std::promise<void>>& done) {
  // Started with 4 rounds, it goes to the end of the queue four times, and the fifth call fulfils
  // the promise.
  if (rounds == 0) return done->set_value();
  UI_Post([=] { PostLast(rounds - 1, done); });
}

}  // namespace

TestProgram::TestProgram(const sim::Build& build, std::string_view switches)
    : TestPlant(build, stepper_),
      arguments_(Arguments(build, Switches(build, switches))),
      program_(std::make_unique<StartList>(termination_)),
      stepper_(clock, plant, Cycles()) {
  // Not on the command line, where any part of a path would count as a switch.
  program_->application.commandLine.values["framework_path"] = DATA_FOLDER;
  std::filesystem::copy(sources / "frameworklib/data/Languages.csv", ".");
  std::filesystem::copy(sources / "simulation/admins.dat", ".");
  time.step_on_wait();
}

TestProgram::~TestProgram() {
  if (!thread_.joinable()) return;
  Settle(Waits::leftRunning);
  // These looks come before End, for CallOnPanel does nothing once the program has ended.
  EXPECT_TRUE(Check(!Box(), "a window is still open"));
  ExpectNoDamage();
  End();
  thread_.join();
}

void TestProgram::Preset(std::string_view line) {
  const std::string file = std::string(line.substr(0, line.find('.'))) + ".par";
  // "Options.EnableDryer=0" goes into Options.par, and its key is "Options.EnableDryer=". The sign
  // belongs to the key, so that a longer name with the same beginning keeps its line. The line
  // must have one: without it the key is empty and fits every old line. The new line comes first,
  // the others follow in their order.
  const std::string_view key = line.substr(0, line.find('=') + 1);
  std::string content = fmt::format("{}\r\n", line);
  for (const std::string& old : plat::text_lines(plat::read_file(file).value_or(""))) {
    if (!old.starts_with(key)) content += old + "\r\n";
  }
  folder.write(file, content);
}

// The run.

void TestProgram::Launch() {
  std::promise<void> hasDisplay;
  thread_ = std::thread([&] {
    const OffscreenApplication display;
    // Qt's plugins belong to this thread and end after it, with the process. This object is never destroyed,
    // so that what Qt knows of the thread is still there for them.
    [[gnu::used]] static const QObject& last = *new QObject;
    // A fault is to end the test at once, where a debugger or a sanitizer sees it.
    UI_Post([] { CRASH_Install(false, nullptr); });
    // Set after the post above, so the handler's installation is queued ahead of what the test
    // posts.
    hasDisplay.set_value();
    exitCode_ = program_->application.Live(arguments_);
    // Written last, so that whoever sees it true finds the exit code in place.
    hasEnded_ = true;
  });
  hasDisplay.get_future().wait();
  Settle();
}

testing::AssertionResult TestProgram::Start() {
  Launch();
  return AwaitStart();
}

testing::AssertionResult TestProgram::AwaitStart() {
  const PLOTTER& plotter = program_->plotter;
  const auto hasStarted = [&] { return plotter.MotionStarted && !CTRL_IsRestarting(); };
  const auto isOver = [&] {
    return MachineState == MachineStateCode::error || hasEnded_ ||
           (hasStarted() && HeadsInitState != HeadsStateCode::initializing);
  };
  // The wait ends on failure as well as on success, so its result is dropped and the check below
  // decides. That one asks for motion alone, whatever has become of the heads.
  static_cast<void>(RunUntil(isOver, longestStart));
  RunFor(warmUp);
  return Check(hasStarted(), "the machine did not start");
}

testing::AssertionResult TestProgram::Home() {
  if (Page() != "StartupPage") ShowPage("StartupPage");
  static_cast<void>(RunUntil([&] { return IsShown(ID_INITIALIZE); }));
  Tap(ID_INITIALIZE);
  static_cast<void>(RunUntil([&] { return !program_->plotter.MotionBusy; }, longestHoming));
  RunFor(warmUp);
  return Check(MachineState == MachineStateCode::ready, "the machine was not homed");
}

testing::AssertionResult TestProgram::StartAndHome() {
  const testing::AssertionResult started = Start();
  return started ? Home() : started;
}

int TestProgram::AwaitEnd() {
  EXPECT_TRUE(
      Check(time.pass_until([&] { return hasEnded_.load(); }, longestStart), "the program did not end"));
  // 0 may also mean that the program is still running; the check above has then failed the test.
  return hasEnded_ ? exitCode_ : 0;
}

int TestProgram::End() {
  termination_.set();
  return AwaitEnd();
}

// Between the test's thread and the panel's.

void TestProgram::CallOnPanel(const std::function<void()>& work) {
  if (!thread_.joinable() || hasEnded_) return;
  const auto done = std::make_shared<std::promise<void>>();
  // `work` is taken by reference, as this call stays until it is done or the program has ended.
  // The promise is shared, since the post may outlive the call.
  UI_PostThroughWaits([&work, done] {
    work();
    done->set_value();
  });
  // Waits in slices of 1 ms, because a program that ends meanwhile may never answer. `work` has
  // then perhaps not run.
  for (const auto answer = done->get_future();
       answer.wait_for(1ms) != std::future_status::ready && !hasEnded_;) {
  }
}

void TestProgram::Settle(Waits waits) {
  // KeepUp asks for leftRunning because it is called within RunUntil, which is passing the time
  // already.
  if (!thread_.joinable() || (waits == Waits::leftRunning && UI_IsWaiting())) return;
  const auto done = std::make_shared<std::promise<void>>();
  // The panel's timers look at a moved clock every millisecond, so they are ahead of this one.
  UI_Post([done] { QTimer::singleShot(2, Qt::PreciseTimer, [done] { PostLast(4, done); }); });
  // A busy panel just gets real time, up to 200 µs a round. A waiting one serves no UI_Post, so
  // the clock is moved step by step until its wait is over, or it is left alone.
  for (const auto answer = done->get_future(); !hasEnded_;) {
    if (answer.wait_for(UI_IsWaiting() ? 0us : 200us) == std::future_status::ready) break;
    if (!UI_IsWaiting()) continue;
    if (waits == Waits::leftRunning) break;
    time.pass(sim::Stepper::step_ms);
    Look();
  }
  settledAt_ = plat::ticks_ms();
}

void TestProgram::KeepUp(bool isLast) {
  // Settled at 1000, the panel gets its next turn from 1250 on; the last look of a wait settles it
  // in any case.
  if (isLast || plat::ticks_ms() - settledAt_ >= settlePeriod) Settle(Waits::leftRunning);
}

std::string TestProgram::Circumstances() {
  return fmt::format("state {}, page \"{}\", over it: {}", static_cast<int>(MachineState.load()), Page(),
                     Box().value_or("nothing"));
}

// Working the panel.

void TestProgram::Act(const std::function<void()>& action) {
  // First so that the input meets a panel done with earlier work, and again so that the caller
  // sees the effect.
  Settle();
  CallOnPanel(action);
  Settle();
}

void TestProgram::Press(int id) {
  Act([&] {
    const std::optional<QPoint> place = PlaceOfControl(id);
    if (!place) return;
    // Kept for Release, which lets go at the same spot even if the control has moved or gone.
    pressedX_ = place->x();
    pressedY_ = place->y();
    QueuePointer(QEvent::MouseButtonPress, *place, Qt::LeftButton, Qt::LeftButton);
  });
}

void TestProgram::Release() {
  Act([&] {
    QueuePointer(QEvent::MouseButtonRelease, {pressedX_, pressedY_}, Qt::NoButton, Qt::LeftButton);
  });
}

void TestProgram::Tap(int id) {
  Press(id);
  Release();
}

void TestProgram::Touch(int id, std::int64_t ms) {
  std::optional<QPoint> place;
  // Without Act, and so without Settle, which may move the clock: with `ms` at 0 nothing here
  // moves it between press and release.
  CallOnPanel([&] {
    place = PlaceOfControl(id);
    if (place) QueuePointer(QEvent::MouseButtonPress, *place, Qt::LeftButton, Qt::LeftButton);
  });
  if (ms != 0) RunFor(ms);
  if (!place) return;
  CallOnPanel([&] { QueuePointer(QEvent::MouseButtonRelease, *place, Qt::NoButton, Qt::LeftButton); });
  // A panel that takes touches has met it then, and the clock may go on.
  for (int round = 0; round < 2; ++round) CallOnPanel([] {});
}

void TestProgram::Hold(int id, std::int64_t ms) {
  Press(id);
  RunFor(ms);
  Release();
}

void TestProgram::Type(const std::string& line) {
  Act([&] { TypeLine(line); });
}

void TestProgram::Enter(int id, const std::string& line) {
  Tap(id);
  Type(line);
}

void TestProgram::Choose(int id, std::string_view text) {
  Tap(id);
  Answer(text);
}

void TestProgram::LogIn(int level) {
  program_->application.login.set({.userName = "Anna", .userLevel = level, .loginTime = plat::now().seconds});
}

void TestProgram::Answer(std::string_view text) {
  bool wasPicked = false;
  int button = 0;
  Act([&] {
    if (auto* const list = dynamic_cast<TWFpopup*>(&TopWindow())) wasPicked = list->Pick(text);
    for (int id = firstBoxButton; TopWindow().FindWidget(id); ++id) {
      if (TopWindow().GetWidget(id).GetCaption() == text) button = id;
    }
  });
  // Tapped here on the test's thread: Tap waits for the panel's thread, which inside Act would
  // wait for itself.
  if (button != 0) return Tap(button);
  EXPECT_TRUE(Check(wasPicked, fmt::format("no answer reads \"{}\"", text)));
}

bool TestProgram::AnswerMildly() {
  std::string mildest;
  Act([&] {
    // Later answers win: a box with Maintenance and Continue gets Continue. One with none of the
    // three is closed as unanswered, and the result is false.
    for (const std::string_view answer : {"Maintenance", "Reset", "Continue"}) {
      for (int id = firstBoxButton; TopWindow().FindWidget(id); ++id) {
        if (TopWindow().GetWidget(id).GetCaption() == answer) mildest = answer;
      }
    }
    if (mildest.empty()) TopWindow().EndModal(TWFwndApi::unanswered);
  });
  if (!mildest.empty()) Answer(mildest);
  return !mildest.empty();
}

void TestProgram::Dismiss() {
  Act([] {
    // A failure leaves the lambda here, so the panel itself is not ended.
    ASSERT_NE(&TopWindow(), &TWFpanel::Instance()) << "there is nothing to dismiss";
    TopWindow().EndModal(0);
  });
}

void TestProgram::Give(int command) {
  Act([=] { TWFapp::PostPanelUpdate(command, 0); });
}

void TestProgram::ShowPage(std::string_view name) {
  // Posted once more from the panel's thread: the page changes in an ordinary post, outside the
  // call that reaches into waits, and the last Settle of Act queues behind it.
  Act([=] { UI_Post([name = std::string(name)] { ThePanel->ShowPage(name); }); });
}

testing::AssertionResult TestProgram::AwaitCommand(std::int64_t limit) {
  // The end of the program ends the wait too, for nobody would clear the command then.
  return RunUntil([&] { return hasEnded_ || ThePanel->GetPendingCommand() == 0; }, limit);
}

testing::AssertionResult TestProgram::AwaitPanel(std::int64_t limit) {
  // The panel's thread serves no such post while it waits.
  const auto isServed = std::make_shared<plat::Shared<bool>>(false);
  UI_Post([isServed] { *isServed = true; });
  return RunUntil([&] { return hasEnded_ || *isServed; }, limit);
}

// Looking at it.

std::string TestProgram::Page() {
  return OnPanel([] { return ThePanel->GetCurrentPage() ? ThePanel->GetCurrentPage()->Name() : ""; });
}

std::string TestProgram::Text(int id) {
  return OnPanel([=] {
    const TWFwidget& widget = TopWindow().GetWidget(id);
    return (widget.style & UI_KIND_MASK) == UI_EDIT ? widget.GetValueText() : widget.GetCaption();
  });
}

std::string TestProgram::IconOf(int id) {
  return OnPanel([=] { return TopWindow().GetWidget(id).GetIconName(); });
}

int TestProgram::State(int id) {
  return OnPanel([=] { return TopWindow().GetWidget(id).State(); });
}

bool TestProgram::IsShown(int id) {
  return OnPanel([=] { return TopWindow().GetWidget(id).IsVisible(); });
}

bool TestProgram::IsEnabled(int id) {
  return IsShown(id) && OnPanel([=] { return TopWindow().GetWidget(id).IsEnabled(); });
}

std::optional<std::string> TestProgram::Box() {
  return OnPanel([]() -> std::optional<std::string> {
    const TWFwnd& top = TopWindow();
    if (&top == &TWFpanel::Instance()) return std::nullopt;
    return (top.accessibleName() + ' ' + top.accessibleDescription()).trimmed().toStdString();
  });
}

testing::AssertionResult TestProgram::AwaitBox(std::string_view part, std::int64_t limit) {
  const auto isOpen = [&] {
    const std::optional<std::string> box = Box();
    // An empty `part` fits any open box.
    return box && box->find(part) != std::string::npos;
  };
  return RunUntil(isOpen, limit);
}

void TestProgram::AnswerBox(std::string_view part, std::string_view text) {
  // A failure returns here, so nothing is answered in another window.
  ASSERT_TRUE(AwaitBox(part));
  Answer(text);
}

testing::AssertionResult TestProgram::AwaitPage(std::string_view name, std::int64_t limit) {
  return RunUntil([&] { return Page() == name; }, limit);
}

void TestProgram::TakePicture(std::string_view name) {
  const QString pictures = qEnvironmentVariable("ELKFW_PICTURES");
  if (pictures.isEmpty()) return;
  const QString file = QString::fromStdString(fmt::format("{}/{}.png", pictures.toStdString(), name));
  EXPECT_TRUE(OnPanel([&] { return TWFpanel::Instance().grab().save(file); })) << file.toStdString();
}

// The web server.

TestProgram::Reply TestProgram::Get(std::string_view path) {
  return Ask("GET", path, "");
}

TestProgram::Reply TestProgram::Post(std::string_view path, std::string_view form) {
  return Ask("POST", path, form);
}

TestProgram::Reply TestProgram::Ask(std::string_view method, std::string_view path, std::string_view form) {
  const std::string reply = Client(WebPort()).Ask(fmt::format(
      "{} {} HTTP/1.1\r\nAuthorization: Basic {}\r\nContent-Type: application/x-www-form-urlencoded\r\n"
      "Content-Length: {}\r\n\r\n{}",
      method, path, QByteArray("simulator:simulator").toBase64().toStdString(), form.size(), form));
  // The status stands behind the first blank: in "HTTP/1.1 200 OK" that is at 8, and the number is
  // read from 9. Without a reply find gives npos, which plus 1 is 0, and the empty text reads as
  // status 0.
  return {.status = std::atoi(reply.c_str() + (reply.find(' ') + 1)), .body = BodyOf(reply)};
}
