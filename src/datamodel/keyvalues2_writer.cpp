#include "datamodel/graph.h"
#include "datamodel/keyvalues2.h"
#include "datamodel/values.h"

#include <unordered_map>

namespace {

// Elements that stand inside one another deeper than this begin anew at the top, where a reference leads to them. A
// chain would otherwise be indented by its own length.
constexpr int kMaxDepth = 200;

class Writer {
public:
    Writer(CUtlBuffer& buffer, KeyValues2Mode mode) : m_Buffer(buffer), m_nMode(mode) {}

    bool Write(CDmElement* root) {
        const CDmElement* prefix = GetPrefixElement(root);
        if (prefix) {
            if (!CanBePrefixElement(*prefix)) return false;
            WriteText(PREFIX_ELEMENT);
            WriteBody(*prefix);
            m_Buffer.PutChar('\n');
        }
        for (const CDmElement* element : CollectElements(root)) {
            if (IsInline(element)) continue;
            WriteText(element->GetTypeString());
            WriteBody(*element);
            m_Buffer.PutString("\n\n");
        }
        return m_Buffer.IsValid();
    }

private:
    struct Place {
        int depth = 0;             // inside other elements
        bool isOnTop = false;      // stands by itself
        bool isReferredTo = false; // by its id
    };

    // Decides where each element stands.
    std::vector<const CDmElement*> CollectElements(CDmElement* root) {
        std::vector<const CDmElement*> elements;
        if (root) m_Places[root->GetHandle()].isOnTop = true;
        DmWalk walk(root, {.sameFileOnly = true, .savedOnly = true});
        while (CDmElement* element = walk.Next()) {
            element->PreSerialize();
            elements.push_back(element);
            const int depth = m_Places[element->GetHandle()].depth + 1;
            for (const CDmAttribute* attribute : GetSavedAttributes(*element))
                for (const DmElementHandle_t target : attribute->GetReferences()) {
                    const auto [found, isFirst] = m_Places.try_emplace(target, Place{.depth = depth});
                    Place& place = found->second;
                    place.isReferredTo |= !isFirst || m_nMode == KeyValues2Mode::Flat || depth == kMaxDepth;
                    place.isOnTop |= place.isReferredTo;
                    if (place.isOnTop) place.depth = 0;
                }
        }
        return elements;
    }

    bool IsInline(const CDmElement* element) const { return !m_Places.at(element->GetHandle()).isOnTop; }

    void WriteText(TextView text) { m_Buffer.PutDelimitedString(GetCStringCharConversion(), text); }

    // What follows the type, up to the last brace.
    void WriteBody(const CDmElement& element) {
        m_Buffer.PutString("\n{\n");
        m_Buffer.PushTab();
        const auto place = m_Places.find(element.GetHandle());
        if (m_nMode != KeyValues2Mode::NoIds || (place != m_Places.end() && place->second.isReferredTo))
            m_Buffer.Printf("\"id\" \"elementid\" \"%s\"\n", UniqueIdToString(element.GetId()).c_str());
        for (const CDmAttribute* attribute : GetSavedAttributes(element)) {
            if (element.IsNameAttribute(attribute) && !*element.GetName()) continue;
            WriteAttribute(*attribute);
            m_Buffer.PutChar('\n');
        }
        m_Buffer.PopTab();
        m_Buffer.PutChar('}');
    }

    void WriteAttribute(const CDmAttribute& attribute) {
        WriteText(attribute.GetName());
        m_Buffer.PutChar(' ');
        if (attribute.GetType() == DmAttributeType_t::Element) {
            if (WriteReference(attribute, attribute.GetReferences()[0])) m_Buffer.PutChar('\n');
            return;
        }
        m_Buffer.Printf("\"%s\" ", attribute.GetTypeString());
        if (IsArrayType(attribute.GetType())) return WriteArray(attribute);
        if (attribute.IsMultiLineText()) m_Buffer.PutChar('\n');
        WriteToken(attribute.GetType(), [&](CUtlBuffer& buffer) { attribute.Serialize(buffer); });
    }

    void WriteArray(const CDmAttribute& attribute) {
        m_Buffer.PutString("\n[\n");
        m_Buffer.PushTab();
        const int count = attribute.GetElementCount();
        for (int i = 0; i < count; ++i) {
            if (attribute.GetType() == DmAttributeType_t::ElementArray)
                WriteReference(attribute, attribute.GetReferences()[i]);
            else
                WriteToken(ValueTypeOf(attribute.GetType()),
                           [&](CUtlBuffer& buffer) { attribute.SerializeElement(i, buffer); });
            m_Buffer.PutString(i + 1 < count ? ",\n" : "\n");
        }
        m_Buffer.PopTab();
        m_Buffer.PutChar(']');
    }

    // A value between quotes. Only texts can hold what needs to be escaped.
    template <class Write> void WriteToken(DmAttributeType_t type, Write&& write) {
        if (type == DmAttributeType_t::String) {
            CUtlBuffer text(CUtlBuffer::TEXT_BUFFER);
            write(text);
            return WriteText(text.View());
        }
        m_Buffer.PutChar('"');
        m_Buffer.PushTab();
        write(m_Buffer);
        m_Buffer.PopTab();
        m_Buffer.PutChar('"');
    }

    // Whether the element itself stands there.
    bool WriteReference(const CDmAttribute& attribute, DmElementHandle_t handle) {
        const CDmElement* element = g_pDataModel->GetElement(handle);
        if (element && element->GetFileId() == attribute.GetOwner()->GetFileId() && IsInline(element)) {
            WriteText(element->GetTypeString());
            WriteBody(*element);
            return true;
        }
        const DmElementId_t* id = element ? &element->GetId() : g_pDataModel->GetUnloadedElementId(handle);
        m_Buffer.Printf("\"element\" \"%s\"", id ? UniqueIdToString(*id).c_str() : "");
        return false;
    }

    CUtlBuffer& m_Buffer;
    const KeyValues2Mode m_nMode;
    std::unordered_map<DmElementHandle_t, Place> m_Places;
};

} // namespace

bool WriteKeyValues2Document(CUtlBuffer& buffer, CDmElement* root, KeyValues2Mode mode) {
    return Writer(buffer, mode).Write(root);
}
