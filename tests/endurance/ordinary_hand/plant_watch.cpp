/*
 * Samples the positions of the plant's axes and keeps, for each side, the time at which one of its
 * parts last moved. The list of parts is fixed at construction, and Look has to be called
 * repeatedly for the times to be worth reading.
 */
#include "endurance/ordinary_hand/plant_watch.h"

#include <cmath>

PlantWatch::PlantWatch(const TestProgram& program)
    : program_(program),
      parts_{{"x", carriage},
             {"z", carriage},
             {"z2", carriage},
             {"capping.up", carriage},
             {"wiper", carriage},
             {"wiper.down", carriage},
             {"belt", web},
             {"washer.up", web},
             {"blade.up", web},
             {"pressure_roll.down", web},
             {"moving_roll", web},
             {"unwinder", web},
             {"second_unwinder", web},
             {"winder", web},
             {"front_winder", web},
             {"feeder", web},
             {"external_unwinder", web},
             {"external_winder", web}} {
  std::erase_if(parts_, [&](const Part& part) { return !program.Has(part.name); });
}

void PlantWatch::Look() {
  constexpr std::int64_t periodMs = 50;
  constexpr double standstill = 0.02;  // mm, and turns
  const std::int64_t now = plat::ticks_ms();
  if (now - lookedAt_ < periodMs) return;
  lookedAt_ = now;
  for (Part& part : parts_) {
    const double place = program_.Value(part.name);
    // The stored place changes only with a move that counts, so slow creep adds up: at 0.015 per
    // look, the second look sees 0.03 and takes it as motion.
    if (std::abs(place - part.place) < standstill) continue;
    part.place = place;
    movedAt_[part.side] = now;
  }
}
