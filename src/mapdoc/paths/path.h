#pragma once
// Paths: entities whose nodes, in the order of the children, lie on one curve.
//
// A path begins where its first node stands, and hears of every change of its nodes.

#include "mapdoc/entities/entity.h"
#include "mathlib/bezierpath.h"

class CMapPath;

#define PATH_TANGENTS(ROW) ROW(Linear, 0) ROW(Spline, 1) ROW(Unweighted, 2) ROW(Weighted, 3) // as BezierTangent_t
ENUM(BezierPathTangentType_t, int32_t, PATH_TANGENTS)

#define PATH_INTERPOLATIONS(ROW) ROW(Linear, 0) ROW(Spline, 1) ROW(Bezier, 2, "Piecewise Bezier")
ENUM(PathInterpolationType_t, int32_t, PATH_INTERPOLATIONS)

class CMapPathNode : public CMapEntity {
public:
    FIELDS(CMapPathNode)
    FIELD(CUtlString, m_PathNodeName, {}, .key = "pathNodeName", .label = "Node Name")
    FIELD(Vector, m_vInTangent, {}, .key = "inTangent", .label = "Incoming Tangent", .hidden = true)
    FIELD(Vector, m_vOutTangent, {}, .key = "outTangent", .label = "Outgoing Tangent", .hidden = true)
    FIELD(BezierPathTangentType_t, m_nInTangentType, BezierPathTangentType_t::Linear, .key = "inTangentType",
          .label = "Incoming Tangent Type", .editor = EDIT_CHOICES, .set = SETTER(SetInTangentType),
          .state = STATE(self.HasOwnTangents() ? Editable : Hidden))
    FIELD(BezierPathTangentType_t, m_nOutTangentType, BezierPathTangentType_t::Linear, .key = "outTangentType",
          .label = "Outgoing Tangent Type", .editor = EDIT_CHOICES, .set = SETTER(SetOutTangentType),
          .state = STATE(self.HasOwnTangents() ? Editable : Hidden))
    END_FIELDS

    enum Side { INCOMING, OUTGOING };
    CMapPath* GetPath() const; // null when it is in none
    // Relative to the node, as the path and the neighbours have it.
    Vector GetTangentHandle(Side side) const;
    // The curve stays as it is, as far as the new type can do that.
    void SetTangentType(Side side, BezierPathTangentType_t type);
    void SetInTangentType(const BezierPathTangentType_t& type) { SetTangentType(INCOMING, type); }
    void SetOutTangentType(const BezierPathTangentType_t& type) { SetTangentType(OUTGOING, type); }
    float GetSegmentLength() const; // to the next node; 0 for the last one
    bool HasOwnTangents() const;    // its path doesn't choose them

    bool IsPinEnabled() const { return GetKeyValueInt("pin_enabled") != 0; }
    float GetRadiusScale() const { return GetKeyValueFloat("radius_scale"); }
    Vector GetColorVector() const; // from 0 to 1

    void DoTransform(const KMatrix& matrix, bool withChildren = true) override;
    void Mirror(const Vector& planeNormal, float planeDistance) override;
    bool WriteEntityKeyValues(KeyValues& keys) const override;
    ParticleSnapshot_t GetParticleSnapshot() const override; // that of its path
    CUtlString GetDisplayName() const override;
    Color GetRenderColor() const override;
    float GetSizeHint() const override { return 64; }
    void Render(CToolRenderContext& context) override;
    void InvalidateRenderables() override;
    void CreateHelpers() override;
    void OnMemberChanged(const void* member) override;
    void OnKeyValueChanged(const char* key, const char* value) override; // its path is told
    void PrePlacementCloneFixup(CMapNode& clone, const Vector& displacement) const override;

private:
    friend CMapPath;
    // Until it is placed: what it was copied from, beside which it belongs in the same path.
    DmElementHandle_t m_hSource;
    bool m_bBeforeSource = false;
};

