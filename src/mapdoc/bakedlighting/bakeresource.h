#pragma once
// Shows what light baking has made for an entity, such as a cube map: "bakeresource(key, extension, prefix, factory)".
//
// The pictures are made by whoever has registered the factory: iface/bakepreview.h.

#include "fgdlib/gamedata.h"
#include "iface/bakepreview.h"
#include "mapdoc/instances/instance.h"
#include "morv0/keyvalues3.h"

class CBakeResourceHelper final : public CBaseHelper {
public:
    explicit CBakeResourceHelper(const CFGDClassHelper& description);

    // The entity's keys, with the resource that belongs to this view of it. A table without members: it is no entity.
    KeyValues3 GetPreviewParameters(const CMapInstancePath& path) const;

    void PreRender(CToolRenderContext& context) override;
    void Render(CToolRenderContext& context) override;
    void PostRender() override;

private:
    // Of each place where the entity is seen.
    struct Preview_t {
        std::unique_ptr<IBakePreviewObject> object;
        bool isDrawn = false; // since the last PreRender
    };
    std::map<std::string, Preview_t> m_Previews; // by FormatNodeIDPath
    CUtlString m_Key, m_Extension, m_Prefix, m_Factory;
};

// Below the content root, in a tree of its own: "…/village/_bakeresourcecache/maps/square_baked".
CUtlString GetBakedResourceFolder(TextView mapFile);
// Where the bake puts what it makes for this view of a node.
CUtlString GetBakedResourcePath(TextView prefix, TextView mapFile, const CMapInstancePath& path, const CMapNode& node,
                                TextView extension);
