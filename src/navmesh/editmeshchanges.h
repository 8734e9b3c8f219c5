#pragma once
// Who wants to know what changes in an edited navigation mesh, and what the mesh tells.

#include "morv0/text.h"
#include "morv0/vector.h"
#include "polygonmesh/handles.h"

#include <map>
#include <string>

class CNavEditMesh;

using NavEditAreaHandle_t = MeshHandle_t<struct NavEditAreaKind>;
using NavEditConnectionHandle_t = MeshHandle_t<struct NavEditConnectionKind>;
using NavEditTagHandle_t = MeshHandle_t<struct NavEditTagKind>;

enum NavEditChangeFlags_t : uint32_t {
    NAV_EDIT_CHANGE_CREATED = 1,
    NAV_EDIT_CHANGE_GEOMETRY = 2,    // corners, or the order of the sides
    NAV_EDIT_CHANGE_CONNECTIONS = 4, // one more or one less
};

// Gathers the changes of a mesh while it lives. Edits open one of their own; inside another one they become part of it:
//
//   CNavEditMeshChangeScope change(&mesh, "ApplyTransformToAreas");
//   for (…) mesh.SetAreaVertices(…);
class CNavEditMeshChangeScope {
public:
    CNavEditMeshChangeScope(CNavEditMesh* mesh, TextView name); // without a mesh it does nothing
    ~CNavEditMeshChangeScope();
    CNavEditMeshChangeScope(const CNavEditMeshChangeScope&) = delete;
    CNavEditMeshChangeScope& operator=(const CNavEditMeshChangeScope&) = delete;

    const std::string& GetName() const { return m_Name; } // at most 63 characters
    // Those with any of the flags, by the index of their handles.
    CUtlVector<NavEditAreaHandle_t> GetChangedAreas(uint32_t flags) const;
    bool MarkChanged(NavEditAreaHandle_t area, uint32_t flags); // false when it had them all

private:
    struct Change {
        NavEditAreaHandle_t area;
        uint32_t flags = 0;
    };
    CNavEditMesh* m_pMesh;
    std::string m_Name;
    std::map<uint32_t, Change> m_Changes;
};

class INavEditMeshChangeListener {
public:
    virtual void OnBeginChange(const CNavEditMeshChangeScope& change) = 0;
    // What the listener changes now belongs to the same change, and nobody is told again.
    virtual void OnChangeComplete(const CNavEditMeshChangeScope& change) = 0;

protected:
    ~INavEditMeshChangeListener() = default;
};
