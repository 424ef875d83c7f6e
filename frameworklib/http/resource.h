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

/// How a request has ended. The first group of results is what the handler of a resource returns. The numbers
/// of the results have no meaning.
enum class TWFhttpResult {
  declined = 0,      ///< the server asks the next resource that matches the path
  done = 1,          ///< the server sends the response
  unauthorised = 3,  ///< the server sends 401, and the browser asks for a name and password
  refused = 4,       ///< the server sends 401, and the browser does not ask
  /// The server sends 500 and ends the connection. A handler that throws an exception has the same result.
  failed = 5,
  unprocessable = 6,  ///< the server sends 422 with a reason; see TWFhttpresource::Unprocessable

  // Only TWFhttpresource::Invoke returns these two.
  crowded = 100,  ///< the server sends 503, as other replies leave too little memory for this one
  calledOff,      ///< the client has gone or the server is being closed, so the connection ends
};

/// An attribute that every HTML form needs, because the character set of the pages lacks many letters.
/// Without this attribute a browser sends a letter that is missing there as an HTML reference like "&#1046;".
inline constexpr const char* formCharset = "accept-charset=\"UTF-8\"";

/// What a resource has answered to one request.
struct TWFhttpReply {
  /// The reply's part of the memory that all replies together may take. Declared first, so that it is given
  /// back only after the body's memory is free.
  TWFhttpRoom::Share share;
  TWFhttpResult result = TWFhttpResult::declined;
  std::string body;
  std::string contentType = "text/html";
  std::string disposition;   ///< value of the header line "Content-Disposition"; empty for no such line
  std::string downloadPath;  ///< path of a file that is sent in place of the body; empty for none
  std::string downloadName;  ///< name under which the browser saves that file
  std::string detail;        ///< why the request was unprocessable
  std::function<void()> afterwards;  ///< is called once the reply is sent; may be empty
};

/// The base of every page and endpoint of the web server. A subclass overrides Handle, which answers one
/// request and builds the response with the functions below. Handle runs on the thread of the client's
/// connection. The thread "event stream" calls Handle too, because some texts that it sends to browsers come
/// from resources. A resource answers one request at a time, and requests with a login go first. Different
/// resources work side by side.
///
/// The response is an HTML page, unless SetContentType, SetContent or SetDownloadFile is called. Its head is
/// the one that most pages have in common, unless SetHead replaces it. All texts are given in UTF-8. An HTML
/// page is sent in Windows-1252, so its head has to declare that character set, or ISO-8859-1, which browsers
/// take for Windows-1252.
///
/// The functions escape titles, texts and values, so these can hold any characters. Arguments whose names
/// begin with `html` are written as they are. What goes through Printf and Write has to be escaped by the
/// caller, with HTTP_EscapeHtml or HTTP_EscapeScript. All other arguments, such as `id` and `glyph`, have to
/// be constants.
class TWFhttpresource {
 public:
  TWFhttpresource() = default;
  TWFhttpresource(const TWFhttpresource&) = delete;
  TWFhttpresource& operator=(const TWFhttpresource&) = delete;
  virtual ~TWFhttpresource();

  /// Makes the server pass requests for certain paths to this resource. `patterns` are paths like
  /// "/xml/info;/json/info". A pattern like "/log*" stands for all paths that begin so. Only accounts of
  /// `level` and above are let in. `table` is 0 or 1: the server searches all of table 0 first. So a resource
  /// in table 0 can answer a path in place of a resource in table 1. Within a table, the resource that was
  /// registered first is asked first. To be called before the server has its first connection.
  void Register(std::string_view patterns, int level, int table);
  [[nodiscard]] int RequiredLevel() const { return level_; }
  /// Returns true when the resource sets, starts, stops or stores something for this request. The server then
  /// refuses the request if a page of another site has caused it. A resource that only shows something
  /// derives from TWFhttpview, which always returns false here. Any thread may call, also while the resource
  /// handles another request.
  [[nodiscard]] virtual bool ChangesSomething(const TWFhttpRequest& request) const = 0;

