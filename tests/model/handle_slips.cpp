// Only ever given to the compiler, with one of these slips at a time: see CMakeLists.txt.

#include "model/parameters.h"

int Read() {
#if defined(MISSPELT_NAME)
  return Parm("Motion.Carriage.JogSped").GetInt();
#elif defined(UNUSED_ID)
  return Parm(933).GetInt();
#elif defined(MISSING_ROW)
  return Parm("HeadsLayout.Color%dRow%d.Port", 0).GetInt();
#elif defined(NO_ID)
  return ParmId("Motion.Wiper.ToEndSpeed");
#else
  return Parm("Motion.Carriage.JogSpeed").GetInt() + Parm(932).GetInt() +
         Parm("HeadsLayout.Color%dRow%d.Port", 0, 0).GetInt() + ParmId("Motion.Wiper.EndPos");
#endif
}
