/*
 * Makes the reflection records of types and answers questions about them. GetTypeInfo picks a key
 * for the type and asks the registry, which makes a missing record, stores it and then fills it
 * with bases, fields or constants and their attributes. Filling asks for the records of other
 * types, so it can come back to a record that is still unfinished. Questions about attributes,
 * bases and casts start at the type itself and go on through its bases, in their order.
 * Object::Clone builds on the same casts to return a copy as the type asked for.
 */
#include "reflection/typeinfo.h"

#include "morv0/parse.h"
#include "reflection/attributes.h"
#include "schemalib/classinfo.h"
#include "schemalib/hostenum.h"
#include "schemalib/serialize.h"
#include "schemalib/valuetext.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cassert>
#include <mutex>
#include <unordered_map>

namespace Reflection {

// The names are written out with their namespace because type ids are made from them.
// FindAttribute<T> builds its id from the same class name, and the two have to agree.
CLASS(Object, void, .name = "Reflection::Object")
CLASS(CAttribute, Object, .name = "Reflection::CAttribute", .copy = &CopyWhole<CAttribute>)

// --- Attributes ----------------------------------------------------------------------------------------

void CAttributeContainer::Insert(std::shared_ptr<const CAttribute> attribute) {
    // Compares the exact class, so an Edit and an EditSlider can stand side by side, but not two
    // of either. The new one is dropped without notice, which is how a reflect function gets its
    // way over the declaration.
    const ClassInfo& info = attribute->GetClassInfo();
    for (const auto& present : m_Attributes)
        if (&present->GetClassInfo() == &info) return;
    m_Attributes.push_back(std::move(attribute));
}

const CAttribute* CAttributeContainer::FindAttribute(TypeID id) const {
    // Two passes, so that the exact class wins over a derived one that was added earlier.
    for (const auto& attribute : m_Attributes)
        if (attribute->GetTypeInfo().GetTypeID() == id) return attribute.get();
    for (const auto& attribute : m_Attributes)
        if (attribute->IsA(id)) return attribute.get();
    return nullptr;
}

void CAttributeContainer::CollectAttributes(std::vector<const CAttribute*>& attributes, TypeID id) const {
    for (const auto& attribute : m_Attributes)
        if (attribute->IsA(id)) attributes.push_back(attribute.get());
}

const CAttribute* CTypeInfo::FindAttribute(TypeID id) const {
    // The qualified call looks at this type's own attributes only; an unqualified one would call
    // this function again. A derived attribute found here wins over an exact match in a base.
    const CAttribute* found = CAttributeContainer::FindAttribute(id);
    for (size_t i = 0; !found && i < m_Bases.size(); ++i) found = m_Bases[i].type->FindAttribute(id);
    return found;
}

void CTypeInfo::CollectAttributes(std::vector<const CAttribute*>& attributes, TypeID id) const {
    CAttributeContainer::CollectAttributes(attributes, id);
    // Nothing is filtered: an attribute of the same class on the type and on its base gives two
    // entries, the type's first. A base reached by two ways is collected twice.
    for (const Base& base : m_Bases) base.type->CollectAttributes(attributes, id);
}

// --- Bases ---------------------------------------------------------------------------------------------

bool CTypeInfo::IsA(TypeID id) const {
    // Types other than classes have no bases here and are only themselves.
    return m_Id == id || std::ranges::any_of(m_Bases, [&](const Base& base) { return base.type->IsA(id); });
}

// The pointer must be to an object of exactly this type. Each level moves it to the part of one
// base and lets that base's record go on from there, so offsets add up along the way. The first
// base that leads to the type is taken and later ones aren't tried.
void* CTypeInfo::CastTo(void* object, TypeID id) const {
    if (!object || m_Id == id) return object;
    for (const Base& base : m_Bases)
        if (base.type->IsA(id)) {
            // Without a cast function the base is the one of the declaration, and the class itself
            // knows how to reach it.
            void* part = base.cast ? base.cast(object) : m_Type.classInfo->operate(ClassOperation::ToBase, object);
            return base.type->CastTo(part, id);
        }
    return nullptr;
}

// --- Making the records --------------------------------------------------------------------------------

namespace {

// As the editors spell them. What containers hold is spelled with the word that declares it.
std::string TypeName(const TypeInfo& type, bool held = false) {
    // Indexed by TypeKind, so the order must be that of the enumeration. Kinds past the end are
    // caught by the default case below.
    constexpr const char* numbers[] = {"bool",
                                       "signed char",
                                       "short",
                                       "int",
                                       "__int64",
                                       "unsigned char",
                                       "unsigned short",
                                       "unsigned int",
                                       "unsigned __int64",
                                       "float",
                                       "double"};
    // The words appear only inside a container: a string is "CUtlString" alone, but "class
    // CUtlString" as an element of a vector. The id of a type is made from this text, so another
    // spelling makes another type.
    const std::string classWord = held ? "class " : "", enumWord = held ? "enum " : "";
    switch (type.kind) {
    case TypeKind::Enum: return "enum " + std::string(type.enumInfo->Name());
    case TypeKind::Class: return classWord + type.classInfo->Name();
    case TypeKind::Pointer:
        // Alone, a pointer to CTestNode is "CTestNode*". Held, it is "class CSmartPtr<class
        // CTestNode,class CRefCountAccessor>".
        return held ? "class CSmartPtr<class " + std::string(type.classInfo->Name()) + ",class CRefCountAccessor>"
                    : type.classInfo->Name() + std::string("*");
    case TypeKind::Vector: {
        const std::string element = TypeName(*type.element, true);
        return classWord + "CUtlVector<" + element + ",int,class CUtlMemory<" + element + ",int> >";
    }
    // An array has no word of its own and passes held on to its element. The hashtable below
    // spells key and element as if they stood alone.
    case TypeKind::Array: return TypeName(*type.element, held) + "[" + std::to_string(type.count) + "]";
    case TypeKind::Map: return classWord + "CUtlHashtable<" + TypeName(*type.key) + "," + TypeName(*type.element) + ">";
    default:
        return size_t(type.kind) < std::size(numbers) ? numbers[size_t(type.kind)]
                                                      : classWord + (type.name ? type.name : "UnknownType");
    }
}

uint32_t TypeFlags(const TypeInfo& type) {
    switch (type.kind) {
    case TypeKind::Float32:
    case TypeKind::Float64: return TYPEFLAG_FLOAT;
    case TypeKind::Enum: return TYPEFLAG_ENUM;
    case TypeKind::Pointer: return TYPEFLAG_POINTER;
    case TypeKind::Vector: return TYPEFLAG_CLASS | TYPEFLAG_CONTAINER;
    case TypeKind::Class:
        // Each bool is multiplied by its flag and gives the flag or 0. For CTestNode that is 0x08
        // | 0 | 0x80 = 0x88.
        return TYPEFLAG_CLASS | type.classInfo->isAbstract * TYPEFLAG_ABSTRACT |
               type.classInfo->DerivesFrom(Object::s_classInfo) * TYPEFLAG_REFLECTED_OBJECT;
    // Relies on the order of TypeKind, where bool and the integers come before Float32.
    default: return type.kind < TypeKind::Float32 ? TYPEFLAG_INTEGRAL : TYPEFLAG_CLASS;
    }
}

const Metadata* FindMetadata(std::span<const Metadata> metadata, std::string_view name) {
    // The first entry of that name counts. The check for null comes first because a null name
    // can't be compared with a string_view.
    for (const Metadata& entry : metadata)
        if (entry.name && entry.name == name) return &entry;
    return nullptr;
}

// What the declaration says, unless the class has added another attribute of the kind already.
void AddDeclaredAttributes(CField& field) {
    // The editor is chosen last: a hidden field gets Hidden and no editor, an editor that the
    // class added stays, a range gives a slider, and the rest get a plain Edit. Equal limits count
    // as no range, so .max = 1 with a minimum of 0 makes a slider from 0 to 1.
    const FieldOptions& options = field.m_Declaration.options;
    if (options.label) field.AddAttribute(Attribute::FriendlyName(options.label));
    if (options.help) field.AddAttribute(Attribute::Description(options.help));
    if (auto* priority = FindMetadata(options.metadata, "MPropertySortPriority"))
        field.AddAttribute(Attribute::UI::SortPriority(int(priority->number)));
    // The presence of the entry is enough; its number isn't looked at.
    if (FindMetadata(options.metadata, "MPropertyAutoExpandSelf")) field.AddAttribute(Attribute::UI::AutoExpand());
    if (options.hidden)
        field.AddAttribute(Attribute::UI::Hidden());
    else if (field.HasAttribute<Attribute::UI::Edit>())
        return;
    else if (options.min != options.max)
        field.AddAttribute(Attribute::UI::EditSlider({options.min, options.max}));
    else
        field.AddAttribute(Attribute::UI::Edit());
}

void AddDeclaredAttributes(CTypeInfo& type, const ClassOptions& options) {
    if (options.label) type.AddAttribute(Attribute::FriendlyName(options.label));
    if (options.help) type.AddAttribute(Attribute::Description(options.help));
    if (options.icon) type.AddAttribute(Attribute::Icon({options.icon}));
    if (auto* color = FindMetadata(options.metadata, "Color")) { // 0xrrggbbaa
        // The narrowing to uint8_t cuts off the higher bytes: 0x0a141eff >> 16 is 0x0a14, of which
        // 0x14 stays, the green of 20.
        const auto rgba = uint32_t(color->number);
        type.AddAttribute(
            Attribute::Color({uint8_t(rgba >> 24), uint8_t(rgba >> 16), uint8_t(rgba >> 8), uint8_t(rgba)}));
    }
}

} // namespace

// All records, by what describes the type. They are made one at a time, since each asks for others. Who asks again
// finds them without a lock.
struct TypeRegistry {
    using Types = std::unordered_map<const void*, std::unique_ptr<CTypeInfo>>;

