#pragma once
// FBX scenes for tests, as text.
//
//     FbxText scene;
//     scene.AddObject(1, 0, "door", {{"Lcl Translation", "5,0,0"}});
//     scene.AddTriangle(2, 1);
//     TestWorkspace{{"content/village/models/door.fbx", scene.GetText()}}

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

class FbxText {
public:
    using Properties = std::vector<std::pair<std::string, std::string>>;

    std::string settings; // more lines of the global settings
    std::string sections; // before the objects

    // Below another object, or 0.
    void AddObject(int id, int parent, const std::string& name, const Properties& properties = {}) {
        Add("Model", id, "Model::" + name, "Mesh", GetProperties(properties));
        Connect(id, parent);
    }
    // With the corners 0,0,0, 1,0,0 and 0,1,0, and the object's first material.
    void AddTriangle(int id, int object) {
        Add("Geometry",
            id,
            "Geometry::",
            "Mesh",
            "Vertices: *9 { a: 0,0,0,1,0,0,0,1,0 }\nPolygonVertexIndex: *3 { a: 0,1,-3 }\n"
            "LayerElementMaterial: 0 {\nMappingInformationType: \"AllSame\"\n"
            "ReferenceInformationType: \"IndexToDirect\"\nMaterials: *1 { a: 0 }\n}\n"
            "Layer: 0 {\nLayerElement: {\nType: \"LayerElementMaterial\"\nTypedIndex: 0\n}\n}\n");
        Connect(id, object);
    }
    // What the corners of a mesh have, each with a number for every one of them; a material's is for each face.
    struct Layer {
        std::string kind, name, data;
    };
    static std::string GetLayers(const std::vector<Layer>& layers) {
        std::string text;
        std::map<std::string, int> counts;
        std::map<int, std::string> lists;
        for (const Layer& layer : layers) {
            const int number = counts[layer.kind]++;
            text += "LayerElement" + layer.kind + ": " + std::to_string(number) + " {\nName: \"" + layer.name +
                    "\"\nMappingInformationType: \"" + (layer.kind == "Material" ? "ByPolygon" : "ByPolygonVertex") +
                    "\"\nReferenceInformationType: \"IndexToDirect\"\n" + layer.data + "}\n";
            lists[number] += "LayerElement: {\nType: \"LayerElement" + layer.kind +
                             "\"\nTypedIndex: " + std::to_string(number) + "\n}\n";
        }
        for (const auto& [number, list] : lists) text += "Layer: " + std::to_string(number) + " {\n" + list + "}\n";
        return text;
    }
    void Add(const std::string& kind, int id, const std::string& name, const std::string& type,
             const std::string& body) {
        m_Objects +=
            kind + ": " + std::to_string(id) + ", \"" + name + "\", \"" + type + "\" {\nVersion: 100\n" + body + "}\n";
    }
    void Connect(int child, int parent, const std::string& property = "") {
        m_Connections += std::string("C: \"") + (property.empty() ? "OO" : "OP") + "\"," + std::to_string(child) + ',' +
                         std::to_string(parent) + (property.empty() ? "" : ", \"" + property + '"') + '\n';
    }

    // Vertices such as "0,1" follow the bone. When they were skinned, it stood at 0 and the mesh at this X.
    void AddCluster(int id, int skin, int bone, const std::string& vertices, int x = 0) {
        std::string weights = "1";
        for (const char c : vertices)
            if (c == ',') weights += ",1";
        const std::string matrix = "*16 { a: 1,0,0,0,0,1,0,0,0,0,1,0,";
        Add("Deformer",
            id,
            "SubDeformer::",
            "Cluster",
            "Indexes: *1 { a: " + vertices + " }\nWeights: *1 { a: " + weights + " }\nTransform: " + matrix +
                std::to_string(x) + ",0,0,1 }\nTransformLink: " + matrix + "0,0,0,1 }\n");
        Connect(id, skin);
        Connect(bone, id);
    }

    // Gets the numbers from `id` on. Moves vertices such as "0,1" of the geometry.
    void AddShape(int id, int geometry, const std::string& name, const std::string& vertices,
                  const std::string& moves) {
        Add("Deformer", id, "Deformer::", "BlendShape", "");
        Connect(id, geometry);
        Add("Deformer",
            id + 1,
            "SubDeformer::" + name,
            "BlendShapeChannel",
            "DeformPercent: 0\nFullWeights: *1 { a: 100 }\n");
        Connect(id + 1, id);
        Add("Geometry",
            id + 2,
            "Geometry::" + name + ".001",
            "Shape",
            "Indexes: *1 { a: " + vertices + " }\nVertices: *3 { a: " + moves + " }\nNormals: *3 { a: " + moves +
                " }\n");
        Connect(id + 2, id + 1);
    }

    // Objects get the numbers from `id` on. An empty take, and what it moves:
    void AddTake(int id, const std::string& name, const Properties& times = {}) {
        Add("AnimationStack", id, "AnimStack::" + name, "", GetProperties(times));
        Add("AnimationLayer", id + 1, "AnimLayer::base", "", "");
        Connect(id + 1, id);
    }
    // The keys are frames at 30 a second. Without an axis, the property has a single value.
    void AddCurve(int id, int take, int object, const std::string& property, const std::string& axis,
                  const std::vector<std::pair<int, double>>& keys, int flags = 4) {
        std::string times, values;
        for (const auto& [frame, value] : keys) {
            times += (times.empty() ? "" : ",") + std::to_string(GetTicks(frame));
            values += (values.empty() ? "" : ",") + std::to_string(value);
        }
        Add("AnimationCurveNode", id, "AnimCurveNode::", "", "");
        Add("AnimationCurve",
            id + 1,
            "AnimCurve::",
            "",
            "KeyTime: *1 { a: " + times + " }\nKeyValueFloat: *1 { a: " + values + " }\nKeyAttrFlags: *1 { a: " +
                std::to_string(flags) + " }\nKeyAttrRefCount: *1 { a: " + std::to_string(keys.size()) + " }\n");
        Connect(id, take + 1);
        Connect(id, object, property);
        Connect(id + 1, id, "d|" + axis);
    }
    static int64_t GetTicks(int frame) { return frame * int64_t(46'186'158'000 / 30); }

    std::string GetText() const {
        return "; FBX 7.4.0 project file\nFBXHeaderExtension: { FBXVersion: 7400 }\nGlobalSettings: {\n" +
               GetProperties({{"UpAxis", "2"}}, settings) + "}\n" + sections + "Objects: {\n" + m_Objects +
               "}\nConnections: {\n" + m_Connections + "}\n";
    }

    static std::string GetProperties(const Properties& properties, const std::string& more = "") {
        std::string text = "Properties70: {\n";
        for (const auto& [name, value] : properties) text += "P: \"" + name + "\", \"\", \"\", \"\"," + value + '\n';
        return text + more + "}\n";
    }

private:
    std::string m_Objects, m_Connections;
};
