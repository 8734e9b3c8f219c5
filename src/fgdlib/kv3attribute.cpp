/*
 * Attributes read and write one value of a document by climbing through their parents to the root
 * table that the resolver finds, then stepping down again by member name or array index. Reads go
 * through GetKV3, which falls back to a default. Edits announce themselves at the topmost
 * attribute before anything is touched, and end with OnKV3Modified, which reports there too. The
 * path given to a call picks the object, so an attribute stores no object's value. Children are
 * made on demand and kept in m_Members, so pointers to them last as long as their parent.
 */
#include "fgdlib/kv3attribute.h"

#include "fgdlib/attributehost.h"
#include "iface/globals.h"
#include "iface/toolservice.h"
#include "morv0/parse.h"

#include <algorithm>
#include <set>

// An element or entry keeps the type of the whole field, and the depth says how far into it this
// attribute stands. Without a field the type follows from the kind of value that was found.
CKV3FGDToolAttr::CKV3FGDToolAttr(const Place& place, const char* name)
    : m_Place(place), m_Name(name), m_Type(place.field ? place.field->m_Type : FGDTypeOfValue(place.undeclaredType)) {
    if (place.field && place.depth == 0)
        InitDefaultFGDValue(m_Default, place.gameData, *place.field);
    else
        InitFGDValue(m_Default, place.gameData, m_Type, place.depth, "");

    // The limits are texts in the metadata and are converted once here. HasRange decides whether
    // they are given out, so a single limit has no effect.
    const CUtlString minimum = GetMetadata()->GetMemberString("min"), maximum = GetMetadata()->GetMemberString("max");
    m_IntRange = {K_StringToInt32(minimum), K_StringToInt32(maximum)};
    m_FloatRange = {K_atofloat32(minimum), K_atofloat32(maximum)};
}

// --- Where the value is ---------------------------------------------------------------------------------

const KeyValues3* CKV3FGDToolAttr::FindIn(const KeyValues3* holder) const {
    // Passing null through lets a missing parent make everything below it missing, without checks
    // at each level.
    if (!holder) return nullptr;
    // The index must be tried first: an element carries the name of its array, so a lookup by name
    // would be wrong for it.
    return m_Place.index >= 0 ? holder->GetArrayElement(m_Place.index) : holder->FindMember(m_Name);
}

// For element 2 of "points" in "path", the root table is found first, then "path", "points" and
// the element. Null means that nothing is stored, as defaults play no part here. The query travels
// up unchanged for the resolver to fill.
const KeyValues3* CKV3FGDToolAttr::FindValue(const ToolAttrPath& path, KV3RootQuery* query) const {
    return FindIn(m_Place.parent ? m_Place.parent->FindValue(path, query)
                                 : m_Place.resolver.FindRootTable(path, query));
}

// A part of a missing value is that part of its default.
const KeyValues3* CKV3FGDToolAttr::GetKV3(const ToolAttrPath& path) {
    // The parent's GetKV3 is never null, so its default comes before this attribute's own: if a
    // missing structure has a default with x = 5, x reads as 5 even when the key x has another
    // default.
    const KeyValues3* value = m_Place.parent ? FindIn(m_Place.parent->GetKV3(path)) : FindValue(path);
    return value ? value : &m_Default;
}

