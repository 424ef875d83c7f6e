#pragma once

#include <condition_variable>
#include <mutex>

/// Lets requests in one after the other. Those with a login go first, so that no number of clients without
/// one keeps them waiting. Any thread.
class TWFhttpTurns {
 public:
  /// Waits for its turn, which lasts as long as this.
  class Turn {
   public:
    Turn(TWFhttpTurns& turns, bool hasLogin);
    ~Turn();
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    [[nodiscard]] bool HasWaited() const { return hasWaited_; }

   private:
    TWFhttpTurns& turns_;
    bool hasWaited_ = false;
  };

 private:
  std::mutex mutex_;  ///< of what follows; nobody waits long for it
  std::condition_variable turnOfLogins_, turnOfOthers_;
  int waitingLogins_ = 0;
  bool isTaken_ = false;
};
