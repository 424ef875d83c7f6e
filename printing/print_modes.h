#pragma once

#include <string>
#include <vector>

// The ways in which the machine can print. All have one pass and three dot sizes. Any thread but the
// automation cycle.

struct PrintMode {
  int code;  ///< from 1, as a job's record keeps it
  const char* description;
  int speedClass;  ///< of the carriage, 0 to 3; a media profile has a bidirectional alignment for each
};

/// The modes that this machine has, in the order of the choices of "TestPrintMode".
[[nodiscard]] std::vector<PrintMode> PRINT_ActiveModes();
/// The mode that is chosen for test prints.
[[nodiscard]] PrintMode PRINT_TestMode();
/// "Unknown print mode" for a code that no active mode has.
[[nodiscard]] std::string PRINT_GetModeName(int code);

/// Makes the choices of the active head rows and of the test prints' mode, direction and dot size anew. A
/// value that is no longer among them falls back to the first.
void PRINT_InitPrintModes();
/// Forgets the choices of the active head rows. To be called before the parameters are loaded: the stored
/// choice belongs to the heads' layout that is loaded with it.
void PRINT_ForgetRowChoices();