// Null when the value is in an array that is too short, or the object has no table.
KeyValues3* CKV3FGDToolAttr::GetKV3ForModify(const ToolAttrPath& path) {
    // The parents go first, so missing levels are created from the top down, and the notice of the
    // change goes out once, before any of them.
    KeyValues3* holder;
    if (m_Place.parent) {
        holder = m_Place.parent->GetKV3ForModify(path);
    } else {
        path.NotifyPreChange(this);
        holder = m_Place.resolver.FindOrCreateRootTable(path);
    }
    if (!holder) return nullptr;
    bool created = false;
    // Elements are only looked up, as InsertElement is what lengthens an array. A member may be
    // there already because its holder was just filled with a default; created then stays false
    // and that value is kept.
    KeyValues3* value =
        m_Place.index >= 0 ? holder->GetArrayElement(m_Place.index) : holder->FindOrCreateMember(m_Name, &created);
    if (!value) return nullptr;
    if (created) *value = m_Default; // a change to one part keeps the others as they were shown

    // References stay references.
    const KV3SpecificType specific = m_Default.GetSpecificType();
    // This runs on each access for writing, so a value that was stored as a plain string or table
    // gets its specific type as well.
    if (specific == KV3SpecificType::Resource || specific == KV3SpecificType::ResourceName ||
        specific == KV3SpecificType::Orrelane || specific == KV3SpecificType::SoundEvent)
        value->ConvertTo(KV3BasicType::String, specific);
    else if (specific == KV3SpecificType::SubClass)
        value->ConvertTo(KV3BasicType::Table, specific);
    return value;
}

// Climbing to the top reports the change with the same attribute that NotifyPreChange was given.
void CKV3FGDToolAttr::OnKV3Modified(const ToolAttrPath& path) {
    if (m_Place.parent)
        m_Place.parent->OnKV3Modified(path);
    else
        path.NotifyChanged(this);
}

// Elements are refused, since they are taken out by RemoveElements. Asking FindValue rather than
// GetKV3 matters: a value that is only shown from a default isn't stored, and returns false before
// anyone is notified.
bool CKV3FGDToolAttr::RemoveValue(const ToolAttrPath& path) {
    if (m_Place.index >= 0 || !FindValue(path)) return false;
    // The holder is fetched, not the value, because GetKV3ForModify on this attribute could
    // convert the value that is about to go.
    KeyValues3* holder;
    if (m_Place.parent) {
        holder = m_Place.parent->GetKV3ForModify(path);
    } else {
        path.NotifyPreChange(this);
        holder = m_Place.resolver.FindOrCreateRootTable(path);
    }
    const bool removed = holder && holder->RemoveMember(m_Name);
    OnKV3Modified(path);
    return removed;
}

// Whether the value is set: 0 not here, 1 here, 2 by what the object gets its values from, 3 in such an element.
int CKV3FGDToolAttr::GetValueState(const ToolAttrPath& path) {
    // A structure has no state of its own; its members are asked one by one.
    if (GetType() == TOOLATTR_TABLE) return 0;
    // An element shares the state of its whole array.
    if (m_Place.index >= 0) return m_Place.parent->GetValueState(path);
    // Inside an element only 3 or 0 is possible. If the array "points" has state 2, the member x
    // of its element 1 has 3; if the array is set here, x has 0. For nested arrays a 3 is handed
    // on, as it is also at least 2.
    for (const CKV3FGDToolAttr* holder = m_Place.parent; holder; holder = holder->m_Place.parent)
        if (holder->m_Place.index >= 0) return holder->m_Place.parent->GetValueState(path) >= 2 ? 3 : 0;

    KV3RootQuery own, inherited{.inherited = true};
    const bool isOwn = FindValue(path, &own);
    const bool isDeclared = own.declaringClass && own.declaringClass->FindVariable(m_Name);
    if (isOwn) return isDeclared ? 1 : 0;
    // A declared key counts as 2 even when no stored value is found for it, since it then shows
    // its default.
    return FindValue(path, &inherited) || isDeclared ? 2 : 0;
}

// Making a value explicit stores what is shown now; the opposite removes it, so that it is
// inherited or default again.
void CKV3FGDToolAttr::SetValueState(const ToolAttrPath& path, bool isExplicit) {
    if (!isExplicit) {
        RemoveValue(path);
        return;
    }
    // This is a copy because the pointer may lead into the document that is changed next.
    const KeyValues3 current = *GetKV3(path);
    if (KeyValues3* value = GetKV3ForModify(path)) *value = current;
    OnKV3Modified(path);
}

