/*
 * Implements the model of game data: value types read from text, keys with their choices and
 * defaults, and classes that inherit from bases and take overrides. CFGDGameData owns the classes
 * and keys, and classes hold plain pointers, so a base and the classes derived from it share the
 * same key objects. That is why merging two keys makes a new one instead of changing either.
 * ResolveBases looks one level up and relies on bases that are resolved already.
 */
#include "fgdlib/gamedata.h"

#include "fgdlib/family.h"

#include <algorithm>

// --- Types ----------------------------------------------------------------------------------------------

namespace {

// What has to follow a type's name: nothing, one word as its parameter, or another type.
enum class Form { Alone, WithParameter, OfElements };
struct TypeRow {
    FGDType type;
    std::string_view name;
    Form form;
};
// GetFGDTypeName uses the type as an index here, so the rows of FGD_TYPES must stand in the order
// of the enumeration. Further names go after them, where Parse finds them but the index doesn't
// reach.
constexpr TypeRow kTypes[] = {
#define FGD_ROW(constant, name, form) {FGD_##constant, name, Form::form},
    FGD_TYPES(FGD_ROW)
#undef FGD_ROW
    // Other names.
    {FGD_INTEGER, "int", Form::Alone},
    {FGD_BOOLEAN, "bool", Form::Alone},
};

// Words that stand for a whole type.
constexpr struct {
    // These count when they are the whole text: "studio" gives FGD_RESOURCE with the parameter
    // "kmdl".
    std::string_view word;
    FGDType type;
    const char* parameter;
} kShorthands[] = {{"decal", FGD_RESOURCE, "kmat"},
                   {"sprite", FGD_RESOURCE, "kmat"},
                   {"studio", FGD_RESOURCE, "kmdl"},
                   {"material", FGD_RESOURCE, "kmat"},
                   {"particlesystem", FGD_RESOURCE, "kpcf"},
                   {"ehandle", FGD_TARGET_DESTINATION, ""}};

// Other names for the types of resources.
constexpr struct {
    std::string_view name;
    const char* extension;
} kResourceNames[] = {{"texture", "ktex"},
                      {"material", "kmat"},
                      {"mesh", "kmesh"},
                      {"particle", "kpcf"},
                      {"model", "kmdl"},
                      {"collisionmesh", "kphzc"},
                      {"sky", "ksky"},
                      {"map", "kmap"},
                      {"postprocessing", "kpost"},
                      {"snapshot", "ksnap"}};

} // namespace

const char* GetFGDTypeName(FGDType type) { return type < 0 || type >= FGD_TYPE_COUNT ? "" : kTypes[type].name.data(); }

// Reads words from left to right while `expected` tells what the next one must be. After "int"
// nothing may follow, so "int bool" fails at the second word. A failure leaves an empty type,
// because the result is built in a separate object and assigned at the end.
bool CFGDVariableType::Parse(TextView text) {
    *this = {};
    for (const auto& shorthand : kShorthands)
        if (!K_stricmp_fast(TrimText(text), shorthand.word)) {
            type = shorthand.type;
            parameter = shorthand.parameter;
            return true;
        }
    CFGDVariableType parsed;
    Form expected = Form::OfElements; // a type's name
    for (const CUtlString& word : K_SplitString(text, ": \t\r\n")) {
        // A parameter is taken as it stands, without a look at the table of types, so it may be
        // spelled like one.
        if (expected == Form::WithParameter) {
            parsed.parameter = word;
            expected = Form::Alone;
            continue;
        }
        const auto* row = std::ranges::find_if(kTypes, [&](const TypeRow& r) { return !K_stricmp_fast(r.name, word); });
        if (expected == Form::Alone || row == std::end(kTypes)) return false;
        // The first type is the outer one; those after it describe the elements, from the outside
        // in.
        if (parsed.type == FGD_NONE)
            parsed.type = row->type;
        else
            parsed.elements.push_back(row->type);
        expected = row->form;
    }
    // The text ended where a parameter or an element type was still due.
    if (expected != Form::Alone) return false;
    // A parameter "model" becomes "kmdl" here. Words that aren't in the list, such as extensions,
    // stay as they are.
    if (parsed.Innermost() == FGD_RESOURCE || parsed.Innermost() == FGD_RESOURCE_NAME)
        for (const auto& resource : kResourceNames)
            if (!K_stricmp_fast(parsed.parameter, resource.name)) parsed.parameter = resource.extension;
    *this = parsed;
    return true;
}

// --- Keys -----------------------------------------------------------------------------------------------

// These lists add up when a class and its base both have them.
static bool IsMergeable(FGDType type) {
    return type == FGD_CHOICES || type == FGD_FLAGS || type == FGD_TAG_LIST || type == FGD_TAG_LIST_DYNAMIC ||
           type == FGD_SUGGESTIONS || type == FGD_FLAGCHOICES;
}

