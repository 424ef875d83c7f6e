#pragma once

#include "frameworklib/http/resource.h"

/// The page "/heads" with the print heads that are installed, and with those that have been replaced.
class TWF_HTTP_HTML_Heads : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The print heads that are installed, and those that have been replaced, as XML or JSON for other programs.
class TWF_HTTP_XJ_Heads : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