// --- What editors show ----------------------------------------------------------------------------------

const KeyValues3* CKV3FGDToolAttr::GetMetadata() {
    return m_Place.field ? &m_Place.field->m_Metadata : IBaseToolAttr::GetMetadata();
}

bool CKV3FGDToolAttr::HasRange() { return GetMetadata()->FindMember("min") && GetMetadata()->FindMember("max"); }

// An undeclared unsigned number gets its type straight from its stored kind. Otherwise the depth
// matters: a field that is an array of vectors is an array at depth 0 and a vector at depth 1.
ToolAttrType_t CKV3FGDToolAttr::GetType() {
    if (!m_Place.field && m_Place.undeclaredType == KV3BasicType::UInt) return TOOLATTR_UINT64;
    return GetFGDValueType(Type());
}

// Maps and documents still offer themselves as text; only arrays and structures don't.
IToolAttr_Value* CKV3FGDToolAttr::AsValue() {
    return GetType() == TOOLATTR_ARRAY || GetType() == TOOLATTR_TABLE ? nullptr : this;
}

// The order is the precedence: a range hides named choices, and these hide suggestions. The type
// decides last, by its innermost part, so an array and its elements get the same kind.
int CKV3FGDToolAttr::GetEditKind() {
    if (!m_Place.field) return EDIT_PLAIN;
    if (HasRange()) return EDIT_RANGE;
    if (GetMetadata()->FindMember("choice_name")) return EDIT_CHOICES;
    if (GetMetadata()->FindMember("suggestion_name")) return EDIT_SUGGESTIONS;
    return GetFGDEditKind(m_Type.Innermost());
}

// The parameter belongs to m_Type, so the returned pointer is good as long as the attribute.
const char* CKV3FGDToolAttr::GetEditSubType() {
    if (!m_Place.field) return "";
    switch (m_Type.Innermost()) {
    case FGD_RESOURCE:
    case FGD_RESOURCE_NAME:
    case FGD_KDATA_CHOICE:
    case FGD_SUBCLASS_CHOICE:
    case FGD_KV3: return m_Type.parameter.c_str();
    case FGD_CURVE: return "CurveEditor";
    default: return "";
    }
}

// An editor that the type brings along wins over the one named in the metadata.
const char* CKV3FGDToolAttr::GetEditor() {
    const char* editor = GetFGDEditor(Type());
    return *editor ? editor : GetMetadata()->GetMemberString("editor");
}

const char* CKV3FGDToolAttr::GetDisplayName(const ToolAttrPath&) {
    if (!m_Place.field) return "";
    // Only elements and entries have a depth above 0, and elements have an index, which leaves the
    // entries. These show their key, while elements show the long name of the field.
    const bool isMapEntry = m_Place.depth > 0 && m_Place.index < 0;
    return isMapEntry ? GetName() : m_Place.field->m_LongName.c_str();
}

bool CKV3FGDToolAttr::IsWritable(const ToolAttrPath& path) {
    const char* name = GetMetadata()->GetMemberString("writable_func");
    if (!*name) return true;
    auto* isWritable = CToolAttrHost::Find(CToolAttrHost::Get().m_Predicates, name);
    // A named function that isn't registered makes the value read-only.
    return isWritable && (*isWritable)(path, this);
}

// Unlike in IsWritable, an unregistered function changes nothing and the attribute stays visible.
// The suppressed_field flag counts only when no function is named.
bool CKV3FGDToolAttr::IsHidden(const ToolAttrPath& path) {
    const char* name = GetMetadata()->GetMemberString("invisible_func");
    if (!*name) return GetMetadata()->GetMemberBool("suppressed_field");
    auto* isInvisible = CToolAttrHost::Find(CToolAttrHost::Get().m_Predicates, name);
    return isInvisible && (*isInvisible)(path, this);
}

