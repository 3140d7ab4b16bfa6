// Every request to every attribute of every type: each op, const or not, with a missing, a fitting
// and a wrong index and operand. What must come of it is written here by the kind of the attribute.
// The tables serve to prepare a subject and to look at it.

#include <set>

#include "reflection/testing/Samples.h"

namespace Mox {
namespace {

// The three states of an index or operand. They are combined freely, so that the tests also show
// which of two errors wins.
enum Given { missing, fitting, wrong };

struct Request {
  int32_t op;
  bool isConst;
  Given index;
  Given operand;
};

std::vector<Request> allRequests() {
  std::vector<Request> requests;
  // Ops from 128 up count as modifying in expectedError, so 127 and 128 stand on either side of
  // that border. With 11 ops, 2 constnesses and 3 states for both index and operand, there are 11
  // * 2 * 3 * 3 = 198 requests for an attribute.
  for (int32_t const op : {-1, 0, 1, 2, 3, 4, 100, 127, 128, 129, 130}) {
    for (bool const isConst : {false, true}) {
      for (Given const index : {missing, fitting, wrong}) {
        for (Given const operand : {missing, fitting, wrong}) {
          requests.push_back({op, isConst, index, operand});
        }
      }
    }
  }
  return requests;
}

/** Gives a byte, or a wider number where a byte is wanted. Both would be easy to convert. */
Wrapper wrongValue(TypeGetter wanted = nullptr) {
  return wanted && wanted() == typeOf<uint8_t>() ? wrap(uint16_t{7}) : wrap(uint8_t{7});
}
// The error names the type that was given, not the one that was wanted.
std::string wrongType(TypeGetter wanted = nullptr) {
  return std::string("type ") + wrongValue(wanted)->type()->name().charPtr();
}
constexpr char noList[] = "type Mox::GenericIf::List_";

bool isOneOf(char const* name, std::set<std::string_view> const& names) {
  return names.contains(name);
}

// The errors. An empty text stands for none.

std::string errorOfValue(Given given, std::string const& name, TypeGetter type) {
  // A missing value is reported under the name of what is missing, a wrong one under its own type.
  return given == missing ? "type " + name : given == wrong ? wrongType(type) : "";
}
std::string errorOfReference(Given given) {
  // A missing reference is no error, because it clears the attribute.
  return given == wrong ? wrongType() : "";
}
std::string errorOfList(Given given) {
  return given == fitting ? "" : noList;
}

// States the order of the checks independently of the implementation: constness, then what the
// kind allows, then index before operand. An empty result means that the request must succeed.
std::string expectedError(AttrTable const& a, Request const& r) {
  // This hides later errors: op 129 on a const instance gives this text even if the index is wrong
  // too.
  if (r.isConst && r.op >= 128) return "constInstance attempting to modify a const instance";
  std::string const name = a.name;
  std::string const badIndex = "badIndex " + name;
  std::string const notSupported = "opNotSupported " + name + " " + std::to_string(r.op);
  bool const isKeyed = r.op == Op::get || r.op == Op::contains || r.op == Op::del;
  switch (a.kind) {
    // The arguments of a function are in the index, so the operand has no influence on the
    // outcome.
    case AttrKind::function: return r.op == Op::get ? errorOfList(r.index) : notSupported;
    case AttrKind::childMap:
      if (isKeyed) {
        // The error for the key normally uses the table's elementKey; for group the expected name
        // is written out here.
        return errorOfValue(r.index, name == "group" ? "group_Addr" : a.elementKey, a.keyType);
      }
      // The new child's key is among its arguments, so even a fitting index is refused, and before
      // the operand is looked at.
      if (r.op == Op::set) return r.index != missing ? badIndex : errorOfList(r.operand);
      return r.op == Op::count || r.op == Op::version ? "" : notSupported;
    case AttrKind::valueMap:
    case AttrKind::referenceMap:
      // A set that has both a wrong index and a wrong operand must report the index, so the
      // operand matters only once the index fits.
      if (isKeyed || (r.op == Op::set && r.index != fitting)) {
        return errorOfValue(r.index, "mox_index", a.keyType);
      }
      if (r.op != Op::set) return r.op == Op::count || r.op == Op::version ? "" : notSupported;
      return a.kind == AttrKind::valueMap ? errorOfValue(r.operand, name, a.valueType)
                                          : errorOfReference(r.operand);
    default: break;
  }
  // The remaining kinds hold a single thing. An index is an error for them even with an op that
  // they do not support.
  if (r.index != missing) return badIndex;
  if (r.op == Op::get) return "";
  switch (a.kind) {
    case AttrKind::value:
    case AttrKind::alias:
    case AttrKind::part:
      return r.op == Op::set ? errorOfValue(r.operand, name, a.valueType) : notSupported;
    case AttrKind::reference: return r.op == Op::set ? errorOfReference(r.operand) : notSupported;
    case AttrKind::child:
      return r.op == Op::set ? errorOfList(r.operand) : r.op == Op::del ? "" : notSupported;
    default: return notSupported;
  }
}

/** A sample of a type whose children exist, and whose collections hold one member, of key 0. */
class Subject {
 public:
  Subject(TypeTable& type, bool isConst)
      : type_(type), wrapper_(wrapped(type.fwkType(), sampleValue(type.fwkType(), 0), isConst)) {
    // Children are created from the sample arguments numbered 0, and other collections get sample
    // value 0 under key 0. Trial relies on that member as the one to find, replace or delete.
    for (AttrTable const* const a : attributesOf(type)) {
      if (a->ownsObjects()) {
        a->create(instance(), viewsOf(sampleValues(a->arguments, 0)));
      } else if (a->isCollection()) {
        a->set(instance(), sampleValue(a->keyType(), 0), sampleValue(a->valueType(), 0));
      }
    }
  }
  /** Some children keep their parent alive. */
  ~Subject() {
    // The iterator is taken anew after each deletion, so that none is used on a collection that
    // has changed under it.
    for (AttrTable const& a : type_.attributes) {
      if (!a.isCollection()) continue;
      while (auto const it = a.collection(instance()).begin()) a.del(instance(), it.entry().key());
    }
  }

