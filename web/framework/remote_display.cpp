#include "web/framework/remote_display.h"

#include "frameworklib/ui/window/remote_view.h"

namespace {

constexpr int pictureQuality = 40;

TWFpointer PointerEvent(std::string_view name) {
  if (name == "down") return TWFpointer::down;
  if (name == "move") return TWFpointer::move;
  return TWFpointer::up;
}

}  // namespace

TWFhttpResult TWF_HTTP_HTML_RemoteDisplay::Handle(const TWFhttpRequest& request) {
  if (request.path.find('?') == std::string::npos) {
    SetContent(HTTP_LoadContent("remote.html"));
    return TWFhttpResult::done;
  }
  const int viewer = request.GetInt("viewer", 0);
  if (request.HasArgument("mouse")) {
    UI_PostToTopWindow(PointerEvent(request.GetString("mouse", {}, true)), request.GetInt("x", 0),
                       request.GetInt("y", 0), viewer);
  }
  if (request.HasArgument("frame")) {
    SetContentType("image/jpeg");
    SetBinary(jpeg_.Compress(UI_CopyTopWindow(viewer), pictureQuality));
  }
  EndHtml();
  return TWFhttpResult::done;
}
