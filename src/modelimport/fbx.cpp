// FBX scenes. A library reads the geometry; where things are, how they move and what they are called is ours.

#include "common/meshmaterials.h"
#include "modeldoc/cloth/clothproxy.h"
#include "modelimport/fbxgeometry.h"
#include "modelimport/fbxskeleton.h"
#include "modelimport/formats.h"

#include <algorithm>
#include <set>

using Imath::M44d;

namespace {

// Drops nothing: both hold a point or a direction. The axes aren't exchanged either; the up axis
// of the file goes to the scene on its own.
Vector ToVector(const aiVector3D& v) { return {v.x, v.y, v.z}; }

// The library applies its matrices from the right to the left.
M44d ToMatrix(const aiMatrix4x4& m) {
    // Transposes, since Imath multiplies row vectors from the left: the translation a4, b4, c4
    // lands in the last row, m[3][0] to m[3][2].
    return {m.a1, m.b1, m.c1, m.d1, m.a2, m.b2, m.c2, m.d2, m.a3, m.b3, m.c3, m.d3, m.a4, m.b4, m.c4, m.d4};
}

// Row i of the Imath matrix becomes column i here, so the translation is column 3. The fourth
// number of each row is dropped, which loses nothing only while the matrix is affine.
matrix3x4_t ToMatrix(const M44d& m) {
    matrix3x4_t result;
    for (int i = 0; i < 4; ++i) result.SetColumn(i, {float(m[i][0]), float(m[i][1]), float(m[i][2])});
    return result;
}

// Fills one Scene from three sources: the graph of records, the tree of models and the library's
// geometry. Throughout, an "object" is an index in the tree, and -1 means there is none. It keeps
// references and spans, so all that it is given must outlive it.
class FbxReader {
public:
    FbxReader(const FbxGraph& graph, std::span<const FbxGraph::Object> tree, const aiScene& geometry, Scene& scene)
        : m_Graph(graph), m_Tree(tree), m_Geometry(geometry), m_Scene(scene),
          m_Skeleton(graph, tree, ReadFbxTakes(graph)), m_Meshes(tree.size()) {}

    // The order matters. Find needs the numbers before the library's nodes are visited, the
    // skeleton hears of every mesh before it adds bones, and morphs can be named only when all
    // meshes are read. The takes come last because they need those names.
    void Read() {
        ReadUpAxis();
        // The keys are decimal texts because the models were renamed to their ids before the
        // library read them.
        for (const FbxGraph::Object& object : m_Tree)
            m_ByNumber.emplace(std::to_string(object.id), int(&object - m_Tree.data()));
        FindMeshes(*m_Geometry.mRootNode);
        for (int object = 0; object < int(m_Tree.size()); ++object)
            if (!m_Meshes[object].empty()) AddToSkeleton(object);
        m_Skeleton.AddBones(m_Scene);
        // An object without parts is usually no mesh at all. A warning is due only where the file
        // does hold points and polygons for it.
        for (int object = 0; object < int(m_Tree.size()); ++object)
            if (!m_Meshes[object].empty())
                ReadMesh(object);
            else if (IsMeshLost(object))
                m_Scene.warnings.push_back("the mesh " + GetFbxName(*m_Tree[object].record) +
                                           " is damaged, and left out");
        const SceneNames morphNames = NameMorphs(m_Scene);
        AddDefaultMorphControls(m_Scene);
        m_Skeleton.AddTakes(m_Scene, morphNames);
    }

private:
    // Artists choose the front on export so that the model looks the right way in the game.
    void ReadUpAxis() {
        CFbxParseNode* const settings = m_Graph.FindSection("GlobalSettings");
        // A missing section or property counts as 1, which means Y for the axis and upwards for
        // the sign.
        const auto find = [&](const char* name) {
            return settings ? m_Graph.FindNumber(*settings, name).value_or(1) : 1;
        };
        const double axis = find("UpAxis");
        m_Scene.up = {};
        // Any axis but 0 and 2 is taken as Y, so a damaged number can't index outside the vector.
        // An axis of 2 with a sign of -1 gives (0, 0, -1).
        m_Scene.up[axis == 0 || axis == 2 ? int(axis) : 1] = find("UpAxisSign") < 0 ? -1.0f : 1.0f;
    }

    // --- What the library has read ---

    int Find(const aiString& number) const {
        const auto found = m_ByNumber.find(number.C_Str());
        return found == m_ByNumber.end() ? -1 : found->second;
    }

