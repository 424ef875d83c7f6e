#pragma once

#include <optional>

#include "frameworklib/core/app.h"
#include "model/machine_state.h"
#include "model/parameters.h"
#include "pages/frame/menu_pages.h"
#include "pages/settings/general_settings.h"
#include "pages/settings/passwords.h"

/// An application object with the machine's parameters. Its files are in the working folder.
class PagesApp : public TWFapp {
 public:
  PagesApp() {
    InitParameters();
    TWFparm::Load();
  }
  ~PagesApp() override { JoinBootThread(); }
  void CreateParameters() override { catalogue_.emplace(); }
  bool SetError(const TWFerrorEvent& error) override {
    lastError = error.code;
    return false;
  }

  int lastError = 0;

 private:
  std::optional<ParameterCatalogue> catalogue_;
};

struct OperatorPages {
  UI_PAGE_GeneralSettings generalSettings;
  UI_PAGE_Passwords2 passwords;
  UI_PAGE_MenuSettings menuSettings;
  UI_PAGE_MenuParms menuParms;
  UI_PAGE_MenuInfo menuInfo;
};
