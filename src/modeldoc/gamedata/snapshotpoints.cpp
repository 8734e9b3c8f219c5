/*
 * Turns a mesh into points for particles, as a new mesh without faces. ExtractSnapshotPoints
 * copies the source and brings its values to the vertices; PointSelection decides which vertices
 * stay and with which bones, SortPoints orders them, and PointWriter and WriteBones fill the new
 * mesh. A Point carries just a vertex number and bones through these steps, and other values are
 * fetched by that number. The copy must therefore stay unchanged from the selection until the last
 * stream is written.
 */
#include "modeldoc/gamedata/snapshotpoints.h"

#include "mathlib/angles.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/skinning.h"
#include "meshprocessing/vertexstreams.h"
#include "morv0/logging.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace {

template <class... Arguments> void Warn(const char* format, const Arguments&... arguments) {
    static const LoggingChannelID_t channel = LoggingSystem_RegisterLoggingChannel("SnapshotVertexExtraction");
    const CUtlString text = CUtlString::CreateFormatted(format, arguments...);
    LoggingSystem_Log(channel, LogSeverity::Warning, "Warning! Particle Snapshot - %s\n", text.Get());
}

// --- What particles can have ----------------------------------------------------------------------------

struct Attribute {
    const char* name;
    MeshStreamType type;
    const char* olderName = nullptr; // that modelling tools used
    bool isAngle = false;
};
// The name is both what is looked for and what the result is called; the older name is tried when
// the first is missing. A mesh with "spriteTwistPP" at 90 degrees thus gives a stream "rotation"
// at about 1.571.
constexpr Attribute kAttributes[] = {
    {"velocity", MeshStreamType::LocalVector},
    {"scratch_vec", MeshStreamType::GenericVector3D},
    {"lifespan", MeshStreamType::GenericFloat, "lifespanPP"},
    {"radius", MeshStreamType::GenericFloat, "spriteScalePP"},
    {"opacity", MeshStreamType::GenericFloat, "opacityPP"},
    {"rotation", MeshStreamType::GenericFloat, "spriteTwistPP", true},
    {"rotation_speed", MeshStreamType::GenericFloat, "spriteTwistRatePP", true},
    {"alpha2", MeshStreamType::GenericFloat},
    {"pitch", MeshStreamType::GenericFloat, nullptr, true},
    {"glow_alpha", MeshStreamType::GenericFloat},
    {"scratch_float", MeshStreamType::GenericFloat},
    {"yaw", MeshStreamType::GenericFloat, nullptr, true},
    {"creation_time", MeshStreamType::GenericFloat},
    {"force_scale", MeshStreamType::GenericFloat},
    {"manual_animation_frame", MeshStreamType::GenericFloat},
    {"shader_extra_data_1", MeshStreamType::GenericFloat},
    {"shader_extra_data_2", MeshStreamType::GenericFloat},
    {"sequence_number", MeshStreamType::GenericInt, "spriteNumPP"},
    {"sequence_number1", MeshStreamType::GenericInt},
    {"particle_id", MeshStreamType::GenericInt},
};

// --- Which vertices become points -----------------------------------------------------------------------

struct Point {
    int vertex;
    std::array<BoneWeight_t, 4> bones; // of the bind pose
};

// Keeps a reference to the settings and views into the mesh's weight streams, so both must outlive
// it.
class PointSelection {
public:
    PointSelection(const CPolygonMeshData& mesh, const CBoneList& bindPose, const SnapshotSettings_t& settings)
        : m_Settings(settings), m_Weights(GetBoneWeights(mesh)) {
        // Weights name bones by index into the mesh's texts. This table turns such an index into
        // one of the bind pose, or a negative number for a text that is no bone there.
        for (const CUtlString& name : mesh.GetStringList()) m_Bones.push_back(bindPose.FindBone(name));
        // A bone can weigh on many vertices; the set keeps it to one warning.
        std::set<int> missing;
        for (const std::span<const BoneWeight_t>& stream : m_Weights)
            for (const BoneWeight_t& weight : stream)
                if (weight.bone >= 0 && FindBone(weight.bone) < 0 && missing.insert(weight.bone).second)
                    Warn("Cannot find skinned bone %s in model", mesh.GetString(weight.bone));
        if (settings.weightedBone.empty()) return;
        m_nWeightedBone = bindPose.FindBone(settings.weightedBone);
        // The index stays negative here, which MakePoint takes as no restriction to one bone.
        if (m_nWeightedBone < 0)
            Warn("Couldn't find weighted bone \"%s\" (%s)", settings.weightedBone.Get(), settings.label.Get());
        if (m_Weights.empty())
            Warn("Weighted bone \"%s\" specified but no weights in model", settings.weightedBone.Get());
    }

