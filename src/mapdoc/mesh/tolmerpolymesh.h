#pragma once
// The polygon mesh that nodes of a map show: with loaded materials, and listeners that hear of every change.
//
// What one asks of such a mesh or does to it are functions in the headers beside this one, as with any polygon mesh.
// Each edit is one change, named after its function:
//
//     AssignMaterialToFaces(mesh, faces, "materials/brick.kmat");
//     OffsetFacesAlongNormal(mesh, faces, 8);

#include "mapdoc/mesh/materials.h"
#include "mathlib/aabb.h"
#include "polygonmesh/polygonmesh.h"

// Why a face is among the changed ones, beside PolygonMeshFaceChange.
enum MapMeshFaceChange : int32_t {
    MAPFACE_LOADED = 0x10,
    MAPFACE_MATERIAL = 0x80,
    MAPFACE_FLAGS = 0x100,
};

// What kind of edit a change is: CPolygonMeshChangeScope::SetUserMode.
enum MapMeshEdit_t : int {
    MAPMESH_COMPONENT_EDIT = 0,
    MAPMESH_WHOLE_EDIT = 1, // textures stay on the faces
    MAPMESH_OVERRIDE_MATERIAL = 2,
};

class ITolmerMeshChangeListener {
public:
    virtual void OnMeshBeginChange(CPolygonMeshChangeScope& change) = 0; // what it changes itself isn't noted
    virtual void OnMeshChangeComplete(CPolygonMeshChangeScope& change) = 0;
    virtual void OnMeshMaterialsChanged() = 0; // other names than before

protected:
    ~ITolmerMeshChangeListener() = default;
};

class CTolmerPolyMesh : public CPolygonMesh {
public:
    CTolmerPolyMesh() = default;
    CTolmerPolyMesh(const CTolmerPolyMesh& other) : CPolygonMesh() { *this = other; }
    // Listeners stay those of each mesh, and nobody is told. All data comes along, also what no material reads.
    CTolmerPolyMesh& operator=(const CTolmerPolyMesh& other);
    CTolmerPolyMesh& operator=(const CPolygonMesh& other);

    void AddListener(ITolmerMeshChangeListener* listener); // once, however often it is added
    void RemoveListener(ITolmerMeshChangeListener* listener);

    // --- Materials ----------------------------------------------------------------------------------------

    // One for each material of the mesh.
    struct MaterialSlot {
        CUtlString name; // the override's, if there is one
        CMaterialHandle material;
        uint16_t flags = 0; // MapMaterialFlags_t
        bool operator==(const MaterialSlot&) const = default;
    };
    const CUtlVector<MaterialSlot>& GetMaterialSlots() const { return m_MaterialSlots; }
    CMaterialHandle GetMaterialResource(int index) const;                 // empty out of range
    int FindMaterialResourceIndex(const CMaterialHandle& material) const; // -1: none
    // A missing attribute counts as 0.
    bool AnyMaterialHasIntAttribute(CUtlStringToken attribute, int value) const;

    // After changes of the faces' materials: drops those that no face has any more, loads the others, and adds or
    // removes the data that only they read. Data is kept as long as a material isn't there that might read it, or is
    // under the override.
    void UpdateMaterialTable() { ListMaterials(m_bLoadMaterials); }
    void SetLoadMaterialResources(bool load) { m_bLoadMaterials = load; } // from the next update on

    // Shown in place of all the mesh's own; "" or null for none.
    void SetWholeMeshOverrideMaterial(const char* name);
    const char* GetWholeMeshOverrideMaterial() const { return m_OverrideMaterial.Get(); }

    // --- Kept for others ----------------------------------------------------------------------------------

    // The faces' texture axes don't fit the texture coordinates, as after loading: RefitTextureAxes.
    bool AreTextureAxesDirty() const { return m_bTextureAxesDirty; }
    void SetTextureAxesDirty(bool dirty = true) { m_bTextureAxesDirty = dirty; }

    // Faces were lost when it was read from a file, and nobody has edited it since.
    bool HasLostFaces() const { return m_bHasLostFaces; }
    void SetHasLostFaces(bool lost) { m_bHasLostFaces = lost; }

    // The box around the displaced surface of subdivided faces. Not valid when there are none.
    const AABB_t& GetDisplacedPatchBounds() const;

private:
    void OnBeginChange(CPolygonMeshChangeScope& change) override;
    void OnChangeComplete(CPolygonMeshChangeScope& change) override;
    template <class Call> void TellListeners(const Call& call);
    void ListMaterials(bool fitStreams);
    void RemoveUnusedMaterials();
    void FitStreamsToMaterials();

    CUtlVector<ITolmerMeshChangeListener*> m_Listeners;
    CUtlVector<MaterialSlot> m_MaterialSlots;
    CUtlString m_OverrideMaterial;
    mutable AABB_t m_PatchBounds;
    mutable uint64_t m_nPatchBoundsStamp = ~uint64_t(0);
    bool m_bLoadMaterials = true;
    bool m_bTextureAxesDirty = false;
    bool m_bHasLostFaces = false;
};