    void FindMeshes(const aiNode& node) {
        // The span points into the node's own list of mesh indices, which belongs to the importer.
        // Nodes whose names are no object's number are passed over, but their children are still
        // visited.
        if (const int object = Find(node.mName); object >= 0) m_Meshes[object] = {node.mMeshes, node.mNumMeshes};
        for (unsigned i = 0; i < node.mNumChildren; ++i) FindMeshes(*node.mChildren[i]);
    }

    // Each part lists its own bones, so a bone that moves two parts comes twice in the skin. A
    // mesh without bones is still announced, with an empty list.
    void AddToSkeleton(int object) {
        std::vector<FbxSkeleton::SkinBone> skin;
        for (const unsigned part : m_Meshes[object]) {
            const aiMesh& mesh = *m_Geometry.mMeshes[part];
            for (unsigned i = 0; i < mesh.mNumBones; ++i)
                if (const int bone = Find(mesh.mBones[i]->mName); bone >= 0)
                    skin.push_back({bone, ToMatrix(mesh.mBones[i]->mOffsetMatrix)});
        }
        m_Skeleton.AddMesh(object, skin);
    }

    // The library leaves out what has corners that don't exist, and says nothing.
    bool IsMeshLost(int object) const {
        const auto hasNumbers = [&](const CFbxParseNode& geometry, const char* name) {
            const CFbxParseNode* const record = geometry.FindChild(name);
            return record && !ReadFbxNumbers(m_Graph.GetScene().file, *record).empty();
        };
        // Both lists must have numbers: a geometry with points but no polygons is merely empty,
        // and nothing was lost.
        return std::ranges::any_of(m_Graph.GetChildren(m_Tree[object].id, "Geometry"), [&](const FbxGraph::Link& link) {
            return hasNumbers(*link.record, "Vertices") && hasNumbers(*link.record, "PolygonVertexIndex");
        });
    }

    // --- Materials ---

    // Its own name where that leads to a file: so copies of a material can still be told apart.
    const std::string& FindMaterialName(CFbxParseNode& material) {
        // The files are searched once for each material id. The reference that is returned stays
        // good while more names are added, as an unordered_map doesn't move its elements.
        const auto [name, isNew] = m_MaterialNames.try_emplace(GetFbxId(material));
        if (!isNew) return name->second;
        name->second = GetFbxName(material);
        const CDmFbxSerializer files;
        const FbxScene& scene = m_Graph.GetScene();
        CUtlVector<CUtlString> tried;
        CUtlString found;
        // Three ways, in order: a path in the material's record, then a file found by the
        // material's own name, then one found through its textures. Only the last joins both
        // names. If all fail, the own name stays.
        if (FindFbxMaterialPath(material) && files.GetMaterialPath(&found, scene, &material, &tried))
            name->second = found;
        else if (!files.FindMaterialByName(&found, name->second, &tried) &&
                 files.GetMaterialPathFromTextures(&found, scene.objects, scene.path, material, &tried))
            name->second = JoinMeshMaterialNames(name->second, found);
        return name->second;
    }

    // One for each part of the object's mesh: the library cuts it by the materials, in the order of their first faces.
    std::vector<std::string> GetMaterials(int object) {
        // A slot is an index into these links, so their order must stay that of the connections.
        const std::vector<FbxGraph::Link> own = m_Graph.GetChildren(m_Tree[object].id, "Material");
        std::vector<std::string> materials;
        for (const FbxGraph::Link& geometry : m_Graph.GetChildren(m_Tree[object].id, "Geometry")) {
            const CFbxParseNode* const layer = geometry.record->FindChild("LayerElementMaterial");
            const CFbxParseNode* const record = layer ? layer->FindChild("Materials") : nullptr;
            std::vector<double> slots; // for each face, or one for all
            if (record) slots = ReadFbxNumbers(m_Graph.GetScene().file, *record);
            // Without a list of slots the geometry still counts as one part, and -1 gives it the
            // default name.
            if (slots.empty()) slots.push_back(-1);
            // Begun anew for each geometry. With the materials A and B, the slots 1, 1, 0, 1 give
            // B, A. Slots outside the list keep their entries too: 5 and 7 give the default name
            // twice, so that later names still match their parts.
            std::set<double> taken;
            for (const double slot : slots)
                if (taken.insert(slot).second)
                    materials.push_back(slot >= 0 && slot < double(own.size())
                                            ? FindMaterialName(*own[size_t(slot)].record)
                                            : AI_DEFAULT_MATERIAL_NAME); // which default groups replace
        }
        return materials;
    }

    // --- Meshes: one for each object, though the library cuts them by material ---

