#pragma once

#include "frameworklib/http/resource.h"

/// The page "/pjlist", which lists the printed jobs of one month or of all time, newest first. For a path
/// like "/PrintedJobs.csv" the resource sends the list as a CSV file.
class TWF_HTTP_HTML_PrintJob_List : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
