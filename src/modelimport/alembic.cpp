// Alembic archives: meshes where they are in the first frame. They have neither bones nor weights.

#include "formats/ogawa.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mathlib/matrix.h"
#include "modeldoc/cloth/clothproxy.h"
#include "modelimport/formats.h"
#include "morv0/buffer.h"

#include <algorithm>

namespace {

// Turns an Ogawa archive into meshes and bones of a Scene. ReadAlembicScene loads the file and has
// one AlembicReader walk the object tree from the top. ReadChildren settles what each child shows,
// ReadObject reads it as a mesh, a transform or a mere group, and the walk goes on below it. The
// place in the model and the bone to hang on are handed down as arguments, so siblings don't
// affect each other. Instances are read by walking their original again, with a stack against
// loops and a shared budget against floods.
constexpr char kSurface[] = "AbcGeom_SubD_v1"; // has what a mesh has, and is divided further when it is drawn

bool IsMesh(const OgawaObject& object) { return object.HasSchema("AbcGeom_PolyMesh_v1") || object.HasSchema(kSurface); }

// Keeps references to the source, the tree and the scene, so these must outlive it. A bone's
// number indexes both m_Scene.bones and m_Places, which therefore have to start out equally long:
// the scene must come without bones.
class AlembicReader {
public:
    AlembicReader(const OgawaSource& source, const OgawaObject& top, Scene& scene)
        : m_Source(source), m_Top(top), m_Scene(scene) {}

    void Read() { ReadChildren(m_Top, -1, {}); }

private:
    // `bone` stands for the place that the object hangs on; -1 for the model.
    void ReadChildren(const OgawaObject& object, int bone, const matrix3x4_t& place) {
        for (const OgawaObject& child : object.children) {
            // There are three answers: the child itself, another object that it shows, or null.
            // Null is passed over without a word here because FindShown has already warned.
            const OgawaObject* shown = FindShown(child);
            if (shown == &child)
                ReadObject(child, child.name, bone, place);
            else if (shown)
                ReadInstance(*shown, child.name, bone, place);
        }
    }

    void ReadObject(const OgawaObject& object, const std::string& name, int bone, const matrix3x4_t& place) {
        // Charged even for objects without corners, since nested groups cost time as well. A
        // budget of 16,777,216 corners lets at most 16,777 objects through in instances.
        constexpr size_t kWork = 1000; // of an object, counted in corners
        if (!MayCopy(kWork)) return;
        if (IsMesh(object)) ReadMesh(object, name, bone, place);
        if (object.HasSchema("AbcGeom_Xform_v3"))
            ReadPlace(object, name, bone, place);
        else
            ReadChildren(object, bone, place);
    }

    // --- Instances: they show another object, with all below it, once more -------------------------------

    // The object itself when it is no instance. Null for one of nothing.
    const OgawaObject* FindShown(const OgawaObject& object) {
        // Without this property, or with an empty list of texts in it, the object is an ordinary
        // one and stands for itself.
        const OgawaProperty* source = object.properties.FindChild(".instanceSource");
        const std::vector<std::string> path = source ? ReadOgawaTexts(m_Source, *source) : std::vector<std::string>();
        if (path.empty()) return &object;
        const OgawaObject* shown = &m_Top;
        // Goes down from the top object one name at a time. Names are matched in the tree as it is
        // stored, so a path through another instance isn't followed into that one's original.
        for (const std::string& name : K_SplitString(path[0], "/")) {
            const auto child = std::ranges::find(shown->children, name, &OgawaObject::name);
            if (child == shown->children.end()) {
                WarnOnce("instances of " + path[0] + " are left out: there is no such object");
                return nullptr;
            }
            shown = &*child;
        }
        return shown;
    }

