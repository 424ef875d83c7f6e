#pragma once

#include <memory>
#include <string>

class QApplication;

/// The program's connection to the display. `main` makes this object before any window. Where there is no
/// display, windows are drawn in memory, and the operator sees the panel only in the web server's remote
/// view.
class TWFdisplay {
 public:
  TWFdisplay();
  ~TWFdisplay();

  /// True when there is no display, so that windows are drawn in memory.
  [[nodiscard]] static bool IsInMemory();

 private:
  // The command line that Qt gets in place of the program's own, in which Qt would look for its own switches.
  // Besides the program's name this line holds at most the switch "-platform" with its value. `arguments_`
  // points into the three texts, and `count_` tells how many of them Qt sees.
  std::string name_, option_, platforms_;
  char* arguments_[4];
  int count_;
  const std::unique_ptr<QApplication> application_;
};
