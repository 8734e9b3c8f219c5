#pragma once
// The vertices of a mesh in one state.
//
//     int texcoords = vertices->CreateField(DmeVertexField::Texcoord);
//     vertices->SetField<Vector2D>(texcoords, values, indices);
//
// Each field, such as the positions, is an array of values beside an array of indices, which tells the value of each
// vertex. The attributes "position$0" and "position$0Indices" are one; the number counts fields of one meaning. Weights
// and joints of skinned meshes have no indices: there are m_nJointCount of them for each position.
//
// All functions take a field as its place in m_VertexFormat.

#include "datamodel/element.h"

#include <span>
#include <string>

enum class DmeVertexField : uint8_t {
    Position,
    Normal,
    Tangent,
    Texcoord,
    Texcoord1,
    Color,
    BlendWeights,
    BlendIndices,
    Balance,
    Speed,
    Wrinkle,
    Weight,
    ClothEnable,
};

class CDmeVertexDataBase : public CDmElement {
    FIELDS(CDmeVertexDataBase)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_VertexFormat, {}, .key = "vertexFormat") // the fields' names
    FIELD(CDmMemberVar<int32_t>, m_nJointCount, 0, .key = "jointCount")
    FIELD(CDmMemberVar<bool>, m_bFlipVCoordinates, false, .key = "flipVCoordinates")
    END_FIELDS

    // --- Fields. -1 is none. A name alone, without its arrays, is no field. ---

    int FindField(TextView name) const; // in any case
    int FindField(DmeVertexField field) const;
    // Finds or makes it, with an index of 0 for each vertex. -1 for skinning data, and when there are attributes of
    // that name and of another kind.
    int CreateField(TextView name, DmAttributeType_t arrayType);
    int CreateField(DmeVertexField field);

    const char* GetFieldName(int field) const; // null out of range
    struct Semantic {
        std::string name;
        int index = 0;
    };
    Semantic GetFieldSemantic(int field) const; // "texcoord" and 1 of "texcoord$1"

    CDmAttribute* GetFieldData(int field) const;           // an array of its type; null when there is no field
    CDmArrayRef<int32_t> GetFieldIndices(int field) const; // not bound for skinning data
    const CUtlVector<Vector>& GetPositions() const;        // empty when there are none
    // Nothing for a field of another type.
    template <class T> void SetField(int field, std::span<const T> values, std::span<const int32_t> indices) {
        CDmArrayRef<T> data(GetFieldData(field));
        if (!data.IsValid()) return;
        data.CopyArray(values);
        GetFieldIndices(field).CopyArray(indices);
    }
    void ClearField(int field); // it stays, without values

    // --- Vertices ---

    int GetVertexCount() const;
    int AddVertices(int count); // the first new one. Their indices are 0.
    bool HasSkinningData() const;

    // Whether the values are differences to another state.
    virtual bool IsVertexDeltaData() const { return false; }

private:
    int m_nAddedVertices = 0; // while there are no indices to count
};

class CDmeVertexData : public CDmeVertexDataBase {
    FIELDS(CDmeVertexData)
    END_FIELDS
};

// A blend shape. Its fields list the vertices that it moves, each with as many of them as it likes.
class CDmeVertexDeltaData : public CDmeVertexDataBase {
    FIELDS(CDmeVertexDeltaData)
    FIELD(CDmMemberVar<bool>, m_bCorrected, false, .key = "corrected")
    FIELD(CDmMemberVar<bool>, m_bRenderVerts, false, .key = "renderVerts", .elementFlags = DMATTRIBUTE_NOT_SAVED)
    END_FIELDS

    bool IsVertexDeltaData() const override { return true; }
};
