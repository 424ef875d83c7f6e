#pragma once

#include <cstdint>

#include "platform/shared.h"

/// The machine's words, unit by unit. Any thread reads and writes them; each keeps its address for the whole
/// run, so that parameters and driver channels can be bound to it.
struct PlotterWords {
  struct Roll {
    plat::Shared<std::uint8_t> speed;            ///< %
    plat::Shared<double> targetTorque;           ///< %
    plat::Shared<float> maxTargetTorque;         ///< %
    plat::Shared<std::int32_t> nearEndDiameter;  ///< mm, 0 = no warning
    plat::Shared<std::int8_t> rollDirection;     ///< 1 or -1, learned from the dancer; 0 = not learned yet
    plat::Shared<std::uint8_t> selector;         ///< the winder that works: 1 winder, 2 front winder
  };
  Roll winder, unwinder, extWinder, extUnwinder;

  struct {
    plat::Shared<std::int32_t> startPos, endPos, downPos;  ///< encoder pulses
    plat::Shared<std::int32_t> toStartSpeed, toEndSpeed, toDownSpeed;
  } wiper;

  struct {
    plat::Shared<std::uint8_t> status;                   ///< 0 = off
    plat::Shared<std::uint8_t> waterFlow, brushSpeed;    ///< %
    plat::Shared<std::int32_t> bladeCleaningFrequency;   ///< m of media, 0 = never
    plat::Shared<std::int32_t> timeout;                  ///< s without printing or feeding, 0 = none
    plat::Shared<std::uint8_t> water1, water2, brushes;  ///< outputs
    plat::Shared<std::uint8_t> antiFoamPump;             ///< output
  } washer;

  struct {
    plat::Shared<std::uint8_t> enable, discharge;
    plat::Shared<std::uint8_t> power;    ///< %
    plat::Shared<std::uint8_t> timeout;  ///< s without printing or feeding, 0 = none
  } electrostaticBars;

  struct {
    plat::Shared<std::uint8_t> level;  ///< of the vacuum plate, from 0
  } vacuum;

  struct {
    plat::Shared<std::uint8_t> pressureRoll;  ///< the roll presses on the media
  } introduction;

  struct {
    plat::Shared<std::uint8_t> numberOfTanks;  ///< 0 = one for each of 8 colours, 1 = 4, each for two colours
    plat::Shared<std::uint8_t> pwmFactor;      ///< of the pumps
    plat::Shared<std::uint8_t> recirculationOnIdle;
  } inkSupply;

  struct {
    plat::Shared<bool> hasSensor;  ///< machine control found one for the temperature and humidity of the room
  } climate;
};
extern PlotterWords Plotter;

/// The machine puts glue on the belt: no printing, and neither washer nor pressure roll.
extern plat::Shared<std::uint8_t> GlueApplicationMode;
