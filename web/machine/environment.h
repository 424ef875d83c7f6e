#pragma once

#include "frameworklib/http/resource.h"

/// The room's climate log as its file holds it.
class TWF_HTTP_BINARY_Environment_Data : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The room's climate and the heads' temperatures of the day "index" of the climate log. Without arguments
/// those of the last day, and the averages of the days before.
class TWF_HTTP_XJ_Environment_Info : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
