#include "frameworklib/automation/canopen/cop_app.h"

CopApp::CopApp(int generation, const char** fileName) {
  for (const CopGeneration& known : {Cop4, Cop5, Cop6}) {
    if (known.number == generation) instance_.emplace(known).Init(fileName);
  }
}

void CopApp::cleanup() {
  Instance().Release();
  instance_.reset();
}

ICop& CopApp::Instance() {
  if (!instance_) throw CopLibException("bad api call (coplib no implementation instance)");
  return *instance_;
}
