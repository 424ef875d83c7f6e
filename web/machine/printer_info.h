#pragma once

#include "frameworklib/http/resource.h"

/// The page "/info.html", which tells which machine this is, what it has done so far, and which versions its
/// program and devices have. A path that begins with "/info_set?" first changes the machine's name or its
/// numbers.
class TWF_HTTP_HTML_Printer_Info : public TWFhttpresource {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  // Rename and SetNumbers store what the user has entered. They return `done` on success. Any other result
  // ends the request, and the user does not get the page.
  /// Changes the name of the machine. Only administrators and higher accounts may do this.
  [[nodiscard]] TWFhttpResult Rename(const TWFhttpRequest& request);
  /// Sets the manufacturing ID and the order number, as far as the request has them. Only TW-Administrators
  /// and developers may do this.
  [[nodiscard]] TWFhttpResult SetNumbers(const TWFhttpRequest& request);
  void WriteIdentification();
  void WriteUsage();
};

/// Which machine this is, as XML or JSON for other programs.
class TWF_HTTP_XJ_Printer_Info : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// What the machine has done so far, as XML or JSON for other programs.
class TWF_HTTP_XJ_Printer_Usage : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The page "/status", which shows what the machine is doing and follows each change.
class TWF_HTTP_HTML_Printer_Status : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
