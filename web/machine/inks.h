#pragma once

#include "frameworklib/http/resource.h"

/// What was used of every ink that the machine has had. "/inkusage_setpn?" first sets an ink's part number.
class TWF_HTTP_HTML_InkUsage : public TWFhttpresource {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// What was used of the loaded inks, and whether they run out, for programs.
class TWF_HTTP_XJ_InkUsage : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The ink of every channel.
class TWF_HTTP_XJ_InkConfig : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
