/*
 * Turns the DmeMesh elements of a dmx file into mesh nodes of a new model document. Load finds and
 * parses the file, then walks its elements and has ReadMesh fill one node for each mesh. ReadMesh
 * makes vertices from the positions of the bind state, and polygons from the corner lists of the
 * face sets. The number that Load returns is an index into m_Sources. It stays the same because
 * documents are only added at the end, and Release empties a slot without removing it.
 */
#include "shiftwell/scenemeshes.h"

#include "datamodel/light/dmx.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/meshnodes/meshes.h"

namespace {

// The values of one kind that the corners have, as the file stores them: each value once, and an index for each corner.
template <class T> struct CornerValues {
    CornerValues(const CDmxElement& vertices, const std::string& name) {
        if (const CDmxAttribute* attribute = vertices.FindAttribute(name)) values = attribute->GetValues<T>();
        if (const CDmxAttribute* attribute = vertices.FindAttribute(name + "Indices"))
            indices = attribute->GetValues<int32_t>();
    }
    // With 4 values and the indices 0, 2, 7, corner 1 gives 2, while corner 2 gives -1 because
    // there is no value 7. A negative index in the file comes back as it is, so callers test for
    // >= 0.
    int GetIndex(int corner) const {
        const int index = corner >= 0 && corner < int(indices.size()) ? indices[corner] : -1;
        return index < int(values.size()) ? index : -1;
    }
    // Spans own nothing: the element must outlive them.
    std::span<const T> values;
    std::span<const int32_t> indices;
};

// Newer files leave out the "$0" of the first set.
template <class T> CornerValues<T> FindCornerValues(const CDmxElement& vertices, const std::string& name) {
    const CornerValues<T> values(vertices, name + "$0");
    return values.indices.empty() ? CornerValues<T>(vertices, name) : values;
}

// Without a state named "bind", the first of the list stands in. It may be null, which ReadMesh
// checks.
const CDmxElement* FindBindState(const CDmxElement& mesh) {
    const CDmxAttribute* states = mesh.FindAttribute("baseStates");
    if (!states || states->GetElements().empty()) return mesh.FindElement("bindState");
    for (const CDmxElement* state : states->GetElements())
        if (state && state->FindString("name") == "bind") return state;
    return states->GetElements()[0];
}

void ReadMesh(const CDmxElement& element, CPolygonMeshData& mesh) {
    const CDmxElement* vertices = FindBindState(element);
    const CDmxAttribute* faceSets = element.FindAttribute("faceSets");
    if (!vertices || !faceSets) return;
    const auto positions = FindCornerValues<Vector>(*vertices, "position");
    const auto texCoords = FindCornerValues<Vector2D>(*vertices, "texcoord");
    const int positionStream = mesh.m_Vertices.m_Streams.AddStream("position", MeshStreamType::Position3D);
    const int texCoordStream = mesh.m_FaceVertices.m_Streams.AddStream("texcoord", MeshStreamType::Texcoord2D);
    // Each position becomes a vertex, used or not, so that handle i belongs to position i. The
    // corners are looked up that way below.
    const CUtlVector<VertexHandle_t> handles = mesh.AddVertices(int(positions.values.size()));
    for (int i = 0; i < handles.Count(); ++i) mesh.m_Vertices.SetValue(positionStream, handles[i], positions.values[i]);

    for (const CDmxElement* faceSet : faceSets->GetElements()) {
        const CDmxAttribute* faces = faceSet ? faceSet->FindAttribute("faces") : nullptr;
        if (!faces) continue;
        const int materialIndex = mesh.AddMaterial();
        if (const CDmxElement* material = faceSet->FindElement("material"))
            mesh.SetMaterialName(materialIndex, material->FindString("mtlName"));
        std::vector<VertexHandle_t> polygon;
        std::vector<int> corners;
        // The corners 0 1 2 -1 3 4 5 6 -1 make a triangle and a quad. A corner without a position
        // is left out of both lists, which keeps them in step.
        for (const int32_t corner : faces->GetValues<int32_t>()) {
            if (const int index = positions.GetIndex(corner); index >= 0 && index < handles.Count()) {
                polygon.push_back(handles[index]);
                corners.push_back(corner);
            }
            if (corner >= 0) continue; // -1 ends a polygon
            CUtlVector<HalfEdgeHandle_t> added;
            if (polygon.size() > 2) mesh.AddFace(polygon, materialIndex, &added);
            // With fewer than three corners, no face is added, and this loop has nothing to do.
            for (int i = 0; i < added.Count(); ++i)
                if (const int index = texCoords.GetIndex(corners[i]); index >= 0)
                    mesh.m_FaceVertices.SetValue(texCoordStream, added[i], texCoords.values[index]);
            polygon.clear();
            corners.clear();
        }
    }
}

} // namespace

int SceneMeshes::Load(const char* path, uint32_t, IModelDocErrorHandler* errors, int) {
    CDmxContext file;
    CBufferString fullPath;
    const bool isElementFile = K_stricmp_fast(GetFileExtension(path), "dmx") == 0;
    if (!isElementFile || !g_pFullFileSystem->RelativePathToFullPath(path, "CONTENT", &fullPath) ||
        !UnserializeDMX(fullPath.c_str(), nullptr, &file)) {
        if (errors) errors->AddError(nullptr, (std::string(path) + ": the meshes of this file can't be read").c_str());
        return -1;
    }
    // A file without meshes still gets an index, with a document that has no mesh nodes.
    CModelDoc& document = *m_Sources.emplace_back(std::make_unique<CModelDoc>(MODELDOC_NO_UNDO));
    VisitDmxElements(file.GetRoot(), [&](const CDmxElement& element) {
        if (element.type != "DmeMesh") return;
        if (auto* node =
                document.Create<CModelDocMesh>(std::string(element.FindString("name")).c_str(), document.GetRootNode()))
            ReadMesh(element, *node->GetMeshDataForModify());
    });
    return int(m_Sources.size()) - 1;
}
