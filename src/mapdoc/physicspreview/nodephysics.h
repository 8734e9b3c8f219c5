#pragma once
// A map node in the simulation, as one sees it through certain instances.

#include "mapdoc/instances/instance.h"
#include "mapdoc/physicspreview/physicsobject.h"

class CMapPhysicsPin;

class CMapNodePhysics {
public:
    CMapNodePhysics(IPhysicsWorld& world, CMapNode& node, const CMapInstancePath& path)
        : m_World(world), m_hNode(node.GetHandle()), m_Path(path) {}
    ~CMapNodePhysics() { DestroyPins(); }
    CMapNodePhysics(const CMapNodePhysics&) = delete;

    CMapNode* GetNode() const { return g_pDataModel->GetElement<CMapNode>(m_hNode); } // null once it is gone
    const CMapInstancePath& GetPath() const { return m_Path; }
    // Follows the node, with what is pinned of it.
    void Update();
    // For a model that was loaded anew.
    bool IsOutOfDate() const;

    void SetFalling(bool falls); // while it can, and the user may move it but doesn't
    bool IsFalling() const { return m_bFalls; }
    // Puts the node where its body is now. False when it has left the map: then it stays where it was last.
    bool HasMoved() const;
    void WriteBackToNode();

    IPhysicsBody* FindBody(const char* name) const; // "": the first one; null when there is none

private:
    struct Pin_t { // what it was made of
        DmElementHandle_t node;
        IPhysicsBody* target;
        int build; // of the target
        CTransform place;
        Vector offset;
        bool isRotationHeld, isRigid;
        bool operator==(const Pin_t&) const = default;
    };
    struct PhysicsPin_t {
        IPhysicsBody* anchor;
        IPhysicsJoint* joint;
    };

    bool CanFall() const;
    void ApplyFalling();
    CTransform GetPlaceInMap(const CMapNode& node) const;
    std::vector<CMapPhysicsPin*> GetPins() const;
    void UpdatePins();
    void DestroyPins();

    IPhysicsWorld& m_World;
    const DmElementHandle_t m_hNode;
    const CMapInstancePath m_Path;
    std::vector<std::unique_ptr<CPhysicsObject>> m_Objects; // one, or one for each model of a smart prop
    std::vector<Pin_t> m_PinSources;
    std::vector<PhysicsPin_t> m_Pins;
    CPhysicsObject::Pose_t m_Written; // where the bodies were when the node was last there, too
    bool m_bShallFall = false, m_bFalls = false;
};
