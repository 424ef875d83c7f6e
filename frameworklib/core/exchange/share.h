#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/core/exchange/link.h"
#include "frameworklib/core/socket.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

/// The exchange of shared variables, parameters and widgets between the programs of one machine. A program
/// offers objects by name and runs one listener; for each peer whose objects it wants it runs a client, which
/// links again whenever the link is lost. One thread owns a TWFshare; the objects change on any.
class TWFshare final : public TWFsocket {
 public:
  TWFshare() = default;
  /// Makes the listener's copy for one connection.
  TWFshare(const TWFshare& listener);
  ~TWFshare() override;

  // What this program offers, before or after the listener starts. Any thread. The objects live for the whole
  // run; of two with the same name peers reach the first.
  static void ExportVariable(std::string_view name, TWFshvar& variable, bool writable);
  static void ExportParm(std::string_view name, TWFparm& parameter, bool writable);
  static void ExportWidget(std::string_view name, int widget);
  [[nodiscard]] static TWFshvar* FindSharedVariable(std::string_view name);
  [[nodiscard]] static TWFparm* FindExportedParm(std::string_view name);
  [[nodiscard]] static std::optional<int> FindExportedWidget(std::string_view name);

  // What a client wants of its peer, before StartClient. The objects here outlive the client. A name that the
  // request has no room for (39 bytes of a variable's, 41 of the others) is logged and not asked for.
  // `writable`: changes made here go to the peer.
  void SubscribeVariable(std::string_view name, TWFshvar& variable, bool writable);
  void SubscribeParm(std::string_view name, TWFparm& parameter, bool writable);
  void SubscribeWidget(std::string_view name, int widget, bool flag);

  /// Listens as node n of the machine. False when the port can't be had.
  bool StartServer(int n);
  /// Links to node n, on this computer (`local`) or on the machine's network, and again after each loss. With
  /// a time-out for connecting there is one attempt and one link only.
  void StartClient(std::string_view linkName, int n, bool local, int timeoutSeconds);
  /// Ends the listener and its links, or the client. No thread and no subscription is left on return.
  void Close() override;

 protected:
  [[nodiscard]] std::unique_ptr<TWFsocket> Clone() const override;
  void Session() override;
  [[nodiscard]] std::optional<Use> CurrentUse() const override;

 private:
  void AddRequest(TWFlinkRequest request);
  void ClientThread();
  void ClientSession();

  std::string linkName_;
  int peerNode_ = 0;
  bool local_ = false;
  int timeoutSeconds_ = 0;
  std::vector<TWFlinkRequest> requests_;

  std::unique_ptr<TWFlink> accepted_;  ///< of a copy for one connection
  const std::shared_ptr<TWFlink::NextNotice> nextNotice_ = std::make_shared<TWFlink::NextNotice>(0);

  plat::Event closing_{plat::Event::Reset::manual};
  plat::Thread client_;
};
