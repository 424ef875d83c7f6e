#pragma once

#include "frameworklib/ui/panel/panel.h"
#include "pages/frame/efw_panel_api.h"

/// The print engine's main panel: carries out the commands that its pages pass on. Only who constructs it
/// includes this header; pages call ThePanel and EfwPanelApi.
class EfwPanel final : public TWFpanel, public EfwPanelApi {
 public:
  void OnStart() override { StartRemotePanel(1); }
  void OnCommand(const TWFcommand& command) override;
};
