/*
 * Rebuilds the elements of a binary document from a buffer, in any version that BINARY_LAYOUTS
 * describes. A Reader goes through the buffer from front to back: prefix, texts, elements, then
 * their attributes. All elements are created before the first attribute list is read, so a
 * reference may name a place further on. Texts and elements are kept in the order of the file, and
 * later parts find them by that place. Damage ends the read with false, but the elements made
 * until then are still finished, and the root may be set.
 */
#include "datamodel/binary.h"
#include "datamodel/binary_layout.h"
#include "datamodel/savedids.h"
#include "morv0/logging.h"

#include <optional>
#include <unordered_set>

namespace {

// Counts, places and types come from a file that may be damaged: whatever can't be right ends the read.
class Reader {
public:
    Reader(CUtlBuffer& buffer, const BinaryLayout& layout, const DmReadOptions_t& options)
        : m_Buffer(buffer), m_Layout(layout), m_Options(options) {}

    bool Read(CDmElement** root) {
        *root = nullptr;
        bool isRead = !m_Layout.hasPrefix || ReadPrefix();
        // Stops before the texts; the prefix element itself is handed out as the root.
        if (m_Options.flags & DMREAD_PREFIX_ONLY) {
            *root = g_pDataModel->GetElement(m_hPrefix);
        } else {
            // The order is that of the file, and each step needs the ones before it: elements name
            // their type by a place among the texts, and attributes refer to places among the
            // elements.
            isRead = isRead && ReadTexts() && ReadElements() && ReadAttributeLists();
            // The first element is the root. It is handed out even when a later part couldn't be
            // read, so callers must look at the result as well.
            if (!m_Elements.empty()) *root = g_pDataModel->GetElement(m_Elements[0]);
            SetPrefixElement(*root, g_pDataModel->GetElement(m_hPrefix));
        }
        // Also after a failed read, as AddNew has already begun the unserialization of these
        // elements.
        FinishReading(m_Read);
        return isRead && m_Buffer.IsValid();
    }

private:
    // --- Counts and texts ---

    // How many things of at least that size follow; nothing when the rest of the file can't hold them.
    std::optional<int> ReadCount(int bytes, int leastSize) {
        const int64_t count = bytes == 2 ? m_Buffer.GetShort() : m_Buffer.GetInt();
        // Dividing the remaining bytes can't overflow, as count * leastSize could. With 100 bytes
        // left and 24 for each, a count of 4 passes and 5 doesn't. This also bounds the memory
        // that callers reserve for the count.
        if (m_Buffer.IsValid() && count >= 0 && count <= m_Buffer.GetBytesRemaining() / leastSize) return int(count);
        Warning("CDmSerializerBinary: The document is damaged: a count of %lld can't be right\n", (long long)count);
        return std::nullopt;
    }

    bool ReadTexts() {
        if (m_Layout.textCountBytes == 0) return true;
        // Even an empty text takes one byte, the zero at its end.
        const std::optional<int> count = ReadCount(m_Layout.textCountBytes, 1);
        if (!count) return false;
        m_Texts.reserve(*count);
        for (int i = 0; i < *count && m_Buffer.IsValid(); ++i)
            m_Texts.push_back(g_pDataModel->GetSymbol(m_Buffer.GetString()));
        return m_Buffer.IsValid();
    }

    // A text or the place of one. To read a wrong place as an empty text would lose the right one at the next save.
    bool ReadText(int placeBytes, CUtlSymbolLarge* text) {
        // Without places the text itself stands here.
        if (placeBytes == 0) {
            *text = g_pDataModel->GetSymbol(m_Buffer.GetString());
            return m_Buffer.IsValid();
        }
        const int place = placeBytes == 2 ? m_Buffer.GetShort() : m_Buffer.GetInt();
        // Only a place of 4 bytes can say that there is no text, which gives an empty symbol. In 2
        // bytes a -1 is damage like any other negative place.
        const bool isNone = placeBytes == 4 && place == -1;
        if (!m_Buffer.IsValid() || (!isNone && (place < 0 || place >= int(m_Texts.size())))) {
            Warning("CDmSerializerBinary: The document is damaged: it has no text %d\n", place);
            return false;
        }
        *text = isNone ? CUtlSymbolLarge() : m_Texts[place];
        return true;
    }

