#pragma once

#include "frameworklib/http/resource.h"

/// The base of the commands that a browser gives to the machine. The reply is an empty page, and does not
/// tell what came of the command.
class TWFmachineCommand : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& /*request*/) const final { return true; }

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) final;
  /// Does what the command says. Called on the thread of the client's connection.
  virtual void CarryOut() = 0;
};

/// Ends the present print job.
class TWF_HTTP_CMD_AbortJob : public TWFmachineCommand {
  void CarryOut() override;
};

/// Pauses the print job and takes the heads home to the capping.
class TWF_HTTP_CMD_PauseJob : public TWFmachineCommand {
  void CarryOut() override;
};

/// Switches the machine off. Does nothing when the panel does not allow that, such as during a job.
class TWF_HTTP_CMD_PowerOff : public TWFmachineCommand {
  void CarryOut() override;
};
