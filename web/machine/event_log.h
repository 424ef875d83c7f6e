#pragma once

#include "frameworklib/http/resource.h"

/// The events of the last week or months, newest first.
class TWF_HTTP_HTML_EventLog : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The page of the log's options, and of the reasons for a standstill that the operator chooses from. It also
/// takes the form that is sent from it.
class TWF_HTTP_HTML_EventLog_Settings : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  void WriteOptions();
  void WriteReasons();
};

/// The newest "last" events since "from_time", newest first.
class TWF_HTTP_XJ_EventsLog : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
