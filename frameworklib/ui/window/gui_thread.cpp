#include "frameworklib/ui/window/gui_thread.h"

#include <QCoreApplication>
#include <QEvent>
#include <QSocketNotifier>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/panel/panel.h"
#include "frameworklib/ui/window/revocable.h"
#include "platform/clock.h"
#include "platform/threads/mutex.h"
#include "platform/threads/wait.h"

namespace {

std::atomic<std::thread::id> guiThread = std::this_thread::get_id();

/// A queue of work for the GUI thread, in the order of posting.
class Posts {
 public:
  void Add(std::function<void()> work) {
    {
      const std::scoped_lock lock(mutex_);
      waiting_.push_back({std::move(work), TWFmandate::Current()});
    }
    posted_.set();
  }

  /// Runs the oldest work in the queue, if there is any, with the mandate of the thread that has posted it.
  /// Only one piece runs in each call, so that input and repaints have their turn between two pieces.
  void RunOne() {
    if (!posted_.wait(0)) return;
    std::optional<Post> post;
    {
      const std::scoped_lock lock(mutex_);
      // Drop empties the queue without resetting the event.
      if (waiting_.empty()) return;
      post = std::move(waiting_.front());
      waiting_.pop_front();
      // The wait above has reset the event, so it is set again for the rest of the queue.
      if (!waiting_.empty()) posted_.set();
    }
    const TWFmandate::Scope scope(post->mandate);
    post->work();
  }

  /// Empties the queue without running the work.
  void Drop() {
    std::deque<Post> left;  // destroyed last, so that no destructor of the work runs under the lock
    const std::scoped_lock lock(mutex_);
    left.swap(waiting_);
  }

  /// Returns an object that has Qt's event loop call `serve` again and again while there is work in the
  /// queue.
  [[nodiscard]] std::unique_ptr<QSocketNotifier> Watch(void (*serve)()) const {
    auto notifier = std::make_unique<QSocketNotifier>(posted_.wait_descriptor(), QSocketNotifier::Read);
    QObject::connect(notifier.get(), &QSocketNotifier::activated, notifier.get(), serve);
    return notifier;
  }

 private:
  struct Post {
    std::function<void()> work;
    TWFmandate mandate;
  };

  plat::Mutex mutex_;  ///< lets its holder inherit priority, because the automation cycle posts too
  std::deque<Post> waiting_;
  plat::Event posted_;  ///< set while there is work in the queue; Drop leaves it set
};

/// The work of UI_Post, and that of UI_PostThroughWaits. Qt's own event queue would not do for the first
/// kind, because UI_Wait serves that queue too. It would do for the second kind, but the thread sanitizer
/// can't follow what is handed over there.
struct Queues {
  Posts usual, throughWaits;
};

/// Returns the two queues. They are never destroyed, because threads may post until the process ends.
Queues& AllPosts() {
  static Queues& all = *new Queues;
  return all;
}

/// The number of calls of UI_Wait that the GUI thread is in. They can lie inside one another.
std::atomic<int> waitDepth = 0;

/// Sees every event of Qt during a wait of the GUI thread, before its receiver does. It drops the ticks of
/// all timers but those of Qt's own windows, which bring repaints. If the operator can take the waiting
/// command back, it offers the input to that command.
class WaitFilter : public QObject {
 public:
  WaitFilter() { QCoreApplication::instance()->installEventFilter(this); }

 protected:
  /// Returns true when the event must not reach its receiver.
  bool eventFilter(QObject* receiver, QEvent* event) override {
    // Qt hands input to its own windows (QWindow) first, so no other receiver needs a look at the input. All
    // other receivers only lose the ticks of their timers, which stand still during the wait.
    const bool isQtWindow = receiver->isWindowType();
    if (!isQtWindow) return event->type() == QEvent::Timer;
    TWFrevocable* const command = TWFrevocable::Innermost();
    return command && command->TakeInput(*receiver, *event);
  }
};

}  // namespace

bool UI_IsGuiThread() {
  return std::this_thread::get_id() == guiThread;
}

void UI_BecomeGuiThread() {
  guiThread = std::this_thread::get_id();
}

void UI_Post(std::function<void()> work) {
  AllPosts().usual.Add(std::move(work));
}

void UI_PostThroughWaits(std::function<void()> work) {
  AllPosts().throughWaits.Add(std::move(work));
}

void UI_PostOrRun(std::function<void()> work) {
  if (UI_IsGuiThread()) return work();
  UI_Post(std::move(work));
}

bool UI_Wait(plat::Event& event, int ms) {
  if (!UI_IsGuiThread() || !QCoreApplication::instance()) return event.wait(ms);

  if (event.wait(0)) return true;
  if (ms == 0) return false;
  // The wait hands out no releases, so a held button of another command would go on moving its axis.
  TWFwnd::ReleaseForeignPresses();

  const std::int64_t end = plat::ticks() + ms * plat::ticks_per_ms;
  // During the wait `filter` drops the ticks of all timers but those that bring repaints. It also offers the
  // operator's input to the waiting command, if that command can be taken back.
  const WaitFilter filter;
  ++waitDepth;  // makes UI_IsWaiting true, so that no work of UI_Post runs
  bool happened = false;
  // The loop runs at least once, so the operator's input is seen however late the system lets this thread
  // run.
  do {
    // A key of the machine comes as a post, which is not served during this wait. So in each turn of this
    // loop the waiting command looks for a key that takes it back, and the panel looks for a key that stops a
    // running feed.
    TWFrevocable* const command = TWFrevocable::Innermost();
    if (command) command->LookAround();
    if (ThePanel) TWFpanel::Instance().OnWait(/*touched=*/0);
    // During a wait the operator's input stays in Qt's queue. But a command of the panel that can be taken
    // back gets the input once it has taken 100 ms (see TWFrevocable::TakeInput). If it ends sooner, the
    // windows get the input as usual.
    const bool takesInput = command && TWFpanel::Instance().PressFilter().IsHeldUp();
    QCoreApplication::processEvents(takesInput ? QEventLoop::AllEvents : QEventLoop::ExcludeUserInputEvents);
    // This pause passes in real time, even when a test moves the program's clock.
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    happened = event.wait(0);
  } while (!happened && (ms < 0 || plat::ticks() < end));
  --waitDepth;
  return happened;
}

void UI_Sleep(int ms) {
  plat::Event never;
  UI_Wait(never, std::max(ms, 0));
}

bool UI_IsWaiting() {
  return waitDepth > 0;
}

TWFpostRunner::TWFpostRunner()
    : posted_(AllPosts().usual.Watch([] {
        if (!UI_IsWaiting()) AllPosts().usual.RunOne();
      })),
      postedThroughWaits_(AllPosts().throughWaits.Watch([] { AllPosts().throughWaits.RunOne(); })) {}

TWFpostRunner::~TWFpostRunner() {
  AllPosts().usual.Drop();
  AllPosts().throughWaits.Drop();
}
