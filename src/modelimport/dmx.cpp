// Element files: models with their joints, meshes with delta states, and clips of channels.

#include "datamodel/light/dmx.h"

#include "modeldoc/cloth/clothproxy.h"
#include "modelimport/formats.h"
#include "morv0/text.h"

#include <algorithm>
#include <map>
#include <set>

namespace {

// Turns a tree of elements into a Scene. ReadDmxScene loads the file and DmxReader::Read takes it
// apart in a fixed order: joints, then the tree with its bones and attachments, then meshes, morph
// controls and clips. Weights and channels refer to elements, so m_Bones, which the walk over the
// tree fills, must be complete before either is read. The helpers in front of the class answer a
// missing element or attribute with a default or an empty span, which lets lookups be chained.
template <class T> T GetValue(const CDmxElement* element, std::string_view name, const T& missing) {
    const CDmxAttribute* attribute = element ? element->FindAttribute(name) : nullptr;
    const std::span<const T> values = attribute ? attribute->GetValues<T>() : std::span<const T>();
    return values.empty() ? missing : values[0];
}

// Never fails, but the entries may be null, which is why loops over them test each one.
std::span<const CDmxElement* const> GetElements(const CDmxElement* element, std::string_view name) {
    const CDmxAttribute* attribute = element ? element->FindAttribute(name) : nullptr;
    return attribute ? attribute->GetElements() : std::span<const CDmxElement* const>();
}

std::string GetName(const CDmxElement& element) { return std::string(element.FindString("name")); }

CTransform GetTransform(const CDmxElement* transform) {
    CTransform result;
    result.position = GetValue<Vector>(transform, "position", {});
    result.orientation = GetValue<QuaternionStorage>(transform, "orientation", {});
    // Rotating and joining transforms take a unit quaternion for granted, and the file's need not
    // be one.
    QuaternionNormalize(result.orientation);
    result.scale = GetValue<float>(transform, "scale", 1);
    return result;
}

// What a set of the vertices' values may be called. The newest files leave out the "$0" of the first one, and up to
// version 15 it had another name.
std::vector<std::string> GetStreamNames(const std::string& name, int set = 0) {
    std::vector<std::string> names{name + '$' + std::to_string(set)};
    // Only the first set has other names. "texcoord" with set 0 gives "texcoord$0", "texcoord" and
    // "textureCoordinates"; with set 1 it gives "texcoord$1" alone.
    if (set > 0) return names;
    names.push_back(name);
    constexpr std::pair<const char*, const char*> kOldNames[] = {
        {"position", "positions"},
        {"normal", "normals"},
        {"texcoord", "textureCoordinates"},
        {"color", "colors"},
        {"blendweights", "jointWeights"},
        {"blendindices", "jointIndices"},
    };
    for (const auto& [present, old] : kOldNames)
        if (name == present) names.emplace_back(old);
    return names;
}

// Takes the first name that exists, newest first. Unlike CornerValues it doesn't ask for indices,
// which joints and weights are read without.
const CDmxAttribute* FindStream(const CDmxElement& vertices, const std::string& name) { // or null
    for (const std::string& key : GetStreamNames(name))
        if (const CDmxAttribute* attribute = vertices.FindAttribute(key)) return attribute;
    return nullptr;
}

// The values of one kind that the corners have, as the file stores them: each value once, and an index for each corner.
template <class T> struct CornerValues {
    CornerValues(const CDmxElement& vertices, const std::string& name, int set = 0) {
        for (const std::string& key : GetStreamNames(name, set)) {
            if (const CDmxAttribute* attribute = vertices.FindAttribute(key)) values = attribute->GetValues<T>();
            if (const CDmxAttribute* attribute = vertices.FindAttribute(key + "Indices"))
                indices = attribute->GetValues<int32_t>();
            // Only indices end the search. A name that has values alone is passed over, though its
            // values stay unless a later name brings others.
            if (!indices.empty()) return;
        }
    }
    // Any negative answer means that there is no value: the corner is out of range, its index lies
    // beyond the values, or the file itself stores a negative one.
    int GetIndex(int corner) const {
        const int index = corner >= 0 && corner < int(indices.size()) ? indices[corner] : -1;
        return index < int(values.size()) ? index : -1;
    }
    // Falls back to an empty value, so corners without a normal, color or texture coordinate need
    // no case of their own.
    T Get(int corner) const {
        const int index = GetIndex(corner);
        return index >= 0 ? values[index] : T{};
    }
    std::span<const T> values;
    std::span<const int32_t> indices;
};

// Prefers the base state called "bind", then the first one. Files without a list of states have a
// single "bindState". The answer can be null, also when the first entry of the list is.
const CDmxElement* FindBindState(const CDmxElement& mesh) {
    const auto states = GetElements(&mesh, "baseStates");
    if (states.empty()) return mesh.FindElement("bindState");
    for (const CDmxElement* state : states)
        if (state && state->FindString("name") == "bind") return state;
    return states[0];
}

// ReadWeights divides by the joint count and uses both streams without a check, so it may only be
// called once this has said yes.
bool IsSkinned(const CDmxElement& vertices) {
    return GetValue<int32_t>(&vertices, "jointCount", 0) > 0 && FindStream(vertices, "blendweights") &&
           FindStream(vertices, "blendindices");
}

// Holds pointers into the element tree, which must outlive it. Read is meant to run once, as its
// lists are never cleared.
class DmxReader {
public:
    DmxReader(const CDmxElement& root, Scene& scene) : m_Root(root), m_Scene(scene) {}

