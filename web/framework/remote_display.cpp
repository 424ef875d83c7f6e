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
  // Without arguments the client gets the page itself. The page's script then sends the requests below.
  if (request.path.find('?') == std::string::npos) {
    SetContent(HTTP_LoadContent("remote.html"));
    return TWFhttpResult::done;
  }
  // The number by which this browser names itself. When a browser that holds a touch asks for no more
  // pictures, the panel ends the touch. So the panel has to know whose touch and whose picture this is.
  const int viewer = request.GetInt("viewer", 0);
  // A request can send a touch and also ask for a picture. The touch is then passed on first.
  if (request.HasArgument("mouse")) {
    UI_PostToTopWindow(PointerEvent(request.GetString("mouse", {}, /*stripQuotes=*/true)),
                       request.GetInt("x", 0), request.GetInt("y", 0), viewer);
  }
  if (request.HasArgument("frame")) {
    SetContentType("image/jpeg");
    SetBinary(jpeg_.Compress(UI_CopyTopWindow(viewer), pictureQuality));
  }
  // A request that only sends a touch gets an empty HTML page. After a picture this call does nothing.
  EndHtml();
  return TWFhttpResult::done;
}
