#pragma once

#include "frameworklib/http/resource.h"

/// The links to all pages of this machine. They open in the frame "formframe".
class TWF_HTTP_HTML_MainMenu : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
