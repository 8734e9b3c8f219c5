#pragma once
// All that a document shows, and the scene worlds in which it stands.
//
//     CToolRenderWorld world("Maps");
//     CToolViewWorlds view(world, "Left", 0);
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
    CToolSceneWorld(const char* name, SceneWorldKind_t kind, CToolViewWorlds* view = nullptr);
    ~CToolSceneWorld(); // renderables lose what they drew there

    CToolViewWorlds* GetView() const { return m_pView; } // null: all views show it
    SceneWorldKind_t GetKind() const { return m_Kind; }
    ISceneWorld* GetSceneWorld() const { return m_pSceneWorld; } // null without a scene system
    int GetIndex() const;                                        // the same for no other world of its render world

    void SetSuspended(bool isSuspended) { m_bSuspended = isSuspended; } // then nothing gets dirty
    void Invalidate(RenderableWorldBinding_t& binding, uint32_t reasons);
    void RemoveDirty(RenderableWorldBinding_t& binding);
    const std::vector<RenderableWorldBinding_t*>& GetDirty() const { return m_Dirty; }

private:
    CToolViewWorlds* m_pView;
    SceneWorldKind_t m_Kind;
    ISceneWorld* m_pSceneWorld = nullptr;
    bool m_bSuspended = false;
    std::vector<RenderableWorldBinding_t*> m_Dirty;
};

// The worlds that one viewport has for itself. It joins the render world and leaves it by itself.
class CToolViewWorlds {
public:
    CToolViewWorlds(CToolRenderWorld& world, const char* name, int index); // a number for each view
    ~CToolViewWorlds();

    int GetIndex() const { return m_nIndex; }
    CToolSceneWorld& GetWorld(SceneWorldKind_t kind) const; // from SCENEWORLD_SCREEN on
    std::vector<ISceneWorld*> GetSceneWorlds() const;       // with those of all views, in the order of their kinds

    ToolView_t camera;
    const IToolRenderPass* pass = nullptr;
    bool needsRedraw = true; // set when something in it gets dirty

private:
    CToolRenderWorld& m_World;
    int m_nIndex;
    std::vector<std::unique_ptr<CToolSceneWorld>> m_Worlds;
};

class CToolRenderWorld {
public:
    explicit CToolRenderWorld(std::string name);
    ~CToolRenderWorld(); // renderables that are left are unregistered

    void RunFrameCallbacks(float seconds);
    // Draws what is dirty in the worlds of all views. Objects that change meanwhile are drawn the next time.
    void UpdateRenderables();
    void HitTest(CHitTestQuery& query) const; // through what was drawn, of all visible renderables

    CToolSceneWorld* GetWorld(SceneWorldKind_t kind) const; // of those that all views show
    const std::vector<CToolViewWorlds*>& GetViews() const { return m_Views; }
    const std::vector<CToolRenderable*>& GetRenderables() const { return m_Renderables; }
    CToolTextureCache& GetTextureCache() const { return *m_pTextureCache; }

private:
    friend class CToolRenderable;
    friend class CToolViewWorlds;

    std::string m_Name;
    std::array<std::unique_ptr<CToolSceneWorld>, 4> m_Worlds;
    std::vector<CToolRenderable*> m_Renderables, m_Lists[3]; // the lists are for the renderables' flags 4, 8 and 16
    std::vector<CToolViewWorlds*> m_Views;
    std::unique_ptr<CToolTextureCache> m_pTextureCache;
};
