/*
 * Reads a map file and adds what its nodes use to the statistics tree. GatherMap loads the
 * document and hands its world to MapWalk, which goes through the nodes from the top down and
 * works out the visibility and id path of each before adding anything for it. Materials on meshes,
 * tile sets and skies become numbered mesh nodes that collect polygons where there are some, while
 * assets named by entities are hung on the map itself. A map that can't be read gets a note
 * instead.
 */
#include "datamodel/datamodel.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/tiles/tileset.h"
#include "morv0/logging.h"
#include "polygonmesh/facepolygons.h"
#include "polygonmesh/materialfaces.h"
#include "shiftwell/statistics/statsgather.h"

#include <algorithm>

namespace {

// Made for one map and one walk. The counter runs on through all nodes, so that no two surfaces of
// the map get the same name.
class MapWalk {
public:
    MapWalk(CStatsTree& tree, CStats_Base& map) : m_Tree(tree), m_Map(map) {}

    void Visit(CMapNode& node) {
        // Worked out afresh for each node; what was found for the parent isn't passed on. A hidden
        // map hides all it contains.
        m_bHidden = m_Map.isHidden || !node.IsVisible() || !node.IsInActiveEditScope();
        m_NodeId = "";
        // The ids are joined with dots, so a path of 12 and 7 becomes "12.7".
        for (const int id : node.GetNodeIDPath()) m_NodeId += (m_NodeId.empty() ? "" : ".") + std::to_string(id);

        if (auto* prefab = ElementCast<CMapPrefab>(&node))
            AddPrefab(*prefab);
        else if (auto* tileSet = ElementCast<CMapTileSet>(&node))
            AddTileSet(*tileSet);
        else if (auto* mesh = ElementCast<CMapMesh>(&node))
            AddMesh(*mesh);
        // Stands apart from the chain above, so that a node which is one of those and an entity
        // too gets both.
        if (auto* entity = ElementCast<CMapGameDataNode>(&node)) AddEntity(*entity);
        // Has to come last: visiting a child overwrites m_bHidden and m_NodeId, and they aren't
        // restored afterwards.
        node.ForEachChildNode([&](CMapNode& child) { Visit(child); });
    }

private:
    // Also gets values that name no asset, so null is an ordinary result that callers have to
    // expect.
    static IAsset* FindAsset(TextView name) {
        return name.empty() ? nullptr : g_pAssetSystem->FindAsset(std::string(name).c_str());
    }

    // A surface of the world with one material. Without polygons it stands for surfaces that are made later.
    CStats_Base* AddSurface(TextView material, const CUtlString& label, const CUtlString& nodeId = {},
                            bool isMaterialHidden = false) {
        IAsset* asset = FindAsset(material);
        if (!asset) return nullptr;
        // The third number in a map with the base name "depot" gives "depot_kmap_3.MESH".
        const CUtlString name =
            CUtlString::CreateFormatted("%s_kmap_%d.MESH", K_FileBase(m_Map.name).c_str(), m_nNextNumber++);
        CStats_Base& mesh = m_Tree.AddMesh(m_Map, name, m_bHidden, StatsUseKind::World, nodeId);
        mesh.sourceNodeName = label;
        m_Tree.AddUse(mesh, asset, m_bHidden || isMaterialHidden);
        return &mesh;
    }
    void AddNumberedSurface(TextView material, const char* label) {
        // Looks for the asset first, so that a missing material uses up no number. Otherwise two
        // are used: if the next is 5, the label ends in 5.MESH and the name of the mesh in 6.MESH.
        if (FindAsset(material)) AddSurface(material, label + std::to_string(m_nNextNumber++) + ".MESH");
    }

    void AddPrefab(const CMapPrefab& prefab) {
        m_Tree.AddUse(m_Map, FindAsset(prefab.GetTargetMapPath()), m_bHidden, StatsUseKind::Inherited, m_NodeId);
        AddNumberedSurface(prefab.GetVariableOverride("Sky Material"), "Sky_Material_");
    }

    void AddTileSet(const CMapTileSet& tileSet) {
        for (int i = 0; i < tileSet.m_MaterialSets.Count(); ++i) {
            const CTileSetMaterialSet* set = tileSet.m_MaterialSets.GetElement(i);
            if (!set) continue;
            for (int j = 0; j < set->m_MaterialNames.Count(); ++j)
                AddNumberedSurface(set->m_MaterialNames[j].String(), "TILE_SET_");
            const CTileSetGrassParameters* grass = set->m_GrassParams;
            if (!grass) continue;
            // Pointers to members let one loop go through four separate fields.
            for (const auto name : {&CTileSetGrassParameters::m_MaterialName0,
                                    &CTileSetGrassParameters::m_MaterialName1,
                                    &CTileSetGrassParameters::m_MaterialName2,
                                    &CTileSetGrassParameters::m_MaterialName3})
                AddNumberedSurface((grass->*name)->String(), "Grass_Tile_Set_");
        }
    }