    void Read() {
        // The tree hangs below "model", or else "skeleton"; without either the root itself is
        // taken for it.
        const CDmxElement* model = m_Root.FindElement("model");
        if (!model) model = m_Root.FindElement("skeleton");
        if (!model) model = &m_Root;
        if (IsYUp(*model)) m_Scene.up = {0, 1, 0};
        // Comes before the walk, which asks m_Joints whether a dag is a joint.
        FindJoints(*model);
        ReadChildren(*model, -1, {});
        // Waits for the whole tree, since a skinned mesh may stand in front of the joints that its
        // weights name.
        for (const auto& [mesh, place, bone] : m_Meshes) ReadMesh(*mesh, place, bone);
        std::vector<const CDmxElement*> combinations;
        std::vector<std::string> controls;
        VisitDmxElements(&m_Root, [&](const CDmxElement& element) {
            // Meshes that the tree has led to are known by their element and not read twice. The
            // others have no dag, so they get the default place and no bone.
            const auto isMesh = [&](const MeshDag& known) { return known.mesh == &element; };
            // Some files hold meshes outside the tree.
            if (element.type == "DmeMesh" && std::ranges::none_of(m_Meshes, isMesh)) ReadMesh(element, {}, -1);
            if (element.type != "DmeCombinationOperator") return;
            combinations.push_back(&element);
            for (const CDmxElement* control : GetElements(&element, "controls"))
                if (control) controls.push_back(GetName(*control));
        });
        // Needs the morphs of all meshes, including those that the visit above has just added.
        // ReadControls then looks its names up here.
        m_MorphNames = NameMorphs(m_Scene, controls);
        for (const CDmxElement* combination : combinations) ReadControls(*combination);
        AddDefaultMorphControls(m_Scene);
        // Comes last because a take has a transform for each bone, and channels find theirs
        // through m_Bones.
        for (const CDmxElement* clip : GetElements(m_Root.FindElement("animationList"), "animations"))
            if (clip) ReadTake(*clip);
    }

private:
    // Since version 22 an element says it. A text may still stand beside it, and means nothing.
    bool IsYUp(const CDmxElement& model) const {
        constexpr int32_t kY = 2;
        // An axis system decides alone, and one that doesn't name its axis counts as Y.
        if (const CDmxElement* axes = model.FindElement("axisSystem")) return GetValue(axes, "upAxis", kY) == kY;
        const std::string_view text = model.FindString("upAxis");
        // Without any text the program that wrote the file decides. Otherwise the first letter
        // does, in either case: "Y" and "y_up" both mean Y.
        return text.empty() ? IsFromMaya(m_Root) || IsFromMaya(model) : StartsWithNoCase(text, "Y");
    }

    // Which has Y up when its files don't tell.
    static bool IsFromMaya(const CDmxElement& element) {
        for (const CDmxAttribute& attribute : element.attributes) {
            // The name only has to contain the word, so prefixes don't matter. The first attribute
            // that fits settles the answer, even if it holds no element.
            if (K_stristr_fast(attribute.name, "exportTags") == std::string_view::npos) continue;
            const CDmxElement* tags = element.FindElement(attribute.name);
            return tags && K_stricmp_fast(tags->FindString("app"), "maya") == 0;
        }
        return false;
    }

    // --- The tree ---

    struct MeshDag {
        const CDmxElement* mesh;
        CTransform place;
        int bone; // of an unskinned mesh alone; -1 for others
    };

