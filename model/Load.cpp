/*
 * Runs each listed module's load, then declares the type nodes complete.
 */
#include "model/Load.h"

void moxLoadModel() {
  for (auto module = moxModules; *module; ++module) (*module)->load();
  Mox::MoxType::typeNodesAreComplete();
}
