/*
 * Writes the saved elements that a root leads to, from its own file, as a document of the newest
 * layout. The prefix goes out first, with its texts in place. Then a walk collects the elements
 * and gives each a place, and only after that are the texts gathered, because they come from those
 * elements. The heads of the elements and their attributes follow, and refer to texts and elements
 * by the places assigned before.
 */
#include "datamodel/binary.h"
#include "datamodel/binary_layout.h"
#include "datamodel/graph.h"
#include "datamodel/savedids.h"

#include <unordered_map>

namespace {

class Writer {
public:
    Writer(CUtlBuffer& buffer, bool sequentialIds) : m_Buffer(buffer), m_bSequentialIds(sequentialIds) {}

    bool Write(CDmElement* root) {
        const CDmElement* prefix = GetPrefixElement(root);
        // Refused before anything is put into the buffer.
        if (prefix && !CanBePrefixElement(*prefix)) return false;
        m_Buffer.PutInt(prefix ? 1 : 0);
        if (prefix) WriteAttributes(*prefix, true);

        DmWalk walk(root, {.sameFileOnly = true, .savedOnly = true});
        while (CDmElement* element = walk.Next()) {
            // Called for all elements before texts are gathered or values written, so what it
            // changes is still saved.
            element->PreSerialize();
            const uint32_t handle = element->GetHandle().value & kHandlePlace;
            // Grows to at least twice the size: with 100 entries, place 120 gives 200. Entries
            // without a collected element hold BINARY_NULL, which WriteReference then writes as it
            // is.
            if (handle >= m_Places.size())
                m_Places.resize(std::max<size_t>(handle + 1, m_Places.size() * 2), BINARY_NULL);
            // The index in m_Elements is the place in the file. The reader takes place 0 as the
            // root.
            m_Places[handle] = int(m_Elements.size());
            m_Elements.push_back(element);
        }
        WriteTexts();
        m_Buffer.PutInt(int(m_Elements.size()));
        for (size_t i = 0; i < m_Elements.size(); ++i) {
            WriteText(m_Elements[i]->GetType());
            WriteText(m_Elements[i]->m_Name);
            // Sequential ids count from 1 in the order of the places.
            const DmElementId_t id = m_bSequentialIds ? SequentialId(uint32_t(i + 1)) : GetSavedId(*m_Elements[i]);
            m_Buffer.Put(id.m_Value.data(), id.m_Value.size());
        }
        for (const CDmElement* element : m_Elements) WriteAttributes(*element, false);
        return m_Buffer.IsValid();
    }

private:
    void WriteTexts() {
        std::vector<CUtlSymbolLarge> texts;
        const auto add = [&](CUtlSymbolLarge text) {
            // Only the first occurrence of a text gets a place; later ones share it.
            if (m_TextPlaces.try_emplace(text, int(texts.size())).second) texts.push_back(text);
        };
        for (const CDmElement* element : m_Elements) {
            add(element->GetType());
            add(element->m_Name);
            for (const CDmAttribute* a = element->FirstAttribute(); a; a = a->NextAttribute()) {
                add(a->GetNameSymbol());
                // Only single strings are written as places. Arrays of strings carry their texts
                // with them, through Serialize.
                if (a->GetType() == DmAttributeType_t::String) add(a->GetValue<CUtlSymbolLarge>());
            }
        }
        m_Buffer.PutInt(int(texts.size()));
        for (const CUtlSymbolLarge text : texts) m_Buffer.PutString(text.String());
    }
    // Throws for a text that WriteTexts didn't gather, so whatever is written through here must be
    // added there too.
    void WriteText(CUtlSymbolLarge text) { m_Buffer.PutInt(m_TextPlaces.at(text)); }

    void WriteAttributes(const CDmElement& element, bool isPrefix) {
        std::vector<CDmAttribute*> attributes = GetSavedAttributes(element);
        // An element's name already stands beside its type and id. It is taken out before the
        // count is written, as the count must match the list.
        std::erase_if(attributes, [](const CDmAttribute* a) { return std::string_view(a->GetName()) == "name"; });
        m_Buffer.PutInt(int(attributes.size()));
        for (const CDmAttribute* attribute : attributes) {
            isPrefix ? m_Buffer.PutString(attribute->GetName()) : WriteText(attribute->GetNameSymbol());
            m_Buffer.PutUnsignedChar(uint8_t(attribute->GetType()));
            if (isPrefix)
                attribute->Serialize(m_Buffer);
            else
                WriteValue(*attribute);
        }
    }

    void WriteValue(const CDmAttribute& attribute) {
        switch (attribute.GetType()) {
        case DmAttributeType_t::String: return WriteText(attribute.GetValue<CUtlSymbolLarge>());
        case DmAttributeType_t::Element: return WriteReference(attribute, attribute.GetValue<DmElementHandle_t>());
        case DmAttributeType_t::ElementArray: {
            const auto& elements = attribute.GetValue<CUtlVector<DmElementHandle_t>>();
            m_Buffer.PutInt(elements.Count());
            for (const DmElementHandle_t element : elements) WriteReference(attribute, element);
            return;
        }
        default: attribute.Serialize(m_Buffer);
        }
    }

    // A handle without an id becomes null, and so does an element of the same file that the walk
    // didn't collect. An element of another file, or one that isn't loaded, is written by its id,
    // as its place here would mean nothing.
    void WriteReference(const CDmAttribute& attribute, DmElementHandle_t handle) {
        const CDmElement* element = g_pDataModel->GetElement(handle);
        const DmElementId_t* id = GetSavedId(handle);
        if (!id) {
            m_Buffer.PutInt(BINARY_NULL);
        } else if (element && element->GetFileId() == attribute.GetOwner()->GetFileId()) {
            const uint32_t place = handle.value & kHandlePlace;
            m_Buffer.PutInt(place < m_Places.size() ? m_Places[place] : BINARY_NULL);
        } else {
            m_Buffer.PutInt(BINARY_ID);
            m_Buffer.PutString(UniqueIdToString(*id)); // which its own file gives it
        }
    }

    // With these, equal documents have equal files.
    static DmElementId_t SequentialId(uint32_t number) {
        DmElementId_t id;
        // The lowest byte comes first: number 258 gives 2, 1, 0, 0.
        for (int i = 0; i < 4; ++i) id.m_Value[i] = uint8_t(number >> (8 * i));
        return id;
    }

    CUtlBuffer& m_Buffer;
    const bool m_bSequentialIds;
    std::vector<CDmElement*> m_Elements;
    std::vector<int> m_Places; // of the elements, by their handles' places
    std::unordered_map<CUtlSymbolLarge, int> m_TextPlaces;
};

} // namespace

// Each document takes a new Writer, since the places hold for that one alone.
bool WriteBinaryDocument(CUtlBuffer& buffer, CDmElement* root, bool sequentialIds) {
    return Writer(buffer, sequentialIds).Write(root);
}
