#include "frameworklib/ui/window/command.h"

#include "frameworklib/ui/panel/panel_api.h"

bool UI_CarryOut(const TWFcommand& command, TWFwork work, const std::function<bool()>& handler) {
  const bool isForThread = work == TWFwork::takesTime || work == TWFwork::waitsForTurn;
  // A command that the command thread offers is meant only for handlers that take time.
  if (command.IsOnCommandThread()) return isForThread && handler();
  // Only a handler of the kind `held` has something to do when a button is released. All others have run
  // before, when the button gave its command.
  if (command.IsRelease()) return work == TWFwork::held && handler();
  if (!isForThread) return handler();
  // The command thread gets only the id. It offers the command again with the cause `handedOver`, and without
  // the number `param`. When that thread stays busy with another command, this one is dropped, unless it
  // waits for its turn. That counts as answered too.
  ThePanel->ExecuteAsync(command.id, {.isKept = work == TWFwork::waitsForTurn});
  return true;
}
