#include "web/framework/remote_display.h"

#include "frameworklib/ui/window/remote_view.h"

namespace {

constexpr int pictureQuality = 40;  // of the JPEG pictures, from 1 to 100

/// Returns what the argument "mouse" stands for. Every value other than "down" and "move" means "up".
TWFpointer PointerEvent(std::string_view name) {
  if (name == "down") return TWFpointer::down;
  if (name == "move") return TWFpointer::move;
  return TWFpointer::up;
}

}  // namespace

TWFhttpResult TWF_HTTP_HTML_RemoteDisplay::Handle(const TWFhttpRequest& request) {
  // Without arguments the client gets the page itself.
  if (request.path.find('?') == std::string::npos) {
    SetContent(HTTP_LoadContent("remote.html"));
    return TWFhttpResult::done;
  }
  const int viewer = request.GetInt("viewer", 0);
  // The touch is passed on first if the request also asks for a picture.
  if (request.HasArgument("mouse")) {
    UI_PostToTopWindow(PointerEvent(request.GetString("mouse", {}, /*stripQuotes=*/true)),
                       request.GetInt("x", 0), request.GetInt("y", 0), viewer);
  }
  if (request.HasArgument("frame")) {
    SetContentType("image/jpeg");
    SetBinary(jpeg_.Compress(UI_CopyTopWindow(viewer), pictureQuality));
  }
  EndHtml();
  return TWFhttpResult::done;
}
