#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/threads/shared.h"

/// The settings that belong to one kind of media. Any thread.
struct MediaProfile {
  plat::Shared<std::int16_t> width;                      ///< mm
  plat::Shared<std::int16_t> secondSize;                 ///< kept for the profile's file
  plat::Shared<float> headGap;                           ///< mm
  plat::Shared<float> feedingCompensation;               ///< each advance is longer by value / 300
  plat::Shared<std::int16_t> bidirectionalAlignment[4];  ///< for each speed class of the carriage
  plat::Shared<std::uint8_t> antiFoamDuration;           ///< s, 0 = off
  plat::Shared<std::uint8_t> antiFoamFrequency;          ///< m of printed media, 0 = off
  plat::Shared<std::uint8_t> tension;                    ///< %
  plat::Shared<std::uint8_t> uvLampPower;                ///< %
  plat::Shared<std::uint8_t> uvLamps;                    ///< 1 = both lamps are used
};
extern MediaProfile CurrentMedia;

// The profiles' files, "Media/NAME". Any thread but the automation cycle. Where the operator is asked:
// pages/frame/media_dialogs.h.

inline constexpr const char* defaultMediaName = "Default";

/// The parameter "Status.CurrentMediaName", whose choices are the list of profiles.
[[nodiscard]] std::string MEDIA_CurrentName();
/// None for a name that is empty, begins with '.', holds a slash, a backslash or a control character, or is
/// longer than 63 bytes. Every operation fails for such a name.
[[nodiscard]] std::optional<std::string> MEDIA_ProfilePath(std::string_view name);
[[nodiscard]] bool MEDIA_ProfileExists(std::string_view name);

/// Makes "Default" when it is missing, falls back to it when the current profile is, and makes the list anew.
/// `upgrade`: files of the older format get their CRC.
int MEDIA_ScanProfiles(bool upgrade);
/// Makes the profile the current one: 0, or -1. A damaged file raises errorInvalidData.
int MEDIA_LoadProfile(std::string_view name);
/// Writes CurrentMedia under that name: 0, or -1 with errorCannotSave.
int MEDIA_SaveProfile(std::string_view name);
/// Tries the current profile's file again if the disk has refused it.
void MEDIA_SaveUnsavedProfile();
/// Deletes a profile's file, but never that of "Default". A failure to do so raises errorCannotSave.
[[nodiscard]] bool MEDIA_RemoveProfile(std::string_view name);
/// 1 when the file has its CRC afterwards; -1 for one that has the size of neither format.
int MEDIA_AppendCrc(std::string_view path);

/// Has the head gap shown with "Motion.CarriageHeight.OffsetMM" added.
void MEDIA_ApplyHeadGapOffset();
