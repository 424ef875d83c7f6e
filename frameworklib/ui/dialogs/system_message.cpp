#include "frameworklib/ui/dialogs/system_message.h"

#include <string>

#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/gui_thread.h"

void UI_ShowSystemMessage(tw::system::MessageKind kind, std::string_view caption, std::string_view text) {
  const auto show = [kind, caption = std::string(caption), text = std::string(text)] {
    if (!ThePanel) return;  // a precaution: posted work only runs while there is a panel
    if (kind == tw::system::MessageKind::error) {
      ThePanel->ErrorBox(text, caption, {"<Continue>"});
    } else {
      ThePanel->InfoBox(text, {"<Continue>"});  // this box has no line for the caption
    }
  };
  if (UI_IsGuiThread() && ThePanel) return show();
  UI_Post(show);
}