    // Material slots that lead to the same asset share one surface within the node. With an
    // override for the whole mesh, that is all of them.
    void AddMesh(const CMapMesh& node) {
        const CTolmerPolyMesh& mesh = node.GetPolyMesh();
        const CUtlVector<CUtlString> materials = GetMaterialNames(mesh);
        std::unordered_map<const IAsset*, CStats_Base*> surfaces;
        for (int i = 0; i < materials.Count(); ++i) {
            const CUtlVector<CMeshFacePolygon> polygons = GetFacePolygons(mesh, {.material = i});
            if (polygons.empty()) continue;
            const TextView override = mesh.GetWholeMeshOverrideMaterial();
            const CUtlString material = override.empty() ? materials[i] : CUtlString(override);
            // Hidden faces still add their polygons; this only decides whether the use of the
            // material counts as hidden.
            const bool isSeen = std::ranges::any_of(GetFacesWithMaterial(mesh, i),
                                                    [&](FaceHandle_t face) { return IsFaceVisible(mesh, face); });
            // Slots without an asset share the null key. AddSurface gives null for them, and their
            // polygons are left out.
            CStats_Base*& surface = surfaces[FindAsset(material)];
            // The first slot decides whether the material starts as hidden. If a later slot with
            // the same material has a visible face, the material is added again as not hidden.
            if (!surface)
                surface = AddSurface(material, node.GetNodeName(), m_NodeId, !isSeen);
            else if (isSeen && !m_bHidden)
                m_Tree.AddChild(*surface, FindAsset(material), false);
            if (!surface) continue;
            for (const CMeshFacePolygon& polygon : polygons) surface->AddPolygon(polygon);
        }
    }

    // The model counts as what the entity is, and can be found in the map. Everything else is only used.
    void AddEntity(const CMapGameDataNode& entity) {
        const TextView className = entity.GetGameClassName();
        // A static prop needs the exact class name, but "prop_dynamic" may stand anywhere in it,
        // so "prop_dynamic_override" is dynamic too.
        const StatsUseKind kind = K_stricmp_fast(className, "prop_static") == 0 ? StatsUseKind::StaticProp
                                  : K_stristr_fast(className, "prop_dynamic") != TextView::npos
                                      ? StatsUseKind::DynamicProp
                                      : StatsUseKind::Inherited;
        // Every value is tried as an asset name, whatever its key. Just models and particles are
        // recorded with the entity's kind and node id.
        for (const auto& [key, value] : entity.GetAllKeyValues()) {
            IAsset* asset = FindAsset(value);
            CStats_Base* child = m_Tree.AddChild(m_Map, asset, m_bHidden);
            if (!child) continue;
            const bool isPlaced = child->kind == StatsKind::Model || child->kind == StatsKind::Particles;
            m_Map.uses.push_back(
                {child, isPlaced ? kind : StatsUseKind::Inherited, isPlaced ? m_NodeId : CUtlString()});
            // A missing or empty key means the default skin. The model may not have been read yet;
            // the name is then kept until GatherModel applies it.
            const char* skin = entity.GetKeyValue("skin");
            if (child->kind == StatsKind::Model) ApplyModelSkin(m_Tree, *child, skin && *skin ? skin : "default");
        }
    }

    CStatsTree& m_Tree;
    CStats_Base& m_Map;
    int m_nNextNumber = 1;
    bool m_bHidden = false; // of the node at hand, as the next one
    CUtlString m_NodeId;
};

} // namespace

void GatherMap(CStatsTree& tree, CStats_Base& stats) {
    const CDisableUndo noUndo;
    CMapDoc document(MAPDOC_NOT_INTERACTIVE | MAPDOC_NO_PREFABS);
    const char* path = stats.asset->GetFilePath(true);
    // A file that loads but has no world counts as failed as well.
    if (document.LoadMapFile(path) && document.GetWorld()) {
        MapWalk(tree, stats).Visit(*document.GetWorld());
        return;
    }
    Warning(" Failed to read map file %s\n", path);
    stats.note = "<Not Loaded>";
}
