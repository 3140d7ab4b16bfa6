// Every type of the model, and wrappers of made-up values and objects of any type.
#pragma once

#include <map>

#include "PortVlanPam.h"
#include "model/Load.h"
#include "reflection/testing/Requests.h"

namespace Mox {

// Collects the tables that the modules list, up to the null that ends `moxModules`, and then the
// tables nested in their attributes.
inline std::vector<TypeTable*> allTypes() {
  std::vector<TypeTable*> types;
  for (auto module = moxModules; *module; ++module) {
    for (auto const& block : (*module)->namespaces) {
      types.insert(types.end(), block.types.begin(), block.types.end());
    }
  }
  // The loop goes by index because it appends to the vector that it reads, which could invalidate
  // iterators. It also reaches the appended tables, so types nested in nested types are found.
  for (size_t i = 0; i < types.size(); ++i) {
    for (AttrTable const& attribute : types[i]->attributes) {
      if (attribute.nested) types.push_back(attribute.nested);
    }
  }
  return types;
}

/** Makes a value or a new object of a type, without a wrapper's help. Each type has two samples, 0
 *  and 1, which differ if its values or its keys can. */
inline AnyValue sampleValue(MoxType const* type, int n);

// Calls `sampleValue` for each parameter, which may come back here for that type's own arguments.
// The recursion ends at types that are not built from arguments.
inline std::vector<AnyValue> sampleValues(ArgumentTables parameters, int n) {
  std::vector<AnyValue> values;
  for (auto const& parameter : parameters) values.push_back(sampleValue(parameter.type(), n));
  return values;
}

inline std::vector<Value> viewsOf(std::vector<AnyValue> const& values) {
  return {values.begin(), values.end()};
}

// The last line serves whatever type is not named above it, so a further type without a table
// constructor or value operations needs a branch of its own. `n` reaches the port name alone: 0
// gives Ethernet0, 1 gives Ethernet1.
inline ObjectPtr handWrittenSample(MoxType const* type, int n) {
  using Bridging::IgmpSnooping::DefaultVlanSm;
  Kivu::IntfId const port(format("Ethernet%d", n));
  if (type == Kivu::Pam::_fwkType()) return make<Kivu::MemoryPam>();
  if (type == Kivu::Pkt::_fwkType()) return make<Kivu::Pkt>(std::string(60, 'x').data(), 60);
  if (type == DefaultVlanSm::_fwkType()) {
    return make<DefaultVlanSm>(make<Bridging::Config>("bridging"), nullptr);
  }
  if (type == DefaultVlanSm::SwitchIntfSm::_fwkType()) {
    return make<DefaultVlanSm::SwitchIntfSm>(make<Bridging::SwitchIntfConfig>(port), nullptr);
  }
  return make<Kivu::PortVlanMultiplexer>(port, nullptr);
}

inline AnyValue sampleValue(MoxType const* type, int n) {
  // Looked up by type name, with one text for each `n`. The second `String8` text contains an
  // escaped quote, so parsing meets an escape as well.
  static std::map<std::string_view, std::array<char const*, 2>> const texts = {
      {"bool", {"false", "true"}},
      {"double", {"0.5", "-1e+300"}},
      {"String8", {"'Vlan7Ethernet1'", "'Vlan8it\\'s'"}},
      {"Name", {"first", "second"}},
      {"IntfId", {"Ethernet0", "Ethernet1"}},
      {"IpAddr", {"239.0.0.1", "239.0.0.2"}},
      {"EthAddr", {"01:00:5e:00:00:01", "01:00:5e:00:00:02"}},
  };
  TypeTable const* const table = type->table();
  // Such a type is built from samples of its arguments, all made with the same `n`. The temporary
  // vectors live until `construct` has returned.
  if (table && table->construct)
    return table->construct(viewsOf(sampleValues(table->arguments, n)));
  // Without value operations there is no text to parse, so the type is taken to be an object.
  if (!type->valueOps()) return AnyValue::of(handWrittenSample(type, n));
  auto const known = texts.find(type->name().view());
  // An enumeration needs at least two constants here, one for each `n`. A type that is neither in
  // a table nor in `texts` must be able to read "7" and "8".
  String8 const text = table                  ? table->constants[n].name
                       : known != texts.end() ? known->second[n]
                                              : format("%d", 7 + n);
  String8::IteratorConst it(text, 0);
  return type->valueOps()->fromText(it, {text, static_cast<int32_t>(text.length())});
}

// Objects and plain values enter the type by different functions: an object is passed as its
// pointer, a value by its address.
inline Wrapper wrapped(MoxType const* type, Value value, bool isConst = false) {
  if (value.is<ObjectPtr>()) return type->genericIf_(value.object(), isConst);
  return type->genericIf(value.ptr(), isConst);
}

// The sample is a temporary that lives until `wrapped` returns.
inline Wrapper sample(MoxType const* type, int n) {
  return wrapped(type, sampleValue(type, n));
}

// The wrappers are in the order of the parameters, so they can serve as an argument list.
inline std::vector<Wrapper> samples(ArgumentTables parameters, int n) {
  std::vector<Wrapper> wrappers;
  for (auto const& parameter : parameters) wrappers.push_back(sample(parameter.type(), n));
  return wrappers;
}

}  // namespace Mox
