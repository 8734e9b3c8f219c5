/*
 * Runs the steps that every texture node shares. Generate calls TryToGenerate and reports the text
 * it gets back as an error; an empty text means that all steps worked. The run finds the mesh,
 * settles the output path, copies the mesh, filters the copy, has the derived class draw the image
 * and writes it. The checks on names come before the drawing, so a wrong setting costs little
 * time, and no file is written before the image is complete. The document's own mesh stays as it
 * is, since all changes go to copies.
 */
#include "modeldoc/meshnodes/texturegenerators.h"

#include "bitmap/floatbitmap.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/p4.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/meshnodes/meshfiles.h"
#include "modeldoc/namedmeshes.h"
#include "modeldoc/p4file.h"
#include "polygonmesh/polygonmeshdata.h"
#include "texturespace.h"

#include <algorithm>

MODEL_NODE(BaseTextureGenerator, CModelDocBaseTextureGenerator, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .parents = {"TextureGeneratorList"}, .expands = MODELDOC_NOT_LOADED)

void CModelDocBaseTextureGenerator::OnAddedToDocument(uint32_t flags) {
    // Anything but a plain ADD_NEW leaves the settings alone, so names that were chosen earlier
    // aren't overwritten.
    if (flags != ADD_NEW) return;
    CUtlVector<CModelDocNode*> files;
    GetDocument()->FindNodesOfClass("RenderMeshFileBase", &files);
    if (!files.empty()) m_strMeshNodeName = files[0]->GetName();
    // The default depends on the derived class, so it is asked for here and can't be the field's
    // own default.
    m_strFilename = GetDefaultOutputName();
}

int CModelDocBaseTextureGenerator::GetSize(int limit) const { return std::clamp(m_nOutputResolution, 1, limit); }

bool CModelDocBaseTextureGenerator::Generate(const char* modelPath, CModelDocErrorList& errors,
                                             const CModelDoc* document) const {
    const CUtlString error = TryToGenerate(modelPath, errors, document);
    // The text is passed as an argument and not as the format, because it can hold a file or mesh
    // name with a percent sign.
    if (!error.empty()) errors.ReportError(this, "%s", error.Get());
    return error.empty();
}

CUtlString CModelDocBaseTextureGenerator::TryToGenerate(const char* modelPath, CModelDocErrorList& errors,
                                                        const CModelDoc* document) const {
    constexpr int kLargest = 16384;
    // A size of 0 or less passes this check and becomes 1 in GetSize.
    if (m_nOutputResolution > kLargest)
        return CUtlString::CreateFormatted(
            "TextureGenerator can't make an image of %d pixels: the limit is %d", m_nOutputResolution, kLargest);
    const CPolygonMeshData* found = nullptr;
    CUtlString path, error = FindSourceMesh(document ? document : GetDocument(), found, errors);
    if (error.empty()) error = BuildOutputPath(modelPath, path);
    if (!error.empty()) return error;
    // The corner data is added before the second copy is made, so both meshes have it and the work
    // is done once.
    const CPolygonMeshData wholeMesh = WithCornerData(*found);
    CPolygonMeshData mesh = wholeMesh;
    ApplyMaterialFilter(mesh);
    FloatBitMap_t image;
    error = MakeImage({wholeMesh, mesh, errors}, image);
    return error.empty() ? WriteImage(image, path) : error;
}

static CUtlString WithName(const char* format, std::string_view name) { return ReplaceText(format, "%s", name); }

// --- The mesh -------------------------------------------------------------------------------------------

CUtlString CModelDocBaseTextureGenerator::FindSourceMesh(const CModelDoc* document, const CPolygonMeshData*& mesh,
                                                         CModelDocErrorList& errors) const {
    CUtlVector<ModelDocNamedMesh_t> meshes;
    if (!document || !GetNamedMeshes(*document, meshes)) return "TextureGenerator requires a valid mesh node.";
    const int found = FindNamedMesh(meshes, m_strMeshNodeName.Get());
    if (found < 0) return WithName("TextureGenerator failed to locate mesh named '%s'.", m_strMeshNodeName);
    // More than one mesh gives two errors: this one with the reason, and the text returned below,
    // which ends the run.
    if (meshes[found].m_Meshes.Count() > 1)
        errors.ReportError(this, "TextureGenerator does not handle multi-mesh nodes");
    if (meshes[found].m_Meshes.Count() != 1) return "TextureGenerator empty or invalid mesh set.";
    mesh = meshes[found].m_Meshes[0];
    return {};
}

