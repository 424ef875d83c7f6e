#include "frameworklib/http/turns.h"

TWFhttpTurns::Turn::Turn(TWFhttpTurns& turns, bool hasLogin) : turns_(turns) {
  std::unique_lock lock(turns.mutex_);
  // `hasWaited_` tells the caller to look whether the client is still there. A request that comes just
  // between two turns counts as one that has not waited, even if requests with a login still go first. At
  // worst the resource then answers a client that has gone.
  hasWaited_ = turns.isTaken_;
  if (hasLogin) {
    ++turns.waitingLogins_;
    turns.turnOfLogins_.wait(lock, [&] { return !turns.isTaken_; });
    --turns.waitingLogins_;
  } else {
    turns.turnOfOthers_.wait(lock, [&] { return !turns.isTaken_ && turns.waitingLogins_ == 0; });
  }
  turns.isTaken_ = true;
}

TWFhttpTurns::Turn::~Turn() {
  std::unique_lock lock(turns_.mutex_);
  turns_.isTaken_ = false;
  // Only one request is woken, because only one can have the next turn.
  std::condition_variable& next = turns_.waitingLogins_ > 0 ? turns_.turnOfLogins_ : turns_.turnOfOthers_;
  // The request that wakes up needs the lock at once, so the lock is released first.
  lock.unlock();
  next.notify_one();
}
