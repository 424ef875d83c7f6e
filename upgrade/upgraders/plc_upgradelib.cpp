/*
 * Supplies what is particular to the soft PLC's project, namely its list of files and its
 * settings, while the base classes run the upgrade. ProductUpgrader::init() passes the result of
 * defaults() to the Configuration and hands that to read_settings(), which leaves the paths, the
 * version tag and the file list in FileUpgrader. A later check() reads the version from the first
 * listed file in both folders, and upgrade() then replaces the files of the list. The list in the
 * configuration file is what counts, so a change to the table below does not by itself alter a
 * configuration file that already exists.
 */
#include "upgrade/upgraders/plc_upgradelib.h"

#include <tuple>

namespace tw::upgradelib::plc_upgradelib {

namespace {

/// The files of the project's web visualisation, in the folder "PlcLogic\visu".
constexpr const char* visualisation_files[] = {
    "ac_dd.ac.ac_persist.globaltextlist.txt",
    "ac_dd.ac.ac_persist.tl_decoupled.txt",
    "ac_dd.ac.ac_persist.tl_filestorage.txt",
    "ac_dd.ac.ac_persist.tl_persistencemanager.txt",
    "ac_dd.ac.globaltextlist.txt",
    "ac_dd.globaltextlist.txt",
    "ac_dd.tl_busstate.txt",
    "ac_dd.tl_bustype.txt",
    "ac_dd.tl_devicestate.txt",
    "ac_dd.tl_devicetype.txt",
    "ac_dd.tldevicediagnosis.txt",
    "arrow_left.png",
    "arrow_right.png",
    "arrow_up.png",
    "asciifilestorage16.bmp",
    "asciifilestorage32.bmp",
    "binaryfilestorage16.bmp",
    "binaryfilestorage32.bmp",
    "browsercontrol_ext0.js",
    "diagnosisicon.png",
    "globaltextlist.txt",
    "vx_models.txt",
    "logo_codesys_08_h_skala.gif",
    "memory48.bmp",
    "tw.imagepoolcollection.csv",
    "tw.nativeelements.json",
    "persistencechannel16.bmp",
    "persistencemanager16.bmp",
    "persistencemanager32.bmp",
    "read48.bmp",
    "sm3_basic.globaltextlist.txt",
    "sm3_basic.textlistforcombobox_mc_buffer_mode.txt",
    "sm3_basic.textlistforcombobox_mc_direction.txt",
    "sm3_basic.textlistforcombobox_mc_startmode.txt",
    "sm3_basic.textlistforcombobox_mc_tappetmode.txt",
    "sm3_basic.textlistforcombobox_smc3_brakesetstate.txt",
    "sm3_basic.textlistforcombobox_smc3_persistpositiondiag.txt",
    "sm3_basic.textlistforcombobox_smc_backlash_mode.txt",
    "sm3_basic.textlistforcombobox_smc_backlash_startstate.txt",
    "sm3_basic.textlistforcombobox_smc_controller_mode.txt",
    "sm3_basic.textlistforcombobox_smc_error.txt",
    "sm3_basic.textlistforcombobox_smc_homing_mode.txt",
    "sm3_basic.textlistforcombobox_smc_loggermode.txt",
    "sm3_basic.textlistforcombobox_smc_movementtype.txt",
    "sm3_basic.textlistforcombobox_smc_ramptype.txt",
    "sm3_cnc.globaltextlist.txt",
    "sm3_cnc.textlistforcombobox_mc_direction.txt",
    "sm3_cnc.textlistforcombobox_smc_abc_slopes_at_stop.txt",
    "sm3_cnc.textlistforcombobox_smc_abc_slopes_no_stop.txt",
    "sm3_cnc.textlistforcombobox_smc_al_status.txt",
    "sm3_cnc.textlistforcombobox_smc_dec_status.txt",
    "sm3_cnc.textlistforcombobox_smc_direction.txt",
    "sm3_cnc.textlistforcombobox_smc_error.txt",
    "sm3_cnc.textlistforcombobox_smc_int_status.txt",
    "sm3_cnc.textlistforcombobox_smc_int_velmode.txt",
    "sm3_cnc.textlistforcombobox_smc_ori_convention.txt",
    "sm3_cnc.textlistforcombobox_smc_smoothbspline_mode.txt",
    "sm3_cnc.textlistforcombobox_smc_smoothpathaddaxmode.txt",
    "sm3_cnc.textlistforcombobox_smc_smoothpathmode.txt",
    "sm3_cnc.textlistforcombobox_smc_tc_status.txt",
    "sm3_cnc.textlistforcombobox_smc_toolcorrmode.txt",
    "sm3_drive_etc.globaltextlist.txt",
    "sm3_robotics_visu.globaltextlist.txt",
    "sm3_robotics_visu.textlistforcombobox_mc_buffer_mode.txt",
    "sm3_robotics_visu.textlistforcombobox_mc_circ_pathchoice.txt",
    "sm3_robotics_visu.textlistforcombobox_mc_execution_mode.txt",
    "sm3_robotics_visu.textlistforcombobox_mc_source.txt",
    "sm3_robotics_visu.textlistforcombobox_mc_transition_mode.txt",
    "sm3_robotics_visu.textlistforcombobox_smc_circ_mode.txt",
    "sm3_robotics_visu.textlistforcombobox_smc_coord_system.txt",
    "sm3_robotics_visu.textlistforcombobox_smc_error.txt",
    "sm3_robotics_visu.textlistforcombobox_smc_orientation_mode.txt",
    "sm3_robotics_visu.textlistforcombobox_smc_ptp_movement_type.txt",
    "sm3_robotics_visu.textlistforcombobox_smc_read_tool_mode.txt",
    "sm3_robotics_visu.textlistforcombobox_smc_triggerpositiontype.txt",
    "visudialogs.globaltextlist.txt",
    "visudialogs.minmaxlabels.txt",
    "visuelem3dpath.globaltextlist.txt",
    "visuelemsalarm.alarmmanager.tl_alarmstatus.txt",
    "visuelemsalarm.tl_alarmtablecolumntitles.txt",
    "visuelemsdatetime.tl_datetime.txt",
    "webvisu-support.js",
    "webvisu.cfg.json",
    "webvisu.htm",
    "webvisu.js",
    "write48.bmp",
};

}  // namespace

// init() calls this each time, even when the configuration file exists, and before any setting has
// been read. The result must therefore not depend on the settings. Each file entry is relative and
// serves for both folders: "CODESYSControl_User.cfg" is taken from the update folder and replaces
// the file of that name in the install folder.
std::vector<DefaultSetting> PlcUpgradeLib::defaults() const {
  // The application comes first, because its file tells the project's version.
  std::vector<std::string> files = {R"(PlcLogic\tw\tw.app)", R"(PlcLogic\tw\tw.crc)",
                                    "CODESYSControl_User.cfg"};
  // The raw string may end with a backslash, so "webvisu.js" becomes "PlcLogic\visu\webvisu.js".
  // Appending keeps the application at the front. Every name added here is one more file that the
  // update folder must contain, because install() throws before replacing anything when a listed
  // file is missing there.
  for (const char* file : visualisation_files) files.push_back(std::string(R"(PlcLogic\visu\)") + file);
  // read_settings() refuses a file without a service name or a process name, so a new file gets both.
  return {
      {"install_path", R"(C:\ProgramData\CODESYS\CODESYSControlRTEV3)"},
      {"update_path", R"(C:\Updates\Plc)"},
      {"version_name_tag", "PLC_VERSION_TAG "},  // in the file the version follows right after the blank
      {.key = "files_to_update", .list = files},
      {"service_name", "CODESYS Control RTE V3"},
      {"process_name", "CODESYSControlStaticTV.exe"},
  };
}

// When this throws, init() calls cleanup(), which drops the settings stored so far, and passes the
// exception on.
void PlcUpgradeLib::read_settings(const Configuration& configuration) {
  // The settings are private to FileUpgrader, so only this call can fill them. Without it the file
  // list would stay empty, and check() would have no first file to take a version from.
  FileUpgrader::read_settings(configuration);
  // These two settings only have to be there. The upgrade stops neither the service nor the process.
  std::ignore = configuration.required("service_name", "service name");
  // The call matters only for its exception, so the returned text is dropped. A configuration file
  // without this entry makes init() fail even when its paths and file list are complete.
  std::ignore = configuration.required("process_name", "process name");
}

}  // namespace tw::upgradelib::plc_upgradelib
