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

/// What the framework core calls in the folders above it. Each is handed over at start-up and may be missing:
/// the core runs without a panel, a machine or a web server.
struct TWFupward {
  /// Tells the web event stream that a channel (0 to 9) changed. Called after every log line on the thread
  /// that wrote it, so it must neither wait nor log.
  plat::Shared<void (*)(int channel)> notifyEventStream = nullptr;
  /// The subscriber list of a widget of the main panel, by widget index.
  plat::Shared<TWFsubscriberList* (*)(int widget)> widgetSubscribers = nullptr;
  /// The registered operator page of that name.
  plat::Shared<TWFpage* (*)(std::string_view name)> findPage = nullptr;
  /// Registers the texts of drive and axis errors.
  plat::Shared<void (*)()> registerDriverErrors = nullptr;
  /// The panel's place on the desktop and its size, in pixels.
  plat::Shared<int> screenLeft = 0;
  plat::Shared<int> screenTop = 0;
  plat::Shared<int> screenWidth = 800;
  plat::Shared<int> screenHeight = 600;
  /// Waits as plat::Event does. On the panel's thread the windows go on repainting meanwhile.
  plat::Shared<bool (*)(plat::Event& event, int ms)> waitForEvent = nullptr;
  /// Waits with waitForEvent, or with the event's own wait when there is no panel.
  bool Wait(plat::Event& event, int ms) const;
};
extern TWFupward Upward;

/// The channels of the web event stream that the framework itself reports.
inline constexpr int sseStatus = 0;
inline constexpr int sseWidgets = 1;
inline constexpr int sseParameters = 2;
inline constexpr int sseLog = 7;
void SSE_NotifyChannel(int channel);

/// A message for the main panel.
struct TWFpanelPost {
  enum class Kind {
    update,        ///< command wParam, or one of the two below
    error,         ///< show the error event
    button,        ///< remote press (lParam above 0) or release of control wParam
    popupCommand,  ///< command for the topmost popup
  };
  static constexpr int askForRestart = -2;   ///< the operator is to switch the machine off and on
  static constexpr int refreshControl = -1;  ///< the value of control lParam has changed

  Kind kind = Kind::update;
  int wParam = 0;
  int lParam = 0;
  std::unique_ptr<TWFerrorEvent> error;
  TWFmandate mandate = TWFmandate::Current();  ///< of whoever posts it
};

/// The posts from all threads to the main panel, in order. They are kept while there is no panel.
class TWFpanelPosts {
 public:
  /// Any thread; never waits for the panel.
  static void Post(TWFpanelPost post);
  /// GUI thread: `wake` is called, on the posting thread, whenever there is something to take. Null detaches.
  static void Attach(std::function<void()> wake);
  [[nodiscard]] static std::optional<TWFpanelPost> Take();
  /// Drops the waiting posts that give one of these commands; false when there is none.
  static bool Remove(const std::set<int>& commands);
};