    // Recursive, because Fill asks for other records on the same thread while the lock is held.
    std::recursive_mutex mutex;
    // Entries are not erased, and an unordered_map doesn't move them when it grows. The pointers
    // in recent and the references that callers keep depend on that.
    Types types;
    // How many calls of Fill are under way inside each other. Only touched under the mutex.
    int beingMade = 0;
    // Types whose keys fall on the same place push each other out. That costs a lookup under the
    // lock, but gives no wrong record.
    std::array<std::atomic<const Types::value_type*>, 4096> recent{}; // only records that refer to nothing unfinished

    static TypeRegistry& Get() {
        // Not deleted, so records outlive static objects that still use them while the program
        // ends.
        static TypeRegistry* registry = new TypeRegistry; // editors may ask until the very end
        return *registry;
    }
    const CTypeInfo& GetType(const void* key, const TypeInfo& type) {
        // Divides by the alignment since the low bits of such addresses hardly differ. With an
        // alignment of 8, for example, keys 8 bytes apart get neighbouring places instead of
        // leaving seven of eight empty.
        auto& place = recent[reinterpret_cast<uintptr_t>(key) / alignof(TypeInfo) % recent.size()];
        // Pairs with the release in FindOrMake: who sees the pointer also sees the filled record
        // behind it. The key is compared because other types share the place.
        const Types::value_type* known = place.load(std::memory_order_acquire);
        return known && known->first == key ? *known->second : FindOrMake(key, type, place);
    }

private:
    const CTypeInfo& FindOrMake(const void* key, const TypeInfo& type, std::atomic<const Types::value_type*>& place) {
        std::lock_guard lock(mutex);
        // Leaves an entry that is there already as it is. The reference stays good while Fill adds
        // more types to the map.
        Types::value_type& entry = *types.try_emplace(key).first;
        if (!entry.second) {
            entry.second.reset(new CTypeInfo(type)); // before it is filled: a class may publish members of its own type
            // From here to the decrement, a request for the same type from inside Fill finds the
            // unfinished record and returns it. Such a caller may keep the reference, but can't
            // count on bases, fields or attributes yet.
            ++beingMade;
            entry.second->Fill();
            --beingMade;
        }
        // A record made on behalf of another one isn't stored here at that time, since it may
        // refer to one that is unfinished. It gets its place when it is next asked for from
        // outside.
        if (beingMade == 0) place.store(&entry, std::memory_order_release);
        return *entry.second;
    }
};

const CTypeInfo& GetTypeInfo(const TypeInfo& type) {
    // Classes and enumerations go by their own description, so different TypeInfo objects for one
    // class lead to one record, the same that the overload for ClassInfo finds. Other types go by
    // the address of their TypeInfo.
    const void* key = &type;
    if (type.kind == TypeKind::Class) key = type.classInfo;
    if (type.kind == TypeKind::Enum) key = type.enumInfo;
    return TypeRegistry::Get().GetType(key, type);
}

const CTypeInfo& GetTypeInfo(const ClassInfo& info) {
    // The temporary TypeInfo may go after the call, as the record keeps a copy. The key is info,
    // which has to stay.
    return TypeRegistry::Get().GetType(
        &info, {.kind = TypeKind::Class, .size = info.size, .alignment = info.alignment, .classInfo = &info});
}

// The id keeps a pointer into m_Name, so m_Name must be declared before m_Id and must not change
// afterwards.
CTypeInfo::CTypeInfo(const TypeInfo& type)
    : m_Type(type), m_Name(TypeName(type)), m_Id(m_Name.c_str()), m_nFlags(TypeFlags(type)) {}

void CTypeInfo::Fill() {
    if (m_Type.kind == TypeKind::Class) return FillClass(*m_Type.classInfo);
    if (m_Type.kind == TypeKind::Enum) FillEnum(*m_Type.enumInfo);
    // The element of a pointer is the class it points to. That can be a class whose record is
    // being filled right now, and only its address is taken.
    if (m_Type.kind == TypeKind::Pointer) m_pElement = &GetTypeInfo(*m_Type.classInfo);
    if (m_Type.element) m_pElement = &GetTypeInfo(*m_Type.element);
}

// A row's label is the constant's name, unless the enumeration is the host's or has other constants for reflection.
void CTypeInfo::FillEnum(const EnumInfo& info) {
    auto add = [&](const EnumRow& row, const char* name) -> CConstant& {
        // Each constant has an allocation of its own, so pointers to it survive the growth of the
        // vector.
        CConstant& constant = *m_Constants.emplace_back(std::make_unique<CConstant>(*this, row.value, name));
        if (row.help) constant.AddAttribute(Attribute::Description(row.help));
        return constant;
    };
    // Published rows come first and the host's enumerators are added to them. The rows of the
    // declaration are used only when both gave nothing.
    for (const EnumRow& row : info.options.published) {
        // Here name and label stay apart: End_t has the constant "loop" with the friendly name
        // "Begin Again". In the other two cases the label becomes the name.
        CConstant& constant = add(row, row.name);
        if (row.label) constant.AddAttribute(Attribute::FriendlyName(row.label));
    }
    if (const CSchemaEnumInfo* host = FindHostEnum(info))
        for (const SchemaEnumerator_t& value : host->m_Enumerators) {
            if (HasSchemaMetadata(value.m_Metadata, "MPropertySuppressEnumerator")) continue;
            // The metadata value is the address of a string pointer, hence the extra dereference.
            const void* label = FindSchemaMetadataValue(value.m_Metadata, "MPropertyFriendlyName");
            add({value.m_nValue, value.m_pName}, label ? *static_cast<const char* const*>(label) : value.m_pName);
        }
    if (m_Constants.empty())
        for (const EnumRow& row : info.rows)
            if (!row.suppressed) add(row, row.label ? row.label : row.name);
}

void CTypeInfo::FillClass(const ClassInfo& info) {
    // The list ends at the entry without info. It replaces the base of the declaration, so a class
    // that gives one must list that base too.
    if (info.options.bases)
        for (const ReflectedBase* base = info.options.bases; base->info; ++base)
            m_Bases.push_back({&GetTypeInfo(*base->info), base->cast});
    else if (info.base)
        m_Bases.push_back({&GetTypeInfo(*info.base), nullptr});

    // Only the class's own published fields; those of its bases are found in the records of the
    // bases.
    for (const FieldInfo& field : info.fields)
        if (field.options.published) m_Fields.push_back(std::make_unique<CField>(*this, field));
    // The order matters: the fields must exist for reflect to find them, and the declared
    // attributes come after it because the first of a kind stays. Inside reflect, a .label or
    // .help of this class can't be found yet.
    if (info.options.reflect) info.options.reflect(*this);
    AddDeclaredAttributes(*this, info.options);
    for (const auto& field : m_Fields) AddDeclaredAttributes(*field);
}

// m_pName is the published name, not that of the member. Asking for the member's type makes its
// record now, if there is none.
CField::CField(const CTypeInfo& owner, const FieldInfo& declaration)
    : m_pName(declaration.options.published), m_Type(GetTypeInfo(*declaration.type)), m_Owner(owner),
      m_Declaration(declaration) {}

CConstant::CConstant(const CTypeInfo& type, int64_t value, const char* name)
    : m_pName(name), m_Type(type), m_nValue(value) {}

// --- Reading the records -------------------------------------------------------------------------------

CField* CTypeInfo::FindField(std::string_view name) const {
    for (const auto& field : m_Fields)
        if (field->m_pName == name) return field.get();
    return nullptr;
}

void CTypeInfo::ShowFirst(std::initializer_list<std::string_view> fields) {
    // Everything before next is in its final place. From nodes, count, isEmpty, the names
    // {"isEmpty", "count"} give first isEmpty, nodes, count and then isEmpty, count, nodes. The
    // search begins at next, so a name given twice isn't found the second time and trips the
    // assert.
    auto next = m_Fields.begin();
    for (std::string_view name : fields) {
        const auto field = std::ranges::find(next, m_Fields.end(), name, [](const auto& f) { return f->m_pName; });
        assert(field != m_Fields.end());
        std::rotate(next++, field, field + 1);
    }
}

const CConstant* CTypeInfo::FindConstant(int64_t value) const {
    // When two constants share a value, the one that was added first is returned.
    for (const auto& constant : m_Constants)
        if (constant->m_nValue == value) return constant.get();
    return nullptr;
}

const char* CTypeInfo::GetFriendlyName() const {
    // The search includes the bases, so a class without a label takes that of its base before it
    // falls back to its own name.
    auto* name = FindAttribute<Attribute::FriendlyName>();
    return name ? name->m_Value : GetName();
}

const char* CTypeInfo::GetIconAttribute(const char* fallback) const {
    auto* icon = FindAttribute<Attribute::Icon>();
    return icon ? icon->m_Value.path : fallback;
}

// --- Objects -------------------------------------------------------------------------------------------

const CSchemaClassInfo* Object::GetSchemaClassBinding() const { return &GetSchemaClassInfo(GetClassInfo()); }

void* Object::Clone(TypeID id) const {
    const CTypeInfo& type = GetTypeInfo();
    auto* copy = GetClassInfo().options.copy;
    // Asks IsA before copying, so no copy is made that nobody could receive. The copy starts from
    // the complete object, since the copy function casts the address straight to its class, and
    // null as the target means a new object. The caller owns the result.
    return copy && type.IsA(id) ? type.CastTo(copy(GetCompleteObject(), nullptr), id) : nullptr;
}

} // namespace Reflection