    struct Place {
        // Normals take the inverse transposed, or uneven scaling would tilt them: where x is
        // doubled for points, it is halved for normals. The transposing also moves the inverse's
        // translation to the fourth column, which ToMatrix drops.
        explicit Place(const M44d& m) : ofPoints(ToMatrix(m)), ofNormals(ToMatrix(m.inverse().transposed())) {}
        matrix3x4_t ofPoints, ofNormals; // from the mesh to the model
    };
    // Of each vertex, or one for all.
    struct Places : std::vector<Place> {
        // Hides the vector's own operator, so callers can index by vertex without asking whether
        // the places are shared.
        const Place& operator[](size_t vertex) const { return at(size() == 1 ? 0 : vertex); }
    };
    // Tells where the vertices of a part stand in the model. Usually all bones agree with the
    // place of the mesh, and a single place is returned; otherwise there is one for each vertex,
    // blended by its weights.
    Places GetPlaces(int object, const aiMesh& part) const {
        const M44d place = m_Skeleton.GetMeshPlace(object);
        Places places{{Place(place)}};
        const M44d wayBack = place.inverse();
        std::vector<M44d> ofBones;
        bool isElsewhere = false;
        for (const aiBone* bone : std::span(part.mBones, part.mNumBones)) {
            const int known = Find(bone->mName);
            const FbxSkeleton::SkinBone skinBone{known, ToMatrix(bone->mOffsetMatrix)};
            // A bone that isn't in the tree counts as standing where the mesh does, so its weight
            // pulls the vertex nowhere else.
            ofBones.push_back(known < 0 ? place : m_Skeleton.GetMeshPlace(object, skinBone));
            // The product is the identity when both places agree. The tolerance keeps rounding in
            // the offset matrices from forcing a place for every vertex.
            isElsewhere |= !(ofBones.back() * wayBack).equalWithAbsError(M44d(), 1e-3);
        }
        if (!isElsewhere) return places;

        // Clothes may have been skinned in another pose than the body below them: each vertex goes to that of the body.
        std::vector<M44d> sums(part.mNumVertices, M44d(0.0));
        // Each affine matrix has 1 at [3][3], so that element of a sum gathers the total weight.
        for (unsigned i = 0; i < part.mNumBones; ++i)
            for (const aiVertexWeight& weight : std::span(part.mBones[i]->mWeights, part.mBones[i]->mNumWeights))
                if (weight.mVertexId < sums.size() && weight.mWeight > 0)
                    sums[weight.mVertexId] += ofBones[i] * double(weight.mWeight);
        places.clear();
        // Divides by the total weight, as weights needn't add up to 1: 0.5 and 0.25 leave 0.75 at
        // [3][3], and the sum is scaled by 1 / 0.75. A vertex without weights takes the place of
        // the mesh.
        for (const M44d& sum : sums) places.emplace_back(sum[3][3] > 0 ? sum * (1 / sum[3][3]) : place);
        return places;
    }

    void ReadMesh(int object) {
        // This reference holds only while nothing else is added to the scene's meshes.
        SceneMesh& mesh = m_Scene.meshes.emplace_back();
        mesh.name = GetFbxName(*m_Tree[object].record);
        mesh.place = m_Skeleton.GetMeshBone(object);
        const bool isMirrored = m_Skeleton.GetMeshPlace(object).determinant() < 0;
        const std::vector<std::string> materials = GetMaterials(object);
        const ColorLayers layers = GetColorLayers(object);
        int paint = 0; // the first place of the part in the paint maps
        // One welder for all parts, so that vertices on the border between two materials can be
        // found again by the next part.
        VertexWelder welder(mesh);
        for (size_t i = 0; i < m_Meshes[object].size(); ++i) {
            const aiMesh& part = *m_Geometry.mMeshes[m_Meshes[object][i]];
            const std::vector<std::vector<SceneWeight>> weights = ReadWeights(part);
            const Places places = GetPlaces(object, part);
            const std::vector<VertexWelder::Moves> moves = ReadMorphs(part, places, mesh);
            // Leads from the part's vertices to those of the mesh. Normals, texture coordinates
            // and colours aren't given to the welder: they belong to the corners.
            std::vector<int> vertices;
            for (unsigned k = 0; k < part.mNumVertices; ++k)
                vertices.push_back(welder.FindOrAdd(
                    places[k].ofPoints.TransformVector(ToVector(part.mVertices[k])), weights[k], moves[k]));

            // The mesh has as many sets as its richest part, up to the limit that ReadCorner also
            // keeps.
            mesh.texCoordSets = std::max(mesh.texCoordSets, std::min(int(part.GetNumUVChannels()), kMaxTexCoordSets));
            const int colors = FindColors(part, layers);
            mesh.hasColors |= colors >= 0;
            ReadPaintMaps(part, layers, paint, mesh);
            const int material = mesh.FindOrAddMaterial(i < materials.size() ? materials[i] : AI_DEFAULT_MATERIAL_NAME);
            std::vector<SceneCorner> corners;
            for (const aiFace& face : std::span(part.mFaces, part.mNumFaces)) {
                corners.clear();
                for (const unsigned vertex : std::span(face.mIndices, face.mNumIndices)) {
                    SceneCorner& corner =
                        corners.emplace_back(ReadCorner(part, vertex, places[vertex].ofNormals, colors));
                    corner.vertex = vertices[vertex];
                    // Paint maps are indexed by the library's vertices, not by the welded ones.
                    // After a first part of 300 vertices, vertex 5 of the second has the place
                    // 305.
                    corner.paint = paint + int(vertex);
                }
                // Mirroring turns the winding of a face around; reversing the corners turns it
                // back, or the face would look the other way.
                if (isMirrored) std::ranges::reverse(corners);
                mesh.AddFace(material, corners);
            }
            // Counts parts without paint maps too; ReadPaintMaps relies on this to fill the gaps.
            paint += int(part.mNumVertices);
        }
    }

