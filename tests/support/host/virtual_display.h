/*
 * Starts Xvfb, which picks a free display number and writes it with a line end to its output once
 * it is ready. The constructor waits for that line or for the server's end.
 */
#pragma once

#include <memory>
#include <string>

#include "platform/processes/process.h"

/// An X display of its own, which nobody sees.
class VirtualDisplay {
 public:
  VirtualDisplay() {
    plat::RunOptions options;
    options.output = [this](char c) { name_ += c; };
    auto why = plat::RunResult::Outcome::running;
    server_ = plat::Child::start(
        {"/bin/sh", "-c", "exec Xvfb -displayfd 1 -screen 0 1024x768x24 2>/dev/null"}, options, why);
    constexpr int stepMs = 10;
    while (server_ && !name_.ends_with('\n') && !server_->wait(stepMs)) {
    }
    // ":5\n" becomes ":5"; if no server started, ":" becomes an empty name.
    if (!name_.empty()) name_.pop_back();
  }
  ~VirtualDisplay() {
    if (!server_) return;
    server_->kill();
    (void)server_->wait();
  }
  VirtualDisplay(const VirtualDisplay&) = delete;
  VirtualDisplay& operator=(const VirtualDisplay&) = delete;

  /// As the variable DISPLAY has it.
  [[nodiscard]] const std::string& name() const { return name_; }

 private:
  std::string name_ = ":";
  std::unique_ptr<plat::Child> server_;
};
