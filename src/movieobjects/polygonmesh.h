#pragma once
// Polygon meshes as elements, for documents, undo and the clipboard.
//
//     element->SetPolygonMesh(mesh); // and back: element->GetPolygonMesh(mesh)
//
// Elements of the mesh are numbered as they lie in its tables, -1 is none.

#include "datamodel/element.h"
#include "polygonmesh/polygonmesh.h"

// The stream of subdivided corners that refines another stream.
class CDmePolygonMeshSubdivisiondataBinding : public CDmElement {
    FIELDS(CDmePolygonMeshSubdivisiondataBinding)
    FIELD(CDmMemberVar<int32_t>, m_nTargetDataType, 0, .key = "targetDataType") // MeshValueKind
    FIELD(CDmMemberVar<int32_t>, m_nTargetStreamIndex, 0, .key = "targetStreamIndex")
    FIELD(CDmMemberVar<int32_t>, m_nStreamSourceType, 0, .key = "streamSourceType")
    END_FIELDS
};

// Its values are in the array attribute "data", whose type tells the kind of the stream.
class CDmePolygonMeshDataStream : public CDmElement {
    FIELDS(CDmePolygonMeshDataStream)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_StandardAttributeName, {}, .key = "standardAttributeName") // its meaning
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_SemanticName, {}, .key = "semanticName")
    FIELD(CDmMemberVar<int32_t>, m_nSemanticIndex, 0, .key = "semanticIndex")
    FIELD(CDmMemberVar<int32_t>, m_nVertexBufferLocation, 0, .key = "vertexBufferLocation")
    FIELD(CDmMemberVar<int32_t>, m_nDataStateFlags, 0, .key = "dataStateFlags") // MeshChangeClass
    FIELD(CDmMemberElement<CDmePolygonMeshSubdivisiondataBinding>, m_SubdivisionBinding, {},
          .key = "subdivisionBinding")
    END_FIELDS

    void OnDestruction() override;
};

// The data of one kind of element.
class CDmePolygonMeshDataArray : public CDmElement {
    FIELDS(CDmePolygonMeshDataArray)
    FIELD(CDmMemberVar<int32_t>, m_nSize, 0, .key = "size")
    FIELD(CDmMemberElementArray<CDmePolygonMeshDataStream>, m_Streams, {}, .key = "streams")
    END_FIELDS

    void SetFromStreamTable(const CPolygonMeshStreamTable& table);
    // Into a table that has m_nSize elements. Streams with another number of values are left out.
    void AddStreamsTo(CPolygonMeshStreamTable& table) const;
    void OnDestruction() override;
};

// The streams of subdivided corners: the patches of all corners, one after the other.
class CDmePolygonMeshSubdivisionData : public CDmElement {
    FIELDS(CDmePolygonMeshSubdivisionData)
    FIELD(CDmMemberArray<int32_t>, m_SubdivisionLevels, {}, .key = "subdivisionLevels") // of each corner
    FIELD(CDmMemberElementArray<CDmePolygonMeshDataStream>, m_Streams, {}, .key = "streams")
    END_FIELDS

    void SetFromStreamTable(const CPolygonMeshFaceVertexStreamTable& table);
    void
    AddStreamsTo(CPolygonMeshFaceVertexStreamTable& table) const; // nothing unless there is a level for each corner
    void OnDestruction() override;
};

class CDmePolygonMesh : public CDmElement {
    FIELDS(CDmePolygonMesh)
    FIELD(CDmMemberArray<int32_t>, m_VertexEdgeIndices, {}, .key = "vertexEdgeIndices")
    FIELD(CDmMemberArray<int32_t>, m_VertexDataIndices, {}, .key = "vertexDataIndices")
    FIELD(CDmMemberArray<int32_t>, m_EdgeVertexIndices, {}, .key = "edgeVertexIndices") // "edge" is half-edge here
    FIELD(CDmMemberArray<int32_t>, m_EdgeOppositeIndices, {}, .key = "edgeOppositeIndices")
    FIELD(CDmMemberArray<int32_t>, m_EdgeNextIndices, {}, .key = "edgeNextIndices")
    FIELD(CDmMemberArray<int32_t>, m_EdgeFaceIndices, {}, .key = "edgeFaceIndices")
    FIELD(CDmMemberArray<int32_t>, m_EdgeDataIndices, {}, .key = "edgeDataIndices")
    FIELD(CDmMemberArray<int32_t>, m_EdgeVertexDataIndices, {}, .key = "edgeVertexDataIndices")
    FIELD(CDmMemberArray<int32_t>, m_FaceEdgeIndices, {}, .key = "faceEdgeIndices")
    FIELD(CDmMemberArray<int32_t>, m_FaceDataIndices, {}, .key = "faceDataIndices")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_Materials, {}, .key = "materials")
    FIELD(CDmMemberElement<CDmePolygonMeshDataArray>, m_VertexData, {}, .key = "vertexData",
          .flags = DMMEMBER_NEW_ELEMENT, .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberElement<CDmePolygonMeshDataArray>, m_FaceVertexData, {}, .key = "faceVertexData",
          .flags = DMMEMBER_NEW_ELEMENT, .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberElement<CDmePolygonMeshDataArray>, m_EdgeData, {}, .key = "edgeData", .flags = DMMEMBER_NEW_ELEMENT,
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberElement<CDmePolygonMeshDataArray>, m_FaceData, {}, .key = "faceData", .flags = DMMEMBER_NEW_ELEMENT,
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberElement<CDmePolygonMeshSubdivisionData>, m_SubdivisionData, {}, .key = "subdivisionData",
          .flags = DMMEMBER_NEW_ELEMENT, .elementFlags = DMATTRIBUTE_MUST_FOLLOW)
    END_FIELDS

    // Numbers that are infinite or none are stored as 0.
    void SetPolygonMesh(const CPolygonMesh& mesh);
    // Replaces the mesh. It is left without elements when the data doesn't fit them. Returns how many faces had to be
    // left out, since their edges aren't connected as they should be.
    int GetPolygonMesh(CPolygonMesh& mesh) const;
    void OnDestruction() override;
};
