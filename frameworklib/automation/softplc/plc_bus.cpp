#include "frameworklib/automation/softplc/plc_bus.h"

#include <cctype>
#include <utility>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/softplc/plc_device.h"

/// Makes the device that an address such as "shm:1->7" names, and its board if there is none yet. Returns
/// null for an invalid address, and when the board is full.
ACC_DEVptr PLC_BUS::CreateDevice(std::string_view address) {
  // In "shm:1->7", 1 is the number of the board, and 7 the device's own number on that board, its entry. The
  // two constants tell where these numbers begin, counted from the "shm:", which may stand anywhere in the
  // address.
  constexpr std::size_t boardAt = 4, entryAt = 7;
  constexpr int maxEntry = 255;  // the PLC is told the entry as one byte
  address.remove_prefix(std::min(address.find("shm:"), address.size()));
  if (address.size() <= entryAt || std::isdigit(static_cast<unsigned char>(address[entryAt])) == 0)
    return nullptr;
  const int number = address[boardAt] - '0';
  // The entry may have several digits. It is the number that follows "shm:1->".
  const int entry = ACC_NumberAfter(address, address.substr(0, entryAt)).value_or(0);
  if (number < 0 || number >= slotCount || entry > maxEntry) return nullptr;

  Board& board = slots_[number];
  if (board == nullptr) board = std::make_shared<PLC>(number);
  return ACC_DEV_PLC::Create(board, entry);
}

ACC_DEV* PLC_BUS::Device(int board, int entry) const {
  if (board < 0 || board >= slotCount || slots_[board] == nullptr || entry == 0) return nullptr;
  for (const auto& device : slots_[board]->Devices()) {
    if (device->node == entry) return device.get();
  }
  return nullptr;
}

/// Connects the boards one after the other. Returns false at the first board that fails. The boards before it
/// then stay connected until DisconnectBoards is called.
bool PLC_BUS::ConnectBoards() {
  // The boards of an earlier connect may not have been disconnected yet.
  DisconnectBoards();
  // The boards that are connected have the numbers from 1 on. An address can name a board 0 as well, but its
  // devices exchange no data.
  for (int number = 1; number < slotCount; ++number) {
    if (slots_[number] != nullptr) boards_.push_back(slots_[number]);
  }
  shownBoards_.set(boards_);
  // Each board is told the first one, which holds for all of them the toggles by which program and PLC show
  // each other that they live.
  for (int position = 0; const Board& board : boards_) {
    if (!board->Start(position++, *boards_.front())) return false;
  }
  return true;
}

void PLC_BUS::Receive() {
  for (const Board& board : boards_) {
    for (const auto& device : board->Devices()) {
      if (device->connected) device->ReceivePDOs();
    }
  }
}

void PLC_BUS::DisconnectBoards() {
  for (const Board& board : boards_) board->Disconnect();
  boards_.clear();
  shownBoards_.set({});
}

void PLC_BUS::Free() {
  DisconnectBoards();
  // The boards leave the bus at once. Each is destroyed when no driver holds a device of it any more.
  for (const Board& board : std::exchange(slots_, {})) {
    if (board != nullptr) board->Release();
  }
}
