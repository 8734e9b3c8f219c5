/*
 * Draws textures from the surface of a mesh laid out by its texture coordinates: positions, data
 * of the corners, or normals in object space. Each MakeImage fills a floating-point image and then
 * widens what was drawn by the dilation setting. Colors and normals go through DrawInTextureSpace,
 * which asks a callback for the value of a point, and the callback blends it from three corners
 * and their weights. A default result means success, while a text is the reason of a failure.
 */
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/tangents.h"
#include "modeldoc/meshnodes/texturegenerators.h"
#include "texturespace.h"

#include <algorithm>

#define GENERATOR(Type, text)                                                                                          \
    MODEL_NODE(TextureGenerator_##Type,                                                                                \
               CModelDocTextureGenerator_##Type,                                                                       \
               CModelDocBaseTextureGenerator,                                                                          \
               .icon = "texture_generator",                                                                            \
               .description = text)

GENERATOR(PositionMap, "Generates a texture that represents a model's object-space surface in UV-space, effectively a "
                       "UV-to-object-space lookup table.")
GENERATOR(FaceVertexColor, "Generates a texture using face vertex colors.")
GENERATOR(ObjectSpaceNormalMap, "Generates an object-space normal map.")

// --- Positions ------------------------------------------------------------------------------------------

CUtlString CModelDocTextureGenerator_PositionMap::MakeImage(const Source_t& source, FloatBitMap_t& image) const {
    // All axes are divided by the longest side, so the proportions stay and the values lie in 0 to
    // 1. For a box from (0, 0, 0) to (4, 2, 2) the center is (2, 1, 1) and the extent 4: the first
    // corner becomes (0, 0.25, 0.25) and the last (1, 0.75, 0.75).
    const MeshBounds_t bounds = ComputePositionBounds(source.mesh);
    const Vector size = bounds.maxs - bounds.mins, center = (bounds.mins + bounds.maxs) * 0.5f;
    const float extent = std::max({size.x, size.y, size.z});
    // Stops a mesh without any size before the division by it. Written this way round, the test
    // refuses NaN as well.
    if (!(extent > 0)) return "TextureGenerator model vertex extents are invalid.";
    // The source is const, so the positions are changed in a copy.
    CPolygonMeshData mesh = source.mesh;
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    for (Vector& p : mesh.m_Vertices.m_Streams.GetStream(positions).GetValues<Vector>())
        p = (p - center) / extent + Vector(0.5f, 0.5f, 0.5f);
    image = DrawPositionMap(mesh, GetSize());
    // Positions go on changing beyond the edge of what was drawn, so they are extrapolated and not
    // averaged as in the other two maps.
    if (m_nDilation > 0) image.DilateByExtrapolation(m_nDilation);
    return {};
}

// --- Data of the corners --------------------------------------------------------------------------------

static std::function<Vector(const TexturePoint_t&)> GetColorReader(const CPolygonMeshData& mesh, int stream) {
    // The type is looked at once, and the reader for it is then called for each point. The readers
    // hold a reference to the mesh, which therefore has to outlive them.
    switch (mesh.m_FaceVertices.m_Streams.GetStream(stream).GetBaseDataType()) {
    // The integer holds a packed color, which can't be blended as one number, so each corner is
    // split into channels first. Dividing by 255 brings bytes to 0 to 1: reds of 255, 0 and 0 with
    // weights 0.5, 0.25 and 0.25 give 0.5. Alpha isn't read.
    case MeshValueType::Int:
        return [=, &mesh](const TexturePoint_t& point) {
            Vector color;
            for (int i = 0; i < 3; ++i) {
                const Color corner = mesh.m_FaceVertices.GetValue<Color>(stream, point.corners[i]);
                color += Vector(corner.r, corner.g, corner.b) * (point.weights[i] / 255);
            }
            return color;
        };
    // A single value goes to red, and the other two channels are 0.
    case MeshValueType::Float:
        return [=, &mesh](const TexturePoint_t& point) { return Vector(point.Blend<float>(mesh, stream), 0, 0); };
    case MeshValueType::Vector2D:
        return [=, &mesh](const TexturePoint_t& point) {
            const Vector2D value = point.Blend<Vector2D>(mesh, stream);
            return Vector(value.x, value.y, 0);
        };
    case MeshValueType::Vector:
        return [=, &mesh](const TexturePoint_t& point) { return point.Blend<Vector>(mesh, stream); };
    // The fourth component is dropped, since a point's color has three.
    case MeshValueType::Vector4D:
        return [=, &mesh](const TexturePoint_t& point) {
            const Vector4D value = point.Blend<Vector4D>(mesh, stream);
            return Vector(value.x, value.y, value.z);
        };
    default: return nullptr;
    }
}

