#pragma once

#include "corelib/singleton.h"

namespace tw::system {

/// What the program wants to be told by the platform object. Any of them may be null.
struct platform_events_t {
  bool (*init_callback)() = nullptr;  ///< false makes the construction fail
  void (*exit_callback)() = nullptr;  ///< must not throw
  void (*thread_start_callback)() = nullptr;
  int (*thread_exit_callback)() = nullptr;
};

/// Tells the program when the library starts and ends, and when its threads do.
class IPlatform {
 public:
  /// Throws tw::Exception when `init_callback` refuses.
  explicit IPlatform(const platform_events_t& events = {});
  virtual ~IPlatform();
  IPlatform(const IPlatform&) = delete;
  IPlatform& operator=(const IPlatform&) = delete;

  /// Called on each new thread before its work, and when its work has ended.
  void notifyThreadStart() const;
  int notifyThreadExit() const;  ///< returns what the callback does, 0 without one

 private:
  const platform_events_t events_;
};

/// The platform object of the process: there from tw::initialize to tw::shutdown.
class PlatformManager : public Singleton<PlatformManager>::Dynamic, public IPlatform {
 protected:
  PlatformManager() = default;
};

}  // namespace tw::system
