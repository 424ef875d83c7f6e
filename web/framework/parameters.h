#pragma once

#include <string>
#include <unordered_map>

#include "frameworklib/http/resource.h"

class TWFparm;

/// Sets a parameter to what a client has typed, and tells the log, the panel and other browsers. Returns why
/// the text was refused; empty when it was taken.
[[nodiscard]] std::string SetParameterFromWeb(TWFparm& parameter, std::string_view text);

/// The page that lists and changes parameters, by means of the endpoints below.
class TWF_HTTP_HTML_Parameters : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// All parameters with their values.
class TWF_HTTP_JSON_Parameters_List : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// "/set_parm?NAME=VALUE"
class TWF_HTTP_CMD_Parameters_Set : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& /*request*/) const override { return true; }

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// Tells the event stream's channel "Parameters" which parameters have changed since it last told, in the
/// form of TWF_HTTP_JSON_Parameters_List. Whoever follows the channel reads that list once the stream is
/// open.
class TWF_HTTP_JSON_EventStream : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  std::unordered_map<const TWFparm*, std::string> told_;
};
