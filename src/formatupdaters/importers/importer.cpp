/*
 * Lets importers of older text files work as serializers of the data model, and holds helpers that
 * the importers share. Each row of the importer table is wrapped in an ImporterSerializer, which
 * passes the text to the row's read function, or hands the root to its write function and puts the
 * resulting text into the buffer. An importer thus deals only with text and elements, not with
 * buffers or read options.
 */
#include "formatupdaters/importers/importer.h"

#include "datamodel/element.h"
#include "datamodel/graph.h"
#include "morv0/byteordermark.h"
#include "morv0/logging.h"

#include <algorithm>

std::span<const Importer> GetImporters() {
    // Must outlive the serializers, which keep references to the rows. The last two rows have no
    // write function and can only be read.
    static constexpr Importer kImporters[] = {
        {"keyvalues", "KeyValues", "dmx", ReadKeyValues, WriteKeyValues},
        {"actbusy", "ActBusy Script File", "actbusy", ReadActBusy, WriteActBusy},
        {"commentary", "Commentary File", "commentary", ReadCommentary, WriteKeyValues},
        {"kmt", "Brask Material File", "kmt", ReadMaterial, WriteMaterial},
        {"mks", "Brask Make Sheet File", "kmks", ReadMakeSheet},
        {"tex_zephra1", "Brask Texture Configuration File", "ktex", ReadTextureConfiguration},
    };
    return kImporters;
}

namespace {

class ImporterSerializer final : public IDmSerializer {
public:
    explicit ImporterSerializer(const Importer& importer) : m_Importer(importer) {}
    const char* GetName() const override { return m_Importer.name; }
    const char* GetDescription() const override { return m_Importer.description; }
    bool IsBinary() const override { return false; }
    bool HasVersionHeader() const override { return false; }
    int GetEncodingVersion() const override { return 0; }
    const char* GetFormatName() const override { return m_Importer.format; }

    // A null root counts as an empty document: nothing is written and the call succeeds, provided
    // that the importer can write at all.
    bool Serialize(CUtlBuffer& buffer, CDmElement* root) override {
        std::string text;
        if (!m_Importer.write) Warning("Documents can't be written as %s\n", GetDescription());
        if (!m_Importer.write || (root && !m_Importer.write(*root, &text))) return false;
        buffer.PutString(text);
        return buffer.IsValid();
    }

    bool Unserialize(CUtlBuffer& buffer, const DmxHeader_t&, const DmReadOptions_t& options,
                     CDmElement** root) override {
        if (options.flags & DMREAD_PREFIX_ONLY) return false;           // there is no prefix
        const char* fileName = g_pDataModel->GetFileName(options.file); // null for elements in no file
        *root = m_Importer.read({WithoutByteOrderMark(buffer.PeekGet()), fileName ? fileName : "", options.file});
        // The importer returned null, so the caller's root is null as well.
        if (!*root) return false;
        // Collects all elements before finishing the first, so that the walk is over should
        // finishing one change its references.
        for (CDmElement* element : DmWalk(*root).Collect()) element->FinishUnserialization();
        return true;
    }

private:
    const Importer& m_Importer;
};

} // namespace

std::unique_ptr<IDmSerializer> MakeImporterSerializer(const Importer& importer) {
    return std::make_unique<ImporterSerializer>(importer);
}

// --- For importers of key-value text --------------------------------------------------------------------

bool ReadTopBlock(const ImportSource& source, KeyValues* block) {
    // Only the first top key is taken, and any others are dropped. A text without keys counts as
    // success and leaves the caller's block as it was, so callers pass an empty one.
    KeyValues file("");
    if (!file.LoadFromBuffer(source.name, source.text)) return false;
    if (!file.SubKeys().empty()) *block = std::move(file.SubKeys().front());
    return true;
}

// Appends to the text, so that callers can put something in front or save several blocks in a row.
// On failure the text is unchanged.
bool SaveKeyValues(const KeyValues& keys, std::string* text) {
    std::string saved;
    CUtlString error;
    if (!keys.SaveToText(&saved, &error)) {
        Warning("KeyValues: %s\n", error.c_str());
        return false;
    }
    *text += saved;
    return true;
}

std::vector<const CDmAttribute*> GetAttributes(const CDmElement& element) {
    std::vector<const CDmAttribute*> attributes;
    for (const CDmAttribute* attribute = element.FirstAttribute(); attribute; attribute = attribute->NextAttribute())
        if (!element.IsNameAttribute(attribute) && attribute->IsSaved()) attributes.push_back(attribute);
    // The element's own list starts with the newest attribute.
    std::ranges::reverse(attributes);
    return attributes;
}

// Looks for anything but digits and minus signs: "12" becomes "12.0", while "1.5" and "1e5" stay
// as they are.
std::string ToFloatText(const std::string& number) {
    return number.find_first_not_of("-0123456789") == number.npos ? number + ".0" : number;
}
