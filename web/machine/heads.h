#pragma once

#include "frameworklib/http/resource.h"

/// The heads that are installed, and those that were.
class TWF_HTTP_HTML_Heads : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The heads that are installed, and those that were, for other programs.
class TWF_HTTP_XJ_Heads : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
