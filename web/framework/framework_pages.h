#pragma once

#include "frameworklib/http/resource.h"

/// Writes a part of a page that lists the versions of the program and of the machine's devices.
void WriteVersionsPanel(TWFhttpresource& page);

/// The page "/" with the menu, and with the frame in which all other pages are opened.
class TWF_HTTP_HTML_Root : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The page "/info.html" with the versions of the program and of the machine's devices. The server first asks
/// TWF_HTTP_HTML_Printer_Info, which has the same path. So this page only shows in a program without that
/// resource.
class TWF_HTTP_HTML_MachineInfo : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The versions of the program and of the machine's devices as XML or JSON, for other programs.
class TWF_HTTP_XJ_DevicesVersions : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The page "/errors", which lists every error that the program knows, in the operator's language.
class TWF_HTTP_DUMP_RegisteredErrorsList : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