    // Returns nothing for a vertex that is to be left out. With skinToBones and a threshold of
    // 0.75, weights of 0.8 and 0.2 give the heavier bone with weight 1, while 0.6 and 0.4 match
    // nothing and the vertex goes if cullUnskinned is set.
    std::optional<Point> MakePoint(int vertex) const {
        std::vector<BoneWeight_t> weights;
        for (const std::span<const BoneWeight_t>& stream : m_Weights) {
            const int bone = FindBone(stream[vertex].bone);
            // A bone that the bind pose lacks loses its weight, so the sort puts it behind those
            // that pull.
            weights.push_back({bone, bone < 0 ? 0 : stream[vertex].weight});
        }
        // Heaviest first, so the search below stops at the strongest bone that qualifies. Equal
        // weights keep the order of the streams.
        std::ranges::stable_sort(weights, std::greater(), &BoneWeight_t::weight);
        if (m_Settings.skinToBones || m_nWeightedBone >= 0) {
            // The threshold counts just with skinToBones. Without that option, a weighted bone
            // needs no more than an entry in one of the streams.
            const auto found = std::ranges::find_if(weights, [this](const BoneWeight_t& weight) {
                return weight.bone >= 0 && (m_nWeightedBone < 0 || weight.bone == m_nWeightedBone) &&
                       (!m_Settings.skinToBones || weight.weight >= m_Settings.skinThreshold);
            });
            const bool isSkinned = found != weights.end();
            // With a weighted bone, vertices that don't match go even when cullUnskinned is off.
            if (!isSkinned && (m_Settings.cullUnskinned || m_nWeightedBone >= 0)) return {};
            if (m_Settings.skinToBones) weights = {{isSkinned ? found->bone : -1, isSkinned ? 1.0f : 0.0f}};
        }
        weights.resize(4, {-1, 0});
        const bool hasBone = weights[0].bone >= 0;
        // The fourth weight isn't the stored one but what the first three leave of 1: after 0.5,
        // 0.3 and 0.15 it is 0.05. The clamp catches sums above 1. Without a bone it must be 0, or
        // an unskinned point would get a weight of 1 here.
        weights[3].weight =
            hasBone ? std::clamp(1 - weights[0].weight - weights[1].weight - weights[2].weight, 0.0f, 1.0f) : 0;
        Point point{vertex, {}};
        std::ranges::copy(weights, point.bones.begin());
        return point;
    }

private:
    int FindBone(int text) const { return m_Bones.IsValidIndex(text) ? m_Bones[text] : -1; }

    const SnapshotSettings_t& m_Settings;
    const CUtlVector<std::span<const BoneWeight_t>> m_Weights;
    CUtlVector<int> m_Bones; // in the bind pose, by the mesh's texts
    int m_nWeightedBone = -1;
};

// --- Their order and their data -------------------------------------------------------------------------

Vector UnpackColor(uint32_t color) {
    // Red is in the lowest byte and the highest is ignored: 0x00FF8000 gives 0, 0.502 and 1.
    return Vector(float(color & 255), float(color >> 8 & 255), float(color >> 16 & 255)) * (1 / 255.0f);
}

template <class T> std::span<const T> GetValues(const CMeshStreamSet& streams, int stream) {
    return streams.GetStream(stream).GetValues<T>();
}

