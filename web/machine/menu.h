#pragma once

#include "frameworklib/http/resource.h"

/// The menu with links to all web pages that this machine has. A link opens its page in the frame
/// "formframe", beside the menu.
class TWF_HTTP_HTML_MainMenu : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