    void FindJoints(const CDmxElement& model) {
        // Null entries are kept. Weights refer to joints by their position in this list, and
        // leaving one out would shift all that follow.
        for (const CDmxElement* joint : GetElements(&model, "jointList")) m_Joints.push_back(joint);
        if (!m_Joints.empty()) return;
        // Older files list their transforms.
        std::map<const CDmxElement*, const CDmxElement*> owners;
        // Weights need the dag and the older list names its transform, so this maps each transform
        // back to the dag that owns it.
        VisitDmxElements(&model, [&](const CDmxElement& element) {
            if (element.type != "DmeJoint" && element.type != "DmeDag" && element.type != "DmeModel") return;
            if (const CDmxElement* transform = element.FindElement("transform")) owners[transform] = &element;
        });
        // A transform without an owner comes out of the map as null and so still takes up its
        // number.
        for (const CDmxElement* transform : GetElements(&model, "jointTransforms"))
            m_Joints.push_back(owners[transform]);
    }

    void ReadChildren(const CDmxElement& dag, int parent, const CTransform& place, int depth = 1) {
        // Goes one level beyond the limit on purpose: a scene that is too deep comes out too deep,
        // not cut to a size that would pass.
        if (depth > kMaxSceneDepth + 1) return;     // the scene is refused
        if (!m_Visited.insert(&dag).second) return; // a damaged file may go round in circles
        for (const CDmxElement* child : GetElements(&dag, "children")) {
            if (!child) continue;
            const CDmxElement* transform = child->FindElement("transform");
            // `local` is relative to the parent and goes into the bone; `childPlace` is the sum of
            // all transforms down to here, for meshes that are not skinned.
            const CTransform local = GetTransform(transform), childPlace = ConcatCTransforms(place, local);
            const CDmxElement* shape = child->FindElement("shape");
            const CDmxElement* mesh = shape && shape->type == "DmeMesh" ? shape : nullptr;
            // An attachment hangs on the bone above it with its own transform. It becomes no bone
            // itself, and nothing below its dag is read.
            if (shape && shape->type == "DmeAttachment") {
                m_Scene.attachments.push_back({GetName(*shape), parent, local});
                continue;
            }

            const CDmxElement* vertices = mesh ? FindBindState(*mesh) : nullptr;
            const bool isJoint = child->type == "DmeJoint" || std::ranges::count(m_Joints, child) > 0;
            int bone = parent;
            // A dag that merely holds a skinned mesh gets no bone, because its vertices follow
            // their joints. Joints, groups and dags with an unskinned mesh do get one, and what is
            // below them hangs on it.
            if (isJoint || !vertices || !IsSkinned(*vertices)) {
                bone = int(m_Scene.bones.size());
                m_Scene.bones.push_back({GetName(*child), parent, local, isJoint});
                // Entered twice because joints are looked up by dag, while a channel may point at
                // the transform. A dag without a transform makes an entry for null, which FindBone
                // never looks up.
                m_Bones[child] = m_Bones[transform] = bone;
            }
            // The bone is for unskinned meshes, which move with it as a whole.
            if (mesh) m_Meshes.push_back({mesh, childPlace, vertices && IsSkinned(*vertices) ? -1 : bone});
            ReadChildren(*child, bone, childPlace, depth + 1);
        }
    }

    int FindBone(const CDmxElement* element) const {
        const auto found = element ? m_Bones.find(element) : m_Bones.end();
        return found == m_Bones.end() ? -1 : found->second;
    }

    // --- Meshes ---