  /** Also those of the type's base. */
  static std::vector<AttrTable const*> attributesOf(TypeTable& type) {
    // The type's own rows come before those of its bases, and rows with id 0 are left out, as they
    // cannot be requested by id.
    std::vector<AttrTable const*> attributes;
    for (MoxType const* t = type.fwkType(); t && t->table(); t = t->base()) {
      for (AttrTable const& a : t->table()->attributes) {
        if (a.id != 0) attributes.push_back(&a);
      }
    }
    return attributes;
  }

  Wrapper const& wrapper() const { return wrapper_; }
  Instance instance() const {
    // A type with value operations has no object to unwrap, so its held value serves as the
    // instance.
    return type_.valueOps ? Instance(wrapper_->heldValue()) : *unwrap<PtrInterface>(wrapper_);
  }
  Ptr<Entity> entity() const {
    return type_.kind == TypeKind::entity ? unwrap<Entity>(wrapper_) : nullptr;
  }
  // Types that are not entities have no counter and give 0, so comparisons of before and after
  // hold for them too.
  uint32_t accesses() const {
    Ptr<Entity> const counted = entity();
    return counted ? counted->accessCounter() : 0;
  }
  uint32_t writes() const {
    Ptr<Entity> const counted = entity();
    return counted ? counted->writeCounter() : 0;
  }

  /** A text of everything that can be read. */
  std::string content() const {
    // Two such texts are compared to detect a change. Functions are skipped because they hold
    // nothing that could be read.
    std::string text;
    for (AttrTable const* const a : attributesOf(type_)) {
      if (a->kind == AttrKind::function) continue;
      text += std::string("\n") + a->name + " ";
      if (!a->isCollection()) {
        text += a->get(instance()).text().view();
        continue;
      }
      for (auto it = a->collection(instance()).begin(); it; it.advance()) {
        text += (it.entry().key().text() + ": " + it.entry().value().text() + ", ").view();
      }
    }
    return text;
  }

 private:
  TypeTable& type_;
  Wrapper const wrapper_;
};

/** One request, and the checks of its outcome. */
class Trial {
 public:
  // The order matters: old_ is read with key_, a fitting index is made from key_, and newOperand
  // compares with old_.
  Trial(Subject const& subject, AttrTable const& attribute, Request const& request)
      : subject_(subject), a_(attribute), r_(request) {
    if (a_.isCollection()) key_ = sampleValue(a_.keyType(), 0);
    if (a_.kind != AttrKind::function) old_ = a_.get(subject.instance(), key_);
    if (r_.index != missing) index_ = r_.index == wrong ? wrongValue(a_.keyType) : fittingIndex();
    if (r_.operand == missing) return;
    operand_ = r_.operand == wrong ? wrongValue(a_.valueType) : newOperand();
  }

