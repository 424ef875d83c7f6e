/*
 * Holds the panel's three menus as constant tables and builds their buttons from them. Each
 * constructor hands its table to MenuPage, whose Declare lays out the buttons that this machine
 * has, and whose OnEnter disables those without a page. PageOf searches the same tables by id, so
 * a button's page is named in one place.
 */
#include "pages/frame/menu_pages.h"

#include <algorithm>

#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/plotter_words.h"

namespace {

constexpr double bottomRow = 9;  ///< the last row of the panel's grid

bool HasJobList() {
  return !Parm("Settings.DisablePrintjobList").IsOn();
}
bool HasClimateSensor() {
  return Plotter.climate.hasSensor;
}
/// The page for the heads' voltages is missing where several colours share a head, because such heads have no
/// voltage trims.
bool HasHeadVoltages() {
  return !ModelIs(models::withSharedHeads);
}

constexpr MenuPage::Entry infoEntries[] = {
    {ID_PRINTEDJOBS, "<Printed jobs>", "Info_PrintedJobs", HasJobList},
    {ID_ENVHISTORY, "<Environment>", "Info_EnvHistory", HasClimateSensor},
    {ID_FIRMWARE, "Firmware", "Info_Firmware"},
    {ID_INSTALLED_HEADS, "Heads", "Info_Installed_Heads"},
    {ID_LOCALMODEPAGE, Icon("Icon_Back"), "LocalModePage"},
};

// This menu is full: with the heads' voltages, nine buttons take rows 0 to 8, and the last entry
// takes row 9.
constexpr MenuPage::Entry maintenanceEntries[] = {
    {ID_DEBUG, "Motion\nDiagnostics", "Diagnostics"},
    {ID_HEADS_DIAGNOSTICS, "Heads\nDiagnostics", "HeadsDiagnostics"},
    {ID_INKSUPPLYPARMS, "Ink supply", "InkSupplyParms3"},
    {ID_HEADS_LAYOUT, "Heads\nlayout", "HeadsLayout2"},
    {ID_HEADS_ALIGNMENT_PAGE, "Heads\nalignment", "HeadsAlignment2"},
    {ID_HEADS_VOLTAGES, "Heads\nvoltages", "HeadsVoltages", HasHeadVoltages},
    {ID_MECHPARMS, "Mechanical\nparameters", "MechanicalParametersTree"},
    {ID_ADVANCEDTEST, "Test", "AdvancedTests"},
    {ID_DEBUG_VIEWLOG_FROM_PARMS, "Logs", "LogsPage"},
    {ID_SAVEPARMS, Icon("Icon_Back"), "LocalModePage"},
};

constexpr MenuPage::Entry settingsEntries[] = {
    {ID_SETTINGS, Icon("Icon_Settings"), "GeneralSettings"},
    {ID_INKSET, Icon("Icon_Inkset"), "InkSet"},
    {ID_PASSWORDS, Icon("Icon_Key"), "Passwords2"},
    {ID_SYSTEM_SETTINGS, Icon("Icon_Parameters"), "SystemSettings"},
    {ID_LOCALMODEPAGE, Icon("Icon_Back"), "LocalModePage"},
};

// PageOf searches only the menus listed here, so a new table has to be added too.
constexpr std::span<const MenuPage::Entry> menus[] = {infoEntries, maintenanceEntries, settingsEntries};

}  // namespace

UI_PAGE_MenuInfo::UI_PAGE_MenuInfo() : MenuPage("MenuInfo", infoEntries) {}
UI_PAGE_MenuParms::UI_PAGE_MenuParms() : MenuPage("MenuParms", maintenanceEntries) {}
UI_PAGE_MenuSettings::UI_PAGE_MenuSettings() : MenuPage("MenuSettings", settingsEntries) {}

const char* MenuPage::PageOf(int id) {
  // The first match wins. ID_LOCALMODEPAGE is in two menus, which works because both name the same
  // page.
  for (const auto menu : menus) {
    const auto entry = std::ranges::find_if(menu, [id](const Entry& one) { return one.id == id; });
    if (entry != menu.end()) return entry->page;
  }
  return nullptr;
}

void MenuPage::Declare(PageBuilder& page) {
  double nextRow = 0;
  // Goes by reference, because the last entry is recognized by its address, which a copy would not
  // share.
  for (const Entry& entry : entries_) {
    // A button left out uses up no row: without the job list, "<Environment>" moves from row 1 to
    // row 0.
    if (entry.when && !entry.when()) continue;
    // The last button of each menu leads back to the main page. It stands apart, at the bottom of the panel.
    const double row = &entry == &entries_.back() ? bottomRow : nextRow++;
    page.Add(entry.id, entry.face, UI_BUTTON, {0, row, 1, 1});
  }
}

void MenuPage::OnEnter() {
  for (const Entry& entry : entries_) {
    if (!Find(entry.page)) GetWidget(entry.id).Enable(false);
  }
}
