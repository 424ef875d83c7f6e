#pragma once

// Functions that read and write the process data of a CANopen device by numbers. All process-data objects of
// one direction count as one image, which begins with object 1. So bit 64, byte 8, word 4 and double word 2
// are the first ones in object 2. A word has 16 bits. A number beyond the device's objects reads 0 and takes
// no value. Writing only changes the image, which the cycle then sends.

#include "frameworklib/automation/bus/bus.h"

// The two functions for a bit are inline, because a unit's driver calls them about a hundred times in each
// cycle.
/// Returns 1 for a bit that is set, else 0.
[[nodiscard]] inline int LEGACY_DevInBit(const ACC_DEV& device, int n) {
  constexpr int bits = ACC_FIELD::imageBits;
  return n >= 0 && n / bits < device.rxCount && device.rxPdos[n / bits].data->IsSet(ACC_FIELD::Bit(n % bits));
}
/// Sets the bit when `value` is anything but 0, and clears it otherwise.
inline void LEGACY_DevOutBit(ACC_DEV& device, int n, int value) {
  constexpr int bits = ACC_FIELD::imageBits;
  if (n >= 0 && n / bits < device.txCount)
    device.txPdos[n / bits].data->Set(ACC_FIELD::Bit(n % bits), value != 0);
}

// Bytes and words are read as numbers without a sign, double words as numbers with a sign.
[[nodiscard]] int LEGACY_DevInByte(const ACC_DEV& device, int n);
[[nodiscard]] int LEGACY_DevInWord(const ACC_DEV& device, int n);
[[nodiscard]] int LEGACY_DevInDword(const ACC_DEV& device, int n);
void LEGACY_DevOutByte(ACC_DEV& device, int n, int value);
void LEGACY_DevOutDword(ACC_DEV& device, int n, int value);

// These functions do the same as those above for the device with this node number on the CANopen interface.
// If the node has no device, they read 0 and write nothing. Only the cycle's thread may call them. The
// program's drivers use the functions above, and only tests use these.
[[nodiscard]] int LEGACY_InBit(const ACC_BUS& bus, int node, int n);
[[nodiscard]] int LEGACY_InWord(const ACC_BUS& bus, int node, int n);
[[nodiscard]] int LEGACY_InDword(const ACC_BUS& bus, int node, int n);
void LEGACY_OutBit(ACC_BUS& bus, int node, int n, int value);
void LEGACY_OutDword(ACC_BUS& bus, int node, int n, int value);
[[nodiscard]] bool LEGACY_IsNodeConnected(const ACC_BUS& bus, int node);
