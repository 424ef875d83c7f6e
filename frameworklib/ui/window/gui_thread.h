#pragma once

#include <functional>
#include <memory>

class QSocketNotifier;

namespace plat {
class Event;
}

// The GUI thread shows the windows and hands out input. It is the main thread, unless another thread makes
// the TWFdisplay. Other threads reach the GUI thread only by posting work to it, and never wait for it.

[[nodiscard]] bool UI_IsGuiThread();
/// Makes the calling thread the GUI thread. Called by the constructor of TWFdisplay.
void UI_BecomeGuiThread();

/// Has the GUI thread run `work` later, in the order of posting and with the mandate of the thread that
/// posts. The work also runs while a modal window is open, but not during UI_Wait. Never waits. Any thread
/// may call this. Work that is posted before there is a panel waits for the panel.
void UI_Post(std::function<void()> work);

/// Posts `work` like UI_Post, but the GUI thread also runs it during UI_Wait. Meant for work that only looks
/// at something or repaints.
void UI_PostThroughWaits(std::function<void()> work);

/// Runs `work` at once when called on the GUI thread. Any other thread posts it with UI_Post.
void UI_PostOrRun(std::function<void()> work);

/// Waits until `event` is set, at most `ms` milliseconds, or without limit when `ms` is below 0. Returns
/// false when the time is over. Any thread may call this.
///
/// On the GUI thread the windows go on repainting during the wait, but no input, no timer tick and no work of
/// UI_Post is handed out. The release of a held button could not arrive either. So all held buttons are
/// released before the wait, except the button whose own command is waiting. A command that the operator may
/// take back during the wait makes a TWFrevocable first, which then gets the input.
bool UI_Wait(plat::Event& event, int ms);
/// Waits `ms` milliseconds in the same way as UI_Wait.
void UI_Sleep(int ms);
/// True while the GUI thread is in UI_Wait or UI_Sleep. Any thread may ask.
[[nodiscard]] bool UI_IsWaiting();

/// Runs the work that is posted to the GUI thread, for as long as this object lives. The panel owns the
/// object. At its end the work that still waits is dropped, because it was meant for the panel.
class TWFpostRunner {
 public:
  TWFpostRunner();
  ~TWFpostRunner();

 private:
  const std::unique_ptr<QSocketNotifier> posted_, postedThroughWaits_;
};
