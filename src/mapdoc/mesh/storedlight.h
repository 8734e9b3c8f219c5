#pragma once
// The light that maps have stored for a mesh is a list of its corners, in the order of the faces. Edits that change the
// corners take the list along.

#include "polygonmesh/polygonmesh.h"

class CMapMesh;

class CStoredMeshLight {
public:
    explicit CStoredMeshLight(const CMapMesh& node); // before the edit
    // After it. New corners get what is around them; what can't be lit in this way has no light until the next bake.
    void Follow(CMapMesh& node, const CPolygonMeshChangeScope& change) const;

private:
    struct Corner_t {
        FaceHandle_t face;
        VertexHandle_t vertex;
        int values; // several where it is subdivided
        bool operator==(const Corner_t&) const = default;
    };
    static std::vector<Corner_t> GetCorners(const CPolygonMesh& mesh);
    class CLight;

    std::vector<Corner_t> m_Corners; // none: nothing is stored
};
