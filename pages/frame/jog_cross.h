#pragma once

#include "frameworklib/ui/window/command.h"
#include "model/words/shared_variables.h"

// These functions answer the buttons of the jog cross, and the buttons for the height of the heads and for
// the wiper. The jog cross is a cross of arrows by which the operator moves carriage and media.
// EfwPanelApi::AddJogButtons puts the cross on a page. GUI thread, unless a function says otherwise.

/// Returns true when the heads are capped. Goes by the present positions, so a legacy motion unit is first
/// asked for them.
[[nodiscard]] bool IsCapped();

/// The directions of the carriage, with the numbers that CMD_X_JOG takes.
enum JogDirection : int { jogRight = 0, jogLeft = 1 };
/// Moves the carriage for as long as an arrow is held. To be called when the arrow is pressed and when it is
/// released. While the heads are in the capping, the arrow to the left first takes them out, and the arrow to
/// the right does nothing.
void JogCarriage(JogDirection direction, bool pressed);

/// The directions of the heads' height, with the numbers that CMD_Z_JOG takes.
enum HeightDirection : int { headsUp = 0, headsDown = 1 };
/// Moves the heads up or down for as long as a button is held. To be called when the button is pressed and
/// when it is released.
void JogHeight(HeightDirection direction, bool pressed);

/// Turns the wiper for as long as a button is held. To be called when the button is pressed and when it is
/// released.
void JogWiper(bool pressed);

/// Brings the heads home to the capping. If a stop has kept the heads from getting there, tells the operator.
/// Any thread but the automation cycle.
void BringHeadsHome();

/// Stops the media feed, and returns when the belt stands. Any thread but the automation cycle.
void StopMediaFeed();
/// Does the same for a key or button that stops the feed as soon as it is pressed. While belt and rolls still
/// stop, a touch of the house button counts. A command that answers the release of a held arrow drops no
/// touches anyway, so it calls StopMediaFeed. GUI thread.
void StopFeedOnPress();
/// Moves the media by `way`, in encoder counts of the belt, and waits until the belt stands. A media feed
/// ends first. The rolls follow the belt meanwhile, but a roll whose direction is not known stands. The belt
/// does not move when they don't get ready for that. This is so, for example, when the drive of a roll that
/// carries media has a fault that a reset does not clear. GUI thread or command thread.
void MoveMedia(std::int32_t way);
/// Stops a running media feed while the GUI thread waits for another command. Does so when one of the
/// machine's keys that stop a feed was pressed, or when the operator touches a button with the same meaning.
/// `touched` is the button that he touches now, or 0. Returns true when the feed is to stop. The key or the
/// touch is then used up, so it starts no new feed later. Does not wait until the belt stands.
bool StopFeedMeanwhile(int touched);

/// Forgets which of the machine's keys for the feed and the pressure roll were pressed until now. To be
/// called after work that has kept the GUI thread from answering the keys. Otherwise the belt or the roll
/// would set off long after somebody has pressed its key. If a feed runs and a key that stops it was pressed,
/// the feed is stopped. GUI thread.
void ForgetPressedKeys();
/// Does work that keeps the GUI thread busy without a wait, such as copying a large file, and returns its
/// result. Meanwhile the operator could not stop the media feed by a key or a button, so the feed ends first.
/// GUI thread.
auto WorkWithoutFeed(const auto& work) {
  if (MediaIsFed()) StopMediaFeed();
  const auto result = work();
  ForgetPressedKeys();
  return result;
}

// These functions are for the main panel.
/// Answers the commands of the jog cross, of the buttons for the heads' height and of the machine's keys for
/// the feed. Returns false when the command is none of these.
bool RunJogCommand(const TWFcommand& command);
/// Enables the buttons of the jog cross as the state of the machine allows, and shows the direction of the
/// feed.
void RefreshJogCross();
/// Displays the page anew when a feed has started or stopped, because the jog cross has other buttons then.
void FollowFeedWithJogCross();