    void ReadInstance(const OgawaObject& original, const std::string& name, int bone, const matrix3x4_t& place) {
        constexpr size_t kMaxDepth = 8; // of instances in each other
        // An original that is already on the stack would go on showing itself without end. The
        // limit on depth also bounds chains of different originals.
        if (m_Originals.size() == kMaxDepth || std::ranges::count(m_Originals, &original))
            return WarnOnce("instances of " + original.name + " in itself are left out");
        m_Originals.push_back(&original);
        ReadObject(original, name, bone, place);
        // Must follow the whole walk below the original. The stack guards against loops, and
        // MayCopy takes an empty one to mean that nothing is being copied.
        m_Originals.pop_back();
    }

    // A few bytes of a file can ask for any number of objects and corners.
    bool MayCopy(size_t corners) {
        // Objects outside of instances are free, as the file has to store each of them itself.
        if (m_Originals.empty()) return true;
        if (corners > m_nCornersLeft) WarnOnce("some instances are left out: there are too many");
        const bool mayCopy = corners <= m_nCornersLeft;
        // A refusal takes nothing, so smaller objects may still fit. With 5,000 left, an object
        // takes 1,000, its mesh of 6,000 corners is refused, and 4,000 remain for the next one.
        if (mayCopy) m_nCornersLeft -= corners;
        return mayCopy;
    }

    // The same text can come up repeatedly: ReadPlace and ReadChildren both ask FindShown about a
    // child, and an original is read once for each of its instances.
    void WarnOnce(const std::string& warning) {
        if (!std::ranges::count(m_Scene.warnings, warning)) m_Scene.warnings.push_back(warning);
    }

    // A missing parent or property gives an empty list, so that lookups can be chained without a
    // check at each step.
    template <class T> std::vector<T> Read(const OgawaProperty* parent, const char* name) const {
        const OgawaProperty* property = parent ? parent->FindChild(name) : nullptr;
        return property ? ReadOgawaNumbers<T>(m_Source, *property) : std::vector<T>();
    }

    // --- Places ------------------------------------------------------------------------------------------

    // Operations are stored as they are read: "move, turn, scale" scales first.
    matrix3x4_t GetMatrix(const OgawaProperty* transform) const {
        enum Operation { SCALE, TRANSLATE, ROTATE, MATRIX, ROTATE_X, ROTATE_Y, ROTATE_Z, COUNT };
        constexpr size_t kValueCounts[COUNT] = {3, 3, 4, 16, 1, 1, 1};
        const std::vector<double> values = Read<double>(transform, ".vals");
        matrix3x4_t result;
        const double* v = values.data();
        // The list of operations leads, and `v` moves through the values by as many as each one
        // takes. The loop relies on a new matrix being the identity, since a translation sets
        // column 3 alone.
        for (const uint8_t stored : Read<uint8_t>(transform, ".ops")) {
            // The upper four bits are the operation: 0x13 gives 1, a translation.
            const int operation = stored >> 4; // the rest is a hint for editors
            // The count of an unknown operation's values isn't known, so nothing after it could be
            // matched to its numbers. What was joined up to there is kept, also when the values
            // run out.
            if (operation >= COUNT || size_t(values.data() + values.size() - v) < kValueCounts[operation]) break;
            const auto number = [&](int i) { return float(v[i]); };
            matrix3x4_t matrix;
            switch (operation) {
            case SCALE: MatrixScaleByVector({number(0), number(1), number(2)}, matrix); break;
            case TRANSLATE: matrix.SetColumn(3, {number(0), number(1), number(2)}); break;
            case ROTATE:
                // The first three numbers are the axis and the fourth is the angle.
                matrix = QuaternionMatrix(
                    AxisAngleQuaternion(number(3), VectorNormalized({number(0), number(1), number(2)})), {});
                break;
            case MATRIX:
                // The sixteen numbers are four groups of four, and the last of each group is
                // dropped. Numbers 12, 13 and 14 become column 3, the translation.
                for (int column = 0; column < 4; ++column)
                    matrix.SetColumn(column, {number(column * 4), number(column * 4 + 1), number(column * 4 + 2)});
                break;
            default: {
                Vector axis;
                // ROTATE_X to ROTATE_Z follow each other in the enum, so the difference is the
                // axis: ROTATE_Y gives 1.
                axis[operation - ROTATE_X] = 1;
                matrix = QuaternionMatrix(AxisAngleQuaternion(number(0), axis), {});
            }
            }
            // The new operation goes on the right and so acts on a point before the earlier ones.
            // After a move by 10 and a scale of 2, a point at 1 goes to 2 and then to 12.
            ConcatTransforms(result, matrix, result);
            v += kValueCounts[operation];
        }
        return result;
    }

