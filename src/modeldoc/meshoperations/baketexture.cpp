/*
 * Samples a texture, or takes one flat colour, for the corners of the selected faces and writes
 * the chosen channels into a corner stream. ApplyOperation checks the settings, gathers the
 * texture coordinates, has PrepareOutput find or make the output stream and then writes corner by
 * corner. Values travel as four floats whatever the width of the stream, so the same loop serves
 * outputs of one to four channels.
 */
#include "bitmap/floatbitmap.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "meshprocessing/adjacency.h"
#include "modeldoc/meshoperations/surfaces.h"

#include <algorithm>
#include <cmath>
#include <cstring>

ENUM_ROWS(ParametricMeshChannelSwizzle_t, MESHOP_CHANNELS, .anyCase = true)
MODEL_NODE(
    Bake_Texture_to_Vertex_Data, CModelDocMeshModifier_MeshOpBakeTextureToVertexData, CModelDocBaseParametricMeshOp,
    .name = "Bake Texture to Vertex Data", .icon = "parametric_meshop_bake_data",
    .description = "Sample bitmap data using input UV channel and bake it to the output face vertex data channel.")

namespace {

using Floats = std::array<float, 4>;

// Entry 0 only keeps the numbering straight, as ApplyOperation returns before a count of 0 gets
// here.
constexpr MeshStreamType kTypes[] = {MeshStreamType::Invalid,
                                     MeshStreamType::GenericFloat,
                                     MeshStreamType::GenericVector2D,
                                     MeshStreamType::GenericVector3D,
                                     MeshStreamType::GenericVector4D}; // by how many floats they have

bool HoldsFloats(const CMeshDataStream& stream) {
    const MeshValueType type = stream.GetBaseDataType();
    return type == MeshValueType::Float || type == MeshValueType::Vector2D || type == MeshValueType::Vector ||
           type == MeshValueType::Vector4D;
}

// Copies as many floats as the stream has and leaves the rest at 0. The stream must have passed
// HoldsFloats: other data would be misread, and more than four words would overrun the array.
Floats ReadFloats(const CMeshDataStream& stream, int index) {
    Floats floats{};
    std::memcpy(floats.data(), stream.GetValue(index), size_t(stream.GetWordCount()) * 4);
    return floats;
}

Floats GetFloats(Color color) {
    return {float(color.r) / 255, float(color.g) / 255, float(color.b) / 255, float(color.a) / 255};
}

// A stream of that name with room for the floats. One that is too small gives its values to a new one, and so does one
// of colours. -1 for what can't.
int PrepareOutput(CMeshStreamSet& streams, const CUtlString& name, int floatCount) {
    const int old = streams.FindStreamByName(name);
    if (old < 0) return streams.AddStream(name, kTypes[floatCount]);
    const CMeshDataStream& stream = streams.GetStream(old);
    const bool isColor = stream.GetType() == MeshStreamType::ColorInt;
    if (!isColor && !HoldsFloats(stream)) return -1;
    // A wider stream is kept as it is, so its further floats survive.
    if (!isColor && stream.GetWordCount() >= floatCount) return old;

    // The values are taken out first, since `stream` refers to what RemoveStream deletes. The
    // removal comes before AddStream because both streams have the same name.
    std::vector<Floats> values;
    for (int i = 0; i < stream.GetValueCount(); ++i)
        values.push_back(isColor ? GetFloats(stream.GetValues<Color>()[i]) : ReadFloats(stream, i));
    streams.RemoveStream(old);
    const int added = streams.AddStream(name, kTypes[floatCount]);
    for (size_t i = 0; i < values.size(); ++i) streams.GetStream(added).SetValue(int(i), values[i].data());
    return added;
}

bool LoadImage(FloatBitMap_t& image, const CUtlString& path) {
    CBufferString fullPath;
    return g_pFullFileSystem && g_pFullFileSystem->RelativePathToFullPath(path.Get(), "CONTENT", &fullPath) &&
           image.LoadFromFile(fullPath.Get(), 0);
}

// The texture goes on beyond its borders.
int WrapPixel(float coordinate, int size) {
    // With 256 pixels, 1.25 gives 320 and wraps to 64; -0.25 gives -64, and adding the size makes
    // it 192.
    const float pixel = std::fmod(std::trunc(coordinate * float(size)), float(size));
    // An infinite coordinate or a size of 0 gives NaN, and converting that to int is undefined.
    if (!std::isfinite(pixel)) return 0;
    return pixel < 0 ? int(pixel) + size : int(pixel);
}

} // namespace

void CModelDocMeshModifier_MeshOpBakeTextureToVertexData::ApplyOperation(MeshOpRun_t& run) {
    auto& table = run.mesh.m_FaceVertices;
    const int input = table.m_Streams.FindStreamByName(m_strInputFaceVertexStreamName);
    // These cases leave the mesh alone without an error. The input stream must exist even for a
    // flat colour, which makes no use of the coordinates.
    if (input < 0 || (m_strTextureMap.empty() && !m_bUseFlatColor) || m_Selection.m_Faces.empty()) return;
    FloatBitMap_t image;
    if (!m_bUseFlatColor && !LoadImage(image, m_strTextureMap))
        return run.errors.ReportError(this, "Failed to load %s", m_strTextureMap.Get());

    const ParametricMeshChannelSwizzle_t channels[] = {
        m_nOutputChannelR, m_nOutputChannelG, m_nOutputChannelB, m_nOutputChannelA};
    // Only skipped channels at the end make the output narrower: with the second and fourth
    // skipped, the count is 3.
    int floatCount = 4;
    while (floatCount > 0 && channels[floatCount - 1] == ParametricMeshChannelSwizzle_t::channel_skip) --floatCount;
    if (floatCount == 0) return;

    // The input may be the stream that is written.
    const CUtlVector<HalfEdgeHandle_t> corners = CollectFaceVertices(run.mesh, m_Selection.m_Faces);
    // Copied out now, because PrepareOutput may remove a stream, after which `input` need not
    // stand for the same one.
    std::vector<Vector2D> coordinates;
    for (const HalfEdgeHandle_t corner : corners) coordinates.push_back(table.GetValue<Vector2D>(input, corner));
    const int output = PrepareOutput(table.m_Streams, m_strOutputFaceVertexStreamName, floatCount);
    if (output < 0)
        return run.errors.ReportError(
            this, "Output stream %s already exists in an unsupported format.", m_strOutputFaceVertexStreamName.Get());

    CMeshDataStream& stream = table.m_Streams.GetStream(output);
    for (int i = 0; i < corners.Count(); ++i) {
        Floats sample = GetFloats(m_colFlatColor);
        if (!m_bUseFlatColor) {
            const int x = WrapPixel(coordinates[i].x, image.GetColumns());
            const int y = WrapPixel(coordinates[i].y, image.GetRows());
            for (int channel = 0; channel < 4; ++channel) sample[channel] = image.GetFloat(channel, x, y);
        }
        const int index = table.GetElementDataIndex(corners[i]);
        // Starts from the stored value, so skipped channels and the floats beyond floatCount are
        // written back unchanged.
        Floats value = ReadFloats(stream, index);
        // The cast makes a negative channel huge, so one comparison passes over it together with
        // those from 4 up.
        for (int k = 0; k < floatCount; ++k)
            if (const size_t channel = size_t(channels[k]); channel < 4) value[k] = sample[channel];
        stream.SetValue(index, value.data());
    }
}
