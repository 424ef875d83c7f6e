#include "web/framework/access_control.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "frameworklib/core/app.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/http/text.h"
#include "platform/clock.h"

namespace {

// The paths by which the page's buttons ask for a change. Arguments follow a path that ends with '?'.
constexpr std::string_view removePath = "/access_remove_user?", logoutPath = "/access_logout",
                           loginPath = "/access_authenticate?", createPath = "/access_create_user?",
                           htmlTogglePath = "/access_toggle_html_auth",
                           xmlTogglePath = "/access_toggle_xml_auth";

/// The names of the access levels, from levelNone to levelDeveloper.
constexpr const char* levelNames[] = {"", "User", "PowerUser", "Admin", "TW-Admin", "Developer"};

constexpr std::string_view pageScript = R"(
function RemoveUser(name) {
  if (confirm("Are you sure to remove account '" + name + "'?"))
    location.href = 'access_remove_user?user=' + encodeURIComponent(name);
}
function AddAccount(type, level) {
  const name = prompt('Enter the name of the new ' + type + '\nPassword will be equal to the user name.' +
                      '\nRemember to change password using the machine control panel');
  if (name) location.href = 'access_create_user?user=' + encodeURIComponent(name) + '&level=' + level;
}
// A login that fails makes the browser forget the one that it has.
function f_logout() {
  const request = new XMLHttpRequest();
  request.open('GET', 'access_logout?_=' + Date.now(), true, 'logout', 'logout');
  request.onloadend = () => location.href = 'info.html';
  request.send();
  return false;
})";

/// Removes the account that the argument "user" names. Does nothing when there is no account of that name.
/// Refuses to remove an account whose level is above that of the client.
TWFhttpResult RemoveAccount(const TWFhttpRequest& request) {
  const std::string name = request.GetString("user");
  TWFapp::List list = TWFapp::users;
  const std::optional<TWFaccount> account = TheApp->FindAccount(name, &list);
  if (!account) return TWFhttpResult::done;
  // FindAccount returns the account as it is stored, and has set `list` to the list that holds it. In the
  // admins' list the stored level is one less than the access level.
  const int level = account->level + (list == TWFapp::admins ? 1 : 0);
  if (level > request.accessLevel) return TWFhttpResult::unauthorised;
  TheApp->RemoveAccount(name);
  return TWFhttpResult::done;
}

/// Switches an option of the page off if it is on, and on if it is off. `parameterName` is the parameter that
/// holds the option. Refuses clients below the level of an administrator.
TWFhttpResult Toggle(std::string_view parameterName, const TWFhttpRequest& request) {
  if (request.accessLevel < levelAdministrator) return TWFhttpResult::unauthorised;
  TWFparm& parameter = TWFparm::FindByName(parameterName);
  // `notify` tells the other programs that follow the parameter, and the event stream tells the browsers.
  parameter.SetValue(parameter.IsZero() ? 1 : 0, /*notify=*/true);
  SSE_NotifyChannel(sseParameters);
  return TWFhttpResult::done;
}

}  // namespace

bool TWF_HTTP_HTML_AccessControl::ChangesSomething(const TWFhttpRequest& request) const {
  return std::ranges::any_of(
      std::array{removePath, logoutPath, loginPath, createPath, htmlTogglePath, xmlTogglePath},
      [&](std::string_view action) { return request.path.starts_with(action); });
}

