#include "mapdoc/nodetypes.h"

#include "mapdoc/mapnode.h"

// The types of nodes with what they derive from. Those whose classes aren't linked are read as the nearest base that
// is, and keep their type and all that the file says of them.
static constexpr struct {
    const char *type, *base;
} kNodeTypes[] = {
#define NODE(Type, Base) {#Type, #Base},
#define ELEMENT(Type)
#include "maptypes.inc"
#undef NODE
#undef ELEMENT
};

static const MapDocTypes* s_pTypes = nullptr;

const MapDocTypes& GetMapDocTypes() {
    static constexpr ClassList noClasses{};
    static constexpr MapDocTypes none{noClasses, {}, {}};
    return s_pTypes ? *s_pTypes : none;
}

void InitMapDocLib(const MapDocTypes& types) {
    s_pTypes = &types;
    g_pDataModel->AddElementClasses(types.classes);
    for (const auto& row : kNodeTypes) // bases come first
        if (!g_pDataModel->HasElementFactory(row.type))
            g_pDataModel->AddElementTypeLike(row.type, *g_pDataModel->FindElementClass(row.base));
}

bool IsStandInForType(const CMapNode& node) { return TextView(node.GetTypeString()) != node.GetClassInfo().Name(); }

std::vector<const ClassInfo*> GetMapNodeTypes() {
    std::vector<const ClassInfo*> types;
    for (const ClassListRow& row : GetMapDocTypes().classes.classes)
        if (const ClassInfo* info = row.Get(); info && info->DerivesFrom(CMapNode::s_classInfo)) types.push_back(info);
    return types;
}
