/*
 * Tests what a Page writes: JSON and XML nodes, coded values and the common HTML frame. Reply runs
 * a handler through Invoke with an empty request, so no server or connection takes part, and the
 * tests compare the body that comes back. The same calls give JSON or XML depending on the content
 * type, which the handlers set first. The last test invokes one page twice, to show that a failed
 * run leaves nothing behind.
 */
#include "frameworklib/http/resource.h"

#include <gmock/gmock.h>

#include <limits>
#include <stdexcept>

#include "frameworklib/http/web.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

/// What a page answers that does this.
TWFhttpReply Reply(const std::function<void(Page&)>& write) {
  Page page("/", 0, 0, [&](Page& self, const TWFhttpRequest&) {
    write(self);
    // Called whatever the content type is; the JSON and XML bodies below end without any trace of
    // it.
    self.EndHtml();
    return TWFhttpResult::done;
  });
  return page.Invoke({});
}

}  // namespace

TEST(WebResource, WritesJson) {
  const TWFhttpReply reply = Reply([](Page& page) {
    page.SetContentType("application/json");
    // The outermost object has no place for a name in JSON, so this one does not appear.
    page.BeginObject("ignored");
    page.WriteInt("a", 1);
    page.BeginArray("b");
    page.WriteText("", "x");
    page.BeginObject("");
    // The # at the front of the format leaves out the quotation marks, so 0.5 is written as a
    // number.
    page.WriteValue("f", "#%.1f", 0.5);
    page.EndNode();
    page.EndNode();
    page.BeginObject("o");
    page.WriteDouble("d", 1.0 / 3);
    // JSON has no infinity, so null stands in its place. The third above is written with three
    // decimals.
    page.WriteDouble("i", std::numeric_limits<double>::infinity());
    page.WriteBool("t", true);
    page.WriteUInt("u", 4'000'000'000);
    page.EndNode();
    // An absent text becomes the string "NULL", in quotation marks, and not the JSON null.
    page.WriteText("none", std::nullopt);
    page.EndNode();
  });
  EXPECT_EQ(reply.contentType, "application/json");
  EXPECT_EQ(
      reply.body,
      "{\r\n\r\n  \"a\": 1,\r\n  \"b\": [\r\n    \"x\",\r\n    {\r\n      \"f\": 0.5\r\n    }\r\n  ],\r\n"
      "  \"o\" : {\r\n    \"d\": 0.333,\r\n    \"i\": null,\r\n    \"t\": true,\r\n    \"u\": 4000000000\r\n"
      "  },\r\n  \"none\": \"NULL\"\r\n}");
}

TEST(WebResource, TakesMembersThatAreWrittenByHand) {
  using Written = Page::Written;
  const TWFhttpReply reply = Reply([](Page& page) {
    page.SetContentType("application/json");
    page.WriteSeparator(Written::nothing);  // outside a node neither does anything
    page.MarkMember(true);
    page.BeginArray("");
    for (const char* member : {"1", "2"}) {
      page.WriteSeparator(Written::value);
      page.Write(member);
      // Write puts out bare text, so the page has to be told that a member now stands there; the
      // next separator then begins with a comma.
      page.MarkMember(true);
    }
    page.WriteInt("", 3);
    // Does not take back the 3 written before it: the 4 still gets its comma.
    page.MarkMember(false);
    page.WriteSeparator(Written::value);
    page.Write("4");
    // Adds a line break without a comma here, and EndNode adds another, which makes the two before
    // the bracket.
    page.WriteSeparator(Written::object);
    page.EndNode();
  });
  EXPECT_EQ(reply.body, "[\r\n\r\n1,\r\n2,\r\n  3,\r\n4\r\n\r\n]");
}

TEST(WebResource, WritesXml) {
  const TWFhttpReply reply = Reply([](Page& page) {
    page.SetContentType("application/xml");
    page.BeginArray("Devices");
    page.WriteText("Device", "a<b>'&");
    page.EndNode();
  });
  EXPECT_EQ(reply.body,
            "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n"
            "<Devices>\r\n  <Device>a&lt;b&gt;&apos;&amp;</Device>\r\n</Devices>\r\n");
}

TEST(WebResource, EscapesValuesAsPeersDecodeThem) {
  // A quotation mark becomes an entity and a backslash is doubled, while control characters and ~
  // become 0X with two digits. Letters take their code in Windows-1252, so the euro sign gives 80;
  // a letter outside that set is written as its UTF-8 bytes, D0 and 96. At most 1023 characters
  // are written, and a code is never cut: after 1020 letters the four characters of 0X7E no longer
  // fit, and the text ends there.
  const struct {
    std::string text, written;
  } cases[] = {
      {"a\"b\\c", "a&quot;b\\\\c"},
      {"\t~", "0X090X7E"},
      {"\u00e9\u20ac", "0XE90X80"},
      {"<&'>", "<&'>"},
      {"\u0416", "0XD00X96"},
      {std::string(2000, 'a'), std::string(1023, 'a')},
      {'~' + std::string(2000, 'a') + '~', "0X7E" + std::string(1019, 'a')},
      {std::string(1020, 'a') + "~a", std::string(1020, 'a')},
      {std::string(300, '\n'),
       [] {
         // 255 codes of four characters make 1020; one more would need 1024.
         std::string whole;
         for (int i = 0; i < 255; ++i) whole += "0X0A";
         return whole;
       }()},
  };
  for (const auto& [text, written] : cases) {
    const TWFhttpReply reply = Reply([&](Page& page) {
      page.SetContentType("application/json");
      page.BeginArray("");
      page.WriteValue("", "%s", text.c_str());
      page.EndNode();
    });
    EXPECT_EQ(reply.body, "[\r\n\r\n  \"" + written + "\"\r\n]");
  }
}

TEST(WebResource, PagesHaveTheCommonFrameAndCharacterSet) {
  const TWFhttpReply reply = Reply([](Page& page) {
    // Title, style and script go into the head, so they are set before Body begins the visible
    // part. The title is escaped, while style and script are written as they are.
    page.SetTitle("A & B");
    page.SetStyle("td {}");
    page.SetScript("f();");
    page.Body("root", "fluid");
    page.Navbar("T", "hdd");
    page.EndNavbar();
    page.PanelTable("P");
    // In HTML the first letter is sent as the single byte E9, and the second, which has no such
    // byte, as the numeric reference 1046.
    page.TableRow("L", "%s", "<\u00e9\u0416>");
    page.EndPanelTable();
    page.Alert("danger", "No!", "a<b");
    // However long the output is, the closing tags must still follow it.
    page.Printf("%s", std::string(100'000, 'x').c_str());
    page.EndBody();
  });
  EXPECT_EQ(reply.contentType, "text/html");
  EXPECT_THAT(reply.body, StartsWith("<!DOCTYPE HTML>\r\n<html><head>\r\n"));
  EXPECT_THAT(reply.body,
              HasSubstr("</script>\r\n\r\n<title>A &amp; B</title>\r\n<style>\r\ntd {}\r\n</style>\r\n"
                        "<script>\r\nf();\r\n</script>\r\n</head>\r\n<body>\r\n"
                        "<div id=\"root\" class=\"container-fluid\">\r\n"));
  EXPECT_THAT(reply.body, HasSubstr("<td class=\"text-left\">&lt;\xe9&#1046;&gt;</td>"));
  EXPECT_THAT(reply.body,
              HasSubstr("<div class=\"alert alert-danger\"><strong>No!</strong> a&lt;b</div>\r\n"));
  EXPECT_THAT(reply.body, EndsWith("x</div>\r\n</body>\r\n</html>\r\n"));
}

TEST(WebResource, KeepsNothingForTheNextRequest) {
  int requests = 0;
  Page page("/", 0, 0, [&](Page& self, const TWFhttpRequest&) -> TWFhttpResult {
    // The first run fails halfway, with a title, a type, a disposition and an open array already
    // set; the second sets nothing itself.
    if (++requests > 1) {
      self.EndHtml();
      return TWFhttpResult::done;
    }
    self.SetTitle("secret");
    self.SetContentType("application/xml", "secret");
    self.BeginArray("secret");
    throw std::runtime_error("secret");
  });
  // Invoke turns the exception into a result, so it does not reach the caller.
  EXPECT_EQ(page.Invoke({}).result, TWFhttpResult::failed);
  const TWFhttpReply second = page.Invoke({});
  EXPECT_EQ(second.result, TWFhttpResult::done);
  // The disposition must be empty again; joined to the type, it would show at the end.
  EXPECT_EQ(second.contentType + second.disposition, "text/html");
  EXPECT_THAT(second.body, testing::Not(HasSubstr("secret")));
  EXPECT_THAT(second.body, EndsWith("</head>\r\n</html>\r\n"));
}
