#include "model/Load.h"

#include "framework/TypeTable.h"

extern Mox::ModuleTable* const moxModules[];

void moxLoadModel() {
  for (auto module = moxModules; *module; ++module) (*module)->load();
  Mox::MoxType::typeNodesAreComplete();
}