// Sorts by brightness first and by U second. An order that isn't asked for gives the same key for
// all points, and the stable sort then leaves them in the order of the mesh.
void SortPoints(std::vector<Point>& points, const CMeshStreamSet& streams, const SnapshotSettings_t& settings) {
    std::span<const uint32_t> colors;
    std::span<const Vector2D> texCoords;
    if (settings.sortByColor) colors = GetValues<uint32_t>(streams, streams.FindStreamByType(MeshStreamType::ColorInt));
    if (settings.sortByTexCoordU) {
        const int stream = streams.FindStreamByType(MeshStreamType::Texcoord2D);
        if (stream < 0) Warn("VertexSortByTexCoordU specified but no texture coords found in model");
        texCoords = GetValues<Vector2D>(streams, stream);
    }
    std::ranges::stable_sort(points, {}, [&](const Point& point) {
        // The length runs from 0 for black to about 1.732 for white, so the key goes from 0 to
        // 1732. Cutting it to a whole number makes nearly equal colours tie, which lets U decide
        // between them.
        const int brightness = colors.empty() ? 0 : int(UnpackColor(colors[point.vertex]).Length() * 1000);
        return std::pair(brightness, texCoords.empty() ? 0.0f : texCoords[point.vertex].x);
    });
}

// Values go to the result by position in the list of points, so the result must have a vertex for
// each point before the first Write.
class PointWriter {
public:
    PointWriter(CPolygonMeshData& out, const std::vector<Point>& points, const CMeshStreamSet& source)
        : m_Streams(out.m_Vertices.m_Streams), m_Points(points), m_Source(source) {}

    // A stream of that name, with what `convert` makes of the source's values. Values of another kind are left out.
    template <class To, class From, class Convert>
    void Write(const char* name, MeshStreamType type, int source, const Convert& convert) {
        const std::span<To> to = m_Streams.GetStream(m_Streams.AddStream(name, type)).template GetValues<To>();
        const std::span<const From> from = GetValues<From>(m_Source, source);
        if (!from.empty() && HasKind<From>(source))
            for (size_t i = 0; i < m_Points.size(); ++i) to[i] = convert(from[m_Points[i].vertex]);
    }

    void WriteAttribute(const Attribute& attribute, bool anglesAreRadians) {
        int source = m_Source.FindStreamByName(attribute.name);
        if (source < 0 && attribute.olderName) source = m_Source.FindStreamByName(attribute.olderName);
        if (source < 0) return;
        const float scale = attribute.isAngle && !anglesAreRadians ? kDegreesToRadians : 1;
        // Whole-number attributes are read from floats too and cut toward zero, so 2.9 becomes 2.
        if (attribute.type == MeshStreamType::GenericFloat)
            Write<float, float>(attribute.name, attribute.type, source, [=](float value) { return value * scale; });
        else if (attribute.type == MeshStreamType::GenericInt)
            Write<int32_t, float>(attribute.name, attribute.type, source, [](float value) { return int32_t(value); });
        else
            Write<Vector, Vector>(attribute.name, attribute.type, source, std::identity());
    }

private:
    template <class T> bool HasKind(int source) const {
        const MeshValueType type = m_Source.GetStream(source).GetBaseDataType();
        return !std::is_same_v<T, float> || type == MeshValueType::Float;
    }

    CMeshStreamSet& m_Streams;
    const std::vector<Point>& m_Points;
    const CMeshStreamSet& m_Source;
};

// Bones leave the bind pose's numbering here: the result knows them by name, through its own
// texts. The set sorts the names and drops those that differ just in case.
void WriteBones(CPolygonMeshData& out, const std::vector<Point>& points, const CBoneList& bindPose) {
    const auto getName = [&](int bone) { return bone < 0 ? CUtlString() : bindPose[bone].name; };
    std::set<CUtlString, NoCaseLess> names;
    for (const Point& point : points)
        for (const BoneWeight_t& weight : point.bones) names.insert(getName(weight.bone));
    out.SetStringList(std::vector<CUtlString>(names.begin(), names.end()));
    // The handles must come in the order in which PointWriter filled the vertices, or points would
    // get the bones of others.
    const CUtlVector<VertexHandle_t> vertices = out.m_Vertices.GetAllHandles();
    for (size_t i = 0; i < points.size(); ++i)
        for (int slot = 0; slot < 4; ++slot)
            SetSnapshotBone(out, vertices[i], slot, getName(points[i].bones[slot].bone), points[i].bones[slot].weight);
}

} // namespace

