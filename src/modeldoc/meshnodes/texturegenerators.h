/*
 * Declares the nodes that each bake one kind of texture, and the base class that does their common
 * work. A derived class supplies the image through MakeImage, a default file name and, where it
 * isn't a TGA, the extension; finding the mesh, building the path and writing the file stay
 * private to the base. The nodes hold nothing but settings. What a run produces lives in the call
 * or on disk, which is why Generate and the methods under it are const.
 */
#pragma once
// Nodes that make a texture of a model's mesh, in the layout of its texture coordinates.
//
// The editor runs them on demand, with Generate. The file is written next to the model, and opened for edit or added in
// version control.

#include "mathlib/decl_types.h"
#include "modeldoc/compile.h"
#include "modeldoc/editorsupport.h"

class FloatBitMap_t;

// GetDefaultOutputName and MakeImage are pure, so a derived class must define both before it can
// be created.
class CModelDocBaseTextureGenerator : public CModelDocNode {
public:
    // $modelname$ is replaced anew at each run, so the setting still fits after the model is
    // renamed. An empty material filter keeps all the faces; otherwise a face is kept if the name
    // of its material contains the text. No range is declared for the resolution: TryToGenerate
    // refuses more than 16384, and GetSize raises zero and negative values to 1.
    FIELDS(CModelDocBaseTextureGenerator)
    FIELD(CUtlString, m_strFilename, "$modelname$", .key = "filename", .label = "Output Filename",
          .help = "Output filename of the generated texture. The output is relative to the KMDL output location. "
                  "Optionally use $modelname$ to use the current model name.")
    FIELD(int32_t, m_nOutputResolution, 1024, .key = "output_resolution", .label = "Output Resolution",
          .help = "Output resolution of the generated texture.")
    FIELD(CUtlString, m_strMeshNodeName, {}, .key = "mesh_node_name", .label = "Mesh node name",
          .help = "The specified mesh node is used to generate this texture.", .editor = EDIT_MESH_NODE)
    FIELD(CUtlString, m_strMaterialFilter, {}, .key = "material_filter", .label = "Material Filter",
          .help = "Ignore faces whose material matches this substring.")
    END_FIELDS

    // The mesh comes from the document; null: the node's own. False after an error.
    bool Generate(const char* modelPath, CModelDocErrorList& errors, const CModelDoc* document = nullptr) const;

    // Needs the leading dot. It also selects the format: WriteImage writes a PFM for exactly
    // ".pfm" and a TGA for anything else.
    virtual const char* GetOutputExtension() const { return ".tga"; }
    // Becomes the file name setting of a new node, so it may contain $modelname$ and needs no
    // extension; BuildOutputPath appends the one from GetOutputExtension.
    virtual const char* GetDefaultOutputName() const = 0;

    void OnAddedToDocument(uint32_t flags) override;
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("TextureGenerator"); }
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "texture_generator_preview"); }
    bool GetPreviewTitle(CUtlString* title) const override { return *title = "Texture Generator Preview", true; }
    // Reports the work as done without looking at its arguments, so compiling the model neither
    // makes nor refreshes the texture.
    ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader&, ModelDocCompileExpansion&) override {
        return MODELDOC_COMPILE_DONE; // not with the model
    }
    int GetApplyPhase(CUtlString*) const override { return 10; }

protected:
    // Both meshes are locals of TryToGenerate, so the references are good only during the call of
    // MakeImage and must not be kept.
    struct Source_t {
        // Still has the faces that the material filter takes out of `mesh`; without a filter the
        // two have the same faces.
        const CPolygonMeshData& wholeMesh;
        const CPolygonMeshData& mesh; // only the faces with the wanted materials
        // Reporting here doesn't change the result: Generate still gives true if the returned text
        // is empty.
        CModelDocErrorList& errors;   // for what doesn't stop it
    };
    // These tell what went wrong; nothing when all is well.
    virtual CUtlString MakeImage(const Source_t& source, FloatBitMap_t& image) const = 0;
    // Holds the resolution setting between 1 and the limit. With the default limit, 0 gives 1,
    // 1024 stays and 8192 gives 4096, although TryToGenerate lets 8192 pass; a MakeImage that can
    // go higher has to say so. The limit must be at least 1, as std::clamp requires.
    int GetSize(int limit = 4096) const;

private:
    // Stops at the first step that returns a text and hands that text on to Generate.
    CUtlString TryToGenerate(const char* modelPath, CModelDocErrorList& errors, const CModelDoc* document) const;
    // Sets `mesh` only on success. The object isn't the caller's, so it has to be copied before
    // any change.
    CUtlString FindSourceMesh(const CModelDoc* document, const CPolygonMeshData*& mesh,
                              CModelDocErrorList& errors) const;
    // Creates the output folder as well, so call it only when a file is to follow. After an error
    // `path` is unchanged.
    CUtlString BuildOutputPath(const char* modelPath, CUtlString& path) const;
    // Removes faces from the mesh it is given, so it must get a copy.
    void ApplyMaterialFilter(CPolygonMeshData& mesh) const;
    // Expects a path from BuildOutputPath, whose folder exists by then.
    CUtlString WriteImage(const FloatBitMap_t& image, const CUtlString& path) const;
};

// The position on the surface, from 0 to 1 along the longest side of the model.
class CModelDocTextureGenerator_PositionMap final : public CModelDocBaseTextureGenerator {
public:
    FIELDS(CModelDocTextureGenerator_PositionMap)
    FIELD(int32_t, m_nDilation, 4, .key = "dilation", .label = "Edge Dilation",
          .help = "Dilate pixels at UV island edges.")
    END_FIELDS

