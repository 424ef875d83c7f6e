#pragma once

#include <memory>
#include <string>

class QApplication;

/// The connection to the display, made in main before any window. Where there is no display, windows are
/// drawn in memory: the panel then lives in the web server's remote view alone.
class TWFdisplay {
 public:
  TWFdisplay();
  ~TWFdisplay();

  [[nodiscard]] static bool IsInMemory();

 private:
  // Qt takes switches of its own out of the program's arguments, so it gets others.
  std::string name_, option_, platforms_;
  char* arguments_[4];
  int count_;
  const std::unique_ptr<QApplication> application_;
};
