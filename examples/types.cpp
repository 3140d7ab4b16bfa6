// Types by name: every type and attribute is registered when the library is loaded.

#include <iostream>

#include "framework/types/MoxType.h"

int main() {
  auto const* const type = Mox::MoxType::typeNode("Bridging::IgmpSnooping::VlanConfig");
  std::cout << "Attributes of " << type->fullName() << ":\n";
  for (Mox::MoxType::AttributeQueue::IteratorConst it(type->attributeQ()); it.entry; it.advance()) {
    std::cout << "  " << it.ptr()->id() << ' ' << it.ptr()->name() << ": "
              << it.ptr()->valueType()->fullName() << '\n';
  }
}
