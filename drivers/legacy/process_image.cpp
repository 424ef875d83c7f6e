#include "drivers/legacy/process_image.h"

#include <algorithm>

namespace {

/// Limits `n`, the number of a byte, word or double word, so that `n` times the value's length in bits cannot
/// overflow. A number outside the image stays outside.
[[nodiscard]] int Clamped(int n) {
  return std::clamp(n, -1, ACC_DEV::maxPdos * ACC_FIELD::imageBits);
}

/// Reads a value with `read` from the node's device. Returns 0 when the node has no device.
[[nodiscard]] int ReadFromNode(const ACC_BUS& bus, int node, int (*read)(const ACC_DEV&, int), int n) {
  const ACC_DEV* const device = bus.Node(node);
  return device != nullptr ? read(*device, n) : 0;
}

}  // namespace

int LEGACY_DevInByte(const ACC_DEV& device, int n) {
  return static_cast<int>(device.GetInput(ACC_FIELD::Byte(Clamped(n))));
}

int LEGACY_DevInWord(const ACC_DEV& device, int n) {
  return static_cast<int>(device.GetInput(ACC_FIELD::Word(Clamped(n))));
}

int LEGACY_DevInDword(const ACC_DEV& device, int n) {
  return static_cast<int>(device.GetInput(ACC_FIELD::Dword(Clamped(n)).Signed()));
}

void LEGACY_DevOutByte(ACC_DEV& device, int n, int value) {
  device.SetOutput(ACC_FIELD::Byte(Clamped(n)), value);
}

void LEGACY_DevOutDword(ACC_DEV& device, int n, int value) {
  device.SetOutput(ACC_FIELD::Dword(Clamped(n)), value);
}

int LEGACY_InBit(const ACC_BUS& bus, int node, int n) {
  return ReadFromNode(bus, node, LEGACY_DevInBit, n);
}

int LEGACY_InWord(const ACC_BUS& bus, int node, int n) {
  return ReadFromNode(bus, node, LEGACY_DevInWord, n);
}

int LEGACY_InDword(const ACC_BUS& bus, int node, int n) {
  return ReadFromNode(bus, node, LEGACY_DevInDword, n);
}

void LEGACY_OutBit(ACC_BUS& bus, int node, int n, int value) {
  if (ACC_DEV* const device = bus.Node(node)) LEGACY_DevOutBit(*device, n, value);
}

void LEGACY_OutDword(ACC_BUS& bus, int node, int n, int value) {
  if (ACC_DEV* const device = bus.Node(node)) LEGACY_DevOutDword(*device, n, value);
}

bool LEGACY_IsNodeConnected(const ACC_BUS& bus, int node) {
  const ACC_DEV* const device = bus.Node(node);
  return device != nullptr && device->connected;
}