// Points along a path, in its own space.
struct PathSamples_t {
    CUtlVector<Vector> positions, colors; // colours from 0 to 1
    CUtlVector<float> radii;              // as the nodes scale them
    CUtlVector<float> parameters;         // from 0 to 1, the same step for each segment
    CUtlVector<int> nodes;                // the sample at each node
};

class CMapPath : public CMapEntity {
public:
    FIELDS(CMapPath)
    FIELD(PathInterpolationType_t, m_InterpolationType, PathInterpolationType_t::Spline, .key = "interpolationType",
          .label = "Path Type", .editor = EDIT_CHOICES, .set = SETTER(SetInterpolationType))
    FIELD(float, m_flParticleSnapshotSpacing, 16, .key = "particleSnapshotSpacing",
          .label = "Particle Snapshot Spacing", .min = 1, .max = 100,
          .state = STATE(*self.GetGameClassName() ? Hidden : Editable))
    END_FIELDS

    CUtlVector<CMapPathNode*> GetPathNodes() const;
    int GetPathNodeIndex(const CMapPathNode* node) const; // -1: it is none of them
    CMapPathNode* GetNextPathNode(const CMapPathNode* node) const;
    CMapPathNode* GetPreviousPathNode(const CMapPathNode* node) const;
    // A new one at the end, which may begin as a copy. Null when the path is in no document.
    CMapPathNode* AddPathNode(const CMapPathNode* source = nullptr);
    void SetInterpolationType(const PathInterpolationType_t& type);

    // --- The curve --------------------------------------------------------------------------------------

    enum class Space { Path, World };
    CUtlVector<BezierPathNode_t> GetControlPoints(Space space) const;
    bool GetCurve(Space space, CBezierPath& curve) const; // false, with no curve, for fewer than two nodes
    // With `adaptive`, as many as it takes to follow the curve; else about that far apart. None without a curve.
    PathSamples_t SamplePath(bool adaptive, float spacing) const;

    // --- What things bump into: a tube around the curve, if the keys want it ------------------------------

    virtual bool HasStaticCollision() const;
    virtual struct TubeMesh_t BuildCollisionMesh() const; // in the path's own space

    void SetGameClassName(const char* name, bool fixKeys = false) override;
    bool WriteEntityKeyValues(KeyValues& keys) const override;
    std::optional<BuilderMeshRecord_t> GetBuilderMesh(MapMeshPart part, bool inNodeSpace) const override;
    ParticleSnapshot_t GetParticleSnapshot() const override;
    CUtlString GetDisplayName() const override;
    int GetChildInsertIndex(const CMapNode* child) const override;
    bool SelectsAsUnit(int mode) const override { return mode == 0; } // else one takes hold of its nodes
    bool CanSetPivot() const override { return false; }               // it stands where its first node does
    void Mirror(const Vector& planeNormal, float planeDistance) override;
    void OnEdited(const MapNodeEdit_t& edit) override;
    void OnChildChanged(CMapNode* child, MapNodeChange_t change) override;
    void ComputeOwnBounds(AABB_t& world, AABB_t& local) const override;
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override; // the curve; it has no box
    void OnNodeChanged(MapNodeChange_t change) override;
    void OnMemberChanged(const void* member) override;
    void Render(CToolRenderContext& context) override;

protected:
    void DrawCurve(CToolRenderContext& context, bool showsLine, bool canBeClicked) const;
    void DrawCollision(CToolRenderContext& context) const;
    virtual void OnPathChanged();                    // its shape, or what its nodes say
    virtual struct TubeMesh_t BuildPickMesh() const; // where the user can click it, in the path's own space
    // Makes a document of the tube, which is in the path's own space. The record says how it is collided with.
    bool StoreBuilderMesh(struct TubeMesh_t tube, TextView material, bool inNodeSpace,
                          BuilderMeshRecord_t& record) const;

private:
    const char* GetNodeClass() const;
    void FollowFirstNode();
    std::unique_ptr<RayTracingEnvironment> m_pPickMesh; // null: it has changed
};
