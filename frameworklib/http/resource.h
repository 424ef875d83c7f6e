#pragma once

#include <cstdarg>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "frameworklib/http/content.h"
#include "frameworklib/http/request.h"
#include "frameworklib/http/room.h"
#include "frameworklib/http/turns.h"

/// What the handler of a resource says about a request.
enum class TWFhttpResult {
  declined = 0,       ///< the next resource that matches is asked
  done = 1,           ///< the response is sent
  unauthorised = 3,   ///< 401; the browser asks for a name and password
  refused = 4,        ///< 401 without asking
  failed = 5,         ///< 500, and the connection ends; also when the handler throws
  unprocessable = 6,  ///< 422; see TWFhttpresource::Unprocessable

  // Of TWFhttpresource::Invoke.
  crowded = 100,  ///< 503: other replies leave no room for this one
  calledOff,      ///< nobody waits for it any more, and the connection ends
};

/// An attribute that every form has. Without it a browser sends letters that the page's character set lacks
/// as references.
inline constexpr const char* formCharset = "accept-charset=\"UTF-8\"";

/// What a resource answered.
struct TWFhttpReply {
  TWFhttpRoom::Share share;  ///< of the room for all replies; first, so that it goes last
  TWFhttpResult result = TWFhttpResult::declined;
  std::string body;
  std::string contentType = "text/html";
  std::string disposition;
  std::string downloadPath;  ///< of a file that is sent in place of the body
  std::string downloadName;
  std::string detail;  ///< of an unprocessable request
  std::function<void()> afterwards;
};

/// The base of every page and endpoint of the web server. A subclass overrides Handle, which builds the
/// response with the operations below and runs on a connection's thread. A resource handles one request at a
/// time, those with a login first; different ones run side by side.
///
/// A response is an HTML page in the common frame unless SetContentType or SetContent says otherwise. All
/// text is UTF-8; it leaves in the character set that the frame declares. Arguments named `html` are written
/// as they are, all other texts are escaped here. What Printf writes is escaped by the caller:
/// HTTP_EscapeHtml and HTTP_EscapeScript.
class TWFhttpresource {
 public:
  TWFhttpresource() = default;
  TWFhttpresource(const TWFhttpresource&) = delete;
  TWFhttpresource& operator=(const TWFhttpresource&) = delete;
  virtual ~TWFhttpresource();

  /// Enters the resource for paths like "/xml/info;/json/info" or, by their beginning, "/log*". Only accounts
  /// of `level` and above are let in. All of table 0 is searched before table 1, each in the order of
  /// registration. Before the server starts.
  void Register(std::string_view patterns, int level, int table);
  [[nodiscard]] int RequiredLevel() const { return level_; }
  /// Whether the resource sets, starts, stops or stores something for this request: then no page of another
  /// site can make a browser send it. What only shows derives from TWFhttpview. Any thread, outside the
  /// resource's lock.
  [[nodiscard]] virtual bool ChangesSomething(const TWFhttpRequest& request) const = 0;

  /// For the server and the event stream: handles the request and hands the response over. A request whose
  /// client has gone while others had their turn is not begun.
  [[nodiscard]] TWFhttpReply Invoke(const TWFhttpRequest& request);

  // The response.
  void Printf(const char* format, ...) __attribute__((format(printf, 2, 3)));
  void Write(std::string_view html);
  void WriteEscaped(std::string_view text);
  /// To be called before the first write. The response then has no HTML frame; with "xml" in the type it
  /// begins with the XML declaration.
  void SetContentType(std::string_view type, std::string_view disposition = {});
  /// These bytes are the whole response: a picture, an archive, a file of HTTP_LoadContent.
  void SetContent(std::string bytes);
  /// As SetContent, with a copy of the bytes.
  void SetBinary(std::string_view bytes) { SetContent(std::string(bytes)); }
  /// The server sends this file, to be saved under `name`.
  void SetDownloadFile(std::string_view path, std::string_view name);

