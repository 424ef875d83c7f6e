#pragma once

#include <cstdint>

#include "machine/commands/command_table.h"

/// Keeps heads that come down from meeting a carriage or a wiper on its way. The interlocks only see where
/// the other axes are when a command begins, and not where a running motion takes them. So the command layer
/// makes an object of this class before it looks at the interlocks, and keeps the object until the command's
/// action has returned.
///
/// While one thread has the right of way to lower the heads, no other thread gets it for the carriage or the
/// wiper, if these could meet the heads. The same holds the other way round. So no thread can begin such a
/// motion after another thread has looked at the interlocks, but has not requested its own motion yet.
/// Several threads can have the right of way for the same axis, because a service engineer can move each end
/// of the heads' beam by itself.
class RightOfWay {
 public:
  /// Waits until no motion that runs or is about to begin could meet the motion of this command, and then
  /// takes the right of way. When somebody holds the button of a jog that is in the way, ends the jog,
  /// because it would not end by itself. Heads that rise wait for nobody. Carriage and wiper wait for the
  /// heads only while these are too low for them, or may come down too low.
  RightOfWay(const CommandRow& command, const CommandArguments& arguments);
  /// Does the same for a motion of this lane that is no command. `name` is for the log. `lowersHeads` tells
  /// that the heads may come down to any height.
  RightOfWay(const char* name, Lane lane, bool lowersHeads = false);
  ~RightOfWay();
  RightOfWay(const RightOfWay&) = delete;
  RightOfWay& operator=(const RightOfWay&) = delete;

  /// Waits in the same way, but takes no right of way. Returns true when another motion was in the way at
  /// first. To be called before the command's lane is claimed. Otherwise nobody could lift the heads while
  /// somebody else waits to lower them.
  [[nodiscard]] static bool Await(const CommandRow& command, const CommandArguments& arguments);

  /// Returns true when the motion may begin. Returns false when the wait for another motion has failed: that
  /// motion has not ended within a minute, an error has come, or the mandate has ended meanwhile.
  explicit operator bool() const { return isFree_; }
  /// Returns true when another motion was in the way at first.
  [[nodiscard]] bool HasWaited() const { return hasWaited_; }

 private:
  RightOfWay(const char* name, Lane lane, std::int32_t lowest, bool takes);
  /// Takes the right of way if no other motion is in the way. Else returns the lane of that motion. Takes
  /// nothing when `takes_` is false.
  [[nodiscard]] Lane Take();

  const Lane lane_;
  const std::int32_t lowest_;  ///< how low a motion of the heads may take them
  const bool takes_;           ///< false for an object that only waits
  bool isTaken_ = false;       ///< true when this object has taken the right of way, and has to give it back
  bool isFree_ = true, hasWaited_ = false;
};
