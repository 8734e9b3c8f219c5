#pragma once
// What a map node is in the simulation: a body with the shapes of its mesh, or the bodies of its model.

#include "mapdoc/buildrecords.h"
#include "mapdoc/physicspreview/modelshapes.h"

class CBaseToolsModelInstance;
class CMapNode;
class CMapTerrainGround;
class CModel;

class CPhysicsObject {
public:
    explicit CPhysicsObject(IPhysicsWorld& world) : m_World(world) {}
    ~CPhysicsObject() { Release(); }
    CPhysicsObject(const CPhysicsObject&) = delete;

    // Brings it up to date with the node, which one sees there in the map through the instances. What hasn't changed
    // stays as it is, and bodies that fall go on falling. The name is for debuggers.
    void FollowNode(CMapNode& node, const CMapInstancePath& path, const CTransform& place, const char* name);
    void FollowGround(const CMapTerrainGround& ground, size_t block, const CTransform& place, const char* name);
    void FollowModel(const MapModelRecord_t& model, std::span<const MapBone_t> posed, const char* name);

    // Several bodies fall apart, which only shows on models that can be posed.
    bool CanFall(bool isPosable) const;
    void SetFalling(bool falls);
    IPhysicsBody* FindBody(const char* bone) const; // "": the first one; null when there is none
    int GetBuildCount() const { return m_nBuilds; } // another one: it has other bodies than before

    struct Pose_t {
        CTransform place;             // of the node, in the map
        std::vector<MapBone_t> bones; // in the model; none when it has a single body
        bool operator==(const Pose_t&) const = default;
    };
    Pose_t GetPose() const;
    // The pose's bones, and those that only the user or an animation has posed: they stay as they are, relative to
    // their parents.
    std::vector<MapBone_t> GetBonesToKeep(const Pose_t& pose) const;
    // The node has been put where the bodies are, and posed like them.
    void AcceptPlace(const CTransform& place, std::span<const MapBone_t> posed);
    bool IsAt(const CTransform& place) const; // the node has been there
    bool IsOutOfDate() const;                 // its model was loaded anew

private:
    // What the shapes are made of. While it is the same, they stay.
    struct Source_t {
        std::array<uint64_t, 2> meshStamps{};
        std::vector<Vector> ownPositions{}; // of the mesh, as one sees it there
        MapPhysicsType_t type = MapPhysicsType_t::None;
        float simplification = 0;
        ModelCollision_t collision{};
        CUtlVector<Vector> tube{}; // around a path
        uint32_t groundRevision = 0;
        CStrongHandle<InfoForResourceTypeCModel> model{};
        const CModel* loaded = nullptr; // another one once its file was read again
        const KPhysXAggregateData_t* data = nullptr;
        Vector scale{1, 1, 1};
        bool operator==(const Source_t&) const = default;
    };

    void Release();
    // A body that waits for shapes. Null when there is one with these already.
    IPhysicsBody* BeginBody(const Source_t& source, const char* name);
    void PlaceBody(const CTransform& place, bool isNew);
    bool CanBodyFall() const;
    void AddShape(CollisionShape_t shape);
    void AddBodies(const char* name);
    void SyncCloth(std::span<const MapBone_t> posed, bool beginsAnew);
    void PlaceBodies(CBaseToolsModelInstance* posed);
    float GetScale() const; // of the model, for all axes; negative when it is mirrored
    CTransform GetTurnOfScale() const;
    CTransform GetTurnOfBodies() const;

    IPhysicsWorld& m_World;
    Source_t m_Source;
    CTransform m_Place;              // without scale
    std::vector<MapBone_t> m_Posed;  // how the node poses the model,
    std::vector<MapBone_t> m_Shown;  // or how an animation does until it falls
    IPhysicsBody* m_pBody = nullptr; // one of them at most
    IPhysicsAggregate* m_pAggregate = nullptr;
    IPhysicsCloth* m_pCloth = nullptr;   // beside them, or alone
    CTransform m_ClothPlace;             // for which the cloth was last told where its bones are,
    std::vector<MapBone_t> m_ClothBones; // and how they were posed
    bool m_bFalls = false;
    bool m_bStretched = false;              // the body's shapes are, in each direction by itself
    std::vector<CollisionShape_t> m_Shapes; // that were made for the body
    int m_nBuilds = 0;
};
