#pragma once
// Nodes that name a file whose meshes they load.

#include "modeldoc/node.h"

class CModelDocErrorList;

// Which meshes of the file are meant: all but these, or only these. Names in any letter case.
struct ModelDocImportFilter_t {
    FIELDS(ModelDocImportFilter_t)
    FIELD(bool, m_bExcludeByDefault, false, .key = "exclude_by_default")
    FIELD(CUtlVector<CUtlString>, m_Exceptions, {}, .key = "exception_list")
    END_FIELDS

    bool operator==(const ModelDocImportFilter_t&) const = default;
    bool IsException(TextView name) const;
    bool Uses(TextView name) const { return IsException(name) == m_bExcludeByDefault; }
    CUtlString Describe(const CUtlString& path) const; // "crate.fbx: Excluding 2 parts"
};

// Ask a node for it with dynamic_cast.
class IModelDocNodeWithFileAndImportFilter {
public:
    virtual const char* GetFileName() const = 0;
    virtual void SetFileName(const char* path) = 0;
    virtual const ModelDocImportFilter_t& GetImportFilter() const = 0;
    virtual ModelDocImportFilter_t& GetImportFilterForModify() = 0; // marks the node as modified
    // Adds what the file has to the mesh, as the node's settings and modifiers say. False when it can't be loaded.
    virtual bool LoadMesh(IModelDocMeshFileLoader& context, CPolygonMeshData& mesh, CModelDocErrorList& errors) = 0;

protected:
    ~IModelDocNodeWithFileAndImportFilter() = default;
};
