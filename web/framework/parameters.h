#pragma once

#include <string>
#include <unordered_map>

#include "frameworklib/http/resource.h"

class TWFparm;

/// Sets a parameter to a text that a client has sent, and returns an empty text. The log, the panel and other
/// browsers then learn of the change. If the text is refused, returns the reason, and the parameter keeps its
/// value.
[[nodiscard]] std::string SetParameterFromWeb(TWFparm& parameter, std::string_view text);

/// The page "/parameters", on which a browser lists and changes parameters. The script of the page uses the
/// resources below.
class TWF_HTTP_HTML_Parameters : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// All parameters with their values and limits as JSON.
class TWF_HTTP_JSON_Parameters_List : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// Sets one parameter. The path is "/set_parm?NAME=VALUE". The reply is the parameter with its new value as
/// JSON, or the reason why the value was refused.
class TWF_HTTP_CMD_Parameters_Set : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& /*request*/) const override { return true; }

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// Tells the browsers that follow the event stream which parameters have changed. The event stream asks this
/// resource when a parameter may have changed. The resource then publishes the parameters that have changed
/// since it was last asked, in the form of TWF_HTTP_JSON_Parameters_List. A new browser does not get the
/// unchanged parameters, so it reads that whole list once its stream is open.
class TWF_HTTP_JSON_EventStream : public TWFhttpview {
 protected:
  /// Publishes the parameters that have changed since the last call. The event stream then sends them to the
  /// browsers. It asks by a request whose path is the name of a channel, and does not use the reply.
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  /// What was last published of each parameter, as JSON.
  std::unordered_map<const TWFparm*, std::string> told_;
};
