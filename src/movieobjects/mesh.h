#pragma once
// What nodes show: imported polygon meshes with their materials.
//
//     for (int i = 0; i < mesh->m_FaceSets.Count(); ++i)
//         if (CDmeFaceSet* faces = mesh->m_FaceSets.GetElement(i)) …

#include "mathlib/aabb.h"
#include "movieobjects/vertexdata.h"

class CDmeSingleIndexedComponent;

struct BoundingSphere_t {
    Vector center;
    float radius = 0;
};

class CDmeShape : public CDmElement {
    FIELDS(CDmeShape)
    FIELD(CDmMemberVar<bool>, m_bVisible, true, .key = "visible")
    END_FIELDS

    // In its own space. A point at the origin for a shape without an extent.
    virtual BoundingSphere_t GetBoundingSphere() const { return {}; }
    virtual AABB_t GetBoundingBox() const { return {{}, {}}; }
};

class CDmeMaterial : public CDmElement {
    FIELDS(CDmeMaterial)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_MaterialName, {}, .key = "mtlName") // the asset's path
    END_FIELDS

    const char* GetMaterialName() const { return m_MaterialName->String(); }
};

// Polygons of one material.
class CDmeFaceSet : public CDmElement {
    FIELDS(CDmeFaceSet)
    FIELD(CDmMemberArray<int32_t>, m_Faces, {}, .key = "faces") // the vertices of each polygon, then -1
    FIELD(CDmMemberElement<CDmeMaterial>, m_Material, {}, .key = "material")
    END_FIELDS

    // How many vertices there are from this place in m_Faces to the end of the polygon.
    int GetNextPolygonVertexCount(int first) const;
};

class CDmeMesh : public CDmeShape {
    FIELDS(CDmeMesh)
    FIELD(CDmMemberElement<CDmeVertexData>, m_BindState, {}, .key = "bindState")
    FIELD(CDmMemberElement<CDmeVertexData>, m_CurrentState, {}, .key = "currentState")
    FIELD(CDmMemberElementArray<CDmeVertexData>, m_BaseStates, {}, .key = "baseStates",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberElementArray<CDmeVertexDeltaData>, m_DeltaStates, {}, .key = "deltaStates",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW | DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberElementArray<CDmeFaceSet>, m_FaceSets, {}, .key = "faceSets",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    // Left and right weight for each delta state, now and as they follow their controls.
    FIELD(CDmMemberArray<Vector2D>, m_DeltaStateWeights, {}, .key = "deltaStateWeights")
    FIELD(CDmMemberArray<Vector2D>, m_DeltaStateWeightsLagged, {}, .key = "deltaStateWeightsLagged")
    END_FIELDS

    CDmeVertexData* FindBaseState(TextView name) const; // in any case; null when there is none
    CDmeVertexData* FindOrCreateBaseState(TextView name);
    void SetCurrentBaseState(TextView name); // none when there is none of that name

    // Face sets with the old material get the new one, which they share. Paths may be written in any way. A null
    // old path is any material.
    void ReplaceMaterial(const char* oldPath, TextView newPath);

    BoundingSphere_t GetBoundingSphere() const override { return ComputeBoundingSphere(); }
    AABB_t GetBoundingBox() const override { return ComputeBoundingBox(); }
    // Of the current state, or another one, and of all its positions, or those selected.
    BoundingSphere_t ComputeBoundingSphere(const CDmeVertexData* state = nullptr,
                                           const CDmeSingleIndexedComponent* selection = nullptr) const;
    AABB_t ComputeBoundingBox(const CDmeVertexData* state = nullptr,
                              const CDmeSingleIndexedComponent* selection = nullptr) const;

    void OnAttributeChanged(CDmAttribute* attribute) override; // new delta states get weights
    void OnDestruction() override;

private:
    CUtlVector<Vector> GetPositions(const CDmeVertexData* state, const CDmeSingleIndexedComponent* selection) const;
};
