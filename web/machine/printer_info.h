#pragma once

#include "frameworklib/http/resource.h"

/// Which machine this is, what it has done, and its versions. "/info_set?" first changes its name or numbers.
class TWF_HTTP_HTML_Printer_Info : public TWFhttpresource {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  [[nodiscard]] TWFhttpResult Rename(const TWFhttpRequest& request);
  [[nodiscard]] TWFhttpResult SetNumbers(const TWFhttpRequest& request);
  void WriteIdentification();
  void WriteUsage();
};

/// Which machine this is, for programs.
class TWF_HTTP_XJ_Printer_Info : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// What the machine has done, for programs.
class TWF_HTTP_XJ_Printer_Usage : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The page that follows what the machine does now.
class TWF_HTTP_HTML_Printer_Status : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
