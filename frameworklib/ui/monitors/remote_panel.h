#pragma once

#include "frameworklib/core/socket.h"

/// Listens at the port of the remote panel, but serves nobody there: each connection is only logged and
/// closed. The port has no login, so it must neither show the panel nor take touches. Whoever wants to see
/// the panel from elsewhere uses the remote view, which is a page of the web server.
class TWFrpanel final : public TWFsocket {
 public:
  /// Listens at port 9200 + `portOffset`. When that port is not free, the log tells so, and nobody listens.
  explicit TWFrpanel(int portOffset);
  ~TWFrpanel() override { Close(); }
};
