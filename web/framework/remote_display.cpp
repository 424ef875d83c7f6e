#include "web/framework/remote_display.h"

#include "frameworklib/ui/window/wnd.h"

namespace {

constexpr int pictureQuality = 40;

TWFwnd::Pointer PointerEvent(std::string_view name) {
  if (name == "down") return TWFwnd::Pointer::down;
  if (name == "move") return TWFwnd::Pointer::move;
  return TWFwnd::Pointer::up;
}

}  // namespace

TWFhttpResult TWF_HTTP_HTML_RemoteDisplay::Handle(const TWFhttpRequest& request) {
  if (request.path.find('?') == std::string::npos) {
    SetContent(HTTP_LoadContent("remote.html"));
    return TWFhttpResult::done;
  }
  const int viewer = request.GetInt("viewer", 0);
  if (request.HasArgument("mouse")) {
    TWFwnd::PostToTopWindow(PointerEvent(request.GetString("mouse", {}, true)), request.GetInt("x", 0),
                            request.GetInt("y", 0), viewer);
  }
  if (request.HasArgument("frame")) {
    SetContent(std::string(jpeg_.Compress(TWFwnd::CopyTopWindow(viewer), pictureQuality)));
  }
  return TWFhttpResult::done;
}