    const char* GetOutputExtension() const override { return ".pfm"; }
    // For a model named crate the file is crate_pos.pfm. PFM stores floats, where the bytes of a
    // TGA would leave only 256 steps for each axis.
    const char* GetDefaultOutputName() const override { return "$modelname$_pos"; }

protected:
    CUtlString MakeImage(const Source_t& source, FloatBitMap_t& image) const override;
};

// White where the surface stands out, black where it goes in.
class CModelDocTextureGenerator_CavityMap final : public CModelDocBaseTextureGenerator {
public:
    // No ranges are declared for these settings, so MakeImage can meet a sample count of 0 or a
    // remap_min that isn't below remap_max.
    FIELDS(CModelDocTextureGenerator_CavityMap)
    FIELD(int32_t, m_nDilation, 4, .key = "dilation", .label = "Edge Dilation",
          .help = "Dilate pixels at UV island edges.")
    FIELD(int32_t, m_nNumSamples, 16, .key = "num_samples", .label = "Sample Count",
          .help = "Number of samples per pixel.")
    FIELD(float, m_flSurfaceOffset, 0.1f, .key = "surface_offset", .label = "Surface Offset",
          .help = "Offset the centroid of the sample position from the surface by this amount.")
    FIELD(float, m_flTraceDistance, 1, .key = "trace_distance", .label = "Trace Distance",
          .help = "Radius of surface sample ray traces.")
    FIELD(float, m_flRemapMin, 0, .key = "remap_min", .label = "Remap Min",
          .help = "Remap the trace result value relative to this range.")
    FIELD(float, m_flRemapMax, 1, .key = "remap_max", .label = "Remap Max",
          .help = "Remap the trace result value relative to this range.")
    FIELD(CUtlString, m_strAOMap, {}, .key = "ao_map", .label = "Ambient Occlusion Map",
          .help = "Specify an ambient occlusion map (source texture) to multiply over the generated cavity map.",
          .editor = EDIT_RESOURCE)
    FIELD(float, m_flAOMapPower, 1, .key = "ao_power", .label = "Ambient Occlusion Map Power",
          .help = "Power scale for applying the supplemental ambient occlusion map.")
    END_FIELDS

    const char* GetDefaultOutputName() const override { return "$modelname$_cavity"; }

protected:
    CUtlString MakeImage(const Source_t& source, FloatBitMap_t& image) const override;
};

// What the light of a point reaches.
class CModelDocTextureGenerator_PointOcclusionMap final : public CModelDocBaseTextureGenerator {
public:
    FIELDS(CModelDocTextureGenerator_PointOcclusionMap)
    FIELD(Vector, m_vecPosition, {}, .key = "position", .label = "Position")
    FIELD(int32_t, m_nNumSamples, 8, .key = "num_samples", .label = "Sample Count",
          .help = "Number of samples per pixel.")
    FIELD(float, m_flBrightness, 1, .key = "brightness", .label = "Brightness",
          .help = "How much to consider facing angle in occlusion.")
    FIELD(int32_t, m_nDilation, 4, .key = "dilation", .label = "Edge Dilation",
          .help = "Dilate pixels at UV island edges.")
    END_FIELDS

    const char* GetDefaultOutputName() const override { return "$modelname$_occlusion"; }
    // Replaces the base class's version, so the common preview helper appears only if this one
    // adds it or calls the base.
    void CreateHelpers(IModelDocHelperFactory& factory) override;

protected:
    CUtlString MakeImage(const Source_t& source, FloatBitMap_t& image) const override;
};

// Data of the mesh's corners, such as painted masks.
class CModelDocTextureGenerator_FaceVertexColor final : public CModelDocBaseTextureGenerator {
public:
    // The name can also be that of a stream on the vertices: WithCornerData copies it to the
    // corners under the same name before MakeImage runs, unless they already have one of its type.
    FIELDS(CModelDocTextureGenerator_FaceVertexColor)
    FIELD(int32_t, m_nDilation, 4, .key = "dilation", .label = "Edge Dilation",
          .help = "Dilate pixels at UV island edges.")
    FIELD(CUtlString, m_strFaceVertexStreamName, "color$0", .key = "stream_name", .label = "FaceVertex Stream Name")
    END_FIELDS

    const char* GetDefaultOutputName() const override { return "$modelname$_masks"; }

protected:
    CUtlString MakeImage(const Source_t& source, FloatBitMap_t& image) const override;
};

// Normals in the space of the model, as colours.
class CModelDocTextureGenerator_ObjectSpaceNormalMap final : public CModelDocBaseTextureGenerator {
public:
    // The internal resolution is separate from the output resolution: neither GetSize nor the
    // check in TryToGenerate looks at it, and its default is 0.
    FIELDS(CModelDocTextureGenerator_ObjectSpaceNormalMap)
    FIELD(int32_t, m_nDilation, 4, .key = "dilation", .label = "Edge Dilation",
          .help = "Dilate pixels at UV island edges.")
    FIELD(
        CUtlString, m_strNormalMap, {}, .key = "normal_map", .label = "Normal Map",
        .help = "Specify a tangent-space normal map (source texture) that will contribute to the object-space output.",
        .editor = EDIT_RESOURCE)
    FIELD(int32_t, m_nInternalRenderResolution, 0, .key = "render_res", .label = "Internal Render Resolution",
          .help = "Render internally at this size for effective super-sampling.")
    END_FIELDS

    const char* GetDefaultOutputName() const override { return "$modelname$_surface"; }

protected:
    CUtlString MakeImage(const Source_t& source, FloatBitMap_t& image) const override;
};
