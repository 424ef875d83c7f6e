#pragma once

#include "frameworklib/http/resource.h"

/// The page "/eventlog" with the events of a period, newest first. The reader chooses the period: the last
/// week, month, three months or six months.
class TWF_HTTP_HTML_EventLog : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The page "/setup_eventlog", on which an administrator sets the options of the event log. There he also
/// enters the reasons from which the operator chooses when he is asked why the machine has stood still. The
/// browser sends the form of this page back to this resource, which stores the values.
class TWF_HTTP_HTML_EventLog_Settings : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  void WriteOptions();
  void WriteReasons();
};

/// The events as XML or JSON, newest first. The argument "from_time" is a time in seconds since 1970, and
/// leaves out all earlier events. The argument "last" is how many events the client wants at most.
class TWF_HTTP_XJ_EventsLog : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
