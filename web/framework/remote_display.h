#pragma once

#include "frameworklib/http/resource.h"
#include "frameworklib/ui/drawing/jpeg.h"

/// The operator panel in a browser: its page, then for that page pictures ("/remote?frame=1") and touches
/// ("/remote?mouse=down&x=10&y=20"). With "viewer=N" the panel tells several browsers apart: when one is
/// gone, its touch ends.
class TWF_HTTP_HTML_RemoteDisplay : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& request) const override { return request.HasArgument("mouse"); }

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  TWFjpegWriter jpeg_;
};