    void ReadMesh(const CDmxElement& element, CTransform place, int bone) {
        const CDmxElement* vertices = FindBindState(element);
        // Without a bind state there are no vertices, and no mesh is added.
        if (!vertices) return;
        SceneMesh& mesh = m_Scene.meshes.emplace_back();
        mesh.name = GetName(element);
        mesh.place = bone;
        if (IsSkinned(*vertices)) place = {}; // it stands in the model already
        const CornerValues<Vector> positions(*vertices, "position"), normals(*vertices, "normal");
        std::vector<CornerValues<Vector2D>> texCoords;
        for (int set = 0; set < kMaxTexCoordSets; ++set) {
            const CornerValues<Vector2D> values(*vertices, "texcoord", set);
            // Sets have to follow each other from 0. The first one without indices ends the
            // search, so set 2 is not read when set 1 is missing.
            if (values.indices.empty()) break;
            texCoords.push_back(values);
        }
        const CornerValues<Color> colors(*vertices, "color");
        mesh.texCoordSets = int(texCoords.size());
        mesh.hasColors = !colors.indices.empty();
        // One entry for each stored position and in the same order, since corners, weights and
        // morphs refer to positions by that number.
        for (const Vector& position : positions.values) mesh.positions.push_back(place.TransformPoint(position));
        // Comes after the positions, whose number sets the size of the weights.
        if (IsSkinned(*vertices)) ReadWeights(*vertices, mesh);
        ReadPaintMaps(*vertices, positions.indices.size(), mesh);

        const bool isFlipped = GetValue<bool>(vertices, "flipVCoordinates", false);
        const auto readCorner = [&](int corner) {
            // Turning is enough for normals, as a transform here has one scale for all directions.
            const Vector normal = QuaternionRotate(place.orientation, normals.Get(corner));
            // The corner's number is also passed on as its index into the paint maps, which have
            // one entry for each corner.
            SceneCorner result{positions.GetIndex(corner), normal, {}, colors.Get(corner), corner};
            for (size_t set = 0; set < texCoords.size(); ++set) {
                result.texCoords[set] = texCoords[set].Get(corner);
                // Texture coordinates from such a file run the other way up: 0.25 becomes 0.75.
                if (isFlipped) result.texCoords[set].y = 1 - result.texCoords[set].y;
            }
            return result;
        };
        for (const CDmxElement* faceSet : GetElements(&element, "faceSets")) {
            const CDmxAttribute* faces = faceSet ? faceSet->FindAttribute("faces") : nullptr;
            if (!faces) continue;
            const CDmxElement* material = faceSet->FindElement("material");
            const int materialIndex =
                mesh.FindOrAddMaterial(material ? std::string(material->FindString("mtlName")) : "");
            std::vector<SceneCorner> face;
            // The list 0 1 2 3 -1 4 5 6 -1 gives a face with four corners and one with three.
            // Corners after the last -1 belong to no finished polygon and are dropped.
            for (const int32_t corner : faces->GetValues<int32_t>()) {
                if (corner >= 0) {
                    face.push_back(readCorner(corner));
                    continue;
                }
                mesh.AddFace(materialIndex, face); // -1 ends a polygon
                face.clear();
            }
        }
        for (const CDmxElement* state : GetElements(&element, "deltaStates")) {
            if (!state) continue;
            const CornerValues<Vector> moves(*state, "position");
            SceneMorph& morph = mesh.morphs.emplace_back(SceneMorph{GetName(*state), {}});
            // The indices here number vertices, not corners, and go with the values one to one:
            // with indices 4 and 9, the first move is for vertex 4 and the second for vertex 9.
            // Moves are differences, so they are turned and scaled but not shifted by the place.
            for (size_t i = 0; i < std::min(moves.values.size(), moves.indices.size()); ++i)
                morph.moves.emplace_back(moves.indices[i],
                                         place.scale * QuaternionRotate(place.orientation, moves.values[i]));
        }
    }

    static void ReadPaintMaps(const CDmxElement& vertices, size_t cornerCount, SceneMesh& mesh) {
        for (const CDmxAttribute& attribute : vertices.attributes) {
            // "$0" is cut off so that the name fits the test and the lookup. A name without "$"
            // stays whole, as find then answers npos and substr takes everything.
            const std::string name(attribute.name.substr(0, attribute.name.find('$')));
            // The list of indices next to a map has the same name once it is cut, and would
            // otherwise add the map a second time.
            if (!IsClothPaintMap(name) || attribute.name.ends_with("Indices")) continue;
            // Read as both types, since the attribute's type isn't known yet. The one that doesn't
            // match is expected to come out empty.
            const CornerValues<float> numbers(vertices, name);
            const CornerValues<Color> colors(vertices, name);
            if (numbers.values.empty() && colors.values.empty()) continue;
            ScenePaintMap& map = mesh.paintMaps.emplace_back(name);
            for (int corner = 0; corner < int(cornerCount); ++corner)
                if (!numbers.values.empty())
                    map.numbers.push_back(numbers.Get(corner));
                else
                    map.colors.push_back(colors.Get(corner));
        }
    }

