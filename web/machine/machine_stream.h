#pragma once

#include "web/framework/parameters.h"
#include "web/machine/heads.h"
#include "web/machine/inks.h"
#include "web/machine/jobs.h"

/// The event stream's producer: besides the parameters it tells status, inks and heads, every second, as
/// "/json/job", "/json/inkusage" and "/json/heads" tell them to a client without a login.
class TWF_HTTP_JSON_MachineStream : public TWF_HTTP_JSON_EventStream {
 public:
  TWF_HTTP_JSON_MachineStream();

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  // Resources of the stream's own, so that it waits for no client.
  TWF_HTTP_JSON_PrintJob_Details status_;
  TWF_HTTP_XJ_InkUsage inks_;
  TWF_HTTP_XJ_Heads heads_;
};
