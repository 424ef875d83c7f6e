#include "drivers/units/dual_carriage_board.h"

#include <fmt/format.h>

#include "drivers/boards/iob183.h"
#include "frameworklib/core/app.h"
#include "model/words/plotter_words.h"

namespace {

constexpr ACC_FIELD levelWord = ACC_FIELD::Word(0), valveWord = ACC_FIELD::Word(0);
constexpr ACC_FIELD temperature = ACC_FIELD::Word(0), humidity = ACC_FIELD::Word(1);

/// Lets each group of `width` bits change places with its neighbour.
constexpr std::int64_t Swapped(std::int64_t word, int width) {
  const std::int64_t lowerGroups = 0xFFFF / ((1 << width) + 1);
  return (word & lowerGroups) << width | (word >> width & lowerGroups);
}

// In both, ink k becomes ink 9 - k.
/// Two bits for each ink.
constexpr std::int64_t MirroredLevels(std::int64_t word) {
  return Swapped(Swapped(Swapped(word, 8), 4), 2);
}
/// Four bits each: valves A and valves B of the inks 1 to 4, then the same of 5 to 8.
constexpr std::int64_t MirroredValves(std::int64_t word) {
  return Swapped(Swapped(Swapped(word, 8), 2), 1);
}

void BindTrap(TWFdrv& board, std::string_view input, TWFflag& isDry, std::string_view name) {
  if (TheApp->debugAutomation) {
    isDry = 1;
  } else {
    board.BindAxisInput(input, isDry);
  }
  board.RenameIo(input, name);
}

}  // namespace

DualCarriageBoard::DualCarriageBoard(std::string_view name, int id) : CompositeDriver(name, id) {
  for (int i = 0; i < 2; ++i) {
    boards_[i] = AddPart(IOB183::Create(fmt::format("Carriage{}", i + 1), 100 * i + 110,
                                        fmt::format("tarn_iob:1->can{}:10", i)));
    BindTrap(*boards_[i], "Aux In", Plotter.carriage.vacuumTrap[i], "Vacuum trap");
    BindTrap(*boards_[i], "Limit H", Plotter.carriage.degasserTrap[i], "Degasser trap");
    OfferChannels(digitalIn, levels_, {.count = 16, .bit = ACC_FIELD::Word(i).offset, .module = i + 1});
  }
  OfferChannels(digitalOut, valves_, {.count = 16});
  OfferChannels(analogIn, environment_, {.count = 2});
}

void DualCarriageBoard::Process() {
  IOB183 &first = *boards_[0], &second = *boards_[1];
  levels_.Set(ACC_FIELD::Word(0), first.Inputs().Get(levelWord));
  levels_.Set(ACC_FIELD::Word(1), MirroredLevels(second.Inputs().Get(levelWord)));

  first.Outputs().Set(valveWord, valves_.Get(valveWord));
  second.Outputs().Set(valveWord, MirroredValves(valves_.Get(valveWord)));

  for (const ACC_FIELD field : {temperature, humidity}) {
    environment_.Set(field, (first.Environment().Get(field) + second.Environment().Get(field)) / 2);
  }
}