// The list's own choices win. If it has the value 1 and the other list has 1 and 2, just 2 is
// added, at the end. Lists of different types are left alone.
void CFGDChoiceList::MergeMissingFrom(const CFGDChoiceList& other) {
    if (type != other.type) return;
    // Tags and suggestions are known by their text, in any case; the other lists go by the number.
    const bool byText = type == FGD_TAG_LIST || type == FGD_TAG_LIST_DYNAMIC || type == FGD_SUGGESTIONS;
    for (const CFGDChoice& choice : other.choices) {
        const bool present = std::ranges::any_of(choices, [&](const CFGDChoice& own) {
            return byText ? !K_stricmp_fast(own.text, choice.text) : own.value == choice.value;
        });
        if (!present) choices.push_back(choice);
    }
}

// A field that is added to the class must be added here too, or merged keys lose it.
void CFGDVariable::CopyFrom(const CFGDVariable& other) {
    m_Name = other.m_Name;
    m_LongName = other.m_LongName;
    m_Description = other.m_Description;
    m_Type = other.m_Type;
    // The list gets a copy of its own, so AddVariable can extend it without touching the source.
    m_pChoices = other.m_pChoices ? std::make_unique<CFGDChoiceList>(*other.m_pChoices) : nullptr;
    m_bHasDefaultText = other.m_bHasDefaultText;
    m_DefaultText = other.m_DefaultText;
    m_KV3Default = other.m_KV3Default;
    m_Metadata = other.m_Metadata;
}

// For flags the choices decide, even if there is a default text: with 1 and 4 switched on and 2
// off the result is "5". Otherwise a given text comes before the KV3 value, and number types
// without either give "0".
CUtlString CFGDVariable::GetDefaultValueText() const {
    if (m_Type.type == FGD_FLAGS && m_pChoices) {
        int flags = 0;
        for (const CFGDChoice& choice : m_pChoices->choices)
            if (choice.defaultOn) flags |= choice.value;
        return std::to_string(flags);
    }
    if (m_bHasDefaultText) return m_DefaultText;
    CUtlString text;
    m_KV3Default.ToUtlString(&text, KV3_TEXT_NO_SUBSTITUTE);
    const bool isNumber = m_Type.type == FGD_INTEGER || m_Type.type == FGD_NODE_ID || m_Type.type == FGD_LOD_LEVEL;
    return text.IsEmpty() && isNumber ? "0" : text;
}

// --- Classes --------------------------------------------------------------------------------------------

static auto FindByName(auto& variables, TextView name) {
    return std::ranges::find_if(variables, [&](const CFGDVariable* v) { return !K_stricmp_fast(v->m_Name, name); });
}

CFGDVariable* CFGDClass::FindVariable(TextView name) const {
    auto found = FindByName(m_Variables, name);
    return found == m_Variables.end() ? nullptr : *found;
}

// A resolved class lists inherited keys as well. The search asks the bases first, so it finds
// where a key comes from and not just the class that was asked.
const CFGDClass* CFGDClass::FindVariableOwner(TextView name) const {
    return FindInFamily(*this, [&](const CFGDClass& fgdClass) { return fgdClass.FindVariable(name) != nullptr; });
}

// Returns true when this very object is now in the list, false when a key was removed or a merged
// copy took the place. A removal that finds no key is stored like any other key, which lets it
// wait in a class until ResolveBases adds it after the inherited ones.
bool CFGDClass::AddVariable(CFGDVariable& variable) {
    auto found = FindByName(m_Variables, variable.m_Name);
    if (found == m_Variables.end()) {
        m_Variables.push_back(&variable);
        return true;
    }
    if (variable.m_Type.type == FGD_REMOVE_KEY) {
        m_Variables.erase(found);
        return false;
    }
    const CFGDVariable& present = **found;
    // The new key takes the old one's position, so the order of the list doesn't change.
    if (present.m_Type.type != variable.m_Type.type || !IsMergeable(variable.m_Type.type)) {
        *found = &variable;
        return true;
    }
    CFGDVariable& merged = m_Owner.CreateVariable(); // other classes may share both
    merged.CopyFrom(variable);
    // The new key's choices come first and win; the present ones fill the gaps.
    if (merged.m_pChoices && present.m_pChoices) merged.m_pChoices->MergeMissingFrom(*present.m_pChoices);
    *found = &merged;
    return false;
}

// A class counts as derived from itself. Classes are compared by address, not by name.
bool CFGDClass::DerivesFrom(const CFGDClass& other) const {
    return FindInFamily(*this, [&](const CFGDClass& fgdClass) { return &fgdClass == &other; });
}

bool CFGDClass::HasTag(TextView tag) const {
    return std::ranges::any_of(m_Tags, [&](const CUtlString& own) { return !K_stricmp_fast(own, tag); });
}

void CFGDClass::AddTag(TextView tag) {
    if (!tag.empty() && !HasTag(tag)) m_Tags.emplace_back(tag);
}