uint32_t CKV3FGDToolAttr::GetAutoExpand() {
    if (!m_Place.field) return 0;
    const CFGDClass* structure = GetStructClass();
    return GetMetadata()->GetMemberBool("autoexpand_self") ||
           (structure && structure->m_Metadata.GetMemberBool("autoexpand_self_class"));
}

// The value of a polymorphic key picks the class whose members GetAttributes lists, so changing it
// changes which attributes there are.
bool CKV3FGDToolAttr::RebuildEditorOnChange() {
    return m_bRebuildEditor || (m_Place.field && m_Type.type == FGD_POLYMORPHIC_CLASS) ||
           GetMetadata()->GetMemberBool("rebuild_propertyeditor_on_change");
}

bool CKV3FGDToolAttr::GetColor(const ToolAttrPath&, Color* color) {
    if (!GetMetadata()->FindMember("default_color")) return false;
    *color = GetMetadata()->GetMemberColor("default_color", {0, 0, 0, 255});
    return true;
}

bool CKV3FGDToolAttr::GetIcon(const ToolAttrPath&, CUtlString* icon) {
    if (!GetMetadata()->FindMember("icon")) return false;
    *icon = GetMetadata()->GetMemberString("icon");
    return true;
}

// The key names the class that declares the variable, so derived classes share one text: "speed"
// from the base Mover, shown for Train, gives "Attribute.Mover.speed". The token set is still that
// of the class itself.
bool CKV3FGDToolAttr::GetLocalization(CUtlString* tokenSet, CUtlString* key) {
    if (!m_Place.fgdClass || !m_Place.field) return false;
    const CFGDClass* owner = m_Place.fgdClass->FindVariableOwner(m_Place.field->m_Name);
    *tokenSet = m_Place.fgdClass->m_ContextName;
    key->Format("Attribute.%s.%s", (owner ? owner : m_Place.fgdClass)->m_Name.c_str(), m_Place.field->m_Name.c_str());
    return true;
}

// --- The value by itself --------------------------------------------------------------------------------

void CKV3FGDToolAttr::GetValueAsString(const ToolAttrPath& path, CUtlString* text) {
    FGDValueToText(*GetKV3(path), Type(), text);
}

// Texts show fewer digits than numbers have. A number that comes back as it was shown keeps all of them.
static void KeepDigits(KeyValues3& value, const KeyValues3& old, TextView text, TextView shown) {
    // Numbers are matched by their place in the text. If 0.1234567 is shown as "0.1235" and
    // "0.1235 2" becomes "0.1235 5", the first number gets its stored digits back and the second
    // is taken from the text.
    const std::vector<CUtlString> numbers = K_SplitString(text, " "), oldNumbers = K_SplitString(shown, " ");
    const auto keep = [&](KeyValues3* number, const KeyValues3* oldNumber, size_t i) {
        const bool areNumbers = number && oldNumber && number->GetType() == KV3BasicType::Double &&
                                oldNumber->GetType() == KV3BasicType::Double;
        if (areNumbers && i < std::min(numbers.size(), oldNumbers.size()) && numbers[i] == oldNumbers[i])
            *number = *oldNumber;
    };
    // For a single number this call does the work, for a vector the loop below does.
    keep(&value, &old, 0);
    for (int i = 0; i < value.GetArrayElementCount(); ++i) keep(value.GetArrayElement(i), old.GetArrayElement(i), i);
}

// What a text that no key declares stands for: the same as before, or as its neighbours in an array.
KV3SpecificType CKV3FGDToolAttr::GetUndeclaredTextType(const ToolAttrPath& path, const KeyValues3& old) {
    // A new element is null, not a string, so it goes on to its neighbours. The first other string
    // decides, and with none the text is a plain string.
    if (old.IsString()) return old.GetSpecificType();
    const KeyValues3* array = m_Place.index >= 0 ? m_Place.parent->GetKV3(path) : nullptr;
    for (int i = 0; array && i < array->GetArrayElementCount(); ++i)
        if (const KeyValues3& other = *array->GetArrayElement(i); other.IsString() && i != m_Place.index)
            return other.GetSpecificType();
    return KV3SpecificType::String;
}

