/*
 * Turns the elements that can be reached from a root into KeyValues2 text. A walk over the graph
 * first settles which elements stand at the top and which inside the attribute that refers to
 * them, as well as whose ids are needed. The methods for bodies, attributes and references then
 * call one another down through the nested elements. Their text gathers in a string with a shared
 * tab depth and line start, and moves to the buffer in pieces.
 */
#include "datamodel/graph.h"
#include "datamodel/keyvalues2.h"
#include "datamodel/savedids.h"
#include "datamodel/values.h"

namespace {

// Elements that stand inside one another deeper than this begin anew at the top, where a reference leads to them. A
// chain would otherwise be indented by its own length.
constexpr int kMaxDepth = 200;

// Good for one document: the places of a first walk stay in m_Places and would make a second one
// take its elements for known.
class Writer {
public:
    Writer(CUtlBuffer& buffer, KeyValues2Mode mode)
        : m_Buffer(buffer), m_nMode(mode), m_pLineEnd(buffer.ContainsCRLF() ? "\r\n" : "\n") {}

    bool Write(CDmElement* root) {
        const CDmElement* prefix = GetPrefixElement(root);
        if (prefix) {
            // Nothing has been put into the buffer so far, so a refusal leaves it as it was.
            if (!CanBePrefixElement(*prefix)) return false;
            PutText(PREFIX_ELEMENT);
            WriteBody(*prefix);
            Put("\n");
        }
        // The walk has to end before the first of these bodies is written, as a late reference can
        // still move an element to the top.
        for (const CDmElement* element : CollectElements(root)) {
            if (IsInline(element)) continue;
            PutText(element->GetTypeString());
            WriteBody(*element);
            Put("\n\n");
        }
        HandOn();
        return m_Buffer.IsValid();
    }

private:
    struct Place {
        int depth = 0; // inside other elements
        bool isKnown = false;
        bool isOnTop = false;      // stands by itself
        bool isReferredTo = false; // by its id
    };

    Place& GetPlace(DmElementHandle_t element) {
        const size_t place = element.value & kHandlePlace;
        // Place 5000 in a table of 4096 makes it 8192, place 9000 makes it 9001. Growing moves the
        // entries, so a Place& holds only until the next call that grows the table.
        if (place >= m_Places.size()) m_Places.resize(std::max(place + 1, m_Places.size() * 2));
        return m_Places[place];
    }

    // Decides where each element stands.
    std::vector<const CDmElement*> CollectElements(CDmElement* root) {
        std::vector<const CDmElement*> elements;
        // As the root is known from the start, even the first reference back to it counts as a
        // repeated one and asks for its id.
        if (root) GetPlace(root->GetHandle()) = {.isKnown = true, .isOnTop = true};
        DmWalk walk(root, {.sameFileOnly = true, .savedOnly = true});
        while (CDmElement* element = walk.Next()) {
            element->PreSerialize();
            elements.push_back(element);
            const int depth = GetPlace(element->GetHandle()).depth + 1;
            for (const CDmAttribute* attribute : GetSavedAttributes(*element))
                for (const DmElementHandle_t target : attribute->GetReferences()) {
                    // Handles without an element get no place.
                    if (!g_pDataModel->GetElement(target)) continue;
                    Place& place = GetPlace(target);
                    // An element stays inside its first referrer until a second reference comes,
                    // be it from the same array. Then it moves to the top, which also keeps cycles
                    // from being written without end. For a parent at depth 199, depth is 200: the
                    // child goes to the top with depth 0, and its own children begin at 1 again.
                    const bool isFirst = !std::exchange(place.isKnown, true);
                    if (isFirst) place.depth = depth;
                    place.isReferredTo |= !isFirst || m_nMode == KeyValues2Mode::Flat || depth == kMaxDepth;
                    place.isOnTop |= place.isReferredTo;
                    if (place.isOnTop) place.depth = 0;
                }
        }
        return elements;
    }

    bool IsInline(const CDmElement* element) { return !GetPlace(element->GetHandle()).isOnTop; }

    // --- Text ---

    void HandOn() {
        m_Buffer.Put(m_Text.data(), int64_t(m_Text.size()));
        m_Text.clear();
    }

    // Lines begin with the tabs, unless they are empty.
    void Put(std::string_view text) {
        // "\n{\n" becomes a line end, the tabs with the brace, and another line end. The tabs of
        // the line after it wait for its first character.
        while (!text.empty()) {
            const size_t end = std::min(text.find('\n'), text.size());
            if (end > 0) PutWithinLine(text.substr(0, end));
            if (end == text.size()) return;
            m_Text += m_pLineEnd;
            m_bIsLineStart = true;
            text.remove_prefix(end + 1);
        }
    }
    void PutWithinLine(std::string_view text) {
        // The depth counts when the line gets its first character, not at the break before it. So
        // WriteBody can lower m_nTabs after the last line and have its brace further left.
        if (std::exchange(m_bIsLineStart, false)) m_Text.append(m_nTabs, '\t');
        m_Text += text;
    }
    void PutText(TextView text) {
        // Without the cast, bytes from 128 on could be negative and pass for control characters.
        const auto needsEscape = [](char c) { return uint8_t(c) < ' ' || c == '"' || c == '\\'; };
        if (std::ranges::any_of(text, needsEscape)) return Put(GetCStringCharConversion()->ToDelimited(text));
        PutWithinLine("\"");
        m_Text += text;
        m_Text += '"';
    }