  /// Waits for the request's turn, has Handle answer it, and returns the reply. The server and the event
  /// stream call this. Handle is not called when the client has gone during the wait, or when the server is
  /// being closed. When other replies leave too little memory, Handle is called only for a request that
  /// changes something. Such a request gets its reply even then, so that its client does not repeat the
  /// change.
  [[nodiscard]] TWFhttpReply Invoke(const TWFhttpRequest& request);

  // These functions write the response.

  /// Appends a text in the manner of printf. The caller escapes the values.
  void Printf(const char* format, ...) __attribute__((format(printf, 2, 3)));
  /// Appends HTML, or whatever the response consists of, as it is.
  void Write(std::string_view html);
  /// Appends a text so that an HTML page shows it unchanged.
  void WriteEscaped(std::string_view text);
  /// Sets the type of the response, such as "application/json". To be called before the first write. The
  /// response then gets no HTML head, and begins with the XML declaration if the type contains "xml".
  /// `disposition` tells the browser whether to show or save the response.
  void SetContentType(std::string_view type, std::string_view disposition = {});
  /// Makes `bytes` the whole response, such as a picture, an archive or a file of HTTP_LoadContent. No HTML
  /// head is put before them.
  void SetContent(std::string bytes);
  /// Does the same as SetContent, with a copy of the bytes.
  void SetBinary(std::string_view bytes) { SetContent(std::string(bytes)); }
  /// Makes the server send a file in place of a response. The browser saves the file under `name`.
  void SetDownloadFile(std::string_view path, std::string_view name);

  // These functions change the head of the HTML page, and are to be called before the first write.

  /// Replaces the common head. `html` begins with the DOCTYPE and ends before the title.
  void SetHead(std::string_view html) { head_ = html; }
  void SetTitle(std::string_view title) { title_ = title; }
  void SetStyle(std::string_view css) { style_ = css; }
  void SetScript(std::string_view script) { script_ = script; }

  /// Ends an HTML page. Does nothing for any other response.
  void EndHtml();

  // These functions write parts of an HTML page. `glyph` is the name of an icon in the icon font, such as
  // "hdd". Without a name there is no icon.

  /// Begins the visible part of the page. With the `variant` "fluid" it takes the full width of the window.
  void Body(std::string_view id, std::string_view variant = {});
  void EndBody();
  /// Begins a bar along the top of the page. On its right side the bar has a form, to which the caller can
  /// add fields until EndNavbar.
  void Navbar(std::string_view title, std::string_view glyph = {}, std::string_view htmlFormAttributes = {});
  void EndNavbar();
  /// Begins a frame with a title.
  void Panel(std::string_view htmlTitle, std::string_view glyph = {});
  void EndPanel();
  /// Begins a frame with a title, which holds a table of labels and values.
  void PanelTable(std::string_view htmlTitle, std::string_view glyph = {});
  void EndPanelTable();
  /// Writes one row of a table that PanelTable has begun. The value is formatted in the manner of printf, and
  /// then escaped.
  void TableRow(std::string_view htmlLabel, const char* format, ...) __attribute__((format(printf, 3, 4)));
  /// Writes a coloured message. `kind` gives its colour: "success", "warning" or "danger".
  void Alert(std::string_view kind, std::string_view title, std::string_view text);

  // These functions write JSON, or XML when the content type says so. A node is an object or an array. Every
  // name has to be a constant, because names are not escaped.

  /// Sets the content type "application/xml" if the request's path contains "xml", else "application/json".
  void SetContentTypeByPath(const TWFhttpRequest& request);
  /// Begins an object inside the node that is open, or the outermost one. JSON leaves out the name of the
  /// outermost node, and of each node in an array.
  void BeginObject(std::string_view name);
  /// Begins an array inside the node that is open, or the outermost one. JSON leaves out the name of the
  /// outermost node, and of each node in an array.
  void BeginArray(std::string_view name);
  /// Ends the node that was begun last.
  void EndNode();
  /// Writes a value that is formatted in the manner of printf. In JSON the value stands in quotes, unless the
  /// format begins with '#', which itself is not written.
  void WriteValue(std::string_view name, const char* format, ...) __attribute__((format(printf, 3, 4)));
  /// Writes a text, or "NULL" when there is none.
  void WriteText(std::string_view name, std::optional<std::string_view> text);
  void WriteInt(std::string_view name, std::int64_t value);
  void WriteUInt(std::string_view name, std::uint64_t value);
  /// Writes a number with three decimals, or "null" when it is infinite or NaN.
  void WriteDouble(std::string_view name, double value);
  void WriteBool(std::string_view name, bool value);