bool CKV3FGDToolAttr::SetValueFromString(const ToolAttrPath& path, const char* text) {
    if (KeyValues3* value = GetKV3ForModify(path)) {
        // The old value must be copied before it is overwritten: its text, its digits and its kind
        // of string are all needed below.
        const KeyValues3 old = *value;
        CUtlString shown;
        FGDValueToText(old, Type(), &shown);
        InitFGDValue(*value, m_Place.gameData, m_Type, m_Place.depth, text);
        if (GetType() != TOOLATTR_KV3) KeepDigits(*value, old, text, shown); // those have editors of their own
        if (!m_Place.field && value->IsString()) value->SetString(text, GetUndeclaredTextType(path, old));
    }
    // This is called even when the value couldn't be reached, because NotifyPreChange may have
    // gone out by then.
    OnKV3Modified(path);
    return true;
}

// The snapshot is the default, so a missing value matches. What no key declares has no default to
// compare with and doesn't match, though valid is still set.
bool CKV3FGDToolAttr::MatchesSnapshot(const ToolAttrPath& path, bool* valid) {
    if (valid) *valid = true;
    if (!m_Place.field) return false;
    const KeyValues3* value = FindValue(path);
    return !value || value->IsEqual(m_Default) ||
           IsDefaultFGDValue(*value, m_Place.gameData, *m_Place.field, m_Place.depth);
}

// The default is written as a value of its own and stays stored; RemoveValue is the way to unset
// it.
bool CKV3FGDToolAttr::RestoreSnapshot(const ToolAttrPath& path) {
    if (KeyValues3* value = GetKV3ForModify(path)) *value = m_Default;
    OnKV3Modified(path);
    return true;
}

bool CKV3FGDToolAttr::GetStringChoices(void*, const ToolAttrPath& path, CUtlVector<ToolAttrStringChoice_t>& choices) {
    if (!m_Place.field) return false;
    // The first of the two keys that is present settles the result. If its provider isn't
    // registered, the result is false and the field's own choices aren't used instead.
    for (const CKV3MemberName& key : {CKV3MemberName("choice_name"), CKV3MemberName("suggestion_name")})
        if (GetMetadata()->FindMember(key)) {
            auto* provider =
                CToolAttrHost::Find(CToolAttrHost::Get().m_ChoiceProviders, GetMetadata()->GetMemberString(key));
            if (provider) (*provider)(this, path, choices);
            return provider;
        }
    if (!m_Place.field->m_pChoices) return false;
    choices.clear();
    for (const CFGDChoice& choice : m_Place.field->m_pChoices->choices)
        choices.push_back({choice.text, choice.caption, choice.extraText, choice.userData});
    return true;
}

// --- The elements of an array ---------------------------------------------------------------------------

int CKV3FGDToolAttr::GetCount(const ToolAttrPath& path) { return GetKV3(path)->GetArrayElementCount(); }

// A new one is null yet, and becomes what the others are.
static KV3BasicType GetElementType(const KeyValues3& array, int index) {
    // An index past the end counts as null too. In [1.5, null] index 1 gives Double, taken from
    // element 0; an array with nothing but nulls stays Null.
    const auto typeAt = [&](int place) {
        const KeyValues3* element = array.GetArrayElement(place);
        return element ? element->GetType() : KV3BasicType::Null;
    };
    KV3BasicType type = typeAt(index);
    for (int i = 0; i < array.GetArrayElementCount() && type == KV3BasicType::Null; ++i) type = typeAt(i);
    return type;
}

