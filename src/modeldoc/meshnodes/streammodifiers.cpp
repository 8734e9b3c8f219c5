/*
 * Carries out the mesh modifiers that rename, remove, fill or compute data streams. Those that go
 * by name share one helper, which looks in the streams of the faces, the vertices and the corners
 * and hands what it finds to a callback, so one modifier can change up to three streams. Pivot
 * painting turns skin weights into one vector per vertex and then drops the skinning and the bind
 * pose. Bent normals are left to a function of the mesh processing.
 */
#include "modeldoc/meshnodes/streammodifiers.h"

#include "meshprocessing/bentnormals.h"
#include "meshprocessing/skinning.h"

#include <algorithm>

MODEL_NODE(RenameStream, CModelDocMeshModifier_RenameStream, CModelDocBaseMeshModifier,
           .description = "Rename a data stream (position, uv, etc.) on a mesh - fails if the name is already present")
MODEL_NODE(RemoveStream, CModelDocMeshModifier_RemoveStream, CModelDocBaseMeshModifier,
           .description = "Remove a data stream (position, uv, etc.) from a mesh by name")
MODEL_NODE(OverrideVectorStream, CModelDocMeshModifier_OverrideVectorStream, CModelDocBaseMeshModifier,
           .icon = "overridevectorstream",
           .description = "Sets all elements in a vector (or float) stream to a single value")
MODEL_NODE(ConvertSkinBindToPivotPaint, CModelDocMeshModifier_ConvertSkinBindToPivotPaint, CModelDocBaseMeshModifier,
           .icon = "overridevectorstream",
           .description = "Copy bone positions into vertex stream for use in foliage animation shader")
MODEL_NODE(ComputeBentNormals, CModelDocMeshModifier_ComputeBentNormals, CModelDocBaseMeshModifier,
           .icon = "bentnormals", .description = "Computes Bent Normals")

// --- By name --------------------------------------------------------------------------------------------

template <class Use> static void ForEachStream(CPolygonMeshData& mesh, const CUtlString& name, const Use& use) {
    // Gives at most one stream of each set to `use`. A name that none of them has is no error:
    // `use` just isn't called.
    for (CMeshStreamSet* streams :
         {&mesh.m_Faces.m_Streams, &mesh.m_Vertices.m_Streams, &mesh.m_FaceVertices.m_Streams})
        if (const int stream = streams->FindStreamByName(name); stream >= 0) use(*streams, stream);
}

// There is no test here for a new name that is taken. That is left to RenameStream, which works on
// one of the three sets at a time.
void CModelDocMeshModifier_RenameStream::Apply(CPolygonMeshData& mesh, CBoneList&, CModelDocErrorList&) {
    ForEachStream(mesh, m_FromName, [&](CMeshStreamSet& streams, int i) { streams.RenameStream(i, m_ToName); });
}

void CModelDocMeshModifier_RemoveStream::Apply(CPolygonMeshData& mesh, CBoneList&, CModelDocErrorList&) {
    // The index is used once and then dropped, so it doesn't matter whether a removal shifts the
    // streams after it.
    ForEachStream(mesh, m_StreamName, [&](CMeshStreamSet& streams, int i) { streams.RemoveStream(i); });
}

void CModelDocMeshModifier_OverrideVectorStream::Apply(CPolygonMeshData& mesh, CBoneList&, CModelDocErrorList& errors) {
    const Vector& v = m_vOverrideValue;
    // The stream's type decides how much of the value is used. With (1, 2, 3) a float gets 1, a 2D
    // vector (1, 2), a vector (1, 2, 3) and a 4D vector (1, 2, 3, 0).
    ForEachStream(mesh, m_StreamName, [&](CMeshStreamSet& streams, int i) {
        CMeshDataStream& stream = streams.GetStream(i);
        switch (stream.GetBaseDataType()) {
        case MeshValueType::Float: std::ranges::fill(stream.GetValues<float>(), v.x); break;
        case MeshValueType::Vector2D: std::ranges::fill(stream.GetValues<Vector2D>(), Vector2D(v.x, v.y)); break;
        case MeshValueType::Vector: std::ranges::fill(stream.GetValues<Vector>(), v); break;
        case MeshValueType::Vector4D:
            std::ranges::fill(stream.GetValues<Vector4D>(), Vector4D(v.x, v.y, v.z, 0));
            break;
        // Other types, such as integers, keep their values and are reported. Streams of the same
        // name in the other sets are still filled.
        default:
            errors.ReportError(this,
                               "Cannot override stream '%s' - unsupported type '%s'",
                               stream.GetName().Get(),
                               stream.GetTypeName());
        }
    });
}

// --- Computed -------------------------------------------------------------------------------------------

void CModelDocMeshModifier_ConvertSkinBindToPivotPaint::Apply(CPolygonMeshData& mesh, CBoneList& bindPose,
                                                              CModelDocErrorList&) {
    CMeshStreamSet& streams = mesh.m_Vertices.m_Streams;
    // A stream that already has this name is used again whatever its type, which is why the type
    // is tested before anything is written.
    int stream = streams.FindStreamByName("PivotPaint");
    if (stream < 0) stream = streams.AddStream("PivotPaint", MeshStreamType::GenericVector3D);

    CUtlVector<Vector> pivots; // of the mesh's bones
    // One entry for each name of the mesh, in the mesh's order, because the weights number the
    // bones that way and not as the bind pose does. A name that the bind pose lacks gets an entry
    // too, or the later ones would shift.
    for (const CUtlString& name : mesh.GetStringList()) {
        const int bone = bindPose.FindBone(name);
        pivots.push_back(bone >= 0 ? bindPose[bone].transform.position : Vector());
    }
    const auto weights = GetBoneWeights(mesh);
    // A mesh without weights still gets the stream, but nothing is written to it here.
    if (!weights.empty() && streams.GetStream(stream).GetBaseDataType() == MeshValueType::Vector) {
        const std::span<Vector> values = streams.GetStream(stream).GetValues<Vector>();
        for (size_t i = 0; i < values.size(); ++i) {
            BoneWeight_t heaviest;
            // Each span holds one weight for every vertex. Of equal weights the later one wins:
            // with 0.5 and 0.5 the vertex takes the bone of the second.
            for (const std::span<BoneWeight_t>& stream : weights)
                if (stream[i].weight >= heaviest.weight) heaviest = stream[i];
            // The index may lie outside the mesh's names, so it is tested before it is used.
            values[i] = pivots.IsValidIndex(heaviest.bone) ? pivots[heaviest.bone] : Vector();
        }
    }
    // The weights are spans into the mesh, so the skinning can go only after the loop. It goes
    // even when nothing was painted, and the bind pose with it.
    RemoveSkinning(mesh);
    bindPose.Clear();
}

void CModelDocMeshModifier_ComputeBentNormals::Apply(CPolygonMeshData& mesh, CBoneList&, CModelDocErrorList&) {
    ComputeBentNormalStream(mesh);
}