    void ReadPlace(const OgawaObject& object, const std::string& name, int bone, const matrix3x4_t& parentPlace) {
        const OgawaProperty* transform = object.properties.FindChild(".xform");
        const std::vector<uint8_t> inherits = Read<uint8_t>(transform, ".inherits");
        matrix3x4_t place = GetMatrix(transform);
        // A missing flag means that the parent's place counts. With a flag of 0 the object's own
        // matrix is already its place in the model.
        if (inherits.empty() || inherits[0]) ConcatTransforms(parentPlace, place, place);
        // Only a transform with a mesh right below it becomes a bone. Others just add to the
        // place, and bones further down hang on the nearest ancestor that is one. Instances count
        // by what they show.
        const auto showsMesh = [&](const OgawaObject& child) {
            const OgawaObject* shown = FindShown(child);
            return shown && IsMesh(*shown);
        };
        if (std::ranges::any_of(object.children, showsMesh)) {
            const CTransform inModel = ToTransform(place);
            // Taken from the places in the model, because several transforms without a bone may
            // lie between the two, or the object may not inherit. With a parent at x = 10 and this
            // one at 15, both unturned and unscaled, the local x is 5.
            const CTransform local = bone < 0 ? inModel : ConcatCTransforms(InvertCTransform(m_Places[bone]), inModel);
            m_Scene.bones.push_back({name, bone, local});
            // Pushed together with the bone, so that m_Places[bone] is found for those below it.
            m_Places.push_back(inModel);
            bone = int(m_Scene.bones.size()) - 1;
        }
        ReadChildren(object, bone, place);
    }

    // --- Meshes ------------------------------------------------------------------------------------------

    // Values that belong to vertices or to corners, and may be listed once with a number for each of these.
    struct Values {
        std::vector<float> numbers;
        std::vector<uint32_t> indices;
        int width = 0;
        bool isOfCorners = false;

        const float* Get(size_t vertex, size_t corner) const {
            size_t index = isOfCorners ? corner : vertex;
            // An index list that is too short gives SIZE_MAX, which fails the next check and ends
            // as null.
            if (!indices.empty()) index = index < indices.size() ? indices[index] : SIZE_MAX;
            // Compares whole values, not single numbers: twelve numbers of width 3 are four
            // values, and index 3 starts at number 9. A negative vertex arrives here as a huge
            // number and gives null too. The width must not be 0.
            return index < numbers.size() / width ? &numbers[index * width] : nullptr;
        }
    };
    Values ReadValues(const OgawaProperty* geometry, const char* name, int width, size_t vertexCount,
                      size_t cornerCount) const {
        const OgawaProperty* property = geometry ? geometry->FindChild(name) : nullptr;
        if (!property) return {{}, {}, width};
        Values values{Read<float>(geometry, name), {}, width};
        // Indexed values are a compound of the values and a list of indices; others are a plain
        // array.
        if (property->kind == OgawaProperty::Kind::Compound)
            values = {Read<float>(property, ".vals"), Read<uint32_t>(property, ".indices"), width};
        const size_t count = values.indices.empty() ? values.numbers.size() / width : values.indices.size();
        const std::string scope = GetOgawaMetadata(property->metadata, "geoScope");
        // The count decides, and the scope only where both counts fit. With 8 vertices and 24
        // corners, 24 entries belong to corners. With 24 of each, "vtx" or "var" makes them the
        // vertices'. Entries that fit neither are looked up by vertex.
        const bool isOfVertices = (scope == "vtx" || scope == "var") && count == vertexCount;
        values.isOfCorners = count == cornerCount && !isOfVertices;
        return values;
    }