IBaseToolAttr* CKV3FGDToolAttr::GetElement(const ToolAttrPath& path, int index) {
    if (index < 0) return nullptr;
    // The type is found before locking, so the resolver isn't called with the mutex held. It is
    // part of the key because an attribute can't change its type: an undeclared element that turns
    // from number to text gets another attribute. Declared elements share Null.
    const KV3BasicType type = m_Place.field ? KV3BasicType::Null : GetElementType(*GetKV3(path), index);
    const std::lock_guard lock(m_Members.m_Mutex);
    // Attributes belong to a position, not to a value: after an insertion or swap, the one for
    // index 2 describes whatever is there now. The index isn't checked against the array, and a
    // missing element reads as the default.
    std::unique_ptr<CKV3FGDToolAttr>& element = m_Members.m_Elements[{index, type}];
    if (!element) {
        Place place = m_Place;
        place.parent = this;
        place.index = index;
        place.undeclaredType = type;
        // An undeclared element has its own type, which starts at depth 0 again; only a declared
        // type is followed inwards.
        if (m_Place.field) ++place.depth;
        element = std::make_unique<CKV3FGDToolAttr>(place, m_Name.c_str());
    }
    return element.get();
}

IBaseToolAttr* CKV3FGDToolAttr::InsertElement(const ToolAttrPath& path, int index) {
    if (KeyValues3* value = GetKV3ForModify(path)) {
        // A null or other value becomes an array here, so that there is something to insert into.
        value->ConvertTo(KV3BasicType::Array);
        // With 3 elements, 9 becomes 3 and appends, and -1 becomes 0.
        index = std::clamp(index, 0, value->GetArrayElementCount());
        value->ArrayInsertElements(index, 1);
        // Without a field the new element stays null, and GetElementType gives it the kind of the
        // others.
        if (m_Place.field)
            InitFGDValue(*value->GetArrayElement(index), m_Place.gameData, m_Type, m_Place.depth + 1, "");
    }
    OnKV3Modified(path);
    return GetElement(path, index);
}

void CKV3FGDToolAttr::RemoveElements(const ToolAttrPath& path, int index, int count) {
    // With 5 elements, index 3 and count 10 leave 2 to remove, while index 7 gives -2 and nothing
    // happens. The count includes elements shown from a default, which GetKV3ForModify stores
    // before some are removed.
    count = std::min(count, GetCount(path) - index);
    if (index < 0 || count <= 0) return;
    if (KeyValues3* value = GetKV3ForModify(path)) value->ArrayRemoveElements(index, count);
    OnKV3Modified(path);
}

void CKV3FGDToolAttr::SwapElements(const ToolAttrPath& path, int a, int b) {
    // Both places are checked before anyone is notified, so a bad index leaves no trace.
    if (std::min(a, b) < 0 || std::max(a, b) >= GetCount(path)) return;
    if (KeyValues3* value = GetKV3ForModify(path)) value->ArraySwapElements(a, b);
    OnKV3Modified(path);
}

// Named functions list choices for an attribute: an element's are asked of its own.
bool CKV3FGDToolAttr::GetElementStringChoices(void* context, const ToolAttrPath& path,
                                              CUtlVector<ToolAttrStringChoice_t>& choices) {
    if (GetMetadata()->FindMember("choice_name") || GetMetadata()->FindMember("suggestion_name")) return false;
    return GetStringChoices(context, path, choices);
}

// --- The members of a structure -------------------------------------------------------------------------

