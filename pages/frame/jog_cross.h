#pragma once

#include "frameworklib/ui/window/command.h"

// The cross of arrows by which the operator moves carriage and media, and the buttons for the carriage's
// height. EfwPanelApi::AddJogButtons declares it. GUI thread.

[[nodiscard]] bool IsCapped();

/// As CMD_X_JOG takes them.
enum JogDirection : int { jogRight = 0, jogLeft = 1 };
/// For the press and the release of an arrow. A capped carriage does not go right; to go left it is first
/// taken out of the capping.
void JogCarriage(JogDirection direction, bool pressed);

/// As CMD_Z_JOG takes them.
enum HeightDirection : int { headsUp = 0, headsDown = 1 };
void JogHeight(HeightDirection direction, bool pressed);

/// Caps the heads, and tells when a stop has kept them from it. Any thread but the cycle.
void BringHeadsHome();

/// Returns when the belt stands. Any thread but the cycle.
void StopMediaFeed();
/// While the panel waits for something else: has a feed that runs stopped when a machine's key, or the button
/// that is `touched` (0: none), asks for that. It doesn't wait for the belt. True when it was asked for.
bool StopFeedMeanwhile(int touched);

// For the main panel.
bool RunJogCommand(const TWFcommand& command);
void RefreshJogCross();
/// Displays the page anew when its cross no longer fits a feed that somebody has started or stopped.
void FollowFeedWithJogCross();
