#pragma once

#include <condition_variable>
#include <mutex>

/// Lets requests be served only one after the other. Requests with a login go first, so that clients without
/// a login can't keep them waiting, however many they are. Any thread may use it.
class TWFhttpTurns {
 public:
  /// The right to be served, which one request has at a time. The turn ends when this object is destroyed.
  class Turn {
   public:
    /// Waits until the request's turn has come. A request without a login lets all waiting requests with a
    /// login go first.
    Turn(TWFhttpTurns& turns, bool hasLogin);
    /// Ends the turn, and wakes a request that waits for its own.
    ~Turn();
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    /// Returns true when another request had its turn as this request came, so this request had to wait.
    [[nodiscard]] bool HasWaited() const { return hasWaited_; }

   private:
    TWFhttpTurns& turns_;
    bool hasWaited_ = false;
  };

 private:
  std::mutex mutex_;  ///< guards the members below; held only for a moment
  std::condition_variable turnOfLogins_, turnOfOthers_;
  int waitingLogins_ = 0;  ///< how many requests with a login wait for their turn
  bool isTaken_ = false;   ///< a request has its turn
};
