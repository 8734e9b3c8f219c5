/*
 * Gathers the names of sequences that a key can choose from. A helper made from the class
 * description keeps which key to read and whether its value names entities or a model;
 * GetSequenceChoices looks for that helper on the entity and picks the source by it. Without one,
 * the entity's own model is asked. The names pass through a set, which drops duplicates, and are
 * then sorted for display.
 */
#include "mapdoc/entitymodels/sequencelist.h"

#include "fgdlib/gamedata.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/helper.h"
#include "mapdoc/mapworld.h"

#include <set>

namespace {

// Shows nothing, and says where to look.
struct SequenceListHelper final : CBaseHelper {
    bool isOfEntities = false; // that the key names, instead of a model
    CUtlString key;
};

using Names = std::set<CUtlString>;

Names GetNames(const IMapModelInstance* model) {
    if (!model) return {};
    const std::vector<CUtlString> names = model->GetSequenceNames();
    return {names.begin(), names.end()};
}

Names GetNames(const CMapNode& entity) {
    const auto* helper = entity.FindHelper<CModelHelper>();
    return GetNames(helper ? helper->GetInstance() : nullptr);
}

// What all of them can play.
Names GetSharedNames(const CMapGameDataNode& owner, const char* entities) {
    // Unset differs from empty: the first entity fills it and later ones only take away. {idle,
    // walk} and then {walk, run} leave {walk}; an entity without a model leaves nothing.
    std::optional<Names> shared;
    const CMapWorld* world = owner.GetParentWorld();
    for (const CMapGameDataNode* entity :
         world ? world->FindEntitiesByName(entities) : CUtlVector<CMapGameDataNode*>()) {
        // The owner can bear the name that it looks for, and its own model mustn't narrow the
        // list.
        if (entity == &owner) continue;
        const Names own = GetNames(*entity);
        if (!shared) shared = own;
        std::erase_if(*shared, [&](const CUtlString& name) { return !own.contains(name); });
    }
    return shared.value_or(Names());
}

} // namespace

std::unique_ptr<CBaseHelper> CreateSequenceListHelper(const CFGDClassHelper& description, CMapNode&) {
    auto helper = std::make_unique<SequenceListHelper>();
    if (!description.parameters.empty())
        helper->isOfEntities = K_stricmp_fast(description.parameters[0], "entity") == 0;
    if (description.parameters.size() > 1) helper->key = description.parameters[1];
    return helper;
}

CUtlVector<ToolAttrStringChoice_t> GetSequenceChoices(const CMapGameDataNode& entity) {
    const auto* helper = entity.FindHelper<SequenceListHelper>();
    const char* value = helper ? entity.GetKeyValue(helper->key.Get()) : nullptr;
    // Stays empty when there is a helper but its key has no value; the entity's own model doesn't
    // step in then.
    Names names;
    if (!helper)
        names = GetNames(entity);
    else if (value && *value)
        names = helper->isOfEntities
                    ? GetSharedNames(entity, value)
                    : GetNames(CreateMapModel(const_cast<CMapGameDataNode&>(entity), value, 0, "").get());
    CUtlVector<ToolAttrStringChoice_t> choices;
    choices.push_back({});
    for (const CUtlString& name : names) choices.push_back({name, name, {}});
    // The empty entry is sorted too, and stays in front because empty text comes before other
    // text. Names that differ just by case keep the order of the set.
    std::ranges::stable_sort(choices, [](const ToolAttrStringChoice_t& a, const ToolAttrStringChoice_t& b) {
        return K_stricmp_fast(a.text, b.text) < 0;
    });
    return choices;
}
