#pragma once

#include "frameworklib/http/resource.h"

/// The page "/wfedit", on which a developer edits waveforms. A waveform is a table of 224 values, which gives
/// the pulses that drive a head for one ink. An installed waveform can be chosen for the ink channels, while
/// one under test is kept in a folder of its own. The page's buttons send their requests to this resource
/// too. The comment of `Handle` in waveforms.cpp lists the arguments of these requests.
class TWF_HTTP_HTML_Waveform_Editor : public TWFhttpresource {
 public:
  bool ChangesSomething(const TWFhttpRequest& request) const override;

 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The names of all installed waveforms, and of all waveforms under test, as JSON.
class TWF_HTTP_JSON_Waveform_List : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};

/// The values of one waveform as JSON, each multiplied by ten. The argument "file" is the path of the
/// waveform's file.
class TWF_HTTP_JSON_Waveform_Load : public TWFhttpview {
 protected:
  TWFhttpResult Handle(const TWFhttpRequest& request) override;
};