    // Among the parameters that programs add of their own.
    void ReadPaintMaps(const OgawaProperty& parameters, size_t vertexCount, const std::vector<int32_t>& indices,
                       SceneMesh& mesh) const {
        for (const OgawaProperty& parameter : parameters.children) {
            const OgawaProperty* data =
                parameter.kind == OgawaProperty::Kind::Compound ? parameter.FindChild(".vals") : &parameter;
            // A width of 0 has to be turned away here, since ReadValues and Get divide by it.
            if (!IsClothPaintMap(parameter.name) || !data || data->numberCount == 0) continue;
            const int width = data->numberCount;
            const Values values = ReadValues(&parameters, parameter.name.c_str(), width, vertexCount, indices.size());
            ScenePaintMap& map = mesh.paintMaps.emplace_back(parameter.name);
            // Each corner gets an entry, also where the value is missing, because ReadMesh uses
            // the corner's number as its index into the map.
            for (size_t corner = 0; corner < indices.size(); ++corner) {
                const float* value = values.Get(size_t(indices[corner]), corner);
                if (width < 3)
                    map.numbers.push_back(value ? *value : 0);
                else
                    map.colors.push_back(value ? ToColor(value[0], value[1], value[2], width > 3 ? value[3] : 1)
                                               : Color());
            }
        }
    }

    // For each face; sets of faces come before what the mesh says.
    std::vector<int> ReadMaterials(const OgawaObject& object, size_t faceCount, SceneMesh& mesh) const {
        const OgawaProperty* geometry = object.properties.FindChild(".geom");
        const OgawaProperty* parameters = geometry ? geometry->FindChild(".arbGeomParams") : nullptr;
        const OgawaProperty* indexed = parameters ? parameters->FindChild("kmat") : nullptr;
        if (const OgawaProperty* values = indexed ? indexed->FindChild(".vals") : nullptr) {
            const std::vector<std::string> names = ReadOgawaTexts(m_Source, *values);
            const std::vector<uint32_t> indices = Read<uint32_t>(indexed, ".indices");
            // Faces without a usable index keep material 0, the first one that gets added. If no
            // name is added at all, the mesh still has no materials, and the sets of faces are
            // tried instead.
            std::vector<int> materials(faceCount);
            for (size_t face = 0; face < std::min(faceCount, indices.size()); ++face)
                if (indices[face] < names.size()) materials[face] = mesh.FindOrAddMaterial(names[indices[face]]);
            if (!mesh.materials.empty()) return materials;
        }
        std::vector<int> materials(faceCount, -1);
        for (const OgawaObject& child : object.children) {
            if (!child.HasSchema("AbcGeom_FaceSet_v1")) continue;
            const OgawaProperty* faces = child.properties.FindChild(".faceset");
            const int material = mesh.FindOrAddMaterial(FindAlembicMaterial(m_Source, faces).value_or(child.name));
            // Where sets overlap, the later one wins. Numbers outside the mesh are skipped.
            for (const int32_t face : Read<int32_t>(faces, ".faces"))
                if (face >= 0 && size_t(face) < faceCount) materials[face] = material;
        }
        // Asked first, so that a mesh whose sets cover all faces gets no extra material without
        // faces.
        if (std::ranges::count(materials, -1)) {
            const int rest = mesh.FindOrAddMaterial(FindAlembicMaterial(m_Source, geometry).value_or(""));
            std::ranges::replace(materials, -1, rest);
        }
        return materials;
    }

