#pragma once

#include <string_view>

#include "drivers/field_driver.h"
#include "drivers/timed_state.h"
#include "frameworklib/core/mandate.h"
#include "platform/threads/shared.h"

/// The washer of the legacy machines. The motion unit raises and lowers it, and no sensor tells where it is:
/// a move of axis 0, to 0 for down and anywhere else for up, ends when the washer's travel time is over. A
/// stop on its way up sends it back down.
class Legacy_WasherUnit : public FieldDriver {
 public:
  Legacy_WasherUnit(std::string_view name, int id);

  using TWFdrv::Move;
  bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc, std::int32_t dec,
            std::int32_t extra) override;
  void Process() override;

 private:
  enum class State { idle, wait, done };

  void Begin();
  void TurnBack();

  TimedState<State> state_{"Washer raise", "IDLE,WAIT,DONE,ERROR"};
  Request request_;
  plat::Guarded<TWFmandate> raiseMandate_;  ///< of whoever has sent the washer up last
};
