#include "frameworklib/ui/window/gui_thread.h"

#include <QCoreApplication>
#include <QEvent>
#include <QSocketNotifier>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <mutex>
#include <thread>
#include <utility>

#include "platform/clock.h"
#include "platform/mutex.h"
#include "platform/wait.h"

namespace {

std::atomic<std::thread::id> guiThread = std::this_thread::get_id();

struct Posts {
  plat::Mutex mutex;  ///< the automation cycle posts too
  std::deque<std::function<void()>> waiting;
  plat::Event posted;
};

/// Never destroyed: threads may post until the process ends.
Posts& AllPosts() {
  static Posts& all = *new Posts;
  return all;
}

std::atomic<int> waits = 0;  ///< that the GUI thread is in

/// Holds timer ticks back. Those of Qt's own windows go through: they bring repaints.
class TickFilter : public QObject {
 public:
  TickFilter() { QCoreApplication::instance()->installEventFilter(this); }

 protected:
  bool eventFilter(QObject* receiver, QEvent* event) override {
    return event->type() == QEvent::Timer && !receiver->isWindowType();
  }
};

/// One at a time, so that input and repaints have their turn between them.
void RunOnePost() {
  if (waits > 0) return;
  Posts& all = AllPosts();
  if (!all.posted.wait(0)) return;
  std::function<void()> work;
  {
    const std::scoped_lock lock(all.mutex);
    if (all.waiting.empty()) return;
    work = std::move(all.waiting.front());
    all.waiting.pop_front();
    if (!all.waiting.empty()) all.posted.set();
  }
  work();
}

}  // namespace

bool UI_IsGuiThread() {
  return std::this_thread::get_id() == guiThread;
}

void UI_BecomeGuiThread() {
  guiThread = std::this_thread::get_id();
}

void UI_Post(std::function<void()> work) {
  Posts& all = AllPosts();
  {
    const std::scoped_lock lock(all.mutex);
    all.waiting.push_back(std::move(work));
  }
  all.posted.set();
}

void UI_PostOrRun(std::function<void()> work) {
  if (UI_IsGuiThread()) return work();
  UI_Post(std::move(work));
}

bool UI_Wait(plat::Event& event, int ms) {
  if (!UI_IsGuiThread() || !QCoreApplication::instance()) return event.wait(ms);

  const std::int64_t end = plat::ticks() + ms * (plat::ticks_per_second / 1000);
  const TickFilter filter;
  ++waits;
  bool happened = false;
  while (!(happened = event.wait(0)) && (ms < 0 || plat::ticks() < end)) {
    QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
    // Real time, whatever the program's clock does.
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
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
    : posted_(std::make_unique<QSocketNotifier>(AllPosts().posted.wait_descriptor(), QSocketNotifier::Read)) {
  QObject::connect(posted_.get(), &QSocketNotifier::activated, posted_.get(), &RunOnePost);
}

TWFpostRunner::~TWFpostRunner() {
  Posts& all = AllPosts();
  std::deque<std::function<void()>> left;
  const std::scoped_lock lock(all.mutex);
  left.swap(all.waiting);
}
