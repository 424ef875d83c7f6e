#include "web/framework/parameters.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <utility>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/core/parameters/parm_hooks.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/http/event_stream.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "platform/blanks.h"

namespace {

/// Returns true for "on", "off" and a number. A unit may follow the number, but no further digits. So "2,5"
/// is refused. Without this test a parameter would take the 2 with which that text begins, and 0 for a text
/// that begins with no number. That is right only at the panel's keyboard, where the operator may still be
/// typing.
bool IsNumber(std::string_view text) {
  if (text == "on" || text == "off") return true;
  text = plat::trimmed_front(text);
  if (text.starts_with('+') || text.starts_with('-')) text.remove_prefix(1);
  // from_chars would also read "inf" and "nan", so the number has to begin with a digit or a point.
  if (text.find_first_of(".0123456789") != 0) return false;
  double number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  text.remove_prefix(static_cast<std::size_t>(end - text.data()));
  // What follows the number can only be a unit if it has no digits.
  return error == std::errc() && text.find_first_of("0123456789") == std::string_view::npos;
}

/// Returns true when the parameter has a list of choices and the text is one of them.
bool IsChoice(const TWFparm& parameter, std::string_view text) {
  const TWFchoices choices = parameter.choices();
  return choices && std::ranges::find(*choices, text) != choices->end();
}

/// Returns what the parameter would have accepted, as a sentence for the user.
std::string WhyRefused(const TWFparm& parameter) {
  if (parameter.choices()) return "It must be one of the choices.";
  switch (parameter.type()) {
    case TWFparm::address:
      return "It must be a network address.";
    case TWFparm::timeOfDay:
      return "It must be a time: hhmmss.";
    case TWFparm::date:
      return "It must be a date: ddmmyy.";
    default:
      break;
  }
  // A parameter without limits has the same number as lower and upper limit.
  if (parameter.min() == parameter.max()) return "It must be a number.";
  return fmt::format("It must be a number from {} to {}.", parameter.FormatNumber(parameter.min()),
                     parameter.FormatNumber(parameter.max()));
}

}  // namespace

std::string SetParameterFromWeb(TWFparm& parameter, std::string_view text) {
  // While the operator edits the parameter, the text would go into his edit, and count only if he accepted
  // it.
  if (parameter.IsEditing()) return "It is being changed on the panel.";
  if (const auto whyNotNow = ParmHooks.whyNotNow.load()) {
    if (std::string refusal = whyNotNow(parameter, text); !refusal.empty()) return refusal;
  }

  const std::string before = parameter.Format(TWFparm::forDisplay);
  // IsText is also true for an address, a time or a date. SetFromText refuses a text that is none.
  const bool isReadable = parameter.IsText() || IsNumber(text) || IsChoice(parameter, text);
  if (!isReadable || !parameter.SetFromText(text)) return WhyRefused(parameter);
  TWFlogger::Printf(0, "%s changed from %s to %s", parameter.name().c_str(), before.c_str(),
                    parameter.Format(TWFparm::forDisplay).c_str());
  SSE_NotifyChannel(sseParameters);
  // Only the main thread may touch the panel. If a control shows the parameter, its id is that of the
  // parameter.
  UI_Post([id = parameter.id()] {
    if (!ThePanel) return;
    if (TWFpanelApi::IsControlId(id)) ThePanel->Widget(id).RefreshValue();
    ThePanel->OnValuesChanged();
  });
  return {};
}

TWFhttpResult TWF_HTTP_HTML_Parameters::Handle(const TWFhttpRequest& /*request*/) {
  SetContent(HTTP_LoadContent("parms.html"));
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_JSON_Parameters_List::Handle(const TWFhttpRequest& /*request*/) {
  SetContentType("application/json");
  BeginObject("ParameterList");
  BeginArray("parms");
  std::string_view separator;
  for (const TWFparm* parameter : TWFparm::All()) {
    Write(separator);
    Write(parameter->ToJson());
    separator = ",\r\n";
  }
  EndNode();
  EndNode();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_CMD_Parameters_Set::Handle(const TWFhttpRequest& request) {
  // A request without an argument names no parameter. So it is left to other resources.
  if (request.arguments.empty()) return TWFhttpResult::declined;
  // Only the first argument counts.
  const auto& [name, text] = request.arguments.front();
  TWFparm& parameter = TWFparm::FindByName(name);
  if (!parameter.IsValid()) return Unprocessable("Unknown parameter");
  if (const std::string refusal = SetParameterFromWeb(parameter, text); !refusal.empty())
    return Unprocessable(refusal);

  SetContentType("application/json");
  Write(parameter.ToJson());
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_JSON_EventStream::Handle(const TWFhttpRequest& request) {
  // The event stream asks for one channel at a time, and the path is the name of that channel. This resource
  // only has the texts for the channel of the parameters.
  if (request.path != SSE_ChannelName(sseParameters)) return TWFhttpResult::declined;
  std::string changes;
  for (const TWFparm* parameter : TWFparm::All()) {
    // A parameter without a name belongs to a page of the panel. Browsers leave it out.
    if (parameter->name().empty()) continue;
    // Only changes are published. The page "/parameters" reads all other values from "/json/parms" once its
    // stream is open.
    std::string now = parameter->ToJson();
    std::string& told = told_[parameter];
    if (told == now) continue;
    told = std::move(now);
    changes += (changes.empty() ? "" : ",\n") + told;
  }
  if (!changes.empty()) SSE_PublishChannel(sseParameters, "{\"parms\": [" + changes + "]}");
  return TWFhttpResult::done;
}
