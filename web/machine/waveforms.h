#pragma once

#include "frameworklib/http/resource.h"

/// The editor's page, and what it asks for. With the values "V0" to "V223": "save" stores them under test,
/// "commit" installs them, "export" hands them back as a file. "file" stores the request's body under test.
/// "upload" gives that ink channel, and its heads, the stored waveform "name".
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

/// The values of "file", which lies in one of those two folders.
class TWF_HTTP_JSON_Waveform_Load : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
