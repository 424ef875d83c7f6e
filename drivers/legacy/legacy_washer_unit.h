#pragma once

#include <string_view>

#include "drivers/field_driver.h"
#include "drivers/timed_state.h"
#include "frameworklib/core/mandate.h"
#include "platform/threads/shared.h"

/// The driver of the washer of the legacy machines, which cleans the belt. The motion unit raises and lowers
/// the washer when this driver sets a word of the machine. A move of axis 0 to position 0 lowers the washer,
/// and a move to any other position raises it. No sensor tells where the washer is. So a move ends when the
/// washer has had the time to get there. A stop that comes while the washer rises sends it back down.
class Legacy_WasherUnit : public FieldDriver {
 public:
  /// The driver begins with the washer down.
  Legacy_WasherUnit(std::string_view name, int id);

  using TWFdrv::Move;
  bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc, std::int32_t dec,
            std::int32_t extra) override;
  void Process() override;

 private:
  enum class State { idle, wait, done };

  /// Begins with the next request, if any.
  void Begin();
  /// Sends a rising washer back down.
  void TurnBack();

  TimedState<State> state_{"Washer raise", "IDLE,WAIT,DONE,ERROR"};
  Request request_;  ///< the request that is being carried out
  /// The mandate of whoever has sent the washer up last.
  plat::Guarded<TWFmandate> raiseMandate_;
};