    // Each position has as many joints and weights as the file says.
    void ReadWeights(const CDmxElement& vertices, SceneMesh& mesh) const {
        const size_t count = GetValue<int32_t>(&vertices, "jointCount", 0);
        const std::span<const float> weights = FindStream(vertices, "blendweights")->GetValues<float>();
        const std::span<const int32_t> joints = FindStream(vertices, "blendindices")->GetValues<int32_t>();
        mesh.weights.resize(mesh.positions.size());
        // The lists are flat: with 4 joints for each position, entry 9 belongs to position 2. The
        // third bound keeps i / count within the mesh's weights when the file lists more than
        // that.
        for (size_t i = 0; i < std::min({weights.size(), joints.size(), mesh.positions.size() * count}); ++i) {
            const bool isKnown = joints[i] >= 0 && joints[i] < int(m_Joints.size());
            const int bone = isKnown ? FindBone(m_Joints[joints[i]]) : -1;
            // Joints that have no bone and weights of zero or less are left out. The remaining
            // weights are stored as they are, so they may no longer add up to 1.
            if (bone >= 0 && weights[i] > 0) mesh.weights[i / count].push_back({bone, weights[i]});
        }
    }

    // --- Morphs ---

    // A shape is as strong as the controls that its name lists, as "smile_blink", are together.
    void ReadControls(const CDmxElement& combination) {
        // Maps each raw name to the expression that drives its shape, in any letter case.
        std::map<std::string, std::string, NoCaseLess> expressions;
        for (const CDmxElement* control : GetElements(&combination, "controls")) {
            const CDmxAttribute* names = control ? control->FindAttribute("rawControlNames") : nullptr;
            if (!names) continue;
            const std::span<const std::string_view> raw = names->GetStrings();
            // The name that the morphs were given, not the file's, because the expressions have to
            // refer to the control as the scene knows it.
            const std::string name = m_MorphNames.Get(GetName(*control));
            const bool isStereo = GetValue<bool>(control, "stereo", false);
            // Each raw name here follows the control as it is. Three or more names without
            // "eyelid" fit neither case and give no control, so shapes that list them get no rule.
            if (raw.size() == 1 || GetValue<bool>(control, "eyelid", false)) { // both lids close together
                m_Scene.morphControls.push_back({name, isStereo});
                for (const std::string_view shape : raw) expressions[std::string(shape)] = name;
            } else if (raw.size() == 2) { // one for each direction
                // The control runs to both sides of zero. At -0.4 the first shape gets 0.4 and the
                // second 0; at 0.7 the first gets 0 and the second 0.7.
                m_Scene.morphControls.push_back({name, isStereo, -1});
                expressions[std::string(raw[0])] = "max(0, -" + name + ")";
                expressions[std::string(raw[1])] = "max(0, " + name + ")";
            }
        }
        for (const CDmxElement* target : GetElements(&combination, "targets"))
            for (const CDmxElement* state : GetElements(target, "deltaStates")) {
                if (!state) continue;
                std::string product;
                // The file's own name is split, as the raw names are the file's too. "smile_blink"
                // with two plain controls of these names gives "smile * blink".
                for (const std::string& part : K_SplitString(state->FindString("name"), "_")) {
                    const auto found = expressions.find(part);
                    // One unknown part spoils the whole product. Without it the shape would show
                    // at the wrong times, so it gets no rule.
                    if (found == expressions.end()) product.clear();
                    if (found == expressions.end()) break;
                    product += (product.empty() ? "" : " * ") + found->second;
                }
                if (!product.empty()) m_Scene.morphRules.emplace_back(m_MorphNames.Get(GetName(*state)), product);
            }
    }

    // --- Animations ---

    // What a channel says, one value for each time.
    struct Log {
        explicit Log(const CDmxElement& channel) {
            // Only the first layer is read. Whatever is missing leaves `values` null or `times`
            // empty, and Sample then gives its default.
            const auto layers = GetElements(channel.FindElement("log"), "layers");
            if (layers.empty() || !layers[0]) return;
            values = layers[0]->FindAttribute("values");
            const CDmxAttribute* list = layers[0]->FindAttribute("times");
            if (!list) return;
            std::ranges::copy(list->GetValues<DmeTime_t>(), std::back_inserter(times));
            // One attribute has one type, so only one of the two lists is expected to bring
            // entries. Old files store the ticks as plain integers.
            for (const int32_t ticks : list->GetValues<int32_t>()) times.push_back({ticks}); // up to version 3
        }
        std::vector<DmeTime_t> times;
        const CDmxAttribute* values = nullptr;
    };

