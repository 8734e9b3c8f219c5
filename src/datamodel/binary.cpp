/*
 * Offers the binary reader and writer as an IDmSerializer, in two variants that differ in their
 * name, their description and the ids they write.
 */
#include "datamodel/binary.h"

#include "datamodel/binary_layout.h"

namespace {

class CDmSerializerBinary final : public IDmSerializer {
public:
    explicit CDmSerializerBinary(bool sequentialIds) : m_bSequentialIds(sequentialIds) {}
    const char* GetName() const override { return m_bSequentialIds ? "binary_seqids" : "binary"; }
    const char* GetDescription() const override {
        return m_bSequentialIds ? "Binary (deterministic sequential ids)" : "Binary";
    }
    bool IsBinary() const override { return true; }
    // The newest layout, which is the only one written.
    int GetEncodingVersion() const override { return BINARY_VERSION; }
    bool Serialize(CUtlBuffer& buffer, CDmElement* root) override {
        return WriteBinaryDocument(buffer, root, m_bSequentialIds);
    }
    // The version in the document's header picks the layout, whichever variant reads it;
    // sequential ids matter to writing alone.
    bool Unserialize(CUtlBuffer& buffer, const DmxHeader_t& header, const DmReadOptions_t& options,
                     CDmElement** root) override {
        return ReadBinaryDocument(buffer, header.encodingVersion, options, root);
    }

private:
    const bool m_bSequentialIds;
};

} // namespace

std::unique_ptr<IDmSerializer> MakeBinarySerializer(bool sequentialIds) {
    return std::make_unique<CDmSerializerBinary>(sequentialIds);
}
