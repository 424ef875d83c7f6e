/*
 * Turns a command's number into a name for the log, by a table that is indexed with the code
 * itself.
 */
#include "model/codes/commands.h"

#include <algorithm>
#include <ranges>

namespace {

struct NameRow {
  MachineCommand code;
  const char* name;
};

/// The names, in the order of the codes.
constexpr NameRow names[] = {
    {CMD_ERROR, "CMD_ERROR"},
    {CMD_MEDIA_FEED, "CMD_MEDIA_FEED"},
    {CMD_X_HOME, "CMD_X_HOME"},
    {CMD_X_JOG, "CMD_X_JOG"},
    {CMD_X_POSITION, "CMD_X_POSITION"},
    {CMD_Y_HOME, "CMD_Y_HOME"},
    {CMD_Y_POSITION, "CMD_Y_POSITION"},
    {CMD_Z_HOME, "CMD_Z_HOME"},
    {CMD_Z_JOG, "CMD_Z_JOG"},
    {CMD_Z_POSITION, "CMD_Z_POSITION"},
    {CMD_SET_CAPPING, "CMD_SET_CAPPING"},
    {CMD_WASHER, "CMD_WASHER"},
    {CMD_WIPING, "CMD_WIPING"},
    {CMD_WIPER_HOME, "CMD_WIPER_HOME"},
    {CMD_WIPER_JOG, "CMD_WIPER_JOG"},
    {CMD_WIPER_MOVETO, "CMD_WIPER_MOVETO"},
    {CMD_U_JOG, "CMD_U_JOG"},
    {CMD_U_MOVE, "CMD_U_MOVE"},
    {CMD_W_JOG, "CMD_W_JOG"},
    {CMD_W_MOVE, "CMD_W_MOVE"},
    {CMD_UW_SETOPMODE, "CMD_UW_SETOPMODE"},
    {CMD_UW_FIND_DIAMETERS, "CMD_UW_FIND_DIAMETERS"},
};
// Stops the build when a row is missing, surplus or out of order, because the lookup trusts the
// position: row 7 has to be CMD_Z_HOME.
static_assert(std::ranges::equal(names, std::views::iota(0, commandCount), {}, &NameRow::code));

}  // namespace

const char* CommandName(int code) {
  // A number with commandWait still in it, such as 0x4002, also gives "?"; masked with
  // commandCodeMask it is 2, CMD_X_HOME.
  return code >= 0 && code < commandCount ? names[code].name : "?";
}