void SetSnapshotBone(CPolygonMeshData& points, VertexHandle_t point, int slot, TextView bone, float weight) {
    CMeshStreamSet& streams = points.m_Vertices.m_Streams;
    int skin = -1;
    // Goes on after the slot is found, so that all four streams exist together. The slot must be 0
    // to 3, or the stream number stays -1.
    for (int i = 0; i < 4; ++i) {
        const CUtlString name = CUtlString::CreateFormatted("skin%d", i);
        int stream = streams.FindStreamByName(name);
        if (stream < 0) {
            // Bones are stored as indices of this mesh's texts, so the starting value goes through
            // AddString as well; a plain 0 would mean whichever text comes first.
            const BoneWeight_t none{points.AddString(""), 0};
            stream = streams.AddStream(name, MeshStreamType::BoneIndexAndWeight, 0, &none);
        }
        if (i == slot) skin = stream;
    }
    points.m_Vertices.SetValue(skin, point, BoneWeight_t{points.AddString(bone), weight});
}

std::optional<CPolygonMeshData> ExtractSnapshotPoints(const CPolygonMeshData& source, const CBoneList& bindPose,
                                                      const SnapshotSettings_t& settings, CUtlString* error) {
    const auto fail = [&](const char* reason) -> std::optional<CPolygonMeshData> {
        if (error) *error = reason;
        return {};
    };
    // The conversion changes the mesh, so it works on a copy. Values kept per face corner can
    // afterwards be read by vertex number like the positions.
    CPolygonMeshData mesh = source;
    ConvertFaceVertexStreamsToVertexStreams(mesh);
    const CMeshStreamSet& streams = mesh.m_Vertices.m_Streams;
    const int positions = streams.FindStreamByType(MeshStreamType::Position3D);
    if (positions < 0) {
        Warn("FX mesh has no position data");
        return fail("FX mesh has no position data");
    }

    std::vector<Point> points;
    const PointSelection selection(mesh, bindPose, settings);
    for (int i = 0; i < streams.GetValueCount(); ++i)
        if (const std::optional<Point> point = selection.MakePoint(i)) points.push_back(*point);
    if (points.empty()) return fail("No snapshot particles in final result!");
    SortPoints(points, streams, settings);

    CPolygonMeshData out;
    if (!out.m_Vertices.AddElements(int(points.size()))) return fail("There are too many points");
    PointWriter writer(out, points, streams);
    writer.Write<Vector, Vector>("position", MeshStreamType::Position3D, positions, std::identity());
    if (settings.normals) {
        if (const int normals = streams.FindStreamByType(MeshStreamType::Normal3D); normals >= 0)
            writer.Write<Vector, Vector>("normal", MeshStreamType::Normal3D, normals, std::identity());
        else
            Warn("FX mesh has no normal data but normals were requested");
    }
    // Sorting by colour also writes the colours, whether or not they were asked for.
    if (settings.colors || settings.sortByColor) {
        if (const int colors = streams.FindStreamByType(MeshStreamType::ColorInt); colors >= 0)
            writer.Write<Vector, uint32_t>("color", MeshStreamType::GenericVector3D, colors, UnpackColor);
        else
            Warn("VertexColors or VertexSortByColor specified but no colors found in model");
    }
    for (const Attribute& attribute : kAttributes) writer.WriteAttribute(attribute, settings.anglesAreRadians);
    // A weighted bone by itself just picks vertices; bones are written when one of the skinning
    // options is on.
    if (settings.skinToBones || settings.multiBoneSkinning) WriteBones(out, points, bindPose);

    if (settings.localSpaceBone.empty()) return out;
    const int bone = bindPose.FindBone(settings.localSpaceBone);
    if (bone < 0) {
        Warn("Couldn't find local bone \"%s\" (%s)", settings.localSpaceBone.Get(), settings.label.Get());
        return out;
    }
    // The inverse takes model space to the bone's space: with an unrotated, unscaled bone at x =
    // 10, a point at x = 12 ends up at 2.
    const CTransform toBone = InvertCTransform(bindPose.GetModelTransform(bone));
    matrix3x4_t matrix = TransformMatrix(toBone.orientation, VectorAligned(toBone.position));
    // The matrix is built from rotation and position alone, so the scale is multiplied in here.
    // The fourth column is the translation and is left out.
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) matrix[row][column] *= toBone.scale;
    TransformPolygonMeshData(out, matrix);
    return out;
}