CUtlString CModelDocTextureGenerator_FaceVertexColor::MakeImage(const Source_t& source, FloatBitMap_t& image) const {
    const int stream = source.mesh.m_FaceVertices.m_Streams.FindStreamByName(m_strFaceVertexStreamName);
    // A stream that isn't there and one whose type has no reader both end as null, and so in the
    // same message.
    const auto readColor = stream >= 0 ? GetColorReader(source.mesh, stream) : nullptr;
    if (!readColor)
        return CUtlString::CreateFormatted("TextureGenerator was unable to find face vertex stream '%s' on mesh '%s'.",
                                           m_strFaceVertexStreamName.Get(),
                                           m_strMeshNodeName.Get());
    image.Init(GetSize(), GetSize(), 1, FloatBitMap_t::ALL_CHANNELS);
    // Where neither a face nor the dilation reaches, the texture keeps this grey.
    image.Clear(0.5f, 0.5f, 0.5f, 0);
    DrawInTextureSpace(source.mesh, image, [&](const TexturePoint_t& point, int, int) { return readColor(point); });
    if (m_nDilation > 0) image.DilateByAverage(m_nDilation);
    // The image becomes opaque only after the dilation; until here its background has the alpha 0
    // of the clear.
    image.FillChannel(3, 1);
    return {};
}

// --- Normals --------------------------------------------------------------------------------------------

CUtlString CModelDocTextureGenerator_ObjectSpaceNormalMap::MakeImage(const Source_t& source,
                                                                     FloatBitMap_t& image) const {
    // The internal resolution wins when it is set, otherwise the output's is used, and both are
    // held to 1 to 8192. An internal 0 with an output of 1024 draws at 1024, an internal 10000 at
    // 8192.
    const int size =
        std::clamp(m_nInternalRenderResolution > 0 ? m_nInternalRenderResolution : m_nOutputResolution, 1, 8192);
    FloatBitMap_t details; // in the space of the tangents
    if (!m_strNormalMap.empty()) {
        CBufferString path;
        if (!g_pFullFileSystem->RelativePathToFullPath(m_strNormalMap.Get(), "CONTENT", &path))
            return CUtlString::CreateFormatted("TextureGenerator cannot find %s", m_strNormalMap.Get());
        if (!details.LoadFromFile(path.Get(), 0))
            return CUtlString::CreateFormatted("TextureGenerator cannot load %s", path.Get());
        // Brought to the size of the drawing, because `shade` reads the details at the same x and
        // y as the pixel it fills.
        details.Resize(size, size, true);
    }

    CPolygonMeshData mesh = source.mesh;
    // Has to come before the streams are looked up, as it provides the tangents. It works on a
    // copy because the source is const.
    ComputeTangents(mesh);
    const CMeshStreamSet& streams = mesh.m_FaceVertices.m_Streams;
    const int normals = streams.FindStreamByType(MeshStreamType::Normal3D);
    const int tangents = streams.FindStreamByType(MeshStreamType::TangentAndFlip);
    const auto shade = [&](const TexturePoint_t& point, int x, int y) {
        // Blending shortens vectors: halfway between (1, 0, 0) and (0, 1, 0) the length is about
        // 0.71. Normal and tangent are therefore normalized before use.
        Vector normal = VectorNormalized(point.Blend<Vector>(mesh, normals));
        if (!m_strNormalMap.empty()) {
            const Vector4D blended = point.Blend<Vector4D>(mesh, tangents);
            const Vector tangent = VectorNormalized(Vector(blended.x, blended.y, blended.z));
            // The sign of the tangent's fourth component tells which way the bitangent points,
            // which differs where the texture is mirrored.
            const Vector bitangent = CrossProduct(normal, tangent) * (blended.w < 0 ? -1.0f : 1.0f);
            // Brings a channel from 0 to 1 back to -1 to 1. A flat pixel (0.5, 0.5, 1) gives (0,
            // 0, 1), which leaves the mesh's own normal.
            const auto getDetail = [&](int channel) { return details.GetFloat(channel, x, y) * 2 - 1; };
            normal = VectorNormalized(tangent * getDetail(0) + bitangent * getDetail(1) + normal * getDetail(2));
        }
        // The other way round for storing: the normal (0, 0, 1) becomes (0.5, 0.5, 1).
        return normal * 0.5f + Vector(0.5f, 0.5f, 0.5f);
    };
    image.Init(size, size, 1, FloatBitMap_t::ALL_CHANNELS);
    image.Clear(0, 0, 0, 0);
    DrawInTextureSpace(mesh, image, shade);
    // Comes before the change of size, so that scaling mixes the edges with dilated pixels and not
    // with the black background. The dilation thus counts pixels of the drawing: 8 at 2048 are 4
    // in an output of 1024.
    if (m_nDilation > 0) image.DilateByAverage(m_nDilation);
    const int outputSize = std::max(m_nOutputResolution, 1);
    // Also scales up, when the output is larger than the internal resolution or than the limit of
    // 8192.
    if (size != outputSize) image.Resize(outputSize, outputSize, true);
    image.FillChannel(3, 1);
    return {};
}
