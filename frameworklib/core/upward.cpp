#include "frameworklib/core/upward.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

#include "frameworklib/core/errors.h"
#include "platform/threads/mutex.h"
#include "platform/threads/wait.h"

constinit TWFupward Upward;

bool TWFupward::Wait(plat::Event& event, int ms) const {
  const auto waitOnPanel = waitForEvent.load();
  return waitOnPanel != nullptr ? waitOnPanel(event, ms) : event.wait(ms);
}

void SSE_NotifyChannel(int channel) {
  if (const auto notify = Upward.notifyEventStream.load()) notify(channel);
}

namespace {

/// How many posts are kept while there is no panel. When there are more, the oldest are dropped.
constexpr std::size_t mostPostsWithoutPanel = 1024;

/// The queue of the posts, with the function that tells the panel of them.
struct Posts {
  /// Guards all members. The automation cycle takes this lock too, when it raises an error. So the lock is a
  /// plat::Mutex, whose holder runs at the priority of the waiting cycle.
  plat::Mutex mutex;
  std::deque<TWFpanelPost> waiting;
  std::shared_ptr<const std::function<void()>> wake;
  int wakesRunning = 0;                   ///< how many threads are calling `wake` just now
  std::condition_variable_any wakeEnded;  ///< notified whenever a call of `wake` has returned
};

/// Returns the one queue of posts to the panel. The queue is never destroyed, because threads may post until
/// the process ends.
Posts& AllPosts() {
  static Posts& all = *new Posts;
  return all;
}

/// Tells the panel of new posts by its function `wake`. The caller holds the lock, which is released while
/// `wake` runs, so that other threads can use the queue meanwhile. The running calls are counted, because
/// Attach has to wait for their end.
void CallWake(Posts& all, std::unique_lock<plat::Mutex>& lock) {
  // Attach may put another function into `all.wake` during the call. This copy keeps the present one alive.
  const auto wake = all.wake;
  if (!wake) return;
  ++all.wakesRunning;
  lock.unlock();
  (*wake)();
  lock.lock();
  --all.wakesRunning;
  all.wakeEnded.notify_all();
}

}  // namespace

void TWFpanelPosts::Post(TWFpanelPost post) {
  Posts& all = AllPosts();
  std::unique_lock lock(all.mutex);
  all.waiting.push_back(std::move(post));
  if (!all.wake && all.waiting.size() > mostPostsWithoutPanel) all.waiting.pop_front();
  CallWake(all, lock);
}

void TWFpanelPosts::Attach(std::function<void()> wake) {
  Posts& all = AllPosts();
  std::unique_lock lock(all.mutex);
  all.wake = wake ? std::make_shared<const std::function<void()>>(std::move(wake)) : nullptr;
  // Waits for the threads that still run the former function, because the caller may then destroy what that
  // function uses.
  all.wakeEnded.wait(lock, [&] { return all.wakesRunning == 0; });
  if (!all.waiting.empty()) CallWake(all, lock);
}

std::optional<TWFpanelPost> TWFpanelPosts::Take() {
  Posts& all = AllPosts();
  const std::scoped_lock lock(all.mutex);
  if (all.waiting.empty()) return std::nullopt;
  TWFpanelPost post = std::move(all.waiting.front());
  all.waiting.pop_front();
  return post;
}

bool TWFpanelPosts::Remove(const std::set<int>& commands) {
  Posts& all = AllPosts();
  const std::scoped_lock lock(all.mutex);
  const auto gives = [&](const TWFpanelPost& post) {
    return post.kind == TWFpanelPost::Kind::update && commands.contains(post.wParam);
  };
  return std::erase_if(all.waiting, gives) != 0;
}
