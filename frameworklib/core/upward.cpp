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

/// What a program without a panel keeps; older posts go.
constexpr std::size_t mostPostsWithoutPanel = 1024;

struct Posts {
  plat::Mutex mutex;  ///< the automation cycle raises errors too
  std::deque<TWFpanelPost> waiting;
  std::shared_ptr<const std::function<void()>> wake;
  int wakesRunning = 0;
  std::condition_variable_any wakeEnded;
};

/// Never destroyed: threads may post until the process ends.
Posts& AllPosts() {
  static Posts& all = *new Posts;
  return all;
}

/// Calls `wake` without the lock, which is held before and after.
void CallWake(Posts& all, std::unique_lock<plat::Mutex>& lock) {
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
  // The caller may destroy what the former function uses.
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