  // These functions are for handlers that write members of a JSON node by hand, with Write or Printf. No
  // handler of the program calls these functions, but tests do.

  /// What the functions for JSON and XML have written last. After the beginning or the end of a node this is
  /// the kind of that node.
  enum class Written { nothing, object, array, value };
  /// Begins a new line inside a node, for a member that the handler then writes. A comma comes first if the
  /// node already has a member. `nothing` is the right `kind` for every member. Any other kind also gives a
  /// comma if it is what was written last. This comma can then stand right behind the opening bracket of the
  /// node. Does nothing outside of a node, and in XML.
  void WriteSeparator(Written kind);
  /// Sets whether the innermost open node already has a member. If it has, a comma comes before the next
  /// member. To be called after a member that the handler has written by hand, because only the functions
  /// above, such as WriteValue, note their members by themselves.
  void MarkMember(bool on);

 protected:
  /// Answers a request, and returns how it has ended. This base declines every request.
  [[nodiscard]] virtual TWFhttpResult Handle(const TWFhttpRequest& request);

  /// Notes why a request can't be carried out, and returns the result with which the handler has to end. The
  /// client gets to read `detail`.
  [[nodiscard]] TWFhttpResult Unprocessable(std::string_view detail);
  /// Notes `work` that the server does once the response is sent. This is for work that would keep the client
  /// from reading the response, such as the end of the program.
  void AfterReply(std::function<void()> work) { reply_.afterwards = std::move(work); }

 private:
  /// An object or array that is still open.
  struct Node {
    std::string name;
    bool isArray = false;
    bool hasMember = false;  ///< a comma has to come before the next member
  };

  /// Returns a text that is formatted in the manner of printf.
  [[nodiscard]] static std::string Format(const char* format, std::va_list arguments);
  /// Returns the body of the response, so that the caller can append to it. The first call also writes what
  /// the response begins with.
  [[nodiscard]] std::string& Output();
  /// Writes what the response begins with: the head of an HTML page, or the XML declaration.
  void Begin();
  /// Drops what the last request has left in this object, except for its reply, which Invoke has already
  /// taken out.
  void Reset();
  /// Begins an object or array inside the node that is open, or the outermost one.
  void BeginNode(std::string_view name, bool isArray);
  /// Begins a new line for the next member of the innermost open node.
  void BeginMember();
  /// Writes the blanks at the beginning of a line that lies `depth` nodes deep.
  void Indent(std::size_t depth);
  /// Writes a value with its name. With `isQuoted`, the value stands in quotes in JSON. Does nothing outside
  /// of a node.
  void WriteMember(std::string_view name, std::string_view text, bool isQuoted);

  int level_ = levelNone;

  TWFhttpTurns turns_;
  /// The size of the last response's body, in bytes. The next one will probably be as large.
  std::size_t lastSize_ = 0;
  TWFhttpReply reply_;     ///< the reply to the present request
  bool hasBegun_ = false;  ///< the beginning of the response is written
  bool isHtml_ = true;
  bool isXml_ = false;
  std::string head_, title_, style_, script_;
  std::vector<Node> nodes_;                 ///< the open nodes, with the innermost last
  Written lastWritten_ = Written::nothing;  ///< what was written last; only WriteSeparator asks for it
};

/// The base of every resource that only shows something, so that all its requests are harmless.
class TWFhttpview : public TWFhttpresource {
 public:
  [[nodiscard]] bool ChangesSomething(const TWFhttpRequest& /*request*/) const final { return false; }
};