// The pointer leads into the vector and is good until a port is added.
template <class Port> static Port* FindPort(std::vector<Port>& ports, TextView name) {
    const auto found = std::ranges::find_if(ports, [&](const Port& port) { return !K_stricmp_fast(port.name, name); });
    return found == ports.end() ? nullptr : &*found;
}
// For inheritance: a port that is present wins. ReplacePorts is for overrides, where the newcomer
// wins.
template <class Port> static void AddMissingPorts(std::vector<Port>& ports, const std::vector<Port>& others) {
    for (const Port& port : others)
        if (!FindPort(ports, port.name)) ports.push_back(port);
}
template <class Port> static void ReplacePorts(std::vector<Port>& ports, const std::vector<Port>& others) {
    for (const Port& port : others)
        if (Port* present = FindPort(ports, port.name))
            *present = port;
        else
            ports.push_back(port);
}

// Inherited keys come first and the class's own are applied on top: a base with a and b and a
// class with b and c give a, b, c, with b from the class unless the two merge. Call it once for
// each class, after its bases: a second run would bring back keys that a removal took out, since
// the removal itself is no longer in the list.
void CFGDClass::ResolveBases() {
    const std::vector<CFGDVariable*> own = std::exchange(m_Variables, {});
    for (const CFGDClass* base : m_Bases) {
        if (m_Variables.empty())
            m_Variables = base->m_Variables; // no search for each, in long chains of classes
        else
            for (CFGDVariable* variable : base->m_Variables) AddVariable(*variable);
        // Ports of the class win over inherited ones, and those of an earlier base over a later
        // one. The bounds follow the same rule.
        AddMissingPorts(m_Inputs, base->m_Inputs);
        AddMissingPorts(m_Outputs, base->m_Outputs);
        if (!m_Bounds) m_Bounds = base->m_Bounds;
        if (!m_Color && base == m_Bases.front()) m_Color = base->m_Color; // the others don't count
        for (const CUtlString& tag : base->m_Tags) AddTag(tag);
        m_Metadata.MergeMissing(base->m_Metadata, false, false);
    }
    // Must come last, so that the class's own keys can replace, extend or remove what the bases
    // brought.
    for (CFGDVariable* variable : own) AddVariable(*variable);
}

void CFGDClass::MergeOverride(CFGDClass& other) {
    for (CFGDVariable* variable : other.m_Variables) {
        const auto present = FindByName(m_Variables, variable->m_Name);
        // Replaces the key outright, where AddVariable would add up lists of choices. Removals and
        // new keys still go through AddVariable.
        if (present != m_Variables.end() && variable->m_Type.type != FGD_REMOVE_KEY)
            *present = variable;
        else
            AddVariable(*variable);
    }
    ReplacePorts(m_Inputs, other.m_Inputs);
    ReplacePorts(m_Outputs, other.m_Outputs);
    // From here on, what the other class leaves unset doesn't erase what is present.
    if (other.m_Color) m_Color = other.m_Color;
    if (other.m_Bounds) m_Bounds = other.m_Bounds;
    if (!other.m_Description.IsEmpty()) m_Description = other.m_Description;
    for (const CUtlString& tag : other.m_Tags) AddTag(tag);
    m_Metadata.MergeFrom(other.m_Metadata, false);
}

// Drops pointers to keys, not the keys, which belong to the game data. The name, bases, tags and
// metadata stay.
void CFGDClass::Clear() {
    m_Variables.clear();
    m_Inputs.clear();
    m_Outputs.clear();
    m_OutputHandlers.clear();
    m_Bindings.clear();
}

// Each class is allocated by itself, so the reference holds when the list grows; the registry of
// assets depends on that. A name that exists already isn't looked for.
CFGDClass& CFGDGameData::CreateClass(TextView name) {
    m_Classes.push_back(std::make_unique<CFGDClass>(*this));
    m_Classes.back()->m_Name = std::string_view(name);
    return *m_Classes.back();
}

CFGDVariable& CFGDGameData::CreateVariable() { return *m_Variables.emplace_back(std::make_unique<CFGDVariable>()); }

// Gives the earliest class of that name, and doesn't look among the removed ones.
CFGDClass* CFGDGameData::FindClass(TextView name) const {
    for (const auto& fgdClass : m_Classes)
        if (fgdClass->m_Name == name) return fgdClass.get();
    return nullptr;
}

void CFGDGameData::RemoveClass(const CFGDClass& fgdClass) {
    const auto found = std::ranges::find_if(m_Classes, [&](const auto& own) { return own.get() == &fgdClass; });
    if (found == m_Classes.end()) return;
    // The class is set aside and not destroyed, so pointers to it, as in the bases of other
    // classes, remain valid.
    m_RemovedClasses.push_back(std::move(*found));
    m_Classes.erase(found);
}
