#pragma once

#include "frameworklib/http/resource.h"

/// The page "/access", on which a client manages logins and accounts. The page shows who is logged in at the
/// machine's panel, the accounts up to the client's own level, and two options that open parts of the web
/// server to clients without a login. The buttons of the page ask for longer paths, such as "/access_logout".
/// The resource then first does what the path says, and writes the page after that.
class TWF_HTTP_HTML_AccessControl : public TWFhttpresource {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  // LogMachineIn and CreateAccount carry out what a button of the page asks for. They return `done`, after
  // which the page is written. If they refuse, they return the result with which the request ends without the
  // page.
  /// Logs an operator in at the machine's panel, with the access level that the request names. The level 0
  /// logs him out. Refuses a level above that of the client.
  [[nodiscard]] TWFhttpResult LogMachineIn(const TWFhttpRequest& request);
  /// Creates an account with the name and access level that the request gives. The password is the same as
  /// the name, until the user changes it at the panel. `isNameTaken` becomes true when there already is an
  /// account of that name.
  [[nodiscard]] TWFhttpResult CreateAccount(const TWFhttpRequest& request, bool& isNameTaken);

  // These functions write the parts of the page. `level` is the access level of the client. Buttons that need
  // a higher level are disabled.
  void WriteBar(std::string_view userName, int level);
  void WriteMachineLogin(int level);
  void WriteNewAccounts(int level);
  void WriteOptions();
  /// Writes a list of all accounts that have this access level.
  void WriteAccounts(int ofLevel);
  /// Writes a table row with one button, which runs the JavaScript in `script`.
  void WriteButtonRow(std::string_view label, std::string_view script, bool isEnabled);
};
