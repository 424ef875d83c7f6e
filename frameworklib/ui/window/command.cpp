#include "frameworklib/ui/window/command.h"

#include "frameworklib/ui/panel/panel_api.h"

bool UI_CarryOut(const TWFcommand& command, TWFwork work, const std::function<bool()>& handler) {
  if (command.IsOnCommandThread()) return work == TWFwork::takesTime && handler();
  // Only a held button has something to do at its release. All others have acted when they were pressed.
  if (command.IsRelease()) return work == TWFwork::held && handler();
  if (work != TWFwork::takesTime) return handler();
  ThePanel->ExecuteAsync(command.id);
  return true;
}
