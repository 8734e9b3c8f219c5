#pragma once
// Nodes that bring meshes and skeletons into a model from files.
//
// The host imports the file; the node picks meshes from it, scales them and runs the modifiers below it.

#include "modeldoc/compile.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/meshnodes/meshsource.h"

class CModelDocRenderMeshFileBase : public CModelDocNode, public IModelDocNodeWithFileAndImportFilter {
public:
    FIELDS(CModelDocRenderMeshFileBase)
    FIELD(CUtlString, m_Filename, {}, .key = "filename", .label = "Source File", .editor = EDIT_SOURCE_FILE)
    FIELD(float, m_flImportScale, 1, .key = "import_scale", .label = "Import Scale")
    FIELD(ModelDocImportFilter_t, m_ImportFilter, {}, .key = "import_filter")
    END_FIELDS

    const char* GetFileName() const override { return m_Filename.Get(); }
    void SetFileName(const char* path) override { Set(&CModelDocRenderMeshFileBase::m_Filename, path); }
    const ModelDocImportFilter_t& GetImportFilter() const override { return m_ImportFilter; }
    ModelDocImportFilter_t& GetImportFilterForModify() override { return MarkModified(), m_ImportFilter; }
    bool LoadMesh(IModelDocMeshFileLoader& context, CPolygonMeshData& mesh, CModelDocErrorList& errors) override {
        return LoadMeshFromFile(context, mesh, errors, nullptr);
    }
    // The target also gets the bones, attachments and morphs of the file, and the mesh follows its skeleton.
    bool LoadMeshFromFile(IModelDocMeshFileLoader& context, CPolygonMeshData& mesh, CModelDocErrorList& errors,
                          CModelDoc* target);
    virtual int GetLoadMode() const { return MODELDOC_LOAD_MESHES; }

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override;
    int GetSourceReference(CUtlString* file) const override;
    bool GetDisplayText(CUtlString* text, int column) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// Adds the meshes of a further file to those of the render mesh file above it.
class CModelDocRenderMeshAppendFile final : public CModelDocRenderMeshFileBase {
public:
    FIELDS(CModelDocRenderMeshAppendFile)
    END_FIELDS
};

class CModelDocRenderMeshFile : public CModelDocRenderMeshFileBase {
public:
    FIELDS(CModelDocRenderMeshFile)
    END_FIELDS

    // Makes a render mesh, which takes over its name and its children.
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "meshfilereference"); }
    bool GetPreviewTitle(CUtlString* title) const override;
    CUtlString GetSuggestedName() const override;
};

class CModelDocGeoCacheMeshFile final : public CModelDocRenderMeshFile {
public:
    FIELDS(CModelDocGeoCacheMeshFile)
    PROP(CUtlString, "filename", GetFile, SetFile, .label = "Source File", .notStored = true,
         .editor = EDIT_GEOMETRY_CACHE_FILE)
    END_FIELDS

    int GetLoadMode() const override { return 4; }
    // The file is edited in another way than that of other mesh files.
    void GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;

private:
    CUtlString GetFile() const { return m_Filename; }
    void SetFile(const CUtlString& file) { SetFileName(file.Get()); }
};

// Its bones become those of the model.
class CModelDocSkeletonFile final : public CModelDocNode {
public:
    FIELDS(CModelDocSkeletonFile)
    FIELD(CUtlString, m_Filename, {}, .key = "filename", .label = "Source File", .editor = EDIT_SOURCE_FILE)
    FIELD(float, m_flImportScale, 1, .key = "import_scale", .label = "Import Scale")
    END_FIELDS

    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("RelatedFiles"); }
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "skeletonfilereference"); }
    int GetSourceReference(CUtlString* file) const override;
    bool GetPreviewTitle(CUtlString* title) const override;
    bool GetDisplayText(CUtlString* text, int column) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// How the meshes of the file above it are built.
class CModelDocRenderMeshMarkup final : public CModelDocNode {
public:
    FIELDS(CModelDocRenderMeshMarkup)
    FIELD(CUtlString, m_materialSearchPath, {}, .key = "material_search_path", .label = "Material Search Path")
    FIELD(bool, m_bExpensiveTangents, false, .key = "use_expensive_tangents", .label = "Use Expensive Tangents")
    FIELD(bool, m_bHighPrecisionTexCoords, false, .key = "high_high_precision_texcoords",
          .label = "Use High Precision/Expensive Texcoords")
    FIELD(bool, m_bPerVertexCurvature, false, .key = "calc_per_vertex_curvature",
          .label = "Calculate Per-Vertex Curvature")
    FIELD(bool, m_bPreferHighDensityTrianglesInUvDensityCalculation, false,
          .key = "prefer_high_density_tris_in_uv_density_calc",
          .label = "Favor higher density in mesh UV density calculation")
    FIELD(bool, m_bSkinParentedTransforms, false, .key = "skin_parented_transforms",
          .label = "Skin Parented Transforms",
          .help = "Any meshes in the rendermesh file which have no skinning will skinned to their transform and that "
                  "transform will be made into a bone.  Has no effect unless the model has animation")
    END_FIELDS
};

// The folder where materials of the node's mesh may lie; empty for none.
CUtlString GetMaterialSearchPath(const CModelDocNode& mesh);