TWFhttpResult TWF_HTTP_HTML_AccessControl::Handle(const TWFhttpRequest& request) {
  const auto asks = [&](std::string_view action) { return request.path.starts_with(action); };
  int level = request.accessLevel;
  bool isNameTaken = false;
  TWFhttpResult result = TWFhttpResult::done;
  if (asks(removePath)) result = RemoveAccount(request);
  if (asks(loginPath)) result = LogMachineIn(request);
  if (asks(createPath)) result = CreateAccount(request, isNameTaken);
  if (asks(htmlTogglePath)) result = Toggle(TWFapp::httpAuthDisabledName, request);
  if (asks(xmlTogglePath)) result = Toggle("TWF.DisableXMLauthentication", request);
  if (asks(logoutPath)) {
    // `login` is the login of the operator at the panel, which ends here too. The page is written as for a
    // client without a login.
    TheApp->login.set({});
    level = levelNone;
    // The page's button "Logout" asks with a login that belongs to no account, because a browser forgets its
    // own login when the server refuses another one. Usually the server refuses such a request before it gets
    // here. Where the pages are open to everybody, the request has to be refused here. Only the button sends
    // the argument "_". Whoever types the path has no login to forget, and gets the page.
    if (request.userName.empty() && request.HasArgument("_")) result = TWFhttpResult::unauthorised;
  }
  // If what the client asked for was refused, the reply is this refusal in place of the page.
  if (result != TWFhttpResult::done) return result;

  SetScript(pageScript);
  SetStyle(
      "td .btn { white-space: normal; }\r\ntd { overflow-wrap: anywhere; }\r\ntd > span { cursor: pointer; "
      "}");
  Body("root", "fluid");
  WriteBar(request.userName, level);
  if (!TWFapp::AreAccountsSaved()) {
    Alert("danger", "The accounts are not saved!",
          "The printer's disk refuses them. The latest changes end with the program, unless there is room "
          "before.");
  }
  if (level >= levelUser) {
    Write("<div class=\"row\">\r\n<div class=\"col-xs-3\">\r\n");
    WriteMachineLogin(level);
    WriteNewAccounts(level);
    WriteOptions();
    Write("</div>\r\n<div class=\"col-xs-9\">\r\n");
    for (int shown = levelUser; shown <= level; ++shown) WriteAccounts(shown);
    Write("</div>\r\n</div>\r\n");
  }
  if (isNameTaken) Write("<script>alert('User already exist!');</script>");
  EndBody();
  EndHtml();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_HTML_AccessControl::LogMachineIn(const TWFhttpRequest& request) {
  const int level = request.GetInt("level", levelUser);
  if (level < levelNone || level > levelDeveloper) return Unprocessable("The level must be from 0 to 5.");
  if (request.accessLevel < level) return TWFhttpResult::unauthorised;
  // No account belongs to this login. So the panel shows the name of the level in place of an operator's
  // name. With `webLogin` the panel does not let him add accounts or change a password, because he has typed
  // no password there.
  TheApp->login.set({.userName = levelNames[level],
                     .userLevel = level,
                     .webLogin = true,
                     .loginTime = plat::now().seconds});
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_HTML_AccessControl::CreateAccount(const TWFhttpRequest& request, bool& isNameTaken) {
  // Accounts of the two highest levels, 4 and 5, are the maker's. This page creates none of them.
  const int level = request.GetInt("level", levelUser);
  if (level < levelUser || level > levelAdministrator) return Unprocessable("The level must be from 1 to 3.");
  if (request.accessLevel < level) return TWFhttpResult::unauthorised;
  // A client may put the name in double quotes, which don't belong to it.
  const std::string name = request.GetString("user", {}, /*stripQuotes=*/true);
  if (name.empty() || name.size() >= sizeof(TWFaccount::name) || name.find('\0') != name.npos)
    return Unprocessable("The name must have 1 to 31 bytes.");
  // The name is also given as the password and as its confirmation. So AddAccount refuses only a name that is
  // taken.
  isNameTaken = TheApp->AddAccount(TWFapp::users, name, name, name, level) != 0;
  return TWFhttpResult::done;
}

void TWF_HTTP_HTML_AccessControl::WriteBar(std::string_view userName, int level) {
  std::string title = "Access control configuration";
  if (level != levelNone) title += fmt::format(" - Logged as: {} ({})", userName, levelNames[level]);
  Navbar(title);
  Write(
      "<div class=\"form-group\">\r\n"
      "<input type=\"button\" class=\"form-control btn-default\" name=\"logout\" value=\"Logout\" "
      "onclick=\"return f_logout();\">\r\n"
      "</div>\r\n");
  EndNavbar();
}

void TWF_HTTP_HTML_AccessControl::WriteButtonRow(std::string_view label, std::string_view script,
                                                 bool isEnabled) {
  Write(fmt::format(
      "<tr><td><button type=\"button\" class=\"btn btn-default btn-block\" {} onclick=\"{}\">{}</button>"
      "</td></tr>\r\n",
      isEnabled ? "" : "disabled", script, label));
}

void TWF_HTTP_HTML_AccessControl::WriteMachineLogin(int level) {
  // The labels of the buttons. A label's index is the access level with which its button logs an operator in
  // at the panel. The level 0 logs him out. The highest level, that of a developer, has no button.
  constexpr const char* labels[] = {"Machine logout", "Authenticate as User", "Authenticate as PowerUser",
                                    "Authenticate as Administrator", "Authenticate as TW-Administrator"};
  const TWFlogin login = TheApp->login.get();
  const std::string who = login.userLevel == levelNone
                              ? "No user logged in"
                              : fmt::format("{} ({})", login.userName, levelNames[login.userLevel]);
  PanelTable("Machine side authentication", "lock");
  Printf("<tr><td class=\"text-center\"><strong>%s</strong></td></tr>", HTTP_EscapeHtml(who).c_str());
  for (int granted = levelNone; granted < std::ssize(labels); ++granted) {
    WriteButtonRow(labels[granted], fmt::format("location.href='access_authenticate?level={}'", granted),
                   level >= granted);
  }
  EndPanelTable();
}

void TWF_HTTP_HTML_AccessControl::WriteNewAccounts(int level) {
  PanelTable("Users management", "user");
  WriteButtonRow("Create User", "AddAccount('user', '1')", level >= levelUser);
  WriteButtonRow("Create PowerUser", "AddAccount('poweruser', '2')", level >= levelPowerUser);
  WriteButtonRow("Create Administrator", "AddAccount('admin', '3')", level >= levelAdministrator);
  EndPanelTable();
}

void TWF_HTTP_HTML_AccessControl::WriteOptions() {
  // Writes a box that is ticked while the option is on. A click on the box asks for `path`, which switches
  // the option. The page has relative links, so the slash in front of the path is left out.
  const auto option = [&](std::string_view kind, std::string_view path, bool isOn) {
    Write(fmt::format(
        "<tr><td>&nbsp;&nbsp;<input type='checkbox' {0} name='TWF.Disable{1}Authentication' "
        "onclick=\"window.location.href='{2}';\">&nbsp; Disable HTTP/{1} authentication</td></tr>\r\n",
        isOn ? "checked" : "", kind, path.substr(1)));
  };
  PanelTable("Options", "cog");
  option("HTML", htmlTogglePath, TheApp->httpAuthDisabled != 0);
  option("XML", xmlTogglePath, TheApp->xmlAuthDisabled != 0);
  EndPanelTable();
}

void TWF_HTTP_HTML_AccessControl::WriteAccounts(int ofLevel) {
  constexpr int cellsInRow = 5;
  // The accounts of the two highest levels are the maker's, and stand in a list of their own.
  const TWFapp::List list = ofLevel > levelAdministrator ? TWFapp::admins : TWFapp::users;
  Panel(levelNames[ofLevel], "user");
  Write("<table class=\"table table-bordered\">\r\n<tr>\r\n");
  std::string name;
  for (int index = 0, accessLevel = 0, cells = 0; TheApp->GetAccount(list, index, name, &accessLevel);
       ++index) {
    if (accessLevel != ofLevel) continue;
    Printf(
        "<td width=\"20%%\"><span class=\"glyphicon glyphicon-remove-circle\" onclick=\"RemoveUser('%s')\">"
        "</span>&nbsp;%s</td>\r\n",
        HTTP_EscapeScript(name).c_str(), HTTP_EscapeHtml(name).c_str());
    if (++cells % cellsInRow == 0) Write("</tr><tr>\r\n");
  }
  Write("</tr>\r\n");
  EndPanelTable();
}
