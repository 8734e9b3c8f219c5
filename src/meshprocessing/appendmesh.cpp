/*
 * Appends a copy of one mesh to another. Checks come first, so a refusal leaves the destination
 * unchanged. Then all four element tables grow, and only after that are the copied records linked,
 * because vertices, corners, edges and faces refer to each other and each handle has to be
 * translated to its copy. Material and string lists are merged before the faces and bone indices
 * that use them.
 */
#include "meshprocessing/appendmesh.h"

#include "meshprocessing/skinning.h"

namespace {

// One table of the source, and where its elements are in the destination.
template <class Record> class AppendedTable {
    using Handle = typename Record::Handle;

public:
    // Adds the source's elements behind the existing ones. m_nFirst is the count from before the
    // growth.
    AppendedTable(CMeshDataTable<Record>& destination, const CMeshDataTable<Record>& source)
        : m_Source(source), m_nFirst(destination.Count()) {
        destination.CMeshElementTable<Record>::AddElements(source.Count()); // their data comes with the next line
        destination.m_Streams.AppendStreamSet(source.m_Streams);
        m_Copies.reserve(source.Count());
        // Entry i is the copy of source record i. With 8 elements in the destination, source
        // record 2 ends up at index 10.
        for (int i = 0; i < source.Count(); ++i) m_Copies.push_back(destination.GetHandleByDataIndex(m_nFirst + i));
        // Has to follow the loop above, since AppendMorph looks up copies in m_Copies.
        for (const CMeshMorph& morph : source.m_Morphs) AppendMorph(destination.m_Morphs, morph);
    }

    // Translates a source handle to its copy. One that the source does not know gives an empty
    // handle, so a missing link stays missing.
    Handle CopyOf(Handle element) const {
        const int index = m_Source.GetElementDataIndex(element);
        return index >= 0 ? m_Copies[index] : Handle{};
    }
    // Passes each new handle with the source's record, whose links still point into the source.
    template <class Function> void ForEachCopy(Function&& function) const {
        for (int i = 0; i < m_Copies.Count(); ++i) function(m_Copies[i], m_Source.Records()[i]);
    }

private:
    // Morphs are matched by name: entries go into an existing morph of that name or into a new
    // one.
    void AppendMorph(CMeshMorphList& morphs, const CMeshMorph& source) {
        int index = morphs.FindMorph(source.GetName());
        if (index < 0) index = morphs.AddMorph(source.GetName());
        // Taken only after AddMorph, since adding to the list may move its elements.
        CMeshMorph& morph = morphs[index];
        CMeshStreamSet& values = morph.m_Values;
        for (int i = 0; i < source.m_Values.GetStreamCount(); ++i) {
            const CMeshDataStream& from = source.m_Values.GetStream(i);
            int to = values.FindStreamByName(from.GetName());
            if (to < 0) to = values.AddStream(from.GetName(), from.GetType(), from.GetFlags());
            // `entry` counts within the source's morph, while AddEntry gives the place in the
            // destination's. With several streams it is called again for the same element and has
            // to return the same entry.
            for (int entry = 0; entry < int(source.GetElementIds().size()); ++entry)
                if (const Handle copy = CopyOf({source.GetElementIds()[entry]}))
                    values.GetStream(to).CopyValueFrom(morph.AddEntry(copy.id), from, entry);
        }
    }

    // A reference, so the source must outlive this object and must not change meanwhile.
    const CMeshDataTable<Record>& m_Source;
    const int m_nFirst;
    CUtlVector<Handle> m_Copies; // by the source's record index
};

// All four tables are checked before any grows, so the mesh cannot end up half appended.
bool HasRoomFor(const CPolygonMeshData& destination, const CPolygonMeshData& source) {
    return destination.m_Vertices.HasRoomFor(source.m_Vertices.Count()) &&
           destination.m_FaceVertices.HasRoomFor(source.m_FaceVertices.Count()) &&
           destination.m_Edges.HasRoomFor(source.m_Edges.Count()) &&
           destination.m_Faces.HasRoomFor(source.m_Faces.Count());
}

bool HaveCompatibleEdges(const CPolygonMeshData& a, const CPolygonMeshData& b) {
    if (!a.m_Edges.m_Streams.HasSameStreamTypes(b.m_Edges.m_Streams)) return false;
    // Morphs only have to agree where both meshes have one of the same name; others are created on
    // appending.
    return std::ranges::all_of(b.m_Edges.m_Morphs, [&](const CMeshMorph& morph) {
        const int match = a.m_Edges.m_Morphs.FindMorph(morph.GetName());
        return match < 0 || a.m_Edges.m_Morphs[match].m_Values.HasSameStreamTypes(morph.m_Values);
    });
}

// The stream "texcoord" of a mesh, where the other one calls the same "texcoord$0"; -1 for none.
constexpr const char* kFirstTexcoords = "texcoord$0";
// Finds a stream only if the types agree and neither mesh has both names. Otherwise a rename could
// leave two streams with one name.
int FindShortTexcoords(const CPolygonMeshData& mesh, const CPolygonMeshData& other) {
    const CMeshStreamSet &own = mesh.m_FaceVertices.m_Streams, &others = other.m_FaceVertices.m_Streams;
    const int found = own.FindStreamByName("texcoord"), match = others.FindStreamByName(kFirstTexcoords);
    const bool isSame = found >= 0 && match >= 0 && own.GetStreamType(found) == others.GetStreamType(match);
    return isSame && own.FindStreamByName(kFirstTexcoords) < 0 && others.FindStreamByName("texcoord") < 0 ? found : -1;
}

} // namespace

