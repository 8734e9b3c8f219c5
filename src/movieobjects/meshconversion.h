#pragma once
// Between the meshes of modelling packages and the editor's polygon meshes.

#include "movieobjects/mesh.h"
#include "polygonmesh/polygonmesh.h"

struct DmeMeshConversionOptions_t {
    bool keepTexcoordV = false;     // even where the mesh says that it runs the other way
    bool reportFailedFaces = false; // each with a warning
};

// A polygon that the polygon mesh refused: where it begins in m_Faces of its face set, and why.
struct PolygonMeshFailedFace_t {
    int start;
    PolygonMeshAddFaceResult_t result;
};

// Replaces the polygon mesh by the base state "bind", or by another one. Corners with the same position index share a
// vertex. Polygons with fewer than three corners, and face sets without a material, are left out. False when a polygon
// was refused, or when there is no such state. `failures` gets a list for each face set.
bool ConvertDmeMeshToPolygonMesh(CPolygonMesh& out, const CDmeMesh& mesh,
                                 const DmeMeshConversionOptions_t& options = {});
bool ConvertDmeMeshStateToPolygonMesh(CPolygonMesh& out, const CDmeMesh& mesh, const CDmeVertexData& state,
                                      const DmeMeshConversionOptions_t& options = {},
                                      CUtlVector<CUtlVector<PolygonMeshFailedFace_t>>* failures = nullptr);

// Fills a new mesh. Faces are grouped by material and by their lightmap's scale bias, which each face set has as an
// attribute; faces without a material are left out.
void ConvertPolygonMeshToDmeMesh(CDmeMesh& mesh, const CPolygonMesh& polygonMesh);

// The half-edge that ends at the face's corner nearest to a right angle.
HalfEdgeHandle_t FindBestFaceStartHalfEdge(const CPolygonMesh& mesh, FaceHandle_t face);

// --- Vertex attributes for rendering --------------------------------------------------------------------

struct VertexFieldInfo_t {
    const CDmeVertexDataBase* vertexData;
    int field;
    bool includeName = false; // the vertex data's name tells it from others
};

struct VertexAttributeInfo_t {
    std::string semanticName;
    std::string vertexDataName; // only if asked for
    int semanticIndex = 0;
    int componentOffset = 0; // in floats, from the start of a vertex
    int componentCount = 0;
    bool includeName = false;
    bool highPrecision = false; // texture coordinates that are too large for small numbers
    DmAttributeType_t attributeType = DmAttributeType_t::Unknown;
};

struct VertexAttributeLayout_t {
    CUtlVector<VertexAttributeInfo_t> attributes; // one for each field
    int componentCount = 0;
};
// One after the other in each vertex. `options` may have a true "forceHighPrecisionTexcoords".
VertexAttributeLayout_t GenerateAttributesFromInfo(std::span<const VertexFieldInfo_t> fields,
                                                   const CDmElement* options = nullptr);
