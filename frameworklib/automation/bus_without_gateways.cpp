// What ACC_BUS has of gateways while there is no link to them. The link's own file replaces this one.

#include "frameworklib/automation/bus.h"

ACC_DEVptr ACC_BUS::CreateGatewayDevice(std::string_view) {
  return nullptr;
}
bool ACC_BUS::ConnectGateways() {
  return true;
}
bool ACC_BUS::TransmitGatewayPdos() {
  return true;
}
void ACC_BUS::DisconnectGateways() {}