bool AppendPolygonMeshData(CPolygonMeshData& destination, const CPolygonMeshData& source) {
    // The tables would grow while being read, so appending a mesh to itself works from a copy.
    if (&destination == &source) return AppendPolygonMeshData(destination, CPolygonMeshData(source));
    // An empty destination becomes a plain copy, with no need for matching streams or room.
    if (destination.IsEmpty()) {
        destination = source;
        return true;
    }
    if (!destination.HasCompatibleStreams(source) || !HaveCompatibleEdges(destination, source) ||
        !HasRoomFor(destination, source))
        return false;

    // The source is const, so the rename happens in a copy. The second call finds no short name in
    // it and goes on.
    if (const int texcoords = FindShortTexcoords(source, destination); texcoords >= 0) {
        CPolygonMeshData renamed = source;
        renamed.m_FaceVertices.m_Streams.RenameStream(texcoords, kFirstTexcoords);
        return AppendPolygonMeshData(destination, renamed);
    }
    // Renames in place, which is why it waits until every check has passed.
    if (const int texcoords = FindShortTexcoords(destination, source); texcoords >= 0)
        destination.m_FaceVertices.m_Streams.RenameStream(texcoords, kFirstTexcoords);

    // These four stay together ahead of the linking: a corner alone needs the copies of its
    // vertex, face, edge and other corners.
    const AppendedTable vertices(destination.m_Vertices, source.m_Vertices);
    const AppendedTable corners(destination.m_FaceVertices, source.m_FaceVertices);
    const AppendedTable edges(destination.m_Edges, source.m_Edges);
    const AppendedTable faces(destination.m_Faces, source.m_Faces);
    const CUtlVector<int> materials = destination.MergeMaterialList(source);
    const CUtlVector<int> strings = destination.MergeStringList(source);

    CUtlVector<VertexHandle_t> newVertices;
    vertices.ForEachCopy([&](VertexHandle_t copy, const MeshVertexRecord_t& from) {
        destination.m_Vertices[copy].firstFaceVertex = corners.CopyOf(from.firstFaceVertex);
        newVertices.push_back(copy);
    });
    corners.ForEachCopy([&](HalfEdgeHandle_t copy, const MeshFaceVertexRecord_t& from) {
        MeshFaceVertexRecord_t& corner = destination.m_FaceVertices[copy];
        corner.vertex = vertices.CopyOf(from.vertex);
        corner.face = faces.CopyOf(from.face);
        corner.edge = edges.CopyOf(from.edge);
        corner.next = corners.CopyOf(from.next);
        corner.previous = corners.CopyOf(from.previous);
        corner.nextAtVertex = corners.CopyOf(from.nextAtVertex);
    });
    edges.ForEachCopy([&](EdgeHandle_t copy, const MeshEdgeRecord_t& from) {
        destination.SetEdgeVertices(copy, vertices.CopyOf(from.vertexA), vertices.CopyOf(from.vertexB));
    });
    faces.ForEachCopy([&](FaceHandle_t copy, const MeshFaceRecord_t& from) {
        MeshFaceRecord_t& face = destination.m_Faces[copy];
        face.firstFaceVertex = corners.CopyOf(from.firstFaceVertex);
        // `materials` leads from the source's index to the destination's: with {4, 2}, material 1
        // becomes 2. An index outside the list becomes -1.
        face.material = materials.IsValidIndex(from.material) ? materials[from.material] : -1;
    });
    // Gets only the new vertices, so that those already in the destination keep their bone
    // indices.
    RemapBoneIndices(destination, newVertices, strings);
    return true;
}
