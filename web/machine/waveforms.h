#pragma once

#include "frameworklib/http/resource.h"

/// The waveform editor's page, and the requests that it makes. With the values "V0" to "V223": "save" stores
/// them as a waveform under test, "commit" installs them, "export" hands them back as a file. "file" stores
/// the request's body as a waveform under test. "upload" gives the ink channel of that number, and its heads,
/// the stored waveform "name".
class TWF_HTTP_HTML_Waveform_Editor : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The names of the installed waveforms, and of those under test.
class TWF_HTTP_JSON_Waveform_List : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The values of the waveform "file", which is installed or under test.
class TWF_HTTP_JSON_Waveform_Load : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