    void ReadMesh(const OgawaObject& object, const std::string& name, int bone, const matrix3x4_t& place) {
        const OgawaProperty* geometry = object.properties.FindChild(".geom");
        const std::vector<float> positions = Read<float>(geometry, "P");
        const std::vector<int32_t> indices = Read<int32_t>(geometry, ".faceIndices"),
                                   counts = Read<int32_t>(geometry, ".faceCounts");
        // Comes before the mesh is added, so that a refused one leaves no empty mesh in the scene.
        if (!MayCopy(indices.size())) return;
        const Values normals = ReadValues(geometry, "N", 3, positions.size() / 3, indices.size());
        const Values texCoords = ReadValues(geometry, "uv", 2, positions.size() / 3, indices.size());
        matrix3x4_t normalMatrix;
        // Normals need the inverse transpose to stay upright on a surface that is scaled unevenly:
        // a scale of 2 along x turns (1, 1, 0) into (0.5, 1, 0). A place that is flattened to
        // nothing in some direction has no inverse, and the default matrix stands in.
        if (!MatrixInverseTranspose(place, normalMatrix)) normalMatrix = {};

        SceneMesh& mesh = m_Scene.meshes.emplace_back();
        mesh.name = name;
        mesh.place = bone;
        mesh.isRound = object.HasSchema(kSurface);
        if (mesh.isRound) WarnOnce("subdivision surfaces are shown as the meshes that they are made of");
        mesh.texCoordSets = !texCoords.numbers.empty();
        // Vertices go straight into model space by the full matrix, which can hold uneven scales
        // that a bone's transform, with its single number, can't.
        for (size_t i = 0; i + 2 < positions.size(); i += 3)
            mesh.positions.push_back(place.TransformVector({positions[i], positions[i + 1], positions[i + 2]}));
        if (const OgawaProperty* parameters = geometry ? geometry->FindChild(".arbGeomParams") : nullptr)
            ReadPaintMaps(*parameters, mesh.positions.size(), indices, mesh);
        const std::vector<int> materials = ReadMaterials(object, counts.size(), mesh);
        // This is the determinant, negative when the place mirrors. A scale of (-1, 1, 1) gives
        // -1.
        const bool isMirrored = DotProduct(CrossProduct(place.Column(0), place.Column(1)), place.Column(2)) < 0;
        std::vector<SceneCorner> face;
        size_t first = 0;
        for (size_t i = 0; i < counts.size(); ++i) {
            // The faces before this one stay in the mesh.
            if (counts[i] < 0 || first + size_t(counts[i]) > indices.size()) return; // a damaged file
            face.clear();
            for (size_t corner = first; corner < first + size_t(counts[i]); ++corner) {
                SceneCorner& added = face.emplace_back();
                added.vertex = indices[corner];
                added.paint = int(corner);
                if (const float* normal = normals.Get(size_t(added.vertex), corner))
                    added.normal = VectorNormalized(normalMatrix.RotateVector({normal[0], normal[1], normal[2]}));
                if (const float* uv = texCoords.Get(size_t(added.vertex), corner))
                    added.texCoords[0] = {uv[0], 1 - uv[1]};
            }
            // A mirroring place has already turned the winding around, so a second reversal would
            // undo it.
            if (!isMirrored) std::ranges::reverse(face); // they run clockwise here
            mesh.AddFace(materials[i], face);
            first += size_t(counts[i]);
        }
    }

    const OgawaSource& m_Source;
    const OgawaObject& m_Top;
    Scene& m_Scene;
    std::vector<CTransform> m_Places;            // of the bones in the model
    std::vector<const OgawaObject*> m_Originals; // of the instances that are being read, one in the other
    size_t m_nCornersLeft = 1 << 24;             // for all instances together
};

} // namespace

// The answer is empty on success and otherwise the end of a sentence about the file.
std::string ReadAlembicScene(const std::string& path, Scene& scene) {
    CUtlBuffer file;
    if (!g_pFullFileSystem->ReadFile(path.c_str(), nullptr, file)) return "it can't be read";
    const std::string_view bytes = file.View();
    // Reads past the end come back short or empty. The offset is tested first because substr
    // throws for one beyond the end. The source only refers to the loaded bytes, so `file` has to
    // live until the reader is done.
    const OgawaSource source{bytes.size(), [&](uint64_t offset, uint64_t size) {
                                 return offset > bytes.size() ? std::string() : std::string(bytes.substr(offset, size));
                             }};
    const OgawaResult result = ReadOgawa(source);
    if (!result.archive)
        return result.error == OgawaError::AnotherKind ? "it is an archive of the older kind, HDF5"
                                                       : "it is no Alembic archive, or a damaged one";
    scene.up = {0, 1, 0};
    AlembicReader(source, result.archive->top, scene).Read();
    return {};
}
