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
  /// Tells the web server's event stream that one of its channels has changed. Also called for log lines, on
  /// the thread that has written the line. So this function must neither wait nor write into the log.
  plat::Shared<void (*)(int channel)> notifyEventStream = nullptr;
  /// Returns the list of the peer programs that follow a widget of the main panel. `widget` is the widget's
  /// id.
  plat::Shared<TWFsubscriberList* (*)(int widget)> widgetSubscribers = nullptr;
  /// Returns the operator's page of that name, or null.
  plat::Shared<TWFpage* (*)(std::string_view name)> findPage = nullptr;
  /// Registers the texts of the errors that drives and axes can have.
  plat::Shared<void (*)()> registerDriverErrors = nullptr;
  // The panel's place on the desktop and its size, in pixels.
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
/// The one object of this kind. Any thread may read it.
extern TWFupward Upward;

// The channels of the web's event stream that the framework itself reports. Each tells the browsers what has
// changed.
inline constexpr int sseStatus = 0;
inline constexpr int sseWidgets = 1;
inline constexpr int sseParameters = 2;
inline constexpr int sseLog = 7;
/// Tells the web's event stream, if there is one, that a channel has changed.
void SSE_NotifyChannel(int channel);

/// A message for the main panel. Its kind tells what the two numbers mean.
struct TWFpanelPost {
  enum class Kind {
    update,        ///< gives the command `wParam` with the argument `lParam`, or does one of the two below
    error,         ///< shows the event `error`
    button,        ///< presses the control `wParam` (`lParam` above 0) or releases it
    popupCommand,  ///< gives the command `wParam` with the argument `lParam` to the topmost popup
  };
  // Two values of `wParam` that are no commands, for posts of the kind `update`.
  static constexpr int askForRestart = -2;   ///< asks the operator to switch the machine off and on
  static constexpr int refreshControl = -1;  ///< the value of the control `lParam` has changed

  Kind kind = Kind::update;
  int wParam = 0;
  int lParam = 0;
  std::unique_ptr<TWFerrorEvent> error;
  TWFmandate mandate = TWFmandate::Current();  ///< the mandate of the thread that makes the post
};

/// The queue of the posts from all threads to the main panel. Posts are kept while there is no panel, but of
/// very many only the latest.
class TWFpanelPosts {
 public:
  /// Adds a post to the queue, and never waits for the panel. Any thread may call.
  static void Post(TWFpanelPost post);
  /// Takes the function that tells the panel of new posts. Called by the panel on the GUI thread; null takes
  /// the function away. `wake` is called at once if posts are waiting, and then after each new post, on the
  /// thread that posts.
  static void Attach(std::function<void()> wake);
  /// Takes the oldest post out of the queue. Returns nothing when the queue is empty.
  [[nodiscard]] static std::optional<TWFpanelPost> Take();
  /// Removes the waiting posts of the kind `update` that give one of these commands. Returns false when there
  /// is none.
  static bool Remove(const std::set<int>& commands);
};
