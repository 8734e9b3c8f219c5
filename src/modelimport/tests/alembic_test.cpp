#include "modelimport/formats.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

template <class T> std::string Bytes(T value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }
std::string Text(const std::string& text) { return Bytes(uint32_t(text.size())) + text; }

// Writes archives of the Ogawa kind from their leaves to the root.
class ArchiveWriter {
public:
    struct Property {
        std::string header;
        uint64_t group;
    };

    uint64_t AddData(const std::string& data) { return Add(Bytes(uint64_t(data.size())) + data) | 1ull << 63; }
    uint64_t AddGroup(const std::vector<uint64_t>& members) {
        std::string group = Bytes(uint64_t(members.size()));
        for (const uint64_t member : members) group += Bytes(member);
        return Add(group);
    }

    template <class T> Property AddNumbers(const std::string& name, uint32_t type, const std::vector<T>& numbers) {
        std::string data(16, '\0'); // a hash
        for (const T& number : numbers) data += Bytes(number);
        constexpr uint32_t kArray = 2, kWide = 2 << 2;
        return {Bytes(kArray | kWide | type << 4) + Bytes(1u) + Text(name), AddGroup({AddData(data)})};
    }
    uint64_t AddProperties(const std::vector<Property>& properties) {
        std::vector<uint64_t> members;
        std::string headers;
        for (const Property& property : properties) members.push_back(property.group), headers += property.header;
        members.push_back(AddData(headers));
        return AddGroup(members);
    }
    Property AddCompound(const std::string& name, const std::vector<Property>& properties) {
        constexpr uint32_t kWide = 2 << 2;
        return {Bytes(kWide) + Text(name), AddProperties(properties)};
    }

    // With one child, or none.
    uint64_t AddObject(const std::vector<Property>& properties, const std::string& childSchema = "",
                       uint64_t child = 0) {
        const uint64_t own = AddProperties(properties);
        if (!child) return AddGroup({own});
        return AddGroup(
            {own, child, AddData(Text("child") + '\xff' + Text("schema=" + childSchema) + std::string(32, '\0'))});
    }
    std::string Finish(uint64_t top) {
        const uint64_t root = AddGroup({0, 0, top, AddData(""), 0, AddData("")});
        return m_Bytes.replace(8, 8, Bytes(root));
    }

private:
    uint64_t Add(const std::string& bytes) {
        m_Bytes += bytes;
        return m_Bytes.size() - bytes.size();
    }
    std::string m_Bytes = std::string("Ogawa\xff\0\1", 8) + Bytes(uint64_t(0));
};

} // namespace

TEST(Alembic, MirroredFacesLookOutwards) {
    for (const double scale : {1.0, -1.0}) {
        ArchiveWriter archive;
        constexpr uint32_t kByte = 1, kInt = 6, kFloat = 10, kDouble = 11;
        const uint64_t mesh = archive.AddObject({archive.AddCompound(
            ".geom",
            {archive.AddNumbers<float>("P", kFloat, {0, 0, 0, 1, 0, 0, 0, 1, 0}),
             archive.AddNumbers<int32_t>(".faceIndices", kInt, {0, 2, 1}), // clockwise, seen from above
             archive.AddNumbers<int32_t>(".faceCounts", kInt, {3})})});
        const uint64_t place =
            archive.AddObject({archive.AddCompound(".xform",
                                                   {archive.AddNumbers<uint8_t>(".ops", kByte, {0}), // scales
                                                    archive.AddNumbers<double>(".vals", kDouble, {scale, 1, 1})})},
                              "AbcGeom_PolyMesh_v1",
                              mesh);
        const TestWorkspace workspace{
            {"content/village/models/scene.abc", archive.Finish(archive.AddObject({}, "AbcGeom_Xform_v3", place))}};
        Scene scene;
        EXPECT_EQ(ReadAlembicScene("c:/content/village/models/scene.abc", scene), "");
        ASSERT_EQ(scene.meshes.size(), 1);
        const SceneMesh& read = scene.meshes[0];
        ASSERT_EQ(read.corners.size(), 3);
        const auto get = [&](int corner) { return read.positions[read.corners[corner].vertex]; };
        EXPECT_GT(CrossProduct(get(1) - get(0), get(2) - get(0)).z, 0) << scale;
        EXPECT_EQ(get(0).x + get(1).x + get(2).x, float(scale));
    }
}
