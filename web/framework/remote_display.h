#pragma once

#include "frameworklib/http/resource.h"
#include "frameworklib/ui/drawing/jpeg.h"

/// The page "/remote", which shows the operator panel in a browser and passes touches on to it. The script of
/// the page asks for pictures ("/remote?frame=1") and sends touches ("/remote?mouse=down&x=10&y=20", in
/// pixels of the panel). The argument "viewer=N" tells the panel which browser has sent a request. So when a
/// browser is gone, the panel can end its touch.
class TWF_HTTP_HTML_RemoteDisplay : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& request) const override { return request.HasArgument("mouse"); }

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  /// Turns the panel's pictures into JPEG. One object is enough for all browsers, because a resource answers
  /// one request at a time.
  TWFjpegWriter jpeg_;
};
