#pragma once
// Lets things fall, collide and come to rest in a map that is open, so that they lie as they would in the game.
//
//     const auto simulation = CMapPhysicsSimulation::Create(document);
//     if (!simulation) return; // a warning has said why
//     simulation->Start(selectedNodes);
//     … document.FrameUpdate(seconds); …
//     simulation->Stop(); // they stay where they are. Undo brings them back to where they began.
//
// Everything solid is there from the beginning: meshes, tiles, terrain, paths, models and smart props. What moves is
// moved in the map itself, so it can be saved at any time. Undo ends a simulation that still runs, and so does opening
// another map, or something to edit it in place.

#include "mapdoc/mapdoc.h"
#include "mapdoc/physicspreview/nodephysics.h"

#include <unordered_set>

class CMapPhysicsSimulation final : public IMapDocSimulation {
public:
    enum Flags_t : uint32_t {
        ONLY_STATIC = 2, // parts of the map, and what the game's data say to have a static mesh
        ONLY_SOLID = 4,  // no entities whose key "solid" is 0
    };
    // Null, after a warning, when the host simulates nothing. The document must live longer, and has only one.
    static std::unique_ptr<CMapPhysicsSimulation> Create(CMapDoc& document, uint32_t flags = ONLY_SOLID);
    ~CMapPhysicsSimulation();
    CMapPhysicsSimulation(const CMapPhysicsSimulation&) = delete;

    // These fall, with all below them; without any, all models do. What is locked, or shown by instances that aren't
    // open, stays.
    void Start(std::span<CMapNode* const> nodes = {});
    void Stop();
    bool IsRunning() const { return m_bRuns; }

private:
    using Records_t = std::vector<std::unique_ptr<CMapNodePhysics>>; // for each way in which a node is seen

    CMapPhysicsSimulation(CMapDoc& document, std::unique_ptr<IPhysicsWorld> world, uint32_t flags);
    void OnNodeChanged(const CMapNode& node) override;
    void OnFrameUpdate(float elapsed) override;
    std::optional<Vector> FindBodyPoint(const CMapNode& node, const CMapInstancePath& path, const char* body,
                                        const Vector& point) const override;

    bool TakesPart(CMapNode& node) const;
    bool ShallFall(const CMapNode& node) const;
    void MarkAll();
    void MarkWhatInstancesShow();
    void ProcessPendingNodes();
    void UpdateNode(DmElementHandle_t handle);
    void Step(float elapsed);
    void WriteBack();
    template <class Call> void ForEachRecord(Call&& call) const {
        for (const auto& [node, records] : m_Records)
            for (const auto& record : records) call(*record);
    }

    CMapDoc& m_Document;
    const uint32_t m_nFlags;
    const std::unique_ptr<IPhysicsWorld> m_pWorld;
    const CToolEventRegistration m_KeyListener, m_ScopeListener;
    std::unordered_map<DmElementHandle_t, Records_t> m_Records;
    std::unordered_set<DmElementHandle_t> m_Pending; // what may have changed
    // What each instance showed when it was last looked at.
    std::unordered_map<DmElementHandle_t, DmElementHandle_t> m_Shown;
    std::vector<DmElementHandle_t> m_Falling; // those that the user has named
    DmElementHandle_t m_hMap;                 // whose nodes these are
    float m_flAccumulated = 0;                // seconds that no step has simulated yet
    int m_nRun = 0;                           // each run is one step of undo
    bool m_bRuns = false, m_bUndone = false;
};
