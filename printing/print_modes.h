#pragma once

#include <string>
#include <vector>

// The print modes are the ways in which the machine can print. They differ in the speed of the carriage. In
// all of them one pass prints a swathe completely, with drops of one of three sizes. Any thread may call
// these functions but the automation cycle.

struct PrintMode {
  int code;  ///< the number that stands for the mode in the record of a job; the first is 1
  const char* description;
  /// How fast the carriage prints, from 0 (slowest) to 3. A media profile has an alignment for each of these
  /// classes, which makes passes in both directions meet.
  int speedClass;
};

/// Returns the modes in which this machine can print. The value of the parameter "TestPrintMode" is an index
/// into this list.
[[nodiscard]] std::vector<PrintMode> PRINT_ActiveModes();
/// Returns the mode that the operator has chosen for test prints.
[[nodiscard]] PrintMode PRINT_TestMode();
/// Returns the description of the mode with this code, or "Unknown print mode" when the machine has no such
/// mode.
[[nodiscard]] std::string PRINT_GetModeName(int code);

/// Makes the lists anew from which the operator chooses the active rows of heads, and the mode, direction and
/// dot size of test prints. A choice that is no longer in its list falls back to the first entry. To be
/// called after the parameters are loaded, and when the inks or the layout of the heads have changed.
void PRINT_InitPrintModes();
/// Removes the list from which the operator chooses the active rows of heads. To be called before the
/// parameters are loaded. Otherwise a stored choice that is not in the old list would be refused, although it
/// fits the layout of the heads that is loaded with it.
void PRINT_ForgetRowChoices();
