#pragma once

#include <span>

#include "pages/kit/operator_page.h"

/// A column of buttons at the left edge, which other pages embed with the id of their own button. The main
/// panel answers the buttons by showing their pages.
class MenuPage : public OperatorPage {
 public:
  struct Entry {
    ControlId id;
    PageFace face;
    const char* page;          ///< the one that it opens: disabled while the program has no such page
    bool (*when)() = nullptr;  ///< null: always
  };

  /// For the main panel: the page that the button of any menu opens; null for other ids.
  [[nodiscard]] static const char* PageOf(int id);

  void OnEnter() override;

 protected:
  /// The last entry stands at the bottom, all others close up from the top.
  MenuPage(std::string_view name, std::span<const Entry> entries) : OperatorPage(name), entries_(entries) {}

 private:
  void Declare(PageBuilder& page) override;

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