    template <class T> static T Sample(const Log& log, double seconds, const T& missing, auto&& blend) {
        if (!log.values) return missing;
        const std::span<const DmeTime_t> times = log.times;
        const std::span<const T> values = log.values->GetValues<T>();
        // Times and values may differ in number, and only complete pairs count.
        const size_t count = std::min(times.size(), values.size());
        if (count == 0) return missing;
        const DmeTime_t time = DmeTime_t::FromSeconds(seconds);
        // The first time later than the one asked for; the times must be in ascending order. With
        // times 0, 1 and 2 s, 1.5 s gives next = 2 and a blend halfway between values 1 and 2. The
        // two times around it are never equal, even if the file repeats one.
        const size_t next = std::ranges::upper_bound(times.first(count), time) - times.begin();
        // Outside the range the nearest value holds: the first before the start, the last from the
        // final time on.
        if (next == 0 || next == count) return values[next ? count - 1 : 0];
        return blend(values[next - 1], values[next], time.GetFractionBetween(times[next - 1], times[next], true));
    }

    // Version 1 has it as a number, such as "durationTime".
    static double GetSeconds(const CDmxElement* timeFrame, const std::string& name) {
        // Tried from oldest to newest: the number with "Time" in its name wins over the plain
        // number, and a real time value on the next line wins over both.
        const float old = GetValue<float>(timeFrame, name + "Time", GetValue<float>(timeFrame, name, 0));
        return GetValue(timeFrame, name, DmeTime_t::FromSeconds(old)).GetSeconds();
    }

    void ReadTake(const CDmxElement& clip) {
        const CDmxElement* timeFrame = clip.FindElement("timeFrame");
        const double offset = GetSeconds(timeFrame, "offset"), duration = GetSeconds(timeFrame, "duration");
        const double scale = GetValue<float>(timeFrame, "scale", 1);
        // The rate may be stored as a float or as an integer; 30 stands in when there is neither.
        const float rate = GetValue<float>(&clip, "frameRate", float(GetValue<int32_t>(&clip, "frameRate", 30)));
        SceneTake* take = AddTake(m_Scene, GetName(clip), rate, duration);
        if (!take) return;
        for (const CDmxElement* channel : GetElements(&clip, "channels")) {
            // Channels that drive anything other than a bone, or nothing at all, are passed over.
            const int bone = channel ? FindBone(channel->FindElement("toElement")) : -1;
            if (bone < 0) continue;
            const std::string_view attribute = channel->FindString("toAttribute");
            const Log log(*channel);
            for (size_t frame = 0; frame < take->frames.size(); ++frame) {
                CTransform& transform = take->frames[frame][bone];
                // From the frame in the clip to the time in the log. At 30 frames a second with
                // scale 1 and an offset of 2 s, frame 15 is read at 2.5 s.
                const double time = frame / double(take->frameRate) * scale + offset;
                // The present value is passed as the default, so a channel without usable data
                // leaves the bone as AddTake set it up.
                if (attribute == "position")
                    transform.position = Sample<Vector>(log, time, transform.position, VectorLerp);
                else if (attribute == "orientation")
                    transform.orientation =
                        Sample<QuaternionStorage>(log, time, transform.orientation, QuaternionNlerp);
                else if (attribute == "scale")
                    transform.scale = Sample<float>(
                        log, time, transform.scale, [](float a, float b, float t) { return a + (b - a) * t; });
            }
        }
    }

    const CDmxElement& m_Root;
    Scene& m_Scene;
    std::vector<const CDmxElement*> m_Joints;  // as weights number them; some may be null
    std::map<const CDmxElement*, int> m_Bones; // by dag, and by its transform
    // Dags whose children have been read, so that a loop ends at the first repeat.
    std::set<const CDmxElement*> m_Visited;
    // Collected by the walk and read after it; also tells which meshes stand in the tree.
    std::vector<MeshDag> m_Meshes;
    // Filled in Read once all meshes are there, and of no use to ReadControls before that.
    SceneNames m_MorphNames;
};

} // namespace

// Answers with an empty text on success, else with the end of a sentence about the file.
std::string ReadDmxScene(const std::string& path, Scene& scene) {
    CDmxContext file;
    if (!UnserializeDMX(path.c_str(), nullptr, &file, DmxContents::All, DmxFlatText::Accept) || !file.GetRoot())
        return "it is no element file, or a damaged one";
    // The reader works on spans and pointers into `file`, so it has to finish before this function
    // returns. Names enter the scene as strings of their own.
    DmxReader(*file.GetRoot(), scene).Read();
    return {};
}
