// Gives the number by which the module test recognises this library; C linkage keeps the name as
// the test looks it up.
extern "C" int probe_answer() {
  return 42;
}
