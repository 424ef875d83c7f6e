/*
 * Checks how the `service.` setting decides what a service is: without one it does not exist, a
 * `process:` value makes it a process that can be looked at but not switched, and another value
 * names a unit reached through systemctl. Settings and systemctl are replaced by scoped objects,
 * which must live as long as the calls that depend on them.
 */
#include "platform/processes/service.h"

#include <gtest/gtest.h>

#include "platform/settings.h"
#include "support/host/system_commands.h"

using plat::Service;
using plat::ServiceState;

TEST(Service, DoesNotExistWithoutASetting) {
  ServiceState state;
  EXPECT_EQ(Service("PLC").query(state), plat::error_service_does_not_exist);
  EXPECT_EQ(Service("PLC").start(), plat::error_service_does_not_exist);
  EXPECT_EQ(Service("PLC").stop(), plat::error_service_does_not_exist);
}

TEST(Service, OfAProcessIsOnlyLookedAt) {
  // The expectations for A hold only while a process that matches this name runs.
  const plat::SettingOverride runs("service.A", "process:platform_tests.exe");
  const plat::SettingOverride is_missing("service.B", "process:no-such-process");
  ServiceState state;
  EXPECT_EQ(Service("A").query(state), 0);
  EXPECT_EQ(state, ServiceState::running);
  EXPECT_EQ(Service("A").start(), plat::error_service_already_running);
  EXPECT_EQ(Service("A").stop(), plat::error_access_denied);
  EXPECT_EQ(Service("B").query(state), 0);
  EXPECT_EQ(state, ServiceState::stopped);
  EXPECT_EQ(Service("B").start(), plat::error_access_denied);
  EXPECT_EQ(Service("B").stop(), plat::error_service_not_running);
}

TEST(Service, OfTheSystemIsAskedAndSwitched) {
  const plat::SettingOverride unit("service.PLC RTE", "plc.service");
  // The first two rows give the properties in opposite order, so they have to be found by name.
  // The row with `exit 4` answers nothing but `show`: a start that reaches systemctl fails and
  // gives 5, while stopping the inactive unit still gives 1062.
  const struct {
    const char* script;
    int error;
    ServiceState state;
    int start, stop;
  } cases[] = {
      {"echo LoadState=loaded; echo ActiveState=active", 0, ServiceState::running, 1056, 0},
      {"echo ActiveState=inactive; echo LoadState=loaded", 0, ServiceState::stopped, 0, 1062},
      {"echo LoadState=loaded; echo ActiveState=failed", 0, ServiceState::stopped, 0, 1062},
      {"echo LoadState=loaded; echo ActiveState=activating", 0, ServiceState::start_pending, 0, 0},
      {"echo LoadState=loaded; echo ActiveState=deactivating", 0, ServiceState::stop_pending, 0, 0},
      {"[ $2 = show ] || exit 4; echo ActiveState=inactive", 0, ServiceState::stopped, 5, 1062},
      {"echo LoadState=not-found; echo ActiveState=inactive", 1060, ServiceState::paused, 1060, 1060},
      {"echo no bus; exit 1", 1053, ServiceState::paused, 1053, 1053},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.script);
    const SystemCommands system({{"systemctl", expected.script}});
    // No row without an error expects `paused`, so finding it afterwards shows that a failed query
    // left the caller's state alone.
    ServiceState state = ServiceState::paused;
    EXPECT_EQ(Service("PLC RTE").query(state), expected.error);
    EXPECT_EQ(state, expected.state);
    EXPECT_EQ(Service("PLC RTE").start(), expected.start);
    EXPECT_EQ(Service("PLC RTE").stop(), expected.stop);
  }
}