  void mustBeRefused(std::string const& error) {
    // The counter must stand still, which shows that the request was refused before the entity was
    // accessed.
    uint32_t const accesses = subject_.accesses();
    EXPECT_REFUSED(run(), error);
    EXPECT_EQ(subject_.accesses(), accesses);
  }

  void mustSucceed() {
    // The client must listen before the request runs, or it would miss the announcement.
    auto const client = RecordingClient::of(subject_.wrapper());
    std::string const content = subject_.content();
    // Taken after content(), whose own reads would otherwise be counted as accesses of the
    // request.
    uint32_t const accesses = subject_.accesses();
    Wrapper const result = run();
    // This must precede checkResult, which may read the attribute again, although the difference
    // itself is computed here first.
    checkAccesses(subject_.accesses() - accesses);
    checkResult(result);
    if (a_.kind == AttrKind::function) return;
    // The content must change exactly when expected, and listeners must hear one announcement for
    // a change and nothing otherwise.
    bool const hasChanged = subject_.content() != content;
    EXPECT_EQ(hasChanged, mustChange());
    EXPECT_EQ(client->heard(), hasChanged ? announcement() : Changes());
  }

 private:
  Wrapper run() const {
    return subject_.wrapper()->attributeOp(Op(a_.id, r_.op), index_, operand_);
  }

  Wrapper fittingIndex() const {
    if (a_.kind == AttrKind::function) return listOf(samples(a_.arguments, 1));
    // A single attribute has no key, so any wrapper will do here: expectedError says that an index
    // is refused for it.
    return key_ ? wrapped(a_.keyType(), key_) : wrap(true);
  }

  /** Gives what the attribute does not hold yet. */
  Wrapper newOperand() const {
    // Arguments numbered 1 give a child under a new key, beside the one that Subject made with key
    // 0.
    if (a_.ownsObjects() || a_.kind == AttrKind::function) return listOf(samples(a_.arguments, 1));
    // If the attribute holds sample 0, sample 1 is offered; if it holds anything else, sample 0
    // is. Either way a set must show in the content.
    return sample(a_.valueType(), sampleValue(a_.valueType(), 0) == old_ ? 1 : 0);
  }

  bool mustChange() const {
    if (r_.op != Op::set) return r_.op == Op::del;
    // A child without arguments is there already, and a reference that is cleared may be none.
    if (a_.kind == AttrKind::child) return a_.arguments.size() != 0;
    // A value always has an operand here, as a missing one is refused. For a reference, null over
    // null is the case that changes nothing.
    return operand_ || old_.object();
  }

  Changes announcement() const {
    auto const entity = subject_.entity();
    // Without listeners on the type nothing is heard, and a change through an alias is not
    // expected under the alias's name.
    if (!entity || !tableOf(*entity)->listeners || a_.kind == AttrKind::alias) return {};
    if (!a_.isCollection()) return {a_.name};
    // The flag doubles as the sample number: a created child is announced with key 1, while other
    // changes concern the member of key 0.
    bool const isNewKey = a_.kind == AttrKind::childMap && r_.op == Op::set;
    return {a_.name + ("[" + textOf(sample(a_.keyType(), isNewKey)) + "]")};
  }

  void checkAccesses(uint32_t accesses) const {
    // Modifying ops and functions may access the entity as often as they need, so their count is
    // not checked.
    if (!subject_.entity() || r_.op >= 128 || a_.kind == AttrKind::function) return;
    // A plain get counts as one access, but one of a constant counts as none. Computed attributes
    // are left open, since their getters may read several others.
    if (r_.op != Op::get || a_.kind == AttrKind::constant) {
      EXPECT_EQ(accesses, 0u);
    } else if (a_.kind != AttrKind::computed) {
      EXPECT_EQ(accesses, 1u);
    }
  }

