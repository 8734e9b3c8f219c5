#pragma once
// What assets cost: texture memory, triangles, surface, texels, and how often each is placed.
//
//     CStatsTree tree(asset);
//     while (!tree.Load(0.05)) …; // from the event loop
//     tree.ComputeTotals();
//
// There is one node for each asset that the first one uses, however many others use it too. Maps and models also have
// nodes for their geometry, one for each piece and material. Assets may use each other in circles.

#include "shiftwell/statistics/statsmodelskins.h"

#include <memory>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

class CMeshFacePolygon;
class IAsset;

// The first ones are the lists that the user can choose from.
enum class StatsKind { Texture, Material, Model, Mesh, Map, Particles, Other };

// What placed an asset. Inherited: whatever placed the one that uses it.
enum class StatsUseKind { World, StaticProp, DynamicProp, Inherited };

struct CStatsUse {
    CStats_Base* target;
    StatsUseKind kind = StatsUseKind::Inherited;
    CUtlString nodeId = {}; // of what a map has placed: "12", or "7.12" within an instance
};

struct CStats_Base {
    StatsKind kind;
    CUtlString name;                                       // the asset's, or "forest_kmap_3.MESH"
    IAsset* asset;                                         // null for geometry
    CUtlString sourceNodeName = {};                        // what geometry is called in its map
    std::vector<CStats_Base*> children = {}, parents = {}; // each once
    std::vector<CStatsUse> uses = {};                      // one for each time that a child is placed
    bool isHidden = false;                                 // only hidden parts of maps lead here

    // Of textures and materials. "<Not Loaded>" when they can't be read.
    CUtlString dimensions = {}, format = {}, shader = {};
    CUtlString note = {};

    int64_t memory = 0; // of the texture, or of all textures below
    int64_t texels = 0; // of the texture, or of the largest one below
    int64_t triangles = 0;
    double area = 0, texcoordArea = 0; // none for maps
    double tiling = 0;                 // the most texture on the surface

    int64_t instances = 0; // all of them; below, those by what placed them
    int64_t instancesOf[3] = {};

    ModelSkins_t skins = {}; // of models

    CUtlString GetShortName() const;
    int64_t GetTexelDensity() const;                  // for each square foot
    void AddPolygon(const CMeshFacePolygon& polygon); // of geometry
};

class CStatsTree {
public:
    // There is no root for an asset without statistics.
    explicit CStatsTree(IAsset* asset);
    CStatsTree(const CStatsTree&) = delete;

    CStats_Base* GetRoot() const { return m_Nodes.empty() ? nullptr : m_Nodes[0].get(); }
    std::span<const std::unique_ptr<CStats_Base>> GetNodes() const { return m_Nodes; }

    // Reads assets for about so many seconds. True when all have been read.
    bool Load(double seconds);
    int GetGatheredCount() const { return int(m_nGathered); }
    const CStats_Base* GetNextNode() const {
        return m_nGathered < m_Nodes.size() ? m_Nodes[m_nGathered].get() : nullptr;
    }
    // Counts and sums, of what has been read.
    void ComputeTotals();

    // --- For what reads the assets --------------------------------------------------------------------------

    // The node of an asset that the parent uses; null when it has no statistics.
    CStats_Base* AddChild(CStats_Base& parent, IAsset* asset, bool isHidden);
    // The same, with one more use of it.
    CStats_Base* AddUse(CStats_Base& parent, IAsset* asset, bool isHidden, StatsUseKind kind = StatsUseKind::Inherited,
                        const CUtlString& nodeId = {});
    CStats_Base& AddMesh(CStats_Base& parent, const CUtlString& name, bool isHidden, StatsUseKind kind,
                         const CUtlString& nodeId = {});

private:
    CStats_Base& AddNode(StatsKind kind, const CUtlString& name, IAsset* asset, bool isHidden);

    std::vector<std::unique_ptr<CStats_Base>> m_Nodes; // the root, then in the order in which they were found
    std::unordered_map<IAsset*, CStats_Base*> m_NodeOfAsset;
    size_t m_nGathered = 0;
};

// Of the textures at and below these nodes, each once.
int64_t SumTextureMemory(std::span<CStats_Base* const> nodes, bool withHidden = false);
// "1.33 MB | 1024x1024m11 | DXT1 | TxlDen:512"
CUtlString FormatStatsSummary(const CStats_Base& stats);
