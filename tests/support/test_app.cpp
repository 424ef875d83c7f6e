/*
 * Gives a test a fresh TheBus before and after itself, notes the errors raised meanwhile, and
 * reads back the log from the line count taken at construction.
 */
#include "support/test_app.h"

#include <memory>
#include <utility>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/core/log/logger.h"

void ResetBus(std::vector<ACC_BUSKIND> kinds) {
  TheBus.Disconnect();
  TheBus.Free();
  // Rebuilt in place, so TheBus keeps its address for whatever refers to it; it is disconnected
  // and freed before that.
  std::destroy_at(&TheBus);
  std::construct_at(&TheBus, std::move(kinds));
}

TestApp::TestApp() : firstLine_(TWFlogger::Instance().LineCount()) {
  ResetBus();
}

TestApp::~TestApp() {
  ResetBus();
}

bool TestApp::SetError(const TWFerrorEvent& event) {
  events_.with([&](auto& events) { events.push_back(event); });
  return false;
}

std::vector<std::string> TestApp::errors() const {
  std::vector<std::string> errors;
  for (const TWFerrorEvent& event : events()) {
    errors.push_back(std::to_string(event.code) + "," + std::to_string(event.sub1) + "," +
                     std::to_string(event.sub2) + "," + event.text);
  }
  return errors;
}

std::vector<std::string> LoggedSince(std::uint32_t firstLine, std::string_view part) {
  const TWFlogger& log = TWFlogger::Instance();
  std::vector<std::string> lines;
  TWFlogLine line;
  for (std::uint32_t number = firstLine; number < log.LineCount(); ++number) {
    // A number for which the log returns no line is passed over.
    if (!log.ReadLine(number, line)) continue;
    const std::string text = line.text + 1;  // after its blank
    if (text.find(part) != std::string::npos) lines.push_back(text);
  }
  return lines;
}
