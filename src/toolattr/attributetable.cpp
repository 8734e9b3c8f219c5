/*
 * Builds and keeps the list of attributes for each pair of class and family. A table is made at
 * the first request: it starts with the list of the base, which is built the same way, and then
 * adds the labelled fields of the class itself. Tables are never removed, so the spans and
 * pointers handed out stay valid. CToolAttrTable answers from the same tables for the object that
 * a path points to.
 */
#include "toolattr/attributetable.h"

#include "schemalib/serialize.h"
#include "toolattr/memberattr.h"

#include <algorithm>
#include <map>
#include <mutex>

const KeyValues3* IBaseToolAttr::GetMetadata() {
    static const KeyValues3 none;
    return &none;
}

const char* IBaseToolAttr::GetEditor() { return GetMetadata()->GetMemberString("editor"); }

namespace {

// The attributes of one class in a family, and the whole list with those of its bases.
struct Table {
    // These own the attributes and the list below only points to them. The objects stay where they
    // are when the vectors grow.
    std::vector<std::unique_ptr<CMemberToolAttr>> own, inherited; // the latter of plain structures alone
    std::vector<IBaseToolAttr*> all;
};

bool HasOwnAttributesFirst(const ClassInfo& info) {
    return std::ranges::any_of(info.options.metadata, [](const Metadata& entry) {
        return entry.name && TextView(entry.name) == "own_attributes_first";
    });
}

// Whose attributes the class has beside its own.
const ClassInfo* FindAttributeBase(const ClassInfo& info) {
    // Normally the direct base. An "attribute_base" entry climbs on to the class of that name, and
    // null comes back if there is none above.
    const ClassInfo* base = info.base;
    for (const Metadata& entry : info.options.metadata)
        if (entry.name && TextView(entry.name) == "attribute_base")
            while (base && TextView(base->cppName) != entry.text) base = base->base;
    return base;
}

const Table& GetTable(const ClassInfo& info, const ToolAttrFamily& family) {
    static std::recursive_mutex mutex; // a class asks for the table of its base
    static auto& tables = *new std::map<std::pair<const ClassInfo*, const ToolAttrFamily*>,
                                        Table>; // never destroyed
    std::lock_guard lock(mutex);
    auto [place, isNew] = tables.try_emplace({&info, &family});
    // References into a map survive insertions, so this one stays good while the base's table is
    // added below.
    Table& table = place->second;
    if (!isNew) return table;
    if (const ClassInfo* base = FindAttributeBase(info)) table.all = GetTable(*base, family).all;
    if (!family.root || !info.DerivesFrom(*family.root)) // paths name the class itself
        for (IBaseToolAttr*& attribute : table.all) {
            table.inherited.push_back(static_cast<CMemberToolAttr*>(attribute)->CloneFor(info));
            attribute = table.inherited.back().get();
        }
    for (const FieldInfo& field : info.fields) {
        if (!field.options.label) continue;
        // Names are compared without case. If the base has a and b and the class declares a again,
        // the list becomes b, a.
        std::erase_if(table.all, [&](IBaseToolAttr* other) { return !K_stricmp_fast(other->GetName(), field.Key()); });
        table.own.push_back(std::make_unique<CMemberToolAttr>(info, info, field, family));
        table.all.push_back(table.own.back().get());
    }
    // With A, B, C from the base and D, E of its own, the last two move to the front: D, E, A, B,
    // C.
    if (HasOwnAttributesFirst(info)) std::ranges::rotate(table.all, table.all.end() - std::ssize(table.own));
    return table;
}

} // namespace

std::span<IBaseToolAttr* const> GetToolAttributes(const ClassInfo& info, const ToolAttrFamily& family) {
    return GetTable(info, family).all;
}

IBaseToolAttr* FindToolAttribute(std::span<IBaseToolAttr* const> attributes, std::string_view name, bool anyCase) {
    for (IBaseToolAttr* attribute : attributes)
        if (anyCase ? !K_stricmp_fast(attribute->GetName(), name) : attribute->GetName() == name) return attribute;
    return nullptr;
}

void CToolAttrTable::GetAttributes(const ToolAttrPath& memberPath, CUtlVector<IBaseToolAttr*>& attributes) {
    if (!memberPath.m_pObject || memberPath.m_ClassToken != CUtlStringToken(m_Family.root->cppName)) return;
    // The path names only the root, so the object's real class is looked up to get the attributes
    // of derived classes too.
    const ObjectRef object = FindWholeObject(*m_Family.root, memberPath.m_pObject);
    const std::span<IBaseToolAttr* const> own = GetToolAttributes(*object.info, m_Family);
    attributes.insert(attributes.end(), own.begin(), own.end());
}
