/*
 * Builds an archive in one growing string. Each Add function appends a block and returns its
 * position, which the enclosing group then stores, so members must be added before the group that
 * holds them. Properties and children also carry a header, which their parent gathers into a
 * single data block behind its other members. Finish comes last and writes the root's position
 * into the space kept for it at the start.
 */
#pragma once
// Writes Alembic archives of the Ogawa kind for tests, from their leaves to the root.
//
//     OgawaWriter archive;
//     const uint64_t mesh = archive.AddObject({archive.AddCompound(".geom", …)});
//     archive.Finish(archive.AddObject({}, {{"leaf", "AbcGeom_PolyMesh_v1", mesh}}))

#include <cstdint>
#include <string>
#include <vector>

class OgawaWriter {
public:
    // The header goes into the parent's header block; the group is the position of the samples or
    // of the nested properties.
    struct Property {
        std::string header;
        uint64_t group;
    };

    // The highest bit tells data from groups: data at position 16 is referred to as
    // 0x8000000000000010.
    uint64_t AddData(const std::string& data) { return Add(Bytes(uint64_t(data.size())) + data) | 1ull << 63; }
    uint64_t AddGroup(const std::vector<uint64_t>& members) {
        // A count and then eight bytes for each member, so two members take 24 bytes.
        std::string group = Bytes(uint64_t(members.size()));
        for (const uint64_t member : members) group += Bytes(member);
        return Add(group);
    }

    template <class T>
    Property AddNumbers(const std::string& name, uint32_t type, const std::vector<T>& numbers,
                        const std::string& metadata = "") {
        std::string data(16, '\0'); // a hash
        for (const T& number : numbers) data += Bytes(number);
        return AddSamples(name, type, data, metadata);
    }
    Property AddText(const std::string& name, const std::string& text) {
        constexpr uint32_t kText = 12 | 1 << 8; // with one text in each value
        return AddSamples(name, kText, std::string(16, '\0') + text + '\0');
    }
    uint64_t AddProperties(const std::vector<Property>& properties) {
        std::vector<uint64_t> members;
        std::string headers;
        // Groups and headers are gathered in the same order, since a header is matched to its
        // group by place alone.
        for (const Property& property : properties) members.push_back(property.group), headers += property.header;
        members.push_back(AddData(headers));
        return AddGroup(members);
    }
    Property AddCompound(const std::string& name, const std::vector<Property>& properties) {
        constexpr uint32_t kWide = 2 << 2;
        // The low two bits stay 0 here, where AddSamples sets kArray.
        return {Bytes(kWide) + Text(name), AddProperties(properties)};
    }

    struct Child {
        std::string name, schema;
        uint64_t group;
    };
    uint64_t AddObject(const std::vector<Property>& properties, const std::vector<Child>& children = {}) {
        std::vector<uint64_t> members{AddProperties(properties)};
        // Without children the group holds just the properties, with no block of headers.
        if (children.empty()) return AddGroup(members);
        std::string headers;
        for (const Child& child : children) {
            members.push_back(child.group);
            headers += Text(child.name) + '\xff' + Text("schema=" + child.schema);
        }
        // The 32 zero bytes belong to no child; they follow the last header.
        members.push_back(AddData(headers + std::string(32, '\0')));
        return AddGroup(members);
    }
    std::string Finish(uint64_t top) {
        // A member of 0 refers to no added block, as the first one lies at position 16.
        const uint64_t root = AddGroup({0, 0, top, AddData(""), 0, AddData("")});
        return m_Bytes.replace(8, 8, Bytes(root));
    }

private:
    // The argument's type decides how many bytes are stored, hence the casts at the calls.
    template <class T> static std::string Bytes(T value) {
        return {reinterpret_cast<const char*>(&value), sizeof value};
    }
    static std::string Text(const std::string& text) { return Bytes(uint32_t(text.size())) + text; }

    Property AddSamples(const std::string& name, uint32_t type, const std::string& data,
                        const std::string& metadata = "") {
        constexpr uint32_t kArray = 2, kWide = 2 << 2, kOwnMetadata = 255 << 20;
        // For AddText, type is 0x10c, which gives 0x10c0 after the shift and 0x10ca with kArray
        // and kWide.
        const uint32_t info = kArray | kWide | type << 4 | (metadata.empty() ? 0 : kOwnMetadata);
        return {Bytes(info) + Bytes(1u) + Text(name) + (metadata.empty() ? "" : Text(metadata)),
                AddGroup({AddData(data)})};
    }
    uint64_t Add(const std::string& bytes) {
        m_Bytes += bytes;
        return m_Bytes.size() - bytes.size();
    }
    // The length is given because the literal contains a zero byte and would otherwise end after
    // six bytes. The eight zeros behind it are what Finish replaces.
    std::string m_Bytes = std::string("Ogawa\xff\0\1", 8) + Bytes(uint64_t(0));
};
