#pragma once

// The process data of a CANopen device as one image for each direction, object 1 first: bit 64, byte 8, word
// 4 and double word 2 are the first of object 2. What lies beyond the device's objects, or on a node without
// a device, reads 0 and takes no value. A write changes only the image; the cycle sends it.

#include "frameworklib/automation/bus/bus.h"

// The two for a bit are inline, as a unit's driver calls them a hundred times in each cycle.
[[nodiscard]] inline int LEGACY_DevInBit(const ACC_DEV& device, int n) {
  constexpr int bits = ACC_FIELD::imageBits;
  return n >= 0 && n / bits < device.rxCount && device.rxPdos[n / bits].data->IsSet(ACC_FIELD::Bit(n % bits));
}
/// Any value but 0 sets the bit.
inline void LEGACY_DevOutBit(ACC_DEV& device, int n, int value) {
  constexpr int bits = ACC_FIELD::imageBits;
  if (n >= 0 && n / bits < device.txCount)
    device.txPdos[n / bits].data->Set(ACC_FIELD::Bit(n % bits), value != 0);
}

// Bytes and words have no sign, double words have one.
[[nodiscard]] int LEGACY_DevInByte(const ACC_DEV& device, int n);
[[nodiscard]] int LEGACY_DevInWord(const ACC_DEV& device, int n);
[[nodiscard]] int LEGACY_DevInDword(const ACC_DEV& device, int n);
void LEGACY_DevOutByte(ACC_DEV& device, int n, int value);
void LEGACY_DevOutDword(ACC_DEV& device, int n, int value);

// The same by the node's number on the CANopen interface. Cycle thread.
[[nodiscard]] int LEGACY_InBit(const ACC_BUS& bus, int node, int n);
[[nodiscard]] int LEGACY_InWord(const ACC_BUS& bus, int node, int n);
[[nodiscard]] int LEGACY_InDword(const ACC_BUS& bus, int node, int n);
void LEGACY_OutBit(ACC_BUS& bus, int node, int n, int value);
void LEGACY_OutDword(ACC_BUS& bus, int node, int n, int value);
[[nodiscard]] bool LEGACY_IsNodeConnected(const ACC_BUS& bus, int node);