void CKV3FGDToolAttr::GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) {
    const KeyValues3& value = *GetKV3(path);
    // Letter case is ignored, so a stored "Speed" isn't listed a second time beside the declared
    // "speed".
    std::set<std::string, NoCaseLess> declared;
    const auto add = [&](const CFGDClass& fgdClass, const CFGDVariable& field) {
        attributes.push_back(m_Members.GetDeclared(fgdClass, field, m_Place.resolver, this));
        declared.insert(field.m_Name);
    };
    if (const CFGDClass* structure = m_Place.field ? GetStructClass() : nullptr) {
        for (const CFGDVariable* field : structure->m_Variables) {
            add(*structure, *field);
            if (field->m_Type.type != FGD_POLYMORPHIC_CLASS) continue;
            // The value names a class whose members stand beside it.
            CUtlString name = value.GetMemberString(field->m_Name);
            // Here the text isn't the class name itself: the tool service is asked for the class
            // that belongs to it.
            if (field->m_Metadata.GetMemberBool("LinkedEntityClass"))
                name = g_pToolService ? g_pToolService->GetLinkedEntityClass(name.c_str()) : "";
            const CFGDClass* chosen = m_Place.gameData.FindClass(name);
            // Listing the structure's own class again would show its members twice. Only one level
            // is followed: a polymorphic key among the chosen class's members adds no further
            // ones.
            if (!chosen || chosen == structure) continue;
            for (const CFGDVariable* member : chosen->m_Variables) add(*chosen, *member);
        }
    }
    // Members that no key declares come last, in the order in which they are stored.
    for (int i = 0; i < value.GetMemberCount(); ++i)
        if (!declared.contains(std::string_view(value.GetMemberName(i))))
            attributes.push_back(m_Members.GetUndeclared(
                m_Place.gameData, value.GetMemberName(i), value.GetMember(i)->GetType(), m_Place.resolver, this));
}

void CKV3FGDToolAttr::GetTableLocalization(const ToolAttrPath&, CUtlString* tokenSet, CUtlString* key) {
    const CFGDClass* structure = m_Place.field ? GetStructClass() : nullptr;
    if (!structure) return;
    *tokenSet = structure->m_ContextName;
    key->Format("Element.%s", structure->m_Name.c_str());
}

bool CKV3FGDToolAttr::GetElementName(const ToolAttrPath& path, CUtlString* name) {
    const CFGDClass* structure = m_Place.field ? GetStructClass() : nullptr;
    // The metadata names the member that serves as title: with "label" there, an element whose
    // label is "door" is called "door". The result is false when the class names none or the value
    // lacks it.
    const char* key = structure ? structure->m_Metadata.GetMemberString("element_name_key") : "";
    const KeyValues3* member = *key ? GetKV3(path)->FindMember(key) : nullptr;
    return member && member->ToUtlString(name);
}

// --- The entries of a map -------------------------------------------------------------------------------

// "007" is 7 where keys are numbers.
std::string CKV3FGDToolAttr::NormalizeKey(const char* key) const {
    // Only names that are about to be stored pass through here, so two spellings of a number can't
    // become two entries. Existing entries are looked up by the key as given.
    return Type() == FGD_INTMAP ? std::to_string(K_atoi(key)) : std::string(key);
}

CKV3FGDToolAttr* CKV3FGDToolAttr::GetEntry(const char* key) {
    const std::lock_guard lock(m_Members.m_Mutex);
    std::unique_ptr<CKV3FGDToolAttr>& entry = m_Members.m_Entries[key];
    if (!entry) {
        Place place = m_Place;
        place.parent = this;
        // The map may itself be an element, and its copied index would make FindIn look for an
        // array element instead of the key.
        place.index = -1;
        ++place.depth;
        entry = std::make_unique<CKV3FGDToolAttr>(place, key);
    }
    return entry.get();
}

// With create only the attribute is made. The document has no such entry until something writes
// it, and until then it reads as the default.
IBaseToolAttr* CKV3FGDToolAttr::GetElement(const ToolAttrPath& path, const char* key, bool create) {
    return create || GetKV3(path)->FindMember(key) ? GetEntry(key) : nullptr;
}

void CKV3FGDToolAttr::GetKeys(const ToolAttrPath& path, CUtlSymbolTable& keys) {
    const KeyValues3& value = *GetKV3(path);
    for (int i = 0; i < value.GetMemberCount(); ++i) keys.AddString(value.GetMemberName(i));
}

