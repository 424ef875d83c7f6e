// What happens to a device while its bus connects: its driver's initialisation, and new firmware.

#include <fmt/format.h>

#include <algorithm>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/bus/device.h"
#include "frameworklib/automation/bus/firmware_file.h"
#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"

namespace {

/// A result of InitDevice (TWFinitResult), and the error that is raised for it.
struct InitError {
  int result = initReady;
  ACC_ERRORCODE code = accInitFailed;
};
constexpr InitError initErrors[] = {
    {initNoConfiguration, accMissingConfigurationFile},
    {initDeviceConfigurationInvalid, accInvalidDeviceConfiguration},
    {initFirmwareInvalid, accInvalidFirmware},
    {initConfigurationDataInvalid, accInvalidConfigurationData},
    {initUpgradeFailed, accUpgradeFailed},
    {initFailed, accInitFailed},
    {initDeviceMismatch, accDeviceMismatch},
};

/// Returns the error for a result of InitDevice; null when the result is no error.
[[nodiscard]] const InitError* ErrorOf(int result) {
  const auto found = std::ranges::find(initErrors, result, &InitError::result);
  return found != std::end(initErrors) ? found : nullptr;
}

/// Returns a name for a firmware package on this board. The name stays valid when the machine restarts and
/// the board gets another ACC_DEV.
[[nodiscard]] std::string Installation(const ACC_DEV& device, const std::string& path) {
  return fmt::format("{}/{}/{}/{} {}", static_cast<int>(device.busType), device.gateway, device.line,
                     device.node, path);
}

}  // namespace

int ACC_DEV::Initialize() {
  connected = true;
  TheBus.ShowProgress(fmt::format("<Initializing {}>...", name));
  TWFdrv* const owner = driver;
  const int result = owner != nullptr ? owner->InitDevice() : initReady;
  if (result == initRestartBus) {
    RequestRestart();
  } else if (result != initReady) {
    // The start ends here, so the operator has to be told a reason even for an unknown result.
    SetInitError(ErrorOf(result) != nullptr ? result : initFailed);
  }
  return result;
}

void ACC_DEV::RequestRestart() {
  // An error that is already pending, such as that of a silent node, would hide the request. If the error's
  // cause remains, the next connect reports it again.
  TheBus.ClearError();
  SetInitError(initRestartBus);
}

void ACC_DEV::SetInitError(int result) {
  if (result == initRestartBus) TheBus.SetError(ACC_BUS::kindNone, accRestartRequired, 0, node);
  TWFdrv* const owner = driver;
  const InitError* const error = ErrorOf(result);
  if (owner != nullptr && error != nullptr) owner->RaiseError(error->code, 0, 0, 0, {});
}

int ACC_DEV::FindFirmwareFile(std::string* path) const {
  return TheApp->FindUpdatePackage(firmwareName, accFirmwareExtension, path);
}

int ACC_DEV::UpgradeFirmware(int version, Packages wanted, const Installer& installer) {
  std::string path;
  const int offered = FindFirmwareFile(&path);
  const bool isWanted = wanted == Packages::newer ? offered > version : offered != version;
  if (offered == 0 || !isWanted) return initReady;
  if (!TheBus.installedFirmware.contains(Installation(*this, path))) return InstallFirmware(path, installer);
  // The board has got the package, but still tells another version. Without this end the update would begin
  // anew after each restart of the buses.
  TWFlogger::Printf(logChannel, "%s: version %d after the update to %d", name.c_str(), version, offered);
  return initReady;
}

int ACC_DEV::InstallFirmware(const std::string& path, const Installer& installer) {
  // An installer needs no preparation by the bus. A board that can't be updated over its bus keeps its
  // firmware.
  if (!installer && !PrepareFirmwareUpdate()) return initReady;
  TheBus.Disconnect();
  TheBus.firmwareUpdates.fetch_add(1);
  const int result = installer ? installer(path) : InstallOverBus(path);
  TheBus.firmwareUpdates.fetch_add(-1);
  if (result == initRestartBus) TheBus.installedFirmware.insert(Installation(*this, path));
  return result;
}

int ACC_DEV::InstallOverBus(const std::string& path) {
  switch (UpdateFirmware(path)) {
    case Update::done:
      return initRestartBus;
    case Update::refused:
      // The buses were disconnected for the update, so they have to be connected again.
      TWFlogger::Printf(logChannel, "%s refuses %s and keeps its firmware", name.c_str(), path.c_str());
      return initRestartBus;
    case Update::failed:
      break;
  }
  return initUpgradeFailed;
}