  // The head of the HTML frame. Before the first write.
  void SetHead(std::string_view html) { head_ = html; }  ///< in place of the common one, from the DOCTYPE on
  void SetTitle(std::string_view title) { title_ = title; }
  void SetStyle(std::string_view css) { style_ = css; }
  void SetScript(std::string_view script) { script_ = script; }
  /// Every handler ends with it.
  void EndHtml();

  // Parts of a page. Glyphs are names of the icon font ("hdd"); empty: none.
  void Body(std::string_view id, std::string_view variant = {});
  void EndBody();
  /// A bar along the top, with a form on its right side that stays open for fields until EndNavbar.
  void Navbar(std::string_view title, std::string_view glyph = {}, std::string_view htmlFormAttributes = {});
  void EndNavbar();
  void Panel(std::string_view htmlTitle, std::string_view glyph = {});
  void EndPanel();
  void PanelTable(std::string_view htmlTitle, std::string_view glyph = {});
  void EndPanelTable();
  void TableRow(std::string_view htmlLabel, const char* format, ...) __attribute__((format(printf, 3, 4)));
  /// Kinds: "success", "danger" …
  void Alert(std::string_view kind, std::string_view title, std::string_view text);

  // JSON, or XML when the content type says so. Names are constants.
  /// "application/xml" for a path that contains "xml", else "application/json".
  void SetContentTypeByPath(const TWFhttpRequest& request);
  void BeginObject(std::string_view name);
  void BeginArray(std::string_view name);
  void EndNode();
  /// A format that begins with '#' gives a JSON value without quotes.
  void WriteValue(std::string_view name, const char* format, ...) __attribute__((format(printf, 3, 4)));
  void WriteText(std::string_view name, std::optional<std::string_view> text);  ///< none: "NULL"
  void WriteInt(std::string_view name, std::int64_t value);
  void WriteUInt(std::string_view name, std::uint64_t value);
  void WriteDouble(std::string_view name, double value);  ///< three decimals
  void WriteBool(std::string_view name, bool value);

  // For members of JSON that a handler writes by hand.
  /// What the operations above wrote last; the end of a node counts as that node.
  enum class Written { nothing, object, array, value };
  /// Ends the line inside a node, with a comma when the node holds a member or `kind` was written last.
  void WriteSeparator(Written kind);
  /// Notes whether the innermost node holds a member, so that the next one follows a comma.
  void MarkMember(bool on);

 protected:
  [[nodiscard]] virtual TWFhttpResult Handle(const TWFhttpRequest& request);

  /// What a handler returns for a request that it understood but can't carry out; the client reads why.
  [[nodiscard]] TWFhttpResult Unprocessable(std::string_view detail);
  /// Does the work once the response is sent. For what would keep the client from reading it, such as the end
  /// of the program.
  void AfterReply(std::function<void()> work) { reply_.afterwards = std::move(work); }

 private:
  struct Node {
    std::string name;
    bool isArray = false;
    bool hasMember = false;
  };

  [[nodiscard]] static std::string Format(const char* format, std::va_list arguments);
  /// The body, to append to. It already has its head.
  [[nodiscard]] std::string& Output();
  void Begin();
  void Reset();
  void BeginNode(std::string_view name, bool isArray);
  void BeginMember();
  void Indent(std::size_t depth);
  void WriteMember(std::string_view name, std::string_view text, bool isQuoted);

  int level_ = levelNone;

  TWFhttpTurns turns_;
  std::size_t lastSize_ = 0;  ///< of the latest response's body
  TWFhttpReply reply_;
  bool hasBegun_ = false;
  bool isHtml_ = true;
  bool isXml_ = false;
  std::string head_, title_, style_, script_;
  std::vector<Node> nodes_;  ///< open ones, innermost last
  Written lastWritten_ = Written::nothing;
};

/// The base of every resource that only shows something.
class TWFhttpview : public TWFhttpresource {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& /*request*/) const final { return false; }
};
