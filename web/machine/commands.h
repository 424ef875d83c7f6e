#pragma once

#include "frameworklib/http/resource.h"

/// A command to the machine. Its reply is an empty page, and does not tell what came of the command.
class TWFmachineCommand : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& /*request*/) const final { return true; }

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) final;
  virtual void CarryOut() = 0;
};

class TWF_HTTP_CMD_AbortJob : public TWFmachineCommand {
  void CarryOut() override;
};

/// Parks the carriage too.
class TWF_HTTP_CMD_PauseJob : public TWFmachineCommand {
  void CarryOut() override;
};

/// Switches the machine off, but only when the panel would offer that.
class TWF_HTTP_CMD_PowerOff : public TWFmachineCommand {
  void CarryOut() override;
};
