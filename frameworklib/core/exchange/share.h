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

/// The exchange of variables, parameters and widgets between the programs of one machine. A program offers
/// such objects by name, and runs one listener, to which all programs connect that want its objects. For each
/// program whose objects it wants itself, it runs a client. Each TWFshare is either a listener or a client.
///
/// Only one thread at a time may start and close a TWFshare. The shared objects may change on any thread.
class TWFshare final : public TWFsocket {
 public:
  TWFshare() = default;
  /// Makes a copy of the listener. The copy serves one connection.
  TWFshare(const TWFshare& listener);
  ~TWFshare() override;

  // These offer an object of this program to other programs. They may be called before or after the listener
  // starts. The object must live until the program ends. When two objects have the same name, peers get the
  // first. ExportVariable also sets the variable to 0. `writable` says whether peers may change the object.
  // `widget` is the id of a widget of the main panel. Any thread.
  //
  // The program itself calls only ExportParm. It offers its variables by TWFshvar::Init, and no widgets.
  static void ExportVariable(std::string_view name, TWFshvar& variable, bool writable);
  static void ExportParm(std::string_view name, TWFparm& parameter, bool writable);
  static void ExportWidget(std::string_view name, int widget);
  // These return the first object that is offered by this name, or nothing. Any thread.
  [[nodiscard]] static TWFshvar* FindSharedVariable(std::string_view name);
  [[nodiscard]] static TWFparm* FindExportedParm(std::string_view name);
  [[nodiscard]] static std::optional<int> FindExportedWidget(std::string_view name);

  // These note an object that the client will ask its peer for. They must be called before StartClient.
  // `name` is the peer's name for the object. The second argument is the object of this program that mirrors
  // the peer's object, and must outlive the client. An object whose name is too long for a request (see
  // TWFlinkName) is not asked for, and the log tells so.
  //
  // `writable`, or `flag` for a widget, asks for the right to change the peer's object. But a peer that runs
  // this same program looks at that only for a variable: it refuses the whole request if others may not
  // change the variable. Even without `writable`, changes of the mirror go to the peer if the peer lets
  // others change its object.
  void SubscribeVariable(std::string_view name, TWFshvar& variable, bool writable);
  void SubscribeParm(std::string_view name, TWFparm& parameter, bool writable);
  void SubscribeWidget(std::string_view name, int widget, bool flag);

  /// Begins to listen as program number `n` of the machine. The port follows from this number. Returns false
  /// when the port can't be used.
  bool StartServer(int n);
  /// Begins to link to program number `n` of the machine, which runs on this computer if `local` is set, and
  /// otherwise on the machine's network. `linkName` is shown to the peer and to the operator. With a time-out
  /// of 0 the client tries until it has a link, and links again after each loss. With any other time-out it
  /// tries only for that time, and makes one link at most.
  void StartClient(std::string_view linkName, int n, bool local, int timeoutSeconds);
  /// Ends the listener with its links, or the client. When this returns, no thread and no subscription is
  /// left.
  void Close() override;

 protected:
  [[nodiscard]] std::unique_ptr<TWFsocket> Clone() const override;
  void Session() override;
  [[nodiscard]] std::optional<Use> CurrentUse() const override;

 private:
  /// Adds an object to those that the client will ask its peer for. An object whose name is too long for a
  /// request is left out, and the log tells so.
  void AddRequest(TWFlinkRequest request);
  /// The body of the client's thread.
  void ClientThread();
  /// Connects to the peer, and serves this one link until it ends. Raises an error when the link was lost.
  void ClientSession();

  // The arguments of StartClient. `peerNode_` is the peer's program number.
  std::string linkName_;
  int peerNode_ = 0;
  bool local_ = false;
  int timeoutSeconds_ = 0;

  std::vector<TWFlinkRequest> requests_;  ///< the objects that the client asks its peer for

  /// The link over one accepted connection. Only the copy that serves this connection has a link here. In the
  /// listener itself and in a client this is null.
  std::unique_ptr<TWFlink> accepted_;
  /// The time from which on the operator may be told again that a peer does not read what is sent to it. All
  /// links of a listener share this time (see TWFlink::NextNotice).
  const std::shared_ptr<TWFlink::NextNotice> nextNotice_ = std::make_shared<TWFlink::NextNotice>(0);

  plat::Event closing_{plat::Event::Reset::manual};  ///< tells the client's thread to end
  plat::Thread client_;
};
