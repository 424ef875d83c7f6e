#include "pages/frame/menu_pages.h"

#include <algorithm>

#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/plotter_words.h"

namespace {

constexpr int bottomRow = 9;

bool HasJobList() {
  return !Parm("Settings.DisablePrintjobList").IsOn();
}
bool HasClimateSensor() {
  return Plotter.climate.hasSensor;
}
bool HasHeadVoltages() {
  return !ModelIs(models::withSharedHeads);
}

constexpr MenuPage::Entry infoEntries[] = {
    {156, "ID_PRINTEDJOBS", "<Printed jobs>", "Info_PrintedJobs", HasJobList},
    {155, "ID_ENVHISTORY", "<Environment>", "Info_EnvHistory", HasClimateSensor},
    {158, "ID_FIRMWARE", "Firmware", "Info_Firmware"},
    {171, "ID_INSTALLED_HEADS", "Heads", "Info_Installed_Heads"},
    {110, "ID_LOCALMODEPAGE", Icon("Icon_Back"), "LocalModePage"},
};

constexpr MenuPage::Entry maintenanceEntries[] = {
    {1352, "ID_DEBUG", "Motion\nDiagnostics", "Diagnostics"},
    {1347, "ID_HEADS_DIAGNOSTICS", "Heads\nDiagnostics", "HeadsDiagnostics"},
    {1101, "ID_INKSUPPLYPARMS", "Ink supply", "InkSupplyParms3"},
    {298, "ID_HEADS_LAYOUT", "Heads\nlayout", "HeadsLayout2"},
    {440, "ID_HEADS_ALIGNMENT_PAGE", "Heads\nalignment", "HeadsAlignment2"},
    {594, "ID_HEADS_VOLTAGES", "Heads\nvoltages", "HeadsVoltages", HasHeadVoltages},
    {918, "ID_MECHPARMS", "Mechanical\nparameters", "MechanicalParametersTree"},
    {1309, "ID_ADVANCEDTEST", "Test", "AdvancedTests"},
    {1450, "ID_DEBUG_VIEWLOG_FROM_PARMS", "Logs", "LogsPage"},
    {1482, "ID_SAVEPARMS", Icon("Icon_Back"), "LocalModePage"},
};

constexpr MenuPage::Entry settingsEntries[] = {
    {211, "ID_SETTINGS", Icon("Icon_Settings"), "GeneralSettings"},
    {243, "ID_INKSET", Icon("Icon_Inkset"), "InkSet"},
    {277, "ID_PASSWORDS", Icon("Icon_Key"), "Passwords2"},
    {231, "ID_SYSTEM_SETTINGS", Icon("Icon_Parameters"), "SystemSettings"},
    {110, "ID_LOCALMODEPAGE", Icon("Icon_Back"), "LocalModePage"},
};

constexpr std::span<const MenuPage::Entry> menus[] = {infoEntries, maintenanceEntries, settingsEntries};

}  // namespace

UI_PAGE_MenuInfo::UI_PAGE_MenuInfo() : MenuPage("MenuInfo", infoEntries) {}
UI_PAGE_MenuParms::UI_PAGE_MenuParms() : MenuPage("MenuParms", maintenanceEntries) {}
UI_PAGE_MenuSettings::UI_PAGE_MenuSettings() : MenuPage("MenuSettings", settingsEntries) {}

const char* MenuPage::PageOf(int id) {
  for (const auto menu : menus) {
    const auto entry = std::ranges::find(menu, id, &Entry::id);
    if (entry != menu.end()) return entry->page;
  }
  return nullptr;
}

void MenuPage::DeclareControls(TWFpage& target, bool /*embedded*/) {
  ClearControls();
  int nextRow = 0;
  for (const Entry& entry : entries_) {
    if (entry.when && !entry.when()) continue;
    const int row = &entry == &entries_.back() ? bottomRow : nextRow++;
    target.AddControls({.id = entry.id,
                        .name = entry.name,
                        .captions = {entry.face.caption},
                        .icon = entry.face.icon,
                        .style = UI_BUTTON,
                        .y = static_cast<double>(row),
                        .width = 1,
                        .height = 1});
  }
}

void MenuPage::OnEnter() {
  for (const Entry& entry : entries_) {
    if (!Find(entry.page)) GetWidget(entry.id).Enable(false);
  }
}