    // --- Elements ---

    bool ReadPrefix() {
        // Only peeked, since these 4 bytes may belong to the next part.
        const void* peeked = m_Buffer.PeekGet(4);
        if (!peeked) return false;
        uint32_t count;
        memcpy(&count, peeked, 4);
        // A file without a prefix count begins with the count of its texts. A 57 here, for
        // example, stays in the buffer and ReadTexts reads it again as 57 texts.
        if (count > 1) {
            Warning("Recoverable error reading file without a prefix element count. Continuing...\n");
            return true;
        }
        m_Buffer.GetInt();
        if (count == 0) return true;
        m_hPrefix = g_pDataModel->CreateElement(PREFIX_ELEMENT, "", m_Options.file);
        CDmElement* prefix = AddNew(m_hPrefix);
        return prefix && ReadAttributes(prefix, true);
    }

    // Marks the element as being read, by which CreateElement later tells a repeated id within
    // this document from an element that was there before. Null when the handle has no element.
    CDmElement* AddNew(DmElementHandle_t handle) {
        CDmElement* element = g_pDataModel->GetElement(handle);
        if (!element) return nullptr;
        element->BeginUnserialization();
        m_Read.push_back(handle);
        return element;
    }

    bool ReadElements() {
        // With places of 4 bytes an element takes at least 2 * 4 + 16 = 24 bytes: type, name and
        // id. Where both texts stand in place, it is 2 * 1 + 16 = 18.
        const std::optional<int> count = ReadCount(4, 2 * std::max(m_Layout.nameBytes, 1) + 16);
        if (!count) return false;
        m_Elements.reserve(*count);
        for (int i = 0; i < *count; ++i) {
            CUtlSymbolLarge type, linkedType, name;
            DmElementId_t id;
            if (!ReadText(m_Layout.nameBytes, &type) ||
                (m_Layout.hasLinkedTypes && !ReadText(m_Layout.nameBytes, &linkedType)) ||
                !ReadText(m_Layout.valueBytes, &name) || !m_Buffer.Get(id.m_Value.data(), id.m_Value.size()) ||
                !CheckType(type))
                return false;
            // Each element of the file adds exactly one handle, also when an existing element is
            // kept; otherwise all later places would shift.
            m_Elements.push_back(CreateElement(type, name, id, linkedType));
            if (!m_Elements.back()) return false; // there can't be more elements
        }
        return true;
    }

    // Where a text names a type of value, it can't mean an element: what is saved so could never be read.
    bool CheckType(CUtlSymbolLarge type) {
        // Each type is looked at once. One that was seen before has passed, because a wrong one
        // ends the read.
        if (!m_Types.insert(type).second) return true;
        const TextView name = type.String();
        if (CDmAttribute::FindType(name) == DmAttributeType_t::Unknown && K_stricmp_fast(name, "elementid") != 0)
            return true;
        Warning("CDmSerializerBinary: The document is damaged: it has an element of the type %s\n", type.String());
        return false;
    }

