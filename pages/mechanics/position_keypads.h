#pragma once

#include <cstdint>
#include <string_view>

#include "pages/kit/operator_page.h"

/// Stands beside the keyboard while a position is typed: it shows where the axis is, or what the sensor
/// reads, and a touch takes that over. Some keypads also move their axis.
class PositionKeypad : public OperatorPage {
 public:
  void Refresh(bool timerTick) override;
  bool OnCommand(const TWFcommand& command) override;

 protected:
  using Reading = std::int32_t (*)();
  PositionKeypad(std::string_view name, Reading position) : OperatorPage(name), position_(position) {}

  void Declare(PageBuilder& page) override;

 private:
  const Reading position_;
};

class UI_PAGE_X_Encoder_Keyboard final : public PositionKeypad {
 public:
  UI_PAGE_X_Encoder_Keyboard();
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};

class UI_PAGE_Z_Encoder_Keyboard final : public PositionKeypad {
 public:
  UI_PAGE_Z_Encoder_Keyboard();
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};

class UI_PAGE_Wiper_Encoder_Keyboard final : public PositionKeypad {
 public:
  UI_PAGE_Wiper_Encoder_Keyboard();
  bool OnCommand(const TWFcommand& command) override;

 private:
  void Declare(PageBuilder& page) override;
};

/// Of the moving roll.
struct UI_PAGE_S_Encoder_Keyboard final : PositionKeypad {
  UI_PAGE_S_Encoder_Keyboard();
};

struct UI_PAGE_FoldSensor_Abort_Keyboard final : PositionKeypad {
  UI_PAGE_FoldSensor_Abort_Keyboard();
};

struct UI_PAGE_FoldSensor_Pause_Keyboard final : PositionKeypad {
  UI_PAGE_FoldSensor_Pause_Keyboard();
};

/// Gives each parameter that holds a position its keypad.
void AttachPositionKeypads();
