#pragma once

#include "web/framework/parameters.h"
#include "web/machine/heads.h"
#include "web/machine/inks.h"
#include "web/machine/jobs.h"

/// Gives the event stream its texts. Besides the parameters that have changed, these are the texts about job,
/// inks and heads. The event stream asks for those three every second. They are the same texts as a client
/// without a login gets from "/json/job", "/json/inkusage" and "/json/heads".
class TWF_HTTP_JSON_MachineStream : public TWF_HTTP_JSON_EventStream {
 public:
  TWF_HTTP_JSON_MachineStream();

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  // The stream has these resources for itself. A resource answers one request at a time, so the stream would
  // otherwise have to wait for clients.
  TWF_HTTP_JSON_PrintJob_Details status_;
  TWF_HTTP_XJ_InkUsage inks_;
  TWF_HTTP_XJ_Heads heads_;
};