    // Settles who gets the saved id, then creates the element. An element from before this read is
    // kept, unloaded or left alone while the new one gets a fresh id, as the policy says. A second
    // element with the same id within the document gets a fresh id under every policy.
    DmElementHandle_t CreateElement(CUtlSymbolLarge type, CUtlSymbolLarge name, const DmElementId_t& savedId,
                                    CUtlSymbolLarge linkedType) {
        DmElementId_t id = savedId;
        const CDmElement* existing = m_Options.conflict == DmIdConflictPolicy_t::AllNewIds
                                         ? nullptr
                                         : g_pDataModel->GetElement(g_pDataModel->FindElement(id));
        if (existing && !existing->IsBeingRead()) { // of this document, the first element with an id has it
            if (m_Options.conflict == DmIdConflictPolicy_t::KeepExisting) {
                // A kept element of this same file still takes its attributes from here, so it
                // must be finished with the others. One of another file is only referred to.
                if (existing->GetFileId() == m_Options.file) m_Read.push_back(existing->GetHandle());
                return existing->GetHandle();
            }
            // The id stays as saved, so the new element takes over that of the unloaded one.
            if (m_Options.conflict == DmIdConflictPolicy_t::Replace)
                g_pDataModel->UnloadElement(existing->GetHandle(), DmUnloadMode_t::Reserve);
            else
                id = CreateUniqueId();
        } else if (existing || m_Options.conflict == DmIdConflictPolicy_t::AllNewIds ||
                   (m_Options.conflict == DmIdConflictPolicy_t::NewId && g_pDataModel->IsElementIdTaken(id))) {
            // Under NewId this is also reached when no element was found but the id is taken all
            // the same.
            id = CreateUniqueId(); // texts tell elements apart by their ids alone
        }
        DmElementHandle_t handle = g_pDataModel->CreateElement(type, name.String(), m_Options.file, &id);
        // An element of an unknown class is made a plain DmElement, so that its attributes and the
        // references to it aren't lost.
        if (!handle) {
            Warning("Binary: Element uses unknown element type %s\n", type.String());
            handle = g_pDataModel->CreateElement("DmElement", name.String(), m_Options.file, &id);
        }
        if (CDmElement* element = AddNew(handle)) {
            // Keeps the id that the file had, which the writer asks for through GetSavedId.
            if (id != savedId) SetSavedId(*element, savedId);
            SetLinkedType(*element, linkedType.String());
        }
        return handle;
    }

    // --- Attributes ---

    bool ReadAttributeLists() {
        // The lists follow in the order of the elements and carry no mark of whose they are. Each
        // must be read to its end, even if nothing is kept of it, or the next element would get
        // the wrong one.
        for (const DmElementHandle_t handle : m_Elements) {
            CDmElement* element = g_pDataModel->GetElement(handle);
            // What another file's element has been given since stays as it is.
            if (!ReadAttributes(element && element->GetFileId() == m_Options.file ? element : nullptr, false))
                return false;
        }
        return true;
    }

    // Without an element the attributes are skipped.
    bool ReadAttributes(CDmElement* element, bool isPrefix) {
        // An attribute takes at least 2 bytes: the zero of an empty name, and its type.
        const std::optional<int> count = ReadCount(4, 2);
        if (!count) return false;
        const char* elementName = element ? element->GetName() : "";
        for (int i = 0; i < *count; ++i) {
            CUtlSymbolLarge name;
            // The prefix comes before the texts, so its names stand in place whatever the layout
            // says.
            if (!ReadText(isPrefix ? 0 : m_Layout.nameBytes, &name)) return false;
            const uint8_t byte = m_Buffer.GetUnsignedChar();
            const DmAttributeType_t type = ReadBinaryType(byte, m_Layout);
            // The length of a value follows from its type, so an unknown one can't be skipped and
            // ends the read.
            if (type == DmAttributeType_t::Unknown) {
                Warning(
                    "CDmSerializerBinary: Unable to read attribute '%s' of element '%s' - unknown attribute type!\n",
                    name.String(),
                    elementName);
                return false;
            }
            // In these versions the number of times still means an object id. Its 16 bytes are
            // passed over and no attribute is made.
            if (m_Layout.hasObjectIds && type == DmAttributeType_t::Time) {
                Warning("CDmSerializerBinary: Removing deprecated objectid attribute '%s' of element '%s'\n",
                        name.String(),
                        elementName);
                if (!m_Buffer.SeekGet(CUtlBuffer::SEEK_CURRENT, 16)) return false;
                continue;
            }
            // No element of the document has been read yet, so a place would lead nowhere.
            if (isPrefix && RefersToElements(type)) {
                Warning(
                    "CDmSerializerBinary: Encountered %s attribute while reading prefix element: '%s' attribute '%s' "
                    "of element '%s'\n",
                    CDmAttribute::GetTypeString(type),
                    CDmAttribute::GetTypeString(type),
                    name.String(),
                    elementName);
                return false;
            }
            CDmAttribute* attribute = element ? element->GetAttribute(name) : nullptr;
            // The element's own attribute keeps its type and value. With a null attribute,
            // ReadValue still moves the buffer past what the file has.
            if (attribute && attribute->GetType() != type) {
                Warning("CDmSerializerBinary: Attribute '%s' of element '%s' read as '%s' but expected '%s'\n",
                        name.String(),
                        elementName,
                        CDmAttribute::GetTypeString(type),
                        attribute->GetTypeString());
                attribute = nullptr;
            } else if (element && !attribute) {
                attribute = element->CreateAttribute(name.String(), type);
            }
            if (!ReadValue(attribute, type, isPrefix)) {
                Warning("CDmSerializerBinary: Error unserializing attribute '%s' of element '%s'\n",
                        name.String(),
                        elementName);
                return false;
            }
        }
        return true;
    }

