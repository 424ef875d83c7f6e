#pragma once

#include "frameworklib/http/resource.h"

// The monitors of the automation in a browser. Each is a page that asks its JSON twin for new values twice a
// second.

/// The base of the monitors' pages.
class TWFmonitorPage : public TWFhttpresource {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) final;

  /// Where a page gets its values from, and how it puts them into their cells.
  struct Feed {
    std::string address;
    const char* array = "pair";
    const char* setter = "text";
  };
  /// Writes the title bar and the rows.
  virtual Feed WriteMonitor(const TWFhttpRequest& request) = 0;

  void WriteTitleBar(std::string_view htmlCells);
  /// Writes a title bar with one cell: "MONITOR monitor (SUBJECT)".
  void WriteTitle(std::string_view monitor, std::string_view subject);
};

/// The times of the cycle and the traffic of the buses.
class TWF_HTTP_HTML_AUTOmonitor : public TWFmonitorPage {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& /*request*/) const override { return false; }

 protected:
  Feed WriteMonitor(const TWFhttpRequest& request) override;
};

class TWF_HTTP_JSON_AUTOmonitorData : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The controller "pid_index".
class TWF_HTTP_HTML_PIDmonitor : public TWFmonitorPage {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& /*request*/) const override { return false; }

 protected:
  Feed WriteMonitor(const TWFhttpRequest& request) override;
};

class TWF_HTTP_JSON_PIDmonitorData : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The state machines; "toggle_log" switches the log of one.
class TWF_HTTP_HTML_PHASEmonitor : public TWFmonitorPage {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  Feed WriteMonitor(const TWFhttpRequest& request) override;
};

/// Also takes a posted {"log_id": number from 1, "log_enable": true or false}, from those who may see the
/// page.
class TWF_HTTP_JSON_PHASEmonitorData : public TWFhttpresource {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  void SetLog(const std::string& json);
};

/// The process data of the driver "id"; "log_level" and "toggle" change what it logs.
class TWF_HTTP_HTML_PDOmonitor : public TWFmonitorPage {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  Feed WriteMonitor(const TWFhttpRequest& request) override;
};

class TWF_HTTP_JSON_PDOmonitorData : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
