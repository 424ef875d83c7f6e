#pragma once

#include "frameworklib/http/resource.h"

/// The room's climate log as a file, with the bytes that are stored on the disk.
class TWF_HTTP_BINARY_Environment_Data : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// One day of the climate log as XML or JSON: the room's temperature and humidity for each quarter of an
/// hour, and the temperatures of the heads for each minute. The argument "index" is the number of the day,
/// from 0 for the first day of the log. Without arguments the reply is about the last day, and also has the
/// averages of the last 500 days.
class TWF_HTTP_XJ_Environment_Info : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
