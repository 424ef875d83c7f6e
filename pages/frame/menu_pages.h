#pragma once

#include <span>

#include "pages/kit/operator_page.h"

/// A menu: a column of buttons at the left edge of the panel. Other pages embed the menu, and name the button
/// that leads to them, so that it is shown as selected. The main panel answers the buttons by showing their
/// pages.
class MenuPage : public OperatorPage {
 public:
  /// A button of a menu.
  struct Entry {
    ControlId id;
    PageFace face;
    /// The name of the page that the button opens. While the program has no such page, the button is
    /// disabled.
    const char* page;
    /// Returns true when this machine has the button; null for a button that all machines have.
    bool (*when)() = nullptr;
  };

  /// Returns the name of the page that the button with this id opens, whatever menu has the button. Returns
  /// null for all other ids. For the main panel.
  [[nodiscard]] static const char* PageOf(int id);

  void OnEnter() override;

 protected:
  /// Makes the menu `name` of these buttons. The last one stands at the bottom of the panel, and all others
  /// follow each other from the top. The menu keeps no copy of `entries`, so they have to live as long as
  /// the menu.
  MenuPage(std::string_view name, std::span<const Entry> entries) : OperatorPage(name), entries_(entries) {}

 private:
  void Declare(PageBuilder& page) override;

  const std::span<const Entry> entries_;
};

/// The menu of the information pages.
class UI_PAGE_MenuInfo final : public MenuPage {
 public:
  UI_PAGE_MenuInfo();
};

/// The menu of the maintenance pages.
class UI_PAGE_MenuParms final : public MenuPage {
 public:
  UI_PAGE_MenuParms();
};

/// The menu of the settings pages.
class UI_PAGE_MenuSettings final : public MenuPage {
 public:
  UI_PAGE_MenuSettings();
};
