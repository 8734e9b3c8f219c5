#pragma once
// Scene objects that belong to one object of a tool, and move, are picked and go with it.

#include "iface/sceneobject.h"
#include "toolrender/hittest.h"

#include <mutex>

class CRenderableBinding;
class CToolRenderable;

// Its destructor deletes the scene objects.
class IToolSceneObjectContainer {
public:
    virtual ~IToolSceneObjectContainer() = default;
    virtual AABB_t GetHitBox() const { return {}; } // rays beside it aren't tested; not valid: none is
    virtual void HitTest(CHitTestQuery& /*query*/) {}
    virtual void SetTransform(const matrix3x4_t& transform) = 0; // of the tool's object, in the world
    virtual void CollectObjects(std::vector<CSceneObject*>& objects) const = 0;

protected:
    void HitBoxChanged() const; // for those that move by themselves, too

private:
    friend class CRenderableBinding;
    const CRenderableBinding* m_pBinding = nullptr; // in which it is
};

// Places the object, and tells the scene system.
void SetSceneObjectTransform(CSceneObject& object, const matrix3x4_t& transform);

class CSimpleSceneObjectContainer : public IToolSceneObjectContainer {
public:
    // The object stands at `local` below the tool's object, or stays where it is.
    explicit CSimpleSceneObjectContainer(CSceneObject* object, const matrix3x4_t& local = g_MatrixIdentity,
                                         bool followsTransform = true)
        : m_pObject(object), m_Local(local), m_bFollowsTransform(followsTransform) {}
    ~CSimpleSceneObjectContainer() override;

    void SetTransform(const matrix3x4_t& transform) override;
    void CollectObjects(std::vector<CSceneObject*>& objects) const override { objects.push_back(m_pObject); }

private:
    CSceneObject* m_pObject;
    matrix3x4_t m_Local;
    bool m_bFollowsTransform;
};

// What was drawn for one object in one scene world. Containers may come from several threads.
class CRenderableBinding {
public:
    explicit CRenderableBinding(CToolRenderable* owner = nullptr) : m_pOwner(owner) {}

    void AddContainer(std::unique_ptr<IToolSceneObjectContainer> container); // null is ignored
    void SetTransform(const matrix3x4_t& transform);
    AABB_t GetHitBox() const;
    void HitTest(CHitTestQuery& query) const;
    void CollectObjects(std::vector<CSceneObject*>& objects) const;
    void Clear();
    const std::vector<std::unique_ptr<IToolSceneObjectContainer>>& GetContainers() const { return m_Containers; }

private:
    friend class IToolSceneObjectContainer;
    void HitBoxChanged() const;

    CToolRenderable* const m_pOwner; // null: nobody asks where it can be hit
    std::mutex m_Mutex;
    matrix3x4_t m_Transform;
    std::vector<std::unique_ptr<IToolSceneObjectContainer>> m_Containers;
};
