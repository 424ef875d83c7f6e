#pragma once

#include <condition_variable>
#include <mutex>

/// Has requests served one after the other. Requests with a login go first, so that clients without a login
/// can't keep them waiting, however many they are. Any thread may use it.
class TWFhttpTurns {
 public:
  /// The right to be served, which one request has at a time. The constructor waits until the request's turn
  /// has come. The turn ends when this object is destroyed.
  class Turn {
   public:
    Turn(TWFhttpTurns& turns, bool hasLogin);
    ~Turn();
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    /// Returns true when another request had its turn as this request came.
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
