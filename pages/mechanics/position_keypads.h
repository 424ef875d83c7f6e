#pragma once

#include <cstdint>
#include <string_view>

#include "pages/kit/operator_page.h"

/// A page that stands beside the keyboard while the operator types a position. The page shows where an axis
/// is now, or what a fold sensor reads. When the operator touches this number, the keyboard takes it as the
/// typed value. Some of these pages also have buttons that move their axis.
class PositionKeypad : public OperatorPage {
 public:
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 protected:
  /// A function that returns the present position, or the reading of the sensor.
  using Reading = std::int32_t (*)();
  PositionKeypad(std::string_view name, Reading position) : OperatorPage(name), position_(position) {}

  void Declare(PageBuilder& page) override;

 private:
  const Reading position_;
};

/// The keypad for positions of the carriage. It has arrows that jog the carriage.
class UI_PAGE_X_Encoder_Keyboard final : public PositionKeypad {
 public:
  UI_PAGE_X_Encoder_Keyboard();
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};

/// The keypad for heights of the heads. It has buttons that jog the heads, or move them by 0.1 mm.
class UI_PAGE_Z_Encoder_Keyboard final : public PositionKeypad {
 public:
  UI_PAGE_Z_Encoder_Keyboard();
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};

/// The keypad for positions of the wiper. It has buttons that home, jog and step the wiper.
class UI_PAGE_Wiper_Encoder_Keyboard final : public PositionKeypad {
 public:
  UI_PAGE_Wiper_Encoder_Keyboard();
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};

/// The keypad for positions of the moving roll.
struct UI_PAGE_S_Encoder_Keyboard final : PositionKeypad {
  UI_PAGE_S_Encoder_Keyboard();
};

/// The keypad for the offset of the fold sensor that aborts a job.
struct UI_PAGE_FoldSensor_Abort_Keyboard final : PositionKeypad {
  UI_PAGE_FoldSensor_Abort_Keyboard();
};

/// The keypad for the offset of the fold sensor that pauses a job.
struct UI_PAGE_FoldSensor_Pause_Keyboard final : PositionKeypad {
  UI_PAGE_FoldSensor_Pause_Keyboard();
};

/// Gives a keypad to each parameter that holds a position. The keyboard shows this keypad while the operator
/// types the parameter's value. Further calls change nothing.
void AttachPositionKeypads();