void CModelDocBaseTextureGenerator::ApplyMaterialFilter(CPolygonMeshData& mesh) const {
    if (m_strMaterialFilter.empty()) return;
    // A face stays if its material's name contains the text: with the filter "skin", the faces of
    // body_skin_01 stay and those of hair go.
    for (int i = 0; i < mesh.GetMaterialCount(); ++i)
        if (K_stristr_fast(mesh.GetMaterialName(i), m_strMaterialFilter) == std::string::npos)
            mesh.RemoveFaces(mesh.GetFacesWithMaterial(i), false);
}

// --- The file -------------------------------------------------------------------------------------------

CUtlString CModelDocBaseTextureGenerator::BuildOutputPath(const char* modelPath, CUtlString& path) const {
    if (!modelPath || !*modelPath)
        return "TextureGenerator cannot build a relative output file without a starting path.";
    if (m_strFilename.empty()) return "TextureGenerator output filename is empty.";
    CBufferString contentFolder;
    g_pFullFileSystem->GetSearchPath("CONTENT", false, &contentFolder, 1);
    if (contentFolder.IsEmpty()) return "TextureGenerator was unable to find the CONTENT path.";

    const std::string name = ReplaceText(m_strFilename, "$modelname$", K_FileBase(modelPath), false);
    const std::string extension = GetFileExtension(m_strFilename); // the model's name may have full stops of its own
    const char* wanted = GetOutputExtension();
    // The node decides the format, so a typed extension can only confirm it; .TGA passes for .tga.
    if (!extension.empty() && K_stricmp_fast("." + extension, wanted) != 0)
        return CUtlString::CreateFormatted("Filename %s specifies extension '%s', but this node will generate a '%s'. "
                                           "You can specify output filename without an extension, or use '%s'",
                                           name.c_str(),
                                           extension.c_str(),
                                           wanted,
                                           wanted);

    // Beside the model, whichever of the content folders has it.
    CBufferString model;
    // If no content folder has the model, its path stays relative and contentFolder is put in
    // front further down.
    if (K_IsAbsolutePath(modelPath) || !g_pFullFileSystem->RelativePathToFullPath(modelPath, "CONTENT", &model))
        model.Set(modelPath);
    // Without a typed extension the wanted one is appended and not exchanged: crate.v2 must become
    // crate.v2.tga, where SetExtension would take .v2 for the extension.
    std::string full =
        ComposeFileName(GetFileFolder(model.Get()), extension.empty() ? name + wanted : SetExtension(name, wanted));
    if (!K_IsAbsolutePath(full)) full = contentFolder + full;
    FixSlashes(full);
    // A model from elsewhere must not write beyond the content.
    CBufferString inContent;
    // These tests need the finished path, since a setting such as ../../x can climb out of the
    // content even when the model is in it. They come before CreateDirHierarchy, so a refused name
    // makes no folders.
    if (K_FileBase(name).empty() || !K_RemoveDotSlashes(full) ||
        !g_pFullFileSystem->FullPathToRelativePath(full.c_str(), "CONTENT", &inContent))
        return WithName("TextureGenerator invalid output filename: %s", name);
    if (!g_pFullFileSystem->CreateDirHierarchy(GetFileFolder(full).c_str()))
        return WithName("TextureGenerator was unable to build the target output path: %s", full);
    path = full;
    return {};
}

CUtlString CModelDocBaseTextureGenerator::WriteImage(const FloatBitMap_t& image, const CUtlString& path) const {
    const CP4File file(path);
    // Read once, before the write, and used on both sides of it: a file that isn't open yet must
    // be opened for edit first, as Perforce normally keeps it read-only, while a new file has to
    // exist before it can be added.
    const int status = file.GetStatus();
    if (status == P4_STATUS_CLOSED) file.Edit();
    const bool isPFM = std::string_view(GetOutputExtension()) == ".pfm";
    if (!(isPFM ? image.WritePFM(path.Get()) : image.WriteTGA(path.Get())))
        return WithName("TextureGenerator was unable to write to %s", path);
    if (status != P4_STATUS_CLOSED && status != P4_STATUS_OPENED) file.Add();
    return {};
}
