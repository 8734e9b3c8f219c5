#pragma once
// The place of an object in a render world: who owns one is drawn, and drawn again when it says that it has changed.
//
//     renderable.Register(this, world);
//     renderable.Invalidate(); // it is new, or looks different; before the next picture, `this` is asked to draw
//     itself

#include "toolrender/callbacks.h"
#include "toolrender/container.h"

class CToolRenderable;
class CToolRenderWorld;
class CToolSceneWorld;
class CToolViewWorlds;

// Bits of scene worlds, 1 << SceneWorldKind_t.
inline constexpr uint32_t TOOLWORLDS_TOOLS = 0x20, TOOLWORLDS_SCREEN = 0x10, TOOLWORLDS_ALL = 0xFF;

// What a renderable shows in one scene world.
struct RenderableWorldBinding_t {
    struct Instance_t {
        std::unique_ptr<const ToolRenderInstance_t> seen; // from GetRenderInstances
        CRenderableBinding drawn;
    };
    RenderableWorldBinding_t(CToolSceneWorld& itsWorld, CToolRenderable& itsOwner)
        : world(itsWorld), owner(itsOwner), common(&itsOwner) {}
    ~RenderableWorldBinding_t();

    CRenderableBinding& AddInstance(std::unique_ptr<const ToolRenderInstance_t> seen);
    void UpdateTransform(); // places all as the owner's says; what stands on the screen stays there
    void Clear();

    CToolSceneWorld& world;
    CToolRenderable& owner;
    uint32_t dirty = 0;                                 // reasons to draw it again; 0: none
    int dirtyIndex = -1;                                // in the world's list
    bool dependsOnView = false;                         // is drawn again when the camera moves
    CRenderableBinding common;                          // from PreRender
    std::vector<std::unique_ptr<Instance_t>> instances; // from Render

private:
    void Place(Instance_t& instance) const;
};

class CToolRenderable {
public:
    enum Flags_t : uint32_t { ENABLED = 1, IN_FIRST_LIST = 4, IN_SECOND_LIST = 8, UPDATES_EACH_FRAME = 16 };

    // `worlds` are those in which it is drawn. Who sets UPDATES_EACH_FRAME gets IToolRenderCallbacks::UpdateFrame.
    explicit CToolRenderable(uint32_t worlds = TOOLWORLDS_TOOLS, uint32_t flags = ENABLED);
    CToolRenderable(const CToolRenderable&) = delete;
    ~CToolRenderable();

    void Register(IToolRenderCallbacks* owner, CToolRenderWorld* world); // leaves the world in which it was
    void Unregister();
    bool IsRegistered() const { return m_pWorld != nullptr; }
    IToolRenderCallbacks* GetOwner() const { return m_pOwner; }

    void SetWorlds(uint32_t worlds); // in which it is drawn from the next time on
    void SetVisible(bool isVisible); // at first it is; only while it is registered
    bool IsVisible() const { return m_nFlags & ENABLED; }
    uint32_t GetFlags() const { return m_nFlags; }
    void SetInFirstWorldList(bool isIn);
    void SetInSecondWorldList(bool isIn);

    // Draws it again in the worlds named, of one view or of all. Nothing happens while it is hidden.
    void Invalidate(CToolViewWorlds* view = nullptr, uint32_t worlds = TOOLWORLDS_ALL, uint32_t reasons = 1);
    bool IsDirty(const CToolSceneWorld& world) const;
    // Moves what was drawn, without drawing it again. The object draws itself as if there was no such transform.
    void SetTransform(const matrix3x4_t& transform);
    const matrix3x4_t& GetTransform() const { return m_Transform; }

    RenderableWorldBinding_t& GetOrCreateBinding(CToolSceneWorld& world);
    RenderableWorldBinding_t* FindBinding(const CToolSceneWorld& world) const; // null when it drew nothing there
    void DestroyBinding(const CToolSceneWorld& world);
    void ReleaseContainers(); // of all bindings, which stay

    // What one view shows, or without a view what any of them does: then an object is hit once for each view.
    void HitTest(CHitTestQuery& query, const CToolViewWorlds* view = nullptr) const;
    void CollectObjects(std::vector<CSceneObject*>& objects) const;
    AABB_t GetHitBox() const; // rays beside it hit nothing in any view
    void InvalidateHitBox();  // after something was drawn or has moved; from any thread

private:
    friend class CToolRenderWorld;

    void SetFlag(Flags_t flag, bool isSet);

    CToolRenderWorld* m_pWorld = nullptr;
    int m_nSlot = -1;      // in the world's list
    int m_nOldHitBox = -1; // the same in that of old boxes
    IToolRenderCallbacks* m_pOwner = nullptr;
    uint32_t m_nWorlds, m_nFlags;
    matrix3x4_t m_Transform;
    std::vector<std::unique_ptr<RenderableWorldBinding_t>> m_Bindings; // at CToolSceneWorld::GetIndex
};
