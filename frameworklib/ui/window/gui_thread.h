#pragma once

#include <functional>
#include <memory>

class QSocketNotifier;

namespace plat {
class Event;
}

/// The main thread is the GUI thread, unless another makes the display. Others reach it only by posting.

[[nodiscard]] bool UI_IsGuiThread();
/// Makes the calling thread the GUI thread. Called by TWFdisplay.
void UI_BecomeGuiThread();

/// Runs `work` on the GUI thread, later and in the order of posting, with the mandate of whoever posts it;
/// also inside modal windows. Never waits. Any thread; what is posted before the panel runs is kept for it.
void UI_Post(std::function<void()> work);

/// As UI_Post, but also while the GUI thread is in UI_Wait: for work that only looks or repaints. Qt's own
/// queue would do that too, but the thread sanitizer cannot follow what is handed over there.
void UI_PostThroughWaits(std::function<void()> work);

/// Runs `work` at once on the GUI thread, else posts it.
void UI_PostOrRun(std::function<void()> work);

/// Waits for the event, at most `ms` (below 0: without limit); false at the time-out. On the GUI thread the
/// windows go on repainting meanwhile, but neither input nor timer ticks nor posted work are handed out. So a
/// press that is held ends first, unless the wait belongs to its own command. A command that may be taken
/// back during its wait makes a TWFrevocable.
bool UI_Wait(plat::Event& event, int ms);
/// Lets `ms` pass as UI_Wait does.
void UI_Sleep(int ms);
/// Whether the GUI thread is in UI_Wait or UI_Sleep. Any thread.
[[nodiscard]] bool UI_IsWaiting();

/// Runs what is posted, for as long as it lives. What is left at its end was meant for the panel, and is
/// dropped.
class TWFpostRunner {
 public:
  TWFpostRunner();
  ~TWFpostRunner();

 private:
  const std::unique_ptr<QSocketNotifier> posted_, postedThroughWaits_;
};
