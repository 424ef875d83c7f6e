#pragma once

#include "frameworklib/http/resource.h"

/// The printed jobs of a month, or all, newest first: as pages of a table, or under "/PrintedJobs" as CSV.
class TWF_HTTP_HTML_PrintJob_List : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
