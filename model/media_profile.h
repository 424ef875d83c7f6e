#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/threads/shared.h"

/// The settings that belong to one kind of media. The machine reads them while it prints. Any thread.
struct MediaProfile {
  plat::Shared<std::int16_t> width;         ///< mm
  plat::Shared<std::int16_t> secondSize;    ///< unused, but kept in the profile's file
  plat::Shared<float> headGap;              ///< mm between the belt and the heads
  plat::Shared<float> feedingCompensation;  ///< mm that are added to each 300 mm of an advance
  /// How far the passes of the two directions are shifted against each other, for each of the carriage's four
  /// printing speeds. The unit is that of the head controllers, which get these values as they are.
  plat::Shared<std::int16_t> bidirectionalAlignment[4];
  plat::Shared<std::uint8_t> antiFoamDuration;   ///< s that the washer's anti-foam pump runs, 0 = never
  plat::Shared<std::uint8_t> antiFoamFrequency;  ///< m of media between two runs of that pump, 0 = never
  /// How tight the winder winds the media, in %. Only the VX4 family uses this value, and only for a winder
  /// of the standard type ("Motion.Winder.Type" 0) that is not built for big rolls.
  plat::Shared<std::uint8_t> tension;
  plat::Shared<std::uint8_t> uvLampPower;  ///< %
  plat::Shared<std::uint8_t> uvLamps;      ///< 0 = one lamp in each pass, 1 = both
};
/// The settings of the media that is printed on now.
extern MediaProfile CurrentMedia;

// These functions work on the files of the profiles, "Media/NAME". Any thread but the automation cycle. The
// dialogs in which the operator makes and deletes profiles stand in pages/frame/media_dialogs.h.

inline constexpr const char* defaultMediaName = "Default";

/// Returns the name of the current profile. It is kept in the parameter "Status.CurrentMediaName", whose
/// choices are the list of profiles.
[[nodiscard]] std::string MEDIA_CurrentName();
/// Returns the path of a profile's file, whether the file exists or not. Returns nothing for a name that is
/// empty, begins with '.', holds a slash, a backslash or a control character, or is longer than 63 bytes. The
/// functions below that take a name fail for such a name.
[[nodiscard]] std::optional<std::string> MEDIA_ProfilePath(std::string_view name);
[[nodiscard]] bool MEDIA_ProfileExists(std::string_view name);

/// Makes the list of profiles anew from the files. Before that, makes the profile "Default" if its file is
/// missing, and "Default" becomes the current name if the file of the current profile is missing. With
/// `upgrade`, files of the older format get the CRC that they lack. Always returns 0, also when "Default"
/// can't be made. That raises errorCannotSave instead.
int MEDIA_ScanProfiles(bool upgrade);
/// Reads a profile's file into CurrentMedia, and makes the profile the current one. Returns 0, or -1 when the
/// file is missing or damaged. A missing file changes nothing. A damaged file raises errorInvalidData, and
/// CurrentMedia gets what could be read of it, but with a head gap that keeps the heads clear of any media.
/// The name of the current profile stays as it was if the damaged file is too short.
int MEDIA_LoadProfile(std::string_view name);
/// Makes the machine use the profile that "Status.CurrentMediaName" names. Before that, saves what was
/// changed of the former profile. Does nothing when the machine already uses that profile. When the profile
/// has no file, the parameter gets the former name back. This function is called after each change of the
/// parameter, whoever has made it, so nobody else needs to call it.
void MEDIA_FollowName();
/// Returns why a browser must not make the profile `name` the current one now, as a sentence for its user.
/// Returns an empty text when nothing speaks against that.
[[nodiscard]] std::string MEDIA_WhyNotCurrent(std::string_view name);
/// Writes CurrentMedia into the file of the profile `name`. Returns 0, or -1 when that fails, which also
/// raises errorCannotSave.
int MEDIA_SaveProfile(std::string_view name);
/// Writes CurrentMedia into the file of its own profile, if the file lacks a change. Whoever has changed a
/// value calls this function, and not MEDIA_SaveProfile with the current name: somebody else may just have
/// changed that name. A failure raises errorCannotSave. With `evenUnchanged` writes the file even if it lacks
/// no change, which makes a damaged file sound again.
void MEDIA_SaveChanges(bool evenUnchanged = false);
/// Writes the current profile's file if the disk has refused it before.
void MEDIA_SaveUnsavedProfile();
/// Deletes a profile's file, but never that of "Default". Returns true when the file was deleted. A file that
/// can't be deleted raises errorCannotSave.
[[nodiscard]] bool MEDIA_RemoveProfile(std::string_view name);
/// Adds the CRC to a profile's file of the older format, which has none. Returns 1 when the file has a CRC
/// afterwards. Returns -1 when it can't be read or written, or has the size of neither format.
int MEDIA_AppendCrc(std::string_view path);

/// Has the panel show the head gap with the value of "Motion.CarriageHeight.OffsetMM" added. CurrentMedia
/// keeps the gap without this offset, and the heads move to that gap.
void MEDIA_ApplyHeadGapOffset();