  void checkResult(Wrapper const& result) const {
    if (a_.kind == AttrKind::function) {
      bool const givesBool = a_.valueType() == typeOf<bool>();
      return givesBool ? mustBe(result, Value::of(false)) : mustBe(result, {});
    }
    switch (r_.op) {
      // Subject puts exactly one member into a collection, and a count is no change, so the answer
      // is 1.
      case Op::count: return mustBe(result, Value::of(1u));
      case Op::version: return mustBe(result, Value::of(collection().version()));
      case Op::contains: return mustBe(result, Value::of(true));
      case Op::get: return mustBe(result, old_);
      case Op::del:
        // With the one member deleted the collection is empty; for a single child the attribute
        // now reads null. The result must still be what was there before.
        EXPECT_TRUE(key_ ? collection().count() == 0 : !now().object());
        return mustBe(result, old_);
    }
    // Creation returns the new child, which must be the one now found under key 1, or in the
    // attribute itself if there is no key.
    if (a_.ownsObjects()) {
      EXPECT_TRUE(result);
      return mustBe(result, now(key_ ? sampleValue(a_.keyType(), 1) : AnyValue()));
    }
    // A plain set returns nothing, so its effect is checked by reading the attribute back and
    // comparing it with the operand.
    mustBe(result, {});
    mustBe(operand_, now(key_));
  }

  void mustBe(Wrapper const& wrapper, Value expected) const {
    // An empty value and a null object both have to arrive as a null wrapper, not as a wrapper
    // around nothing.
    if (!expected || (expected.is<ObjectPtr>() && !expected.object())) {
      EXPECT_EQ(wrapper, nullptr);
      return;
    }
    ASSERT_TRUE(wrapper);
    bool const isObject = expected.is<ObjectPtr>();
    EXPECT_EQ(wrapper->type(), isObject ? expected.object()->fwkType() : expected.type());
    EXPECT_EQ(wrapper->strRep(), expected.text());
    // These single attributes give a const object even from a wrapper that is not const.
    bool const isAlwaysConst = isOneOf(a_.name, {"bridgingConfig", "switchIntfConfig"}) && !key_;
    EXPECT_EQ(wrapper->isConst(), r_.isConst || isAlwaysConst);
  }

  AnyValue now(Value key = {}) const { return a_.get(subject_.instance(), key); }
  AnyCollection collection() const { return a_.collection(subject_.instance()); }