    // --- Elements ---

    // What follows the type, up to the last brace.
    void WriteBody(const CDmElement& element) {
        constexpr size_t kPieceSize = 64 * 1024;
        // Can happen in the middle of a line, since the tabs and the line start are kept apart
        // from m_Text.
        if (m_Text.size() > kPieceSize) HandOn();
        Put("\n{\n");
        ++m_nTabs;
        if (m_nMode != KeyValues2Mode::NoIds || GetPlace(element.GetHandle()).isReferredTo) {
            Put("\"id\" \"elementid\" \"");
            Put(UniqueIdToString(GetSavedId(element)));
            Put("\"\n");
        }
        for (const CDmAttribute* attribute : GetSavedAttributes(element)) {
            if (element.IsNameAttribute(attribute) && !*element.GetName()) continue;
            WriteAttribute(*attribute);
            Put("\n");
        }
        --m_nTabs;
        Put("}");
    }

    void WriteAttribute(const CDmAttribute& attribute) {
        PutText(attribute.GetName());
        m_Text += ' ';
        if (attribute.GetType() == DmAttributeType_t::Element) {
            // This ends the line of the closing brace, so the caller's own break leaves an empty
            // line after a nested element.
            if (WriteReference(attribute, attribute.GetReferences()[0])) Put("\n");
            return;
        }
        m_Text += '"';
        m_Text += attribute.GetTypeString();
        m_Text += "\" ";
        WithDmType(attribute.GetType(), [&]<class T>(std::type_identity<T>) {
            if constexpr (kIsDmArray<T>) {
                WriteArray(attribute, attribute.GetValue<T>());
            } else {
                if (kIsMultiLineText<T>) Put("\n");
                WriteValue(attribute.GetValue<T>());
            }
        });
    }

    template <class Array> void WriteArray(const CDmAttribute& attribute, const Array& values) {
        Put("\n[\n");
        ++m_nTabs;
        const int count = values.Count();
        for (int i = 0; i < count; ++i) {
            const typename DmArrayValue<Array>::Type& value = values[i];
            if constexpr (std::is_same_v<Array, CUtlVector<DmElementHandle_t>>)
                WriteReference(attribute, value);
            else
                WriteValue(value);
            Put(i + 1 < count ? ",\n" : "\n");
        }
        --m_nTabs;
        Put("]");
    }

    template <class T> void WriteValue(const T& value) {
        if constexpr (std::is_same_v<T, CUtlSymbolLarge>) // only texts can hold what needs to be escaped
            return PutText(value.String());
        PutWithinLine("\"");
        if constexpr (kIsMultiLineText<T>) {
            ++m_nTabs;
            // Taken by way of m_Value, so that Put can give each of its lines the right end and
            // tabs.
            m_Value.clear();
            AppendDmValue(m_Value, value);
            Put(m_Value);
            --m_nTabs;
        } else {
            AppendDmValue(m_Text, value);
        }
        PutWithinLine("\"");
    }

    // Whether the element itself stands there.
    bool WriteReference(const CDmAttribute& attribute, DmElementHandle_t handle) {
        const CDmElement* element = g_pDataModel->GetElement(handle);
        if (element && element->GetFileId() == attribute.GetOwner()->GetFileId() && IsInline(element)) {
            PutText(element->GetTypeString());
            WriteBody(*element);
            return true;
        }
        // Asked for by the handle, as there may be no element. Without an id the quotes stay
        // empty.
        const DmElementId_t* id = GetSavedId(handle);
        Put("\"element\" \"");
        if (id) Put(UniqueIdToString(*id));
        Put("\"");
        return false;
    }

    CUtlBuffer& m_Buffer;
    const KeyValues2Mode m_nMode;
    const char* const m_pLineEnd;
    std::vector<Place> m_Places; // by the handles' places
    std::string m_Text;          // of which the buffer doesn't know yet
    std::string m_Value;
    size_t m_nTabs = 0;
    bool m_bIsLineStart = true;
};

} // namespace

// False means a prefix element that can't be one, or a buffer that is no longer valid and may hold
// part of the text.
bool WriteKeyValues2Document(CUtlBuffer& buffer, CDmElement* root, KeyValues2Mode mode) {
    return Writer(buffer, mode).Write(root);
}
