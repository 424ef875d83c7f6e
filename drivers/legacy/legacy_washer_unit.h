#pragma once

#include <string_view>

#include "drivers/field_driver.h"
#include "drivers/timed_state.h"
#include "frameworklib/core/mandate.h"
#include "platform/threads/shared.h"

/// The driver of the washer of the legacy machines, which cleans the belt. This driver has no device of its
/// own: it sets a word of the machine, by which the motion unit raises or lowers the washer. A move of axis 0
/// to position 0 lowers the washer, and a move to any other position raises it. No sensor tells where the
/// washer is. So a move ends when the washer has had the time to get there. A stop that comes while the
/// washer rises sends it back down.
///
/// The washer does not touch a belt that runs back: it does not rise then, and goes down when the belt begins
/// to run back.
class Legacy_WasherUnit : public FieldDriver {
 public:
  /// Has the washer lowered, and takes it for down from the beginning. The belt is the axis `beltAxis` of
  /// `belt`, which may be null.
  Legacy_WasherUnit(std::string_view name, int id, TWFdrvPtr belt = nullptr, int beltAxis = 0);

  using TWFdrv::Move;
  /// Requests the washer up or down. Also notes the mandate of a request to raise it.
  bool Move(int axis, int mode, std::int32_t target, std::int32_t speed, std::int32_t acc, std::int32_t dec,
            std::int32_t extra) override;
  void Process() override;

 private:
  /// In `wait` the washer is on its way up or down.
  enum class State { idle, wait, done };

  /// Returns true while no stop has ended the mandate of the newest request to rise, and the belt does not
  /// run back.
  [[nodiscard]] bool MayRise() const;
  /// Takes the next request to the washer, if there is one, and sends the washer up or down.
  void Begin();
  /// Sends a rising or raised washer back down.
  void TurnBack();

  const TWFdrvPtr belt_;
  const int beltAxis_;

  /// The present state, with the names that the monitors show. No state uses the last of these names.
  TimedState<State> state_{"Washer raise", "IDLE,WAIT,DONE,ERROR"};
  Request request_;  ///< the request that is being carried out
  /// The mandate of whoever has sent the washer up last. A stop that comes while the washer rises ends the
  /// mandate, and so sends the washer back down.
  plat::Guarded<TWFmandate> raiseMandate_;
};