    // --- Colours: some layers of them are cloth settings ---

    // Their names, as the library numbers them.
    using ColorLayers = std::array<std::string, AI_MAX_NUMBER_OF_COLOR_SETS>;

    ColorLayers GetColorLayers(int object) {
        ColorLayers names;
        for (const FbxGraph::Link& geometry : m_Graph.GetChildren(m_Tree[object].id, "Geometry"))
            for (const CFbxParseNode& layer : geometry.record->children) {
                const CFbxParseNode* const name = layer.name == "LayerElementColor" ? layer.FindChild("Name") : nullptr;
                if (!name || name->values.empty()) continue;
                // The layer's own value is its number, which is the index of the colours in the
                // library's mesh.
                const std::vector<double> numbers = ReadFbxNumbers(m_Graph.GetScene().file, layer);
                const double number = numbers.empty() ? -1 : numbers[0];
                if (number >= 0 && number < double(names.size()))
                    names[size_t(number)] = name->values[0].text;
                else if (IsClothPaintMap(name->values[0].text))
                    m_Scene.warnings.push_back("the colours " + name->values[0].text + " of " +
                                               GetFbxName(*m_Tree[object].record) +
                                               " are left out: only the first eight layers are read");
            }
        return names;
    }

    // The layer that is seen; -1 for none.
    static int FindColors(const aiMesh& part, const ColorLayers& layers) {
        for (unsigned layer = 0; layer < layers.size(); ++layer)
            if (part.HasVertexColors(layer) && !IsClothPaintMap(layers[layer])) return int(layer);
        return -1;
    }

    static Color ReadColor(const aiColor4D& color) { return ToColor(color.r, color.g, color.b, color.a); }

    static void ReadPaintMaps(const aiMesh& part, const ColorLayers& layers, int firstPlace, SceneMesh& mesh) {
        for (unsigned layer = 0; layer < layers.size(); ++layer) {
            if (!part.HasVertexColors(layer) || !IsClothPaintMap(layers[layer])) continue;
            auto map = std::ranges::find(mesh.paintMaps, layers[layer], &ScenePaintMap::name);
            if (map == mesh.paintMaps.end()) map = mesh.paintMaps.insert(map, {layers[layer]});
            // Earlier parts may lack this map: default colours fill their places, so that this
            // part's begin at firstPlace. If two layers of a part share a name, this cuts off the
            // colours of the first, and the second takes their place.
            map->colors.resize(size_t(firstPlace));
            std::ranges::transform(
                std::span(part.mColors[layer], part.mNumVertices), std::back_inserter(map->colors), ReadColor);
        }
    }

    // Without its vertex.
    static SceneCorner ReadCorner(const aiMesh& part, unsigned index, const matrix3x4_t& normals, int colors) {
        SceneCorner corner;
        // Made unit length again, because the matrix may scale.
        if (part.HasNormals()) corner.normal = VectorNormalized(normals.RotateVector(ToVector(part.mNormals[index])));
        for (int set = 0; set < kMaxTexCoordSets && part.HasTextureCoords(unsigned(set)); ++set) {
            const aiVector3D& uv = part.mTextureCoords[set][index];
            // The scene counts v from the opposite edge: 0.25 becomes 0.75.
            corner.texCoords[set] = {uv.x, 1 - uv.y};
        }
        if (colors >= 0) corner.color = ReadColor(part.mColors[colors][index]);
        return corner;
    }

