#pragma once
// All that a document shows, and the scene worlds in which it stands.
//
//     CToolRenderWorld world("Maps");
//     CToolViewWorlds view(world, "Left");
//     …
//     view.camera = ToolView_t::Perspective(…);
//     world.UpdateRenderables(); // before each picture: objects that have changed draw themselves again
//     for (ISceneWorld* scene : view.GetSceneWorlds()) … // what the renderer shows

#include "iface/scenesystem.h"
#include "toolrender/renderable.h"
#include "toolrender/toolview.h"

#include <array>
#include <string>

class CToolTextureCache;
class IToolRenderPass;

// One scene world, and what in it is out of date.
class CToolSceneWorld {
public:
    CToolSceneWorld(const std::string& name, SceneWorldKind_t kind, CToolViewWorlds* view = nullptr);
    ~CToolSceneWorld(); // after all bindings to it
    CToolSceneWorld(const CToolSceneWorld&) = delete;

    CToolViewWorlds* GetView() const { return m_pView; } // null: all views show it
    SceneWorldKind_t GetKind() const { return m_Kind; }
    ISceneWorld* GetSceneWorld() const { return m_pSceneWorld; } // null without a scene system
    int GetIndex() const;                                        // the same for no other world of its render world

    void SetSuspended(bool isSuspended) { m_bSuspended = isSuspended; } // then nothing gets dirty
    void Invalidate(RenderableWorldBinding_t& binding, uint32_t reasons);
    void RemoveDirty(RenderableWorldBinding_t& binding);
    const std::vector<RenderableWorldBinding_t*>& GetDirty() const { return m_Dirty; }
    // Draws what is dirty now. Meanwhile other objects may change, come and go, but not the one that draws itself.
    void Update();

private:
    CToolViewWorlds* m_pView;
    SceneWorldKind_t m_Kind;
    ISceneWorld* m_pSceneWorld = nullptr;
    bool m_bSuspended = false;
    std::vector<RenderableWorldBinding_t*> m_Dirty, m_Updating; // each binding is in one of them, or in none
};

// The worlds that one viewport has for itself. It joins the render world, where everything is then drawn for it, too,
// and leaves it by itself. Either may go first.
class CToolViewWorlds {
public:
    CToolViewWorlds(CToolRenderWorld& world, const std::string& name);
    ~CToolViewWorlds();
    CToolViewWorlds(const CToolViewWorlds&) = delete;

    int GetIndex() const { return m_nIndex; }               // the lowest that no other view of the render world had
    CToolSceneWorld& GetWorld(SceneWorldKind_t kind) const; // from SCENEWORLD_SCREEN on
    std::vector<ISceneWorld*> GetSceneWorlds() const;       // with those of all views, in the order of their kinds

    ToolView_t camera;
    const IToolRenderPass* pass = nullptr;
    bool needsRedraw = true; // set when something in it changes; who draws the picture clears it

private:
    friend class CToolRenderWorld;

    CToolRenderWorld* m_pWorld; // null once it has gone
    int m_nIndex = 0;
    std::vector<std::unique_ptr<CToolSceneWorld>> m_Worlds;
    ToolView_t m_DrawnCamera; // for which objects last drew themselves
};

class CToolRenderWorld {
public:
    explicit CToolRenderWorld(std::string name);
    ~CToolRenderWorld(); // renderables that are left are unregistered
    CToolRenderWorld(const CToolRenderWorld&) = delete;

    void RunFrameCallbacks(float seconds);
    // Draws what is dirty in the worlds of all views. Objects that change meanwhile are drawn the next time.
    void UpdateRenderables();
    // Through what was drawn, of all visible renderables; see CToolRenderable::HitTest.
    void HitTest(CHitTestQuery& query, const CToolViewWorlds* view = nullptr) const;

    CToolSceneWorld* GetWorld(SceneWorldKind_t kind) const; // of those that all views show
    const std::vector<CToolViewWorlds*>& GetViews() const { return m_Views; }
    const std::vector<CToolRenderable*>& GetRenderables() const { return m_Renderables; } // in no order
    CToolTextureCache& GetTextureCache() const { return *m_pTextureCache; }

private:
    friend class CToolRenderable;
    friend class CToolViewWorlds;

    void Add(CToolRenderable& renderable);
    void Remove(CToolRenderable& renderable);
    void AddOldHitBox(CToolRenderable& renderable);
    void UpdateHitBoxes() const;
    std::vector<CToolRenderable*>& GetList(CToolRenderable::Flags_t flag);

    std::string m_Name;
    std::array<std::unique_ptr<CToolSceneWorld>, 4> m_Worlds;
    std::vector<CToolRenderable*> m_Renderables, m_Lists[3]; // the lists are for the renderables' flags 4, 8 and 16
    std::vector<CToolViewWorlds*> m_Views;
    bool m_bUpdating = false;
    // Where each renderable can be hit, side by side: rays pass most of them.
    mutable std::vector<AABB_t> m_HitBoxes;
    mutable std::vector<CToolRenderable*> m_OldHitBoxes; // of these it isn't known
    mutable std::mutex m_HitBoxMutex;                    // of the last one
    std::unique_ptr<CToolTextureCache> m_pTextureCache;
};
