// What the bus manager does with its gateways.

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/gateway/gateway.h"
#include "frameworklib/automation/gateway/gateway_device.h"

ACC_DEVptr ACC_BUS::CreateGatewayDevice(std::string_view address) {
  constexpr int maxNode = 63;  // I/O addresses have no room for more
  const int number = ACC_NumberAfter(address, "tarn_iob:").value_or(0);
  if (number < 1 || number > maxGateways) return nullptr;
  int line = 0, node = 0;
  for (const auto& [key, index] : {std::pair("can0:", 0), std::pair("can1:", 1), std::pair("can3:", 3)}) {
    const auto found = ACC_NumberAfter(address, key);
    if (!found) continue;
    line = index;
    node = *found;
  }
  if (node < 0 || node > maxNode) return nullptr;

  auto& gateway = gateways_[number];
  if (gateway == nullptr) gateway = std::make_shared<IOB204_GATEWAY>(number, GatewayName(number));
  return std::make_shared<ACC_DEV_IOB>(gateway, line, node);
}

bool ACC_BUS::ConnectGateways() {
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

bool ACC_BUS::TransmitGatewayPdos() {
  for (const auto& gateway : gateways_) {
    if (gateway != nullptr) gateway->TransmitPdos();
  }
  return !hasError_;
}

void ACC_BUS::DisconnectGateways() {
  for (const auto& gateway : gateways_) {
    if (gateway != nullptr) gateway->StopHeartbeat();
  }
  for (const auto& gateway : gateways_) {
    if (gateway != nullptr) gateway->Disconnect(true);
  }
}
