#include "frameworklib/automation/gateway/gateway_bus.h"

#include <utility>

#include "frameworklib/automation/bus/io_address.h"
#include "frameworklib/automation/gateway/gateway.h"
#include "frameworklib/automation/gateway/gateway_device.h"

std::optional<IOB_ADDRESS> IOB_ADDRESS::Parse(std::string_view address) {
  IOB_ADDRESS place{.gateway = ACC_NumberAfter(address, "tarn_iob:").value_or(0)};
  // Each address that the program uses here names a node on line 0 or 1. An address without a line and a node
  // would count as line 0 and node 0. The form of an address also allows a line 3, which no gateway has.
  for (const auto& [key, line] : {std::pair("can0:", 0), std::pair("can1:", 1), std::pair("can3:", 3)}) {
    const auto node = ACC_NumberAfter(address, key);
    if (!node) continue;
    place.line = line;
    place.node = *node;
  }
  if (place.gateway < 1 || place.gateway > ACC_BUS::maxGateways) return std::nullopt;
  if (place.node < 0 || place.node > ACC_IOADDRESS::maxNode) return std::nullopt;
  return place;
}

// The file of ACC_BUS does not know the class of the gateways. So these two functions of ACC_BUS stand here.
std::shared_ptr<IOB204_GATEWAY> ACC_BUS::Gateway(int gateway) const {
  const auto* const bus = Find<IOB204_BUS>();
  return bus != nullptr ? bus->Gateway(gateway) : nullptr;
}

std::vector<std::shared_ptr<IOB204_GATEWAY>> ACC_BUS::Gateways() const {
  std::vector<std::shared_ptr<IOB204_GATEWAY>> gateways;
  for (int number = 1; number <= maxGateways; ++number) {
    if (auto gateway = Gateway(number)) gateways.push_back(std::move(gateway));
  }
  return gateways;
}

std::shared_ptr<IOB204_GATEWAY> IOB204_BUS::Gateway(int number) const {
  if (number < 1 || number > ACC_BUS::maxGateways) return nullptr;
  return shownGateways_.with([&](const Gateways& all) { return all[number]; });
}

ACC_DEVptr IOB204_BUS::CreateDevice(std::string_view address) {
  const auto place = IOB_ADDRESS::Parse(address);
  if (!place) return nullptr;
  auto& gateway = gateways_[place->gateway];
  if (gateway == nullptr) {
    gateway = std::make_shared<IOB204_GATEWAY>(place->gateway, TheBus.GatewayName(place->gateway));
    // Threads other than those of the buses look for the gateway in this copy.
    shownGateways_.set(gateways_);
  }
  return std::make_shared<ACC_DEV_IOB>(gateway, place->line, place->node);
}

void IOB204_BUS::Free() {
  gateways_ = {};
  shownGateways_.set({});
}

bool IOB204_BUS::ConnectGateways() {
  // No gateway starts its nodes before all gateways are ready. So no node exchanges process data yet when one
  // gateway fails.
  for (const auto& gateway : gateways_) {
    if (gateway != nullptr && gateway->Initialize() != IOB204_GATEWAY::ready) return false;
  }
  for (const auto& gateway : gateways_) {
    if (gateway != nullptr && !gateway->StartThreads()) return false;
  }
  for (const auto& gateway : gateways_) {
    if (gateway != nullptr) gateway->SetOperational();
  }
  return true;
}

void IOB204_BUS::TransmitGatewayPdos() {
  for (const auto& gateway : gateways_) {
    if (gateway != nullptr) gateway->TransmitPdos();
  }
}

void IOB204_BUS::DisconnectGateways() {
  // After StopHeartbeat the broken connection of a gateway is no error any more. StopHeartbeat is called for
  // all gateways first, because a connection may break while another gateway is being disconnected.
  for (const auto& gateway : gateways_) {
    if (gateway != nullptr) gateway->StopHeartbeat();
  }
  for (const auto& gateway : gateways_) {
    if (gateway != nullptr) gateway->Disconnect(IOB204_GATEWAY::Parting::withStop);
  }
}
