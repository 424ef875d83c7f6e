#pragma once

#include "frameworklib/http/resource.h"

/// The page "/inkusage", which tells how much of each ink the machine has used so far. The path
/// "/inkusage_setpn?InkSet.Color1.InkPartNumber=X" first sets the part number of the ink in the first channel
/// to X, and then shows the same page.
class TWF_HTTP_HTML_InkUsage : public TWFhttpresource {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// How much of each loaded ink the machine has used, and whether the ink is running out, as XML or JSON for
/// other programs.
class TWF_HTTP_XJ_InkUsage : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The colour and the type of the ink in each channel, as XML or JSON.
class TWF_HTTP_XJ_InkConfig : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
