#pragma once

#include <span>

#include "pages/kit/page_kit.h"

/// A column of buttons at the left edge, which other pages embed with the id of their own button. The main
/// panel answers the buttons by showing their pages.
class MenuPage : public TWFpage {
 public:
  struct Entry {
    int id;
    const char* name;
    PageFace face;
    const char* page;  ///< the one that it opens: disabled while the program has no such page
    bool (*when)() = always;
  };

  /// For the main panel: the page that the button of any menu opens; null for other ids.
  [[nodiscard]] static const char* PageOf(int id);

  void DeclareControls(TWFpage& target, bool embedded) override;
  void OnEnter() override;

 protected:
  /// The last entry stands at the bottom, all others close up from the top.
  MenuPage(std::string_view name, std::span<const Entry> entries) : TWFpage(name), entries_(entries) {}

 private:
  const std::span<const Entry> entries_;
};

/// The information pages.
class UI_PAGE_MenuInfo final : public MenuPage {
 public:
  UI_PAGE_MenuInfo();
};

/// The maintenance pages.
class UI_PAGE_MenuParms final : public MenuPage {
 public:
  UI_PAGE_MenuParms();
};

/// The settings pages.
class UI_PAGE_MenuSettings final : public MenuPage {
 public:
  UI_PAGE_MenuSettings();
};