bool CKV3FGDToolAttr::AddKey(const ToolAttrPath& path, const char* key) {
    // The key is normalized before the check, so "007" is refused where "7" exists, and refused
    // before any notice goes out.
    const std::string name = NormalizeKey(key);
    if (GetKV3(path)->FindMember(name)) return false;
    KeyValues3* value = GetKV3ForModify(path);
    if (value) {
        KeyValues3& entry = *value->FindOrCreateMember(name);
        // An entry that no key declares stays as FindOrCreateMember made it.
        if (m_Place.field)
            InitFGDValue(entry, m_Place.gameData, m_Type, m_Place.depth + 1, m_Place.field->m_DefaultText);
    }
    OnKV3Modified(path);
    return value;
}

// The key may be there only through the default. The whole default is then stored first, and its
// other entries remain as set values.
bool CKV3FGDToolAttr::RemoveKey(const ToolAttrPath& path, const char* key) {
    if (!GetKV3(path)->FindMember(key)) return false;
    KeyValues3* value = GetKV3ForModify(path);
    const bool removed = value && value->RemoveMember(key);
    OnKV3Modified(path);
    return removed;
}

bool CKV3FGDToolAttr::RenameKey(const ToolAttrPath& path, const char* oldKey, const char* newKey) {
    if (!GetKV3(path)->FindMember(oldKey)) return false;
    KeyValues3* value = GetKV3ForModify(path);
    // Whether the new name is taken isn't checked here; the result of RenameMember is passed on.
    const bool renamed = value && value->RenameMember(oldKey, NormalizeKey(newKey));
    OnKV3Modified(path);
    return renamed;
}

bool CKV3FGDToolAttr::GetKeySuggestions(const ToolAttrPath&, CUtlSymbolTable& keys) {
    const KeyValues3* suggestions = GetMetadata()->FindMember("mapkeys");
    if (!suggestions) return false;
    for (int i = 0; i < suggestions->GetArrayElementCount(); ++i)
        keys.AddString(suggestions->GetArrayElement(i)->GetString());
    // The result doesn't tell whether keys were added: with mapkeys_is_suggestion they are, and it
    // is still false.
    return !GetMetadata()->GetMemberBool("mapkeys_is_suggestion");
}

// --- The attributes made so far -------------------------------------------------------------------------

KV3AttributeCache::KV3AttributeCache() = default;
// This has to stand where CKV3FGDToolAttr is complete, since the maps delete attributes through
// unique_ptr and the header only declares that class ahead of them.
KV3AttributeCache::~KV3AttributeCache() = default;

CKV3FGDToolAttr* KV3AttributeCache::GetDeclared(const CFGDClass& fgdClass, const CFGDVariable& field,
                                                IKV3FGDTargetResolver& resolver, CKV3FGDToolAttr* parent) {
    const std::lock_guard lock(m_Mutex);
    // The class is part of the key because GetLocalization depends on it, not only on the field.
    // Both are known by their addresses, so the game data must outlive the cache.
    std::unique_ptr<CKV3FGDToolAttr>& attribute = m_Declared[{&fgdClass, &field}];
    if (!attribute)
        attribute = std::make_unique<CKV3FGDToolAttr>(
            CKV3FGDToolAttr::Place{fgdClass.m_Owner, resolver, &fgdClass, &field, parent}, field.m_Name.c_str());
    return attribute.get();
}

CKV3FGDToolAttr* KV3AttributeCache::GetUndeclared(const CFGDGameData& gameData, const char* name, KV3BasicType type,
                                                  IKV3FGDTargetResolver& resolver, CKV3FGDToolAttr* parent) {
    const std::lock_guard lock(m_Mutex);
    // A member that changes its kind gets a new attribute under the same name. The former one is
    // kept, so pointers to it stay valid.
    std::unique_ptr<CKV3FGDToolAttr>& attribute = m_Undeclared[{name, type}];
    if (!attribute)
        attribute = std::make_unique<CKV3FGDToolAttr>(
            CKV3FGDToolAttr::Place{gameData, resolver, nullptr, nullptr, parent, type}, name);
    return attribute.get();
}
