/*
 * Declares the nodes that refer to a mesh file and stand in for shapes until the model is
 * compiled. The base class loads the file, applies the filter and copies the placement; the hull
 * and mesh classes decide what geometry comes out, through two private virtual methods.
 * AddToPreview fills the editor's drawing, and CreateShapes makes the nodes that replace this one.
 * Neither gets to keep the source meshes, which belong to a document that is loaded for the length
 * of the call.
 */
#pragma once
// Physics shapes that take their geometry from a file. When the model is compiled, they make hull and mesh shapes.

#include "meshprocessing/meshhulls.h"
#include "modeldoc/meshnodes/meshsource.h"
#include "modeldoc/physics/shapes.h"

class CModelDocPhysicsFile : public CModelDocBasePhysicsShapeWithTransform,
                             public IModelDocNodeWithFileAndImportFilter {
public:
    // The import scale is separate from the offset inherited from the base: it changes the
    // geometry, while the offset says where the geometry goes.
    FIELDS(CModelDocPhysicsFile)
    FIELD(CUtlString, m_Filename, {}, .key = "filename", .label = "Source File", .editor = EDIT_SOURCE_FILE)
    FIELD(float, m_flImportScale, 1, .key = "import_scale", .label = "Import Scale")
    FIELD(ModelDocImportFilter_t, m_ImportFilter, {}, .key = "import_filter")
    END_FIELDS

    const char* GetFileName() const override { return m_Filename.Get(); }
    void SetFileName(const char* path) override { Set(&CModelDocPhysicsFile::m_Filename, path); }
    const ModelDocImportFilter_t& GetImportFilter() const override { return m_ImportFilter; }
    // Marks the node as modified before the caller gets the reference, so any call counts as an
    // edit. Code that just reads should use GetImportFilter.
    ModelDocImportFilter_t& GetImportFilterForModify() override { return MarkModified(), m_ImportFilter; }
    bool LoadMesh(IModelDocMeshFileLoader& context, CPolygonMeshData& mesh, CModelDocErrorList& errors) override;

    // False leaves the earlier contents of out alone. It needs no compile and reports no errors,
    // unlike PrepareCompile.
    bool BuildCollisionMesh(IModelDocMeshFileLoader& files, CHullTriangleList& out) override;
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    int GetSourceReference(CUtlString* file) const override;
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override;
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    bool GetDisplayText(CUtlString* text, int column) const override;
    bool GetPreviewTitle(CUtlString* title) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;

protected:
    using SourceMeshes = CUtlVector<const CPolygonMeshData*>;
    using Shapes = CUtlVector<CModelDocBasePhysicsShapeWithTransform*>;

private:
    // The meshes that the filter selects, in their own size.
    virtual void AddToPreview(const SourceMeshes& meshes, CHullTriangleList& out) const = 0;
    // No value means failure, and implementations report the reason through out. The shapes come
    // back without bone, surface or offset, which PrepareCompile adds.
    virtual std::optional<Shapes> CreateShapes(const SourceMeshes& meshes, ModelDocCompileExpansion& out) = 0;
};

ENUM_INFO(HullImportMode_t)

class CModelDocPhysicsHullFile final : public CModelDocPhysicsFile {
public:
    // The two thresholds are shown for one import mode only, the same condition under which
    // BuildHulls uses them. That is why a change of the mode marks the shown attributes as dirty.
    FIELDS(CModelDocPhysicsHullFile)
    FIELD(float, m_flFaceMergeAngle, 10, .key = "faceMergeAngle", .label = "Face Merge Angle", .min = 5, .max = 80)
    FIELD(int32_t, m_nMaxHullVertices, 0, .key = "maxHullVertices", .label = "Max Vertices Per Hull", .min = 0,
          .max = 64)
    FIELD(HullImportMode_t, m_nImportMode, HullImportMode_t::SingleHull, .key = "import_mode", .label = "Import Mode",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(float, m_flIgnoreSmallElementSize, 0, .key = "small_element_threshold", .label = "Small Element Threshold",
          .min = 0, .max = 100, .state = SHOWN_IF(self.IsPerElement()))
    FIELD(float, m_flIgnoreThinElementSize, 0, .key = "thin_element_threshold", .label = "Thin Element Threshold",
          .min = 0, .max = 10, .state = SHOWN_IF(self.IsPerElement()))
    FIELD(HullSimplificationAlgorithm_t, m_nOptAlgo, HullSimplificationAlgorithm_t::QEM,
          .key = "optimization_algorithm", .label = "Optimization Algorithm")
    END_FIELDS

    bool IsPerElement() const { return m_nImportMode == HullImportMode_t::HullPerElement; }
    bool BuildCollisionMesh(IModelDocMeshFileLoader& files, CHullTriangleList& out) override;

private:
    // In the final scale, with small and thin elements already removed.
    CUtlVector<CQuickHull> BuildHulls(const SourceMeshes& meshes) const;
    void AddToPreview(const SourceMeshes& meshes, CHullTriangleList& out) const override;
    std::optional<Shapes> CreateShapes(const SourceMeshes& meshes, ModelDocCompileExpansion& out) override;
};

class CModelDocPhysicsMeshFile final : public CModelDocPhysicsFile {
public:
    // At 0, either setting is off. They work separately: a vertex limit can cause simplification
    // with an error of 0, and an error above 0 does so without a limit.
    FIELDS(CModelDocPhysicsMeshFile)
    FIELD(int32_t, m_nMaxMeshVertices, 0, .key = "maxMeshVertices", .label = "Max Vertices Per Mesh", .min = 0,
          .max = 512)
    FIELD(float, m_flQemError, 0, .key = "qemError", .label = "Simplify (Qem Error)", .min = 0, .max = 3)
    END_FIELDS

private:
    std::optional<CPolygonMeshData> BuildMesh(const SourceMeshes& meshes) const; // nothing when it gets too large
    void AddToPreview(const SourceMeshes& meshes, CHullTriangleList& out) const override;
    std::optional<Shapes> CreateShapes(const SourceMeshes& meshes, ModelDocCompileExpansion& out) override;
};
