#include "drivers/units/dual_carriage_board.h"

#include <fmt/format.h>

#include "drivers/boards/iob183.h"
#include "frameworklib/core/app.h"
#include "model/words/plotter_words.h"

namespace {

// The places of these values in the images of an IOB183 board. `valves_` and `environment_` have the same
// places.
constexpr ACC_FIELD levelWord = ACC_FIELD::Word(0), valveWord = ACC_FIELD::Word(0);
constexpr ACC_FIELD temperature = ACC_FIELD::Word(0), humidity = ACC_FIELD::Word(1);

/// Returns the 16 bits of `word` after each group of `width` bits has changed places with its neighbour.
constexpr std::int64_t Swapped(std::int64_t word, int width) {
  // This mask has the bits of every second group, such as 0x0F0F for groups of four bits.
  const std::int64_t lowerGroups = 0xFFFF / ((1 << width) + 1);
  return (word & lowerGroups) << width | (word >> width & lowerGroups);
}

// The next two functions turn the order of the inks round, so that ink k takes the place of ink 9 - k.
/// Returns the word of the level sensors with the inks in reverse order. Each ink has two bits.
constexpr std::int64_t MirroredLevels(std::int64_t word) {
  return Swapped(Swapped(Swapped(word, 8), 4), 2);
}
/// Returns the word of the valves with the inks in reverse order. There are four groups of four bits, with
/// one bit for each ink: the valves A of the inks 1 to 4, their valves B, the valves A of the inks 5 to 8,
/// and their valves B. Valves A are at the inlet of the heads, and valves B at the outlet.
constexpr std::int64_t MirroredValves(std::int64_t word) {
  return Swapped(Swapped(Swapped(word, 8), 2), 1);
}

/// Binds `isDry` to the input that shows whether a trap for stray ink is dry, and gives that input the `name`
/// that the monitors show. When the program runs without buses, the trap counts as dry.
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
  // Each carriage has its board on a CAN line of its own, as node 10. The boards' errors belong to the units
  // 110 and 210.
  for (int i = 0; i < 2; ++i) {
    boards_[i] = AddPart(IOB183::Create(fmt::format("Carriage{}", i + 1), 100 * i + 110,
                                        fmt::format("tarn_iob:1->can{}:10", i)));
    // This type of board can also drive a motor, and "Limit H" is the input for one of the motor's limit
    // switches. Here traps for stray ink are connected to this input and to "Aux In".
    BindTrap(*boards_[i], "Aux In", Plotter.carriage.vacuumTrap[i], "Vacuum trap");
    BindTrap(*boards_[i], "Limit H", Plotter.carriage.degasserTrap[i], "Degasser trap");
    // The machine sees the level sensors of each carriage as a module of this driver.
    OfferChannels(digitalIn, levels_, {.count = 16, .bit = ACC_FIELD::Word(i).offset, .module = i + 1});
  }
  // The machine sees one set of valves for both carriages.
  OfferChannels(digitalOut, valves_, {.count = 16});
  OfferChannels(analogIn, environment_, {.count = 2});
}

void DualCarriageBoard::Process() {
  // The second carriage has its inks in reverse order, so its words are mirrored on their way.
  IOB183 &first = *boards_[0], &second = *boards_[1];
  levels_.Set(ACC_FIELD::Word(0), first.Inputs().Get(levelWord));
  levels_.Set(ACC_FIELD::Word(1), MirroredLevels(second.Inputs().Get(levelWord)));

  first.Outputs().Set(valveWord, valves_.Get(valveWord));
  second.Outputs().Set(valveWord, MirroredValves(valves_.Get(valveWord)));

  // The machine gets the mean of both carriages.
  for (const ACC_FIELD field : {temperature, humidity}) {
    environment_.Set(field, (first.Environment().Get(field) + second.Environment().Get(field)) / 2);
  }
}