    // Strings and references need the tables of this document, so they are read here. All other
    // types, arrays of strings among them, read themselves from the buffer.
    bool ReadValue(CDmAttribute* attribute, DmAttributeType_t type, bool isPrefix) {
        if (type == DmAttributeType_t::String) {
            CUtlSymbolLarge text;
            if (!ReadText(isPrefix ? 0 : m_Layout.valueBytes, &text)) return false;
            if (attribute) attribute->SetValue(text);
            return true;
        }
        if (type == DmAttributeType_t::Element) {
            DmElementHandle_t element;
            if (!ReadReference(&element)) return false;
            if (attribute) attribute->SetValue(element);
            return true;
        }
        if (type == DmAttributeType_t::ElementArray) {
            const std::optional<int> count = ReadCount(4, 4);
            if (!count) return false;
            // All references are read before the attribute is touched, so a damaged one leaves its
            // array as it was.
            CUtlVector<DmElementHandle_t> elements(*count);
            for (DmElementHandle_t& element : elements)
                if (!ReadReference(&element)) return false;
            CDmArrayRef<DmElementHandle_t>(attribute).SwapArray(elements);
            return true;
        }
        return attribute ? attribute->Unserialize(m_Buffer) : CDmAttribute::SkipSerializedValue(m_Buffer, type);
    }

    // With 3 elements the values from -2 to 2 are accepted. BINARY_NULL leaves the handle as the
    // caller made it, which is null.
    bool ReadReference(DmElementHandle_t* element) {
        const int place = m_Buffer.GetInt();
        if (!m_Buffer.IsValid() || place < BINARY_ID || place >= int(m_Elements.size())) return false;
        if (place >= 0) *element = m_Elements[place];
        if (place != BINARY_ID) return true;
        // An element of another file is named by its id. It needn't be loaded, since a handle is
        // made for an id that has none yet.
        DmElementId_t id;
        if (!UniqueIdFromString(&id, m_Buffer.GetString())) return false;
        *element = g_pDataModel->FindOrCreateElementHandle(id);
        return true;
    }

    CUtlBuffer& m_Buffer;
    const BinaryLayout& m_Layout;
    const DmReadOptions_t& m_Options;
    std::vector<CUtlSymbolLarge> m_Texts;
    std::unordered_set<CUtlSymbolLarge> m_Types; // of elements so far
    std::vector<DmElementHandle_t> m_Elements;   // by their place
    std::vector<DmElementHandle_t> m_Read;       // all whose attributes come from here
    DmElementHandle_t m_hPrefix;
};

} // namespace

bool ReadBinaryDocument(CUtlBuffer& buffer, int version, const DmReadOptions_t& options, CDmElement** root) {
    // The version is the index into the table of layouts, so it must be checked before the table
    // is used.
    if (version < 0 || version > BINARY_VERSION) return false;
    return Reader(buffer, BINARY_LAYOUTS[version], options).Read(root);
}