    std::vector<std::vector<SceneWeight>> ReadWeights(const aiMesh& part) const {
        std::vector<std::vector<SceneWeight>> weights(part.mNumVertices);
        for (unsigned i = 0; i < part.mNumBones; ++i) {
            const int object = Find(part.mBones[i]->mName);
            if (object < 0) continue;
            const int bone = m_Skeleton.GetBone(object);
            for (unsigned k = 0; k < part.mBones[i]->mNumWeights; ++k) {
                const aiVertexWeight& weight = part.mBones[i]->mWeights[k];
                // Written as a negation so that a weight that is not a number is dropped as well.
                if (weight.mVertexId >= weights.size() || !(weight.mWeight > 0)) continue;
                std::vector<SceneWeight>& known = weights[weight.mVertexId];
                // A bone counts once for each vertex, and the first weight wins. The weights are
                // not scaled to a sum of 1 here.
                if (std::ranges::find(known, bone, &SceneWeight::bone) == known.end())
                    known.push_back({bone, weight.mWeight});
            }
        }
        return weights;
    }

    // Of each vertex; adds the morphs to the mesh.
    static std::vector<VertexWelder::Moves> ReadMorphs(const aiMesh& part, const Places& places, SceneMesh& mesh) {
        std::vector<VertexWelder::Moves> moves(part.mNumVertices);
        for (unsigned i = 0; i < part.mNumAnimMeshes; ++i) {
            const aiAnimMesh& shape = *part.mAnimMeshes[i];
            // Without positions, or with another number of them, a shape can't be matched vertex
            // by vertex.
            if (!shape.mVertices || shape.mNumVertices != part.mNumVertices) continue;
            // Looked up by name, so the parts of a mesh share one morph instead of each adding its
            // own.
            const int morph =
                int(std::ranges::find(mesh.morphs, shape.mName.C_Str(), &SceneMorph::name) - mesh.morphs.begin());
            if (morph == int(mesh.morphs.size())) mesh.morphs.push_back({shape.mName.C_Str(), {}});
            for (unsigned k = 0; k < shape.mNumVertices; ++k) {
                // The library gives whole positions, so the move is the difference. It is a
                // direction: it is rotated and scaled, but not translated. Vertices that stay put
                // get no entry.
                const Vector move = ToVector(shape.mVertices[k] - part.mVertices[k]);
                if (move != Vector()) moves[k].emplace_back(morph, places[k].ofPoints.RotateVector(move));
            }
        }
        // A later part may list the shapes in another order, say B before A, which gives the
        // indices 1, 0. Sorting makes the moves of equal vertices comparable for the welder.
        for (VertexWelder::Moves& ofVertex : moves)
            std::ranges::stable_sort(ofVertex, {}, &std::pair<int, Vector>::first);
        return moves;
    }

    const FbxGraph& m_Graph;
    const std::span<const FbxGraph::Object> m_Tree;
    const aiScene& m_Geometry;
    Scene& m_Scene;
    FbxSkeleton m_Skeleton;

    // By the objects' indices in the tree.
    std::unordered_map<std::string, int> m_ByNumber;
    // For each object, indices into the library's list of meshes, one for each part; empty if it
    // has none.
    std::vector<std::span<const unsigned>> m_Meshes;
    // By the ids of the materials, not by tree indices.
    std::unordered_map<int64_t, std::string> m_MaterialNames;
};

} // namespace

// Returns what is in the way, or "" on success. The scene is touched only by the last step, so
// after a failure it is as it was.
std::string ReadFbxScene(const std::string& path, Scene& scene) {
    const std::unique_ptr<FbxScene> file = CDmFbxSerializer().ReadFbx(path);
    if (!file) return "it is no FBX scene, or a damaged one";
    constexpr int kOldestVersion = 7100;
    if (file->file.version < kOldestVersion) return "it has an old form: save it as FBX 2011 or later";
    // Keeps a reference to the file and pointers into it, so the file must live as long as the
    // graph.
    const FbxGraph graph(*file);
    if (!graph.FindSection("Objects") || !graph.FindSection("Connections"))
        return "the file is damaged: it has no objects, or doesn't say what belongs together";
    // Checked before anything walks the objects by recursion, which would not end in a loop.
    const std::optional<std::vector<FbxGraph::Object>> tree = graph.GetTree();
    if (!tree) return "the file is damaged: its objects stand below themselves, or more than a thousand deep";
    // Owns the geometry, and must therefore outlive the reader.
    Assimp::Importer importer;
    const std::string problem = ReadFbxGeometry(graph, importer);
    if (problem.empty()) FbxReader(graph, *tree, *importer.GetScene(), scene).Read();
    return problem;
}
