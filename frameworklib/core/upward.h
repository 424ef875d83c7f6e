#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string_view>

#include "frameworklib/core/mandate.h"
#include "platform/threads/shared.h"

namespace plat {
class Event;
}
class TWFpage;
class TWFsubscriberList;
struct TWFerrorEvent;

/// Holds what the framework's core calls in the folders above it. Those folders fill in their functions at
/// start-up. Each function may be missing, because the core also runs without a panel, a machine or a web
/// server.
struct TWFupward {
  /// Tells the web server's event stream what has changed, so that browsers learn of it. `channel` is one of
  /// the stream's channels, such as sseLog for the log. This function is also called for log lines, on the
  /// thread that has written the line. So it must neither wait nor write into the log.
  plat::Shared<void (*)(int channel)> notifyEventStream = nullptr;
  /// Returns the list of the peer programs that follow a widget of the main panel, and so are told when the
  /// widget is pressed. `widget` is the widget's id. Returns null when there is no such widget.
  plat::Shared<TWFsubscriberList* (*)(int widget)> widgetSubscribers = nullptr;
  /// Returns the operator's page of that name, or null. TWFparm::SetPage finds a parameter's help page by
  /// this function.
  plat::Shared<TWFpage* (*)(std::string_view name)> findPage = nullptr;
  /// Registers the texts of the errors that drives and axes can have.
  plat::Shared<void (*)()> registerDriverErrors = nullptr;
  // The panel's place on the desktop and its size, in pixels. The crash screen covers this area.
  plat::Shared<int> screenLeft = 0;
  plat::Shared<int> screenTop = 0;
  plat::Shared<int> screenWidth = 800;
  plat::Shared<int> screenHeight = 600;
  /// Waits for an event as plat::Event::wait does. If the panel's thread waits, its windows are still
  /// repainted meanwhile.
  plat::Shared<bool (*)(plat::Event& event, int ms)> waitForEvent = nullptr;
  /// Waits for an event, up to `ms` milliseconds. Uses `waitForEvent`, or the event's own wait when there is
  /// no panel. Returns false when the time has passed.
  bool Wait(plat::Event& event, int ms) const;
};
/// The program's one object of the class TWFupward. Any thread may read it.
extern TWFupward Upward;

// Channels of the event stream, by which the web server tells browsers what has changed: the machine's
// status, the panel's widgets, the parameters, or the log. The framework itself reports only these four
// channels. The machine's web pages have further ones, such as 4 for the inks.
inline constexpr int sseStatus = 0;
inline constexpr int sseWidgets = 1;
inline constexpr int sseParameters = 2;
inline constexpr int sseLog = 7;
/// Tells the web's event stream, if there is one, that a channel has changed.
void SSE_NotifyChannel(int channel);

/// A message for the main panel. Its kind tells what the numbers `wParam` and `lParam` mean.
struct TWFpanelPost {
  enum class Kind {
    /// Gives the command `wParam` with the argument `lParam`. Two values of `wParam` are no commands: see
    /// `askForRestart` and `refreshControl`.
    update,
    error,         ///< shows the operator the error event `error`
    button,        ///< presses the control `wParam` (`lParam` above 0) or releases it
    popupCommand,  ///< gives the command `wParam` with the argument `lParam` to the topmost message box
  };
  // In a post of the kind `update`, these two values of `wParam` are no commands.
  static constexpr int askForRestart = -2;  ///< asks the operator to switch the machine off and on
  /// Another program has changed the value of the control `lParam`. The panel shows the new value, and then
  /// carries out the control's command.
  static constexpr int refreshControl = -1;

  Kind kind = Kind::update;
  int wParam = 0;
  int lParam = 0;
  std::unique_ptr<TWFerrorEvent> error;
  TWFmandate mandate = TWFmandate::Current();  ///< the mandate of the thread that makes the post
};

/// The queue of the posts from all threads to the main panel. While there is no panel, the queue keeps the
/// latest 1024 posts for it.
class TWFpanelPosts {
 public:
  /// Adds a post to the queue, and never waits for the panel. Any thread may call.
  static void Post(TWFpanelPost post);
  /// Sets the function that tells the panel of new posts, or takes it away when `wake` is null. `wake` is
  /// called at once if posts are waiting, and then after each new post, on the thread that posts. The panel
  /// calls Attach, on the GUI thread. When Attach returns, no thread runs the former function any more.
  static void Attach(std::function<void()> wake);
  /// Takes the oldest post out of the queue. Returns nothing when the queue is empty.
  [[nodiscard]] static std::optional<TWFpanelPost> Take();
  /// Removes the waiting posts that would give the panel one of these commands, so that the panel does not
  /// carry them out. Only posts of the kind `update` are removed. Returns false when there was no such post.
  ///
  /// While the GUI thread waits for a command, the panel serves no posts. So the GUI thread calls this
  /// function then, to learn whether a command that stops the media feed was posted. If so, it has the feed
  /// stopped at once.
  static bool Remove(const std::set<int>& commands);
};
