#include "datamodel/keyvalues2.h"

namespace {

class CDmSerializerKeyValues2 final : public IDmSerializer {
public:
    explicit CDmSerializerKeyValues2(KeyValues2Mode mode) : m_nMode(mode) {}
    const char* GetName() const override {
        static constexpr const char* kNames[] = {"keyvalues2", "keyvalues2_flat", "keyvalues2_noids"};
        return kNames[int(m_nMode)];
    }
    const char* GetDescription() const override {
        static constexpr const char* kDescriptions[] = {"KeyValues2", "KeyValues2 (flat)", "KeyValues2 (no ids)"};
        return kDescriptions[int(m_nMode)];
    }
    bool IsBinary() const override { return false; }
    int GetEncodingVersion() const override { return KEYVALUES2_VERSION; }
    bool Serialize(CUtlBuffer& buffer, CDmElement* root) override {
        return WriteKeyValues2Document(buffer, root, m_nMode);
    }
    bool Unserialize(CUtlBuffer& buffer, const DmxHeader_t& header, const DmReadOptions_t& options,
                     CDmElement** root) override {
        return ReadKeyValues2Document(buffer, header.encodingVersion, options, root);
    }

private:
    const KeyValues2Mode m_nMode;
};

} // namespace

std::string DescribeTypeTrail(std::span<const std::string_view> types, size_t openCount) {
    constexpr size_t kLongest = 64;
    std::string trail;
    for (size_t i = 0; i + 1 < types.size() && i < kLongest; ++i) {
        const std::string type(types[i]);
        trail += i < openCount ? type + ", " : "(*" + type + "*), ";
    }
    return trail;
}

std::unique_ptr<IDmSerializer> MakeKeyValues2Serializer(KeyValues2Mode mode) {
    return std::make_unique<CDmSerializerKeyValues2>(mode);
}
