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

/// Work for the GUI thread, in the order of posting.
class Posts {
 public:
  void Add(std::function<void()> work) {
    {
      const std::scoped_lock lock(mutex_);
      waiting_.push_back({std::move(work), TWFmandate::Current()});
    }
    posted_.set();
  }

  /// One at a time, so that input and repaints have their turn between them.
  void RunOne() {
    if (!posted_.wait(0)) return;
    std::optional<Post> post;
    {
      const std::scoped_lock lock(mutex_);
      if (waiting_.empty()) return;
      post = std::move(waiting_.front());
      waiting_.pop_front();
      if (!waiting_.empty()) posted_.set();
    }
    const TWFmandate::Scope scope(post->mandate);
    post->work();
  }

  void Drop() {
    std::deque<Post> left;
    const std::scoped_lock lock(mutex_);
    left.swap(waiting_);
  }

  /// Has the event loop call `serve` as long as there is work.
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

  plat::Mutex mutex_;  ///< the automation cycle posts too
  std::deque<Post> waiting_;
  plat::Event posted_;
};

struct Queues {
  Posts usual, throughWaits;
};

/// Never destroyed: threads may post until the process ends.
Queues& AllPosts() {
  static Queues& all = *new Queues;
  return all;
}

std::atomic<int> waits = 0;  ///< that the GUI thread is in

/// Holds timer ticks back, but not those of Qt's own windows, which bring repaints. Hands input to the
/// command that waits, if that can be taken back.
class WaitFilter : public QObject {
 public:
  WaitFilter() { QCoreApplication::instance()->installEventFilter(this); }

 protected:
  bool eventFilter(QObject* receiver, QEvent* event) override {
    if (!receiver->isWindowType()) return event->type() == QEvent::Timer;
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
  TWFwnd::ReleaseForeignPresses();

  const std::int64_t end = plat::ticks() + ms * plat::ticks_per_ms;
  const WaitFilter filter;
  ++waits;
  bool happened = false;
  // Takes the operator's input at least once, however late the system lets this thread run.
  do {
    TWFrevocable* const command = TWFrevocable::Innermost();
    if (command) command->LookAround();
    if (ThePanel) TWFpanel::Instance().OnWait(0);
    const bool takesInput = command && TWFpanel::Instance().PressFilter().IsHeldUp();
    QCoreApplication::processEvents(takesInput ? QEventLoop::AllEvents : QEventLoop::ExcludeUserInputEvents);
    // Real time, whatever the program's clock does.
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    happened = event.wait(0);
  } while (!happened && (ms < 0 || plat::ticks() < end));
  --waits;
  return happened;
}

void UI_Sleep(int ms) {
  plat::Event never;
  UI_Wait(never, std::max(ms, 0));
}

bool UI_IsWaiting() {
  return waits > 0;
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
