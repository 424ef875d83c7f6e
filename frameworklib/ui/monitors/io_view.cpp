#include "frameworklib/ui/monitors/io_view.h"

#include <fmt/format.h>

#include <optional>

#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/app.h"

namespace {

using Word = plat::Shared<std::uint64_t>;

/// What is needed to force a field. The cycle computes the object that holds the field in this way:
///
///     (unforced & mask) | value
struct Force {
  Word& mask;              ///< has a 0 for each forced bit
  Word& value;             ///< holds the values of the forced bits
  std::uint64_t present;   ///< the object as the driver sees it, or gives it to the device
  std::uint64_t unforced;  ///< the object as it would be without a force
  bool isPermanent;        ///< the field can't be released, because the program runs without buses
  ACC_FIELD bits;          ///< the field's place in the object

  [[nodiscard]] bool IsOn() const { return isPermanent || (~mask & bits.Mask()) != 0; }
  /// Puts the number `field` into the field's bits of `value`.
  void Put(std::int64_t field) const { value = bits.With(value, field); }
};

/// Returns what is needed to force the field: the two words by which the cycle forces bits of an object, and
/// what the object holds now. Returns nothing for a row that is no field.
std::optional<Force> ForceOf(const TWFdrv& driver, const TWFioCell& cell) {
  if (!driver.device || cell.kind != TWFioCell::field || cell.number < 1 || cell.number > ACC_DEV::maxPdos) {
    return std::nullopt;
  }
  // An object that the driver sends and one that it receives both have a `mask` with a 0 for each forced bit,
  // and a `set` with the values of these bits.
  if (cell.transmitted) {
    // `data` holds what the driver wants to send. A force changes only what is really sent, and not `data`.
    // So `given` is both the present and the unforced value. This field can always be released.
    ACC_TXPDO& pdo = driver.device->txPdos[cell.number - 1];
    const std::uint64_t given = pdo.data->Load();
    return Force{pdo.mask, pdo.set, /*present=*/given, /*unforced=*/given, /*isPermanent=*/false, cell.bits};
  }
  // `latest` is what the device has sent last. Each cycle takes the value from there, forces bits, and gives
  // the result to the driver in `data`. Without buses no device sends anything, so a value that is written
  // into `latest` itself stays. Each received field then counts as forced, and can't be released.
  ACC_RXPDO& pdo = driver.device->rxPdos[cell.number - 1];
  const bool hasNoBus = TheApp->debugAutomation;
  return Force{pdo.mask,
               hasNoBus ? pdo.latest : pdo.set,
               /*present=*/pdo.data->Load(),
               /*unforced=*/pdo.latest,
               /*isPermanent=*/hasNoBus,
               cell.bits};
}

/// Returns a row of the driver's table with its present value and text.
TWFioCell ReadCell(const TWFdrv& driver, const TWFioList::Row& row) {
  TWFioCell cell{row, 0, row.name};
  if (row.kind == TWFioCell::title) return cell;
  // Only a faulty table names more bits than an object has. The fields beyond the last bit then repeat the
  // object's bits from bit 0 on.
  cell.bits.offset %= ACC_FIELD::imageBits;
  // A number of 8, 16 or 32 bits has a sign if the table says so. A number of 64 bits is always shown with
  // its sign, and any other number without one.
  cell.bits.isSigned &= row.bits.width == 8 || row.bits.width == 16 || row.bits.width == 32;
  cell.value = driver.GetIoValue(cell);
  if (row.kind == TWFioCell::field) {
    cell.text = std::to_string(cell.value);
  } else {
    cell.text = fmt::format("{}{}: 0x{:016X}", row.transmitted ? "TX" : "RX",
                            row.name.empty() ? std::to_string(row.number) : row.name,
                            static_cast<std::uint64_t>(cell.value));
  }
  const auto force = ForceOf(driver, cell);
  cell.isForced = force && force->IsOn();
  return cell;
}

}  // namespace

std::vector<TWFioGroup> UI_ReadIo(const TWFdrv& driver) {
  std::vector<TWFioGroup> groups;
  for (const TWFioList::Row& row : driver.GetIoList().rows) {
    if (groups.empty() || row.kind == TWFioCell::title) groups.emplace_back();
    groups.back().push_back(ReadCell(driver, row));
  }
  return groups;
}

void UI_ToggleForce(TWFdrv& driver, const TWFioCell& cell) {
  const auto force = ForceOf(driver, cell);
  if (!force || force->isPermanent) return;
  // The cycle computes (unforced & mask) | value, also between any two of these steps. In this order the
  // cycle finds either the forced or the unforced value of the field, unless the unforced value changes just
  // then.
  if (force->IsOn()) {
    // The field is released. `value` gets the unforced bits before the mask lets them through, and is cleared
    // after that.
    force->Put(cell.bits.Of(force->unforced));
    force->mask.fetch_or(cell.bits.Mask());
    force->Put(0);
  } else {
    // The field is forced. `value` gets the present bits before the mask cuts them out.
    force->Put(cell.bits.Of(force->present));
    force->mask.fetch_and(~cell.bits.Mask());
  }
}

void UI_SetForcedValue(TWFdrv& driver, const TWFioCell& cell, std::int64_t value) {
  if (const auto force = ForceOf(driver, cell); force && force->IsOn()) force->Put(value);
}

void UI_InvertForcedValue(TWFdrv& driver, const TWFioCell& cell) {
  if (const auto force = ForceOf(driver, cell)) UI_SetForcedValue(driver, cell, ~cell.bits.Of(force->value));
}
