#pragma once

#include "frameworklib/http/resource.h"

/// Who is logged in at the machine, the accounts, and the switches that open the web server to everybody. A
/// longer path than "/access" changes one of these before the page is written.
class TWF_HTTP_HTML_AccessControl : public TWFhttpresource {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  [[nodiscard]] TWFhttpResult LogMachineIn(const TWFhttpRequest& request);
  [[nodiscard]] TWFhttpResult CreateAccount(const TWFhttpRequest& request, bool& isNameTaken);

  void WriteBar(std::string_view userName, int level);
  void WriteMachineLogin(int level);
  void WriteNewAccounts(int level);
  void WriteOptions();
  void WriteAccounts(int ofLevel);
  void WriteButtonRow(std::string_view label, std::string_view script, bool isEnabled);
};
