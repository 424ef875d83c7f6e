#pragma once

#include "frameworklib/http/resource.h"

// These resources show the monitors of the automation in a browser. Each monitor has two resources: one is a
// page with the labels, and the other gives the values as JSON. The script of the page asks for the values
// twice a second and puts them into the cells of the page.

/// The base of the monitors' pages. It writes what all these pages have: their head, and the script that asks
/// for the values.
class TWFmonitorPage : public TWFhttpresource {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) final;

  /// Tells the page's script where the values come from and how to show them.
  struct Feed {
    std::string address;         ///< the path of the resource that gives the values, with its arguments
    const char* array = "pair";  ///< name of the JSON array that holds the values
    /// The function of jQuery that puts a value into its cell: "text", or "html" when the values are HTML.
    const char* setter = "text";
  };
  /// Writes the title bar and the rows of the monitor. Returns from where the page's script gets the values
  /// for these rows.
  virtual Feed WriteMonitor(const TWFhttpRequest& request) = 0;

  /// Writes the title bar, which is a row of cells.
  void WriteTitleBar(std::string_view htmlCells);
  /// Writes a title bar with one cell: "MONITOR monitor (SUBJECT)".
  void WriteTitle(std::string_view monitor, std::string_view subject);
};

/// The monitor of the automation cycle, with the times of the cycle and the traffic of the buses.
class TWF_HTTP_HTML_AUTOmonitor : public TWFmonitorPage {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& /*request*/) const override { return false; }

 protected:
  Feed WriteMonitor(const TWFhttpRequest& request) override;
};

/// The values for the monitor of the automation cycle.
class TWF_HTTP_JSON_AUTOmonitorData : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The monitor of a single PID controller. The argument "pid_index" is the controller's number in the order
/// in which the controllers were registered, from 0.
class TWF_HTTP_HTML_PIDmonitor : public TWFmonitorPage {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& /*request*/) const override { return false; }

 protected:
  Feed WriteMonitor(const TWFhttpRequest& request) override;
};

/// The values for the monitor of a PID controller. Takes the same argument as the monitor's page.
class TWF_HTTP_JSON_PIDmonitorData : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The monitor of the state machines, with the present state of each. The argument "toggle_log" is the number
/// of a state machine, from 0, and switches the log of its changes on or off.
class TWF_HTTP_HTML_PHASEmonitor : public TWFmonitorPage {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  Feed WriteMonitor(const TWFhttpRequest& request) override;
};

/// The present states for the monitor of the state machines. This resource also takes a posted object like
/// {"log_id": 1, "log_enable": true}, which switches the log of one state machine. Here the state machines
/// count from 1. A client that posts needs the same access level as for the monitor's page.
class TWF_HTTP_JSON_PHASEmonitorData : public TWFhttpresource {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;

 private:
  /// Switches the log of one state machine on or off, as the posted object `json` says. Does nothing when
  /// "log_id" or "log_enable" is missing. The reply tells of unknown names, and of a text that is no object.
  void SetLog(const std::string& json);
};

/// The monitor of the process data that the program exchanges with one device. The argument "id" is the
/// number of the device's driver, in the order in which the drivers were added, from 0. The argument
/// "log_level" sets how much the driver logs. "toggle=rx" and "toggle=tx" switch the log of received and sent
/// data.
class TWF_HTTP_HTML_PDOmonitor : public TWFmonitorPage {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  Feed WriteMonitor(const TWFhttpRequest& request) override;
};

/// The values for the monitor of process data. Takes the same argument "id" as the monitor's page.
class TWF_HTTP_JSON_PDOmonitorData : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
