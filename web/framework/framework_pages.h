#pragma once

#include "frameworklib/http/resource.h"

/// The versions of the program and the machine's devices, as a part of a page.
void WriteVersionsPanel(TWFhttpresource& page);

/// The frame in which a browser opens all other pages.
class TWF_HTTP_HTML_Root : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The versions of the program and the machine's devices, as a page.
class TWF_HTTP_HTML_MachineInfo : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The versions of the program and the machine's devices, for other programs.
class TWF_HTTP_XJ_DevicesVersions : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// Every error that the program knows, in the operator's language.
class TWF_HTTP_DUMP_RegisteredErrorsList : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
