#include "pages/frame/media_dialogs.h"

#include <fmt/format.h>

#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "model/media_profile.h"
#include "pages/frame/efw_panel_api.h"

namespace {

/// Asks the operator whether `action` is to be done with the profile `name`.
bool Confirm(std::string_view action, std::string_view name) {
  return EfwPanelApi::AskYesNo(fmt::format("{}\n\"{}\"?", action, name));
}

}  // namespace

void MEDIA_NewProfile() {
  // The profile's name becomes the name of a file. So the keyboard does not take the characters in the last
  // argument.
  TWFparm typed("", "", nullptr, 0, "%s", "\\?/@:><%*");
  if (!ThePanel->ShowKeyboard("<New media>", typed, false)) return;
  const std::string name = typed.GetText();
  if (name.empty() || (MEDIA_ProfileExists(name) && !Confirm("<Overwrite media>", name))) return;
  const bool isSaved = MEDIA_SaveProfile(name) == 0;
  if (isSaved) MEDIA_LoadProfile(name);
}

void MEDIA_DeleteProfile() {
  const std::string name = MEDIA_CurrentName();
  if (name == defaultMediaName || !Confirm("<Delete media>", name) || !MEDIA_RemoveProfile(name)) return;
  // The current profile is gone, so the scan makes "Default" the current name. That stays so even when the
  // file of "Default" is damaged and can't be loaded below. But if a browser has chosen another profile while
  // the question was open, that profile stays the current one.
  MEDIA_ScanProfiles(/*upgrade=*/false);
  MEDIA_LoadProfile(MEDIA_CurrentName());
}
