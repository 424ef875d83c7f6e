#pragma once

#include "frameworklib/core/socket.h"

/// The port of the remote panel: each connection is accepted, logged and closed. It has no login, so it shows
/// nothing and takes no touch; the remote view is a page of the web server.
class TWFrpanel final : public TWFsocket {
 public:
  /// A port that is not free is logged.
  explicit TWFrpanel(int portOffset);
  ~TWFrpanel() override { Close(); }
};
