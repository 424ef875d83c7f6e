#pragma once

#include "web/framework/parameters.h"
#include "web/machine/heads.h"
#include "web/machine/inks.h"
#include "web/machine/jobs.h"

/// Produces the texts that the event stream "/sse" sends to browsers: the parameters that have changed, and
/// three texts about job, inks and heads. While a browser follows the stream, the stream asks for these three
/// every second. They are the same texts as a client without a login gets from "/json/job", "/json/inkusage"
/// and "/json/heads".
class TWF_HTTP_JSON_MachineStream : public TWF_HTTP_JSON_EventStream {
 public:
  TWF_HTTP_JSON_MachineStream();

 protected:
  /// Publishes the present text of one channel of the event stream, such as that about the inks. The stream
  /// then sends the text to the browsers if it has changed. The path of the request is the channel's name.
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  // These three resources answer only the event stream. Other objects of the same classes answer the clients.
  // A resource answers one request at a time, so the stream would otherwise have to wait for the clients.
  TWF_HTTP_JSON_PrintJob_Details status_;
  TWF_HTTP_XJ_InkUsage inks_;
  TWF_HTTP_XJ_Heads heads_;
};
