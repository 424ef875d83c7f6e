#pragma once

#include "frameworklib/core/socket.h"

/// Listens at the port that is meant for programs that show the panel elsewhere, but serves nobody there. The
/// port has no login, so it must neither show the panel nor take touches. All that this class does is to
/// close each connection at once, and to write into the log who has tried to connect. Whoever wants to see
/// the panel from elsewhere uses the remote view, which is a page of the web server.
class TWFrpanel final : public TWFsocket {
 public:
  /// Listens at port 9200 + `portOffset`. When that port is not free, the log tells so, and nobody listens.
  explicit TWFrpanel(int portOffset);
  ~TWFrpanel() override { Close(); }
};
