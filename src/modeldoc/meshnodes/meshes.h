#pragma once
// Nodes that hold polygon meshes: what files are imported as, and what render mesh files become.
//
// Copies of a node share its meshes until one of them changes. Documents are saved without the meshes.

#include "modeldoc/node.h"
#include "polygonmesh/polygonmeshdata.h"

class CModelDocMeshHolder : public CModelDocNode {
public:
    FIELDS(CModelDocMeshHolder)
    END_FIELDS

    void Translate(const Vector& delta) override;
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    bool RemapReferences(const CModelDocNameRemapTable& table) override; // the names of the meshes' bones
    void CopyFrom(const CModelDocNode& source, uint32_t flags) override;

protected:
    void AddMesh(CPolygonMeshData mesh) { m_Meshes.push_back(std::make_shared<CPolygonMeshData>(std::move(mesh))); }
    CPolygonMeshData& GetMeshForModify(int index); // marks the node as modified
    int AppendMeshes(CUtlVector<CPolygonMeshData*>& meshes) const;

    CUtlVector<std::shared_ptr<CPolygonMeshData>> m_Meshes;
};

class CModelDocMesh : public CModelDocMeshHolder {
public:
    CModelDocMesh() { AddMesh({}); }
    FIELDS(CModelDocMesh)
    END_FIELDS

    const CPolygonMeshData* GetMeshData() const override { return m_Meshes[0].get(); }
    CPolygonMeshData* GetMeshDataForModify() override { return &GetMeshForModify(0); }
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "mesh"); }

    // Its name in the file that it comes from, where the importer had to give the node another one.
    void SetSourceName(const char* name) { m_SourceName = name; }
    bool HasSourceName() const { return !m_SourceName.empty(); }
    const char* GetSourceName() const { return HasSourceName() ? m_SourceName.Get() : GetName(); }

private:
    CUtlString m_SourceName;
};

class CModelDocRenderMesh final : public CModelDocMesh {
public:
    FIELDS(CModelDocRenderMesh)
    END_FIELDS
    int GetMeshList(CUtlVector<CPolygonMeshData*>& meshes) override { return AppendMeshes(meshes); }
};

// Several meshes under one name.
class CModelDocAggregateRenderMesh final : public CModelDocMeshHolder {
public:
    FIELDS(CModelDocAggregateRenderMesh)
    END_FIELDS
    using CModelDocMeshHolder::AddMesh;
    int GetMeshList(CUtlVector<CPolygonMeshData*>& meshes) override { return AppendMeshes(meshes); }
};