  Subject const& subject_;
  AttrTable const& a_;
  Request const r_;
  AnyValue key_;
  AnyValue old_;
  Wrapper index_;
  Wrapper operand_;
};

/** Tries every way in which a list of arguments can be faulty. `use` hands the list over. */
void checkArguments(ArgumentTables parameters, std::string const& callee, bool hasDefault,
                    std::function<void(Wrapper const&)> const& use) {
  std::vector<Wrapper> const all = samples(parameters, 1);
  std::vector<Wrapper> surplus = all;
  // Even a null entry beyond the last parameter counts as surplus.
  surplus.push_back(nullptr);
  EXPECT_REFUSED(use(listOf(surplus)), "unknownArg " + callee);
  for (size_t i = 0; i < all.size(); ++i) {
    ArgumentTable const& parameter = parameters.begin()[i];
    SCOPED_TRACE(parameter.name);
    std::string error = std::string("type ") + parameter.name;
    // Value parameters and the objects named here are required. Other objects may be null, so an
    // empty error is expected for them unless the model objects.
    if (!parameter.type()->valueOps() && !isOneOf(parameter.name, {"from", "what", "config"})) {
      // The model is given no object, and may refuse that itself.
      error = callee != "switchIntfSm"
                  ? ""
                  : "range null switchIntfConfig parameter to mutator for "
                    "Bridging::IgmpSnooping::DefaultVlanSm::switchIntfSm not allowed\"";
    }
    // The list has both a wrong entry and a surplus one. The wrong type must win, because the
    // surplus is noticed only after the parameters have been walked.
    std::vector<Wrapper> given = surplus;
    given[i] = wrongValue(parameter.type);
    EXPECT_REFUSED(use(listOf(given)), wrongType(parameter.type));
    given[i] = nullptr;
    given.pop_back();
    EXPECT_REFUSED(use(listOf(given)), error);
    // Cutting the list off before parameter i must give the same error as a null in its place.
    // With i = 0 the list is empty, which is allowed where the type has a default value.
    given.resize(i);
    EXPECT_REFUSED(use(listOf(given)), i == 0 && hasDefault ? "" : error);
  }
}

class EveryType : public testing::TestWithParam<std::string> {
 protected:
  TypeTable& type = const_cast<TypeTable&>(*MoxType::typeNode(GetParam().c_str())->table());
};

TEST_P(EveryType, AnswersEveryRequestAsTheKindOfTheAttributeSays) {
  // Refused requests share these two subjects, picked by isConst as the array index, so any effect
  // they had would add up until the final comparison.
  Subject const untouched[] = {{type, false}, {type, true}};
  for (AttrTable const* const a : Subject::attributesOf(type)) {
    SCOPED_TRACE(a->name);
    EXPECT_EQ(untouched[0].wrapper()->attributeId(a->name), a->id);
    EXPECT_EQ(untouched[0].wrapper()->attributeString(a->id), a->name);
    auto const state = [&] {
      // The write counters also reveal a write that leaves the content as it was.
      return std::tuple(untouched[0].content(), untouched[0].writes(), untouched[1].content(),
                        untouched[1].writes());
    };
    auto const before = state();
    for (Request const& r : allRequests()) {
      std::string const error = expectedError(*a, r);
      if (error.empty()) {
        // A request that succeeds may change its subject, so it gets a fresh one. The temporary
        // lives until the end of the statement, which covers the reference that Trial keeps.
        Trial(Subject(type, r.isConst), *a, r).mustSucceed();
      } else {
        Trial(untouched[r.isConst], *a, r).mustBeRefused(error);
      }
      // Stops at the first failure, so that the message names the very combination that caused it.
      ASSERT_FALSE(HasFailure()) << "op " << r.op << ", const " << r.isConst << ", index "
                                 << r.index << ", operand " << r.operand;
    }
    EXPECT_EQ(state(), before) << "a request that was refused has changed something";
  }
}

TEST_P(EveryType, ChecksEveryArgumentBeforeItCallsOrMakes) {
  for (AttrTable const* const a : Subject::attributesOf(type)) {
    if (!a->ownsObjects() && a->kind != AttrKind::function) continue;
    SCOPED_TRACE(a->name);
    checkArguments(a->arguments, a->name, false, [&](Wrapper const& list) {
      Subject const subject(type, false);
      std::string const content = subject.content();
      try {
        // A list reaches a child as the operand of a set, but a function as the index of a get.
        a->ownsObjects() ? set(subject.wrapper(), a->name, list)
                         : get(subject.wrapper(), a->name, list);
      } catch (...) {
        // The error is thrown on after the check, because checkArguments still has to compare its
        // text.
        EXPECT_EQ(subject.content(), content);
        throw;
      }
    });
  }

  auto const make = [&](Wrapper const& list) {
    return type.fwkType()->genericIf(list.ptr(), true);
  };
  Wrapper const arguments =
      listOf(samples(type.hasFactory || type.valueOps ? type.arguments : ArgumentTables(), 1));
  // Such a type cannot be made by a client, and even with an otherwise valid list the error names
  // the type. The checks of its arguments are then pointless.
  if (!type.hasFactory && type.kind != TypeKind::value) {
    EXPECT_REFUSED(make(arguments), std::string("type ") + type.shortName());
    return;
  }
  EXPECT_REFUSED(make(nullptr), noList);
  EXPECT_REFUSED(make(wrongValue()), noList);
  // A value type can be made from an empty list, which gives its default; an entity or object
  // still needs its required arguments.
  checkArguments(type.arguments, type.shortName(), type.kind == TypeKind::value, make);
  Wrapper const made = make(arguments);
  EXPECT_EQ(made->type(), type.fwkType());
  EXPECT_FALSE(made->isConst());
  // What was passed to the constructor must be readable from the result under the parameter's
  // name, which catches arguments that were swapped.
  for (auto const& parameter : type.arguments) {
    EXPECT_EQ(textOf(get(made, parameter.name)), textOf(sample(parameter.type(), 1)));
  }
}

std::vector<std::string> typeNames() {
  std::vector<std::string> names;
  for (TypeTable const* const type : allTypes()) names.push_back(type->fullName);
  return names;
}

// The names are the test parameters, and the fixture turns each back into its table.
INSTANTIATE_TEST_SUITE_P(Model, EveryType, testing::ValuesIn(typeNames()));

}  // namespace
}  // namespace Mox
