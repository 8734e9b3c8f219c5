/*
 * Reads a text document into elements of the data model in one pass, then links them. Read takes
 * the elements at the top level; OpenElement creates each and puts it on m_Open, and
 * ReadOpenElements reads on for whichever is last there, in its array or its attributes.
 * References are only noted in m_References, because their elements may come later or end up with
 * another handle or id. ReadId settles conflicts with ids that are in use, by the policy in the
 * options. ResolveReferences sets the noted references at the end.
 */
#include "datamodel/keyvalues2.h"
#include "datamodel/savedids.h"
#include "morv0/logging.h"

#include <cstdarg>
#include <optional>
#include <unordered_map>

namespace {

// Elements may stand inside one another to any depth, so the open ones are in a list and not on the stack.
class Reader {
public:
    Reader(std::string_view text, int version, const DmReadOptions_t& options)
        : m_Tokens(text), m_nVersion(version), m_Options(options) {}

    // Returns false at the first error, but what was read until then is still linked and finished,
    // so root may be set all the same. The root is the first element that isn't a prefix; further
    // ones at the top level are read as well.
    bool Read(CDmElement** root) {
        bool isRead = true;
        for (bool isFirst = true; isRead; isFirst = false) {
            const Token type = Next();
            if (type.kind == Tokens::End) break;
            if (type.kind != Tokens::Text) {
                isRead = Fail("Expecting element type name, didn't find it!", type);
                break;
            }
            const int index = int(m_Elements.size());
            const bool isPrefix = type.text == PREFIX_ELEMENT;
            if (isPrefix && (!isFirst || m_nVersion < 3)) {
                isRead = Fail("Cannot unserialize a prefix element here (type \"$prefix_element$\")");
                break;
            }
            isRead = OpenElement(type.text, nullptr, isPrefix) && ReadOpenElements();
            // The index is past the end when OpenElement failed before it added an element, as for
            // an unknown type; then no root is set.
            if (isPrefix)
                m_nPrefix = index;
            else if (m_nRoot < 0 && index < int(m_Elements.size()))
                m_nRoot = index;
            // Stops after the first element, whether it is a prefix or not; without a prefix the
            // resulting root is null.
            if (m_Options.flags & DMREAD_PREFIX_ONLY) break;
        }
        ResolveReferences();
        const bool prefixOnly = m_Options.flags & DMREAD_PREFIX_ONLY;
        *root = GetElement(prefixOnly ? m_nPrefix : m_nRoot);
        if (!prefixOnly) SetPrefixElement(*root, GetElement(m_nPrefix));
        FinishReading(m_Elements);
        return isRead;
    }

private:
    using Tokens = KeyValues2Tokens;
    struct Token {
        char kind;
        std::string text; // without its escapes; of an invalid one, what is wrong
    };
    Token Next() {
        const Tokens::Token token = m_Tokens.Next();
        // A stray character has no text, while an unended string has all from its quotation mark
        // on. So the message is filled in just for the string, and Fail prefers it to the
        // caller's.
        if (token.kind == Tokens::Invalid) return {token.kind, token.text.empty() ? "" : UNENDED_TEXT};
        return {token.kind, token.Unescape()};
    }

    struct OpenedElement {
        int index;
        bool isPrefix;
        CDmAttribute* array = nullptr; // whose elements come next
        bool hasItems = false;         // in that array
    };
    // A reference: to be set when all elements are there.
    struct Reference {
        CDmAttribute* attribute;
        // An index and not a handle: the reference is noted when the element opens, and ReadId may
        // put another handle in m_Elements for it afterwards.
        int index; // of an element that was read, or -1
        DmElementId_t id;
    };

    CDmElement* GetElement(int index) const {
        return index < 0 ? nullptr : g_pDataModel->GetElement(m_Elements[index]);
    }

    // Reports the error, and that of the token before it.
    [[gnu::format(printf, 2, 3)]] bool Fail(const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        const std::string message = FormatText(format, arguments);
        va_end(arguments);
        const char* file = g_pDataModel->GetFileName(m_Options.file);
        const std::vector<std::string_view> trail(m_Trail.begin(), m_Trail.end());
        Warning("%s(%d) : %s\n%s\n",
                file ? file : "",
                m_Tokens.GetLine(),
                message.c_str(),
                DescribeTypeTrail(trail, m_Open.size()).c_str());
        return false;
    }
    bool Fail(const char* message, const Token& token) {
        return Fail("%s", token.kind == Tokens::Invalid && !token.text.empty() ? token.text.c_str() : message);
    }

    // --- Elements ---

    // What the element's first line says, or a new one when another document's element has this id. Random ids cost as
    // much as reading. The second element with an id in this document has none.
    std::optional<DmElementId_t> PeekId() const {
        // Reads ahead on a copy, so the brace and the id line are still there for OpenElement and
        // ReadId.
        Tokens ahead = m_Tokens;
        if (ahead.Next().kind != '{') return {};
        const Tokens::Token name = ahead.Next(), type = ahead.Next(), text = ahead.Next();
        DmElementId_t id;
        const bool isId = name.kind == Tokens::Text && K_stricmp_fast(name.text, "id") == 0 &&
                          type.kind == Tokens::Text && type.text == "elementid" && text.kind == Tokens::Text &&
                          UniqueIdFromString(&id, text.text);
        // Without a value the element gets a made-up id, which OpenElement notes in m_MadeUpIds.
        // An id that is in use gives way to a new one for now; ReadId later decides by the policy
        // what becomes of the two elements.
        if (!isId || !id || IsInDocument(id)) return {};
        return m_Options.conflict == DmIdConflictPolicy_t::AllNewIds || IsTaken(id) ? CreateUniqueId() : id;
    }

    // Whether an element that was read before has this id in the text.
    bool IsInDocument(const DmElementId_t& id) const {
        const CDmElement* existing = g_pDataModel->GetElement(g_pDataModel->FindElement(id));
        // An id counts when an element was read with it but given another (m_NewIds), or when an
        // element that is being read has it. Those in m_MadeUpIds are left out, since the text
        // didn't give them to their elements.
        return m_NewIds.contains(id) || (existing && existing->IsBeingRead() && !m_MadeUpIds.contains(id));
    }

    bool IsTaken(const DmElementId_t& id) const {
        return m_Options.conflict == DmIdConflictPolicy_t::NewId ? g_pDataModel->IsElementIdTaken(id)
                                                                 : bool(g_pDataModel->FindElement(id));
    }

    // Of the attribute, which becomes a reference to it. Its text comes next.
    bool OpenElement(std::string_view type, CDmAttribute* attribute, bool isPrefix = false) {
        // Before version 4, "A:B" makes an element of type A with the linked type B; without a
        // colon, substr keeps the whole text.
        const size_t colon = m_nVersion < 4 ? type.find(':') : std::string_view::npos;
        const std::optional<DmElementId_t> id = PeekId();
        const DmElementHandle_t handle =
            g_pDataModel->CreateElement(type.substr(0, colon), "", m_Options.file, id ? &*id : nullptr);
        CDmElement* element = g_pDataModel->GetElement(handle);
        if (!element) return Fail("Element uses unknown element type %s", std::string(type).c_str());
        element->BeginUnserialization();
        if (colon != std::string_view::npos) SetLinkedType(*element, type.substr(colon + 1));
        const int index = int(m_Elements.size());
        m_Elements.push_back(handle);
        if (!id) m_MadeUpIds.try_emplace(GetSavedId(*element), handle);
        // Noted before the element's content is read, so the items of an array are noted in the
        // order of the text.
        if (attribute) m_References.push_back({attribute, index, {}});
        // Never shrinks: the types of closed elements stay behind those of the open ones until
        // others overwrite them, and Fail can show what was read last.
        m_Trail.resize(std::max(m_Trail.size(), m_Open.size() + 1));
        m_Trail[m_Open.size()] = type;
        m_Open.push_back({.index = index, .isPrefix = isPrefix});
        return Next().kind == '{' || Fail("Expecting '{', didn't find it!");
    }

    bool ReadOpenElements() {
        while (!m_Open.empty())
            if (!(m_Open.back().array ? ReadArrayElement() : ReadAttribute())) return false;
        return true;
    }

    // One line of an element, or its end.
    bool ReadAttribute() {
        const Token name = Next();
        if (name.kind == '}') return m_Open.pop_back(), true;
        if (name.kind == Tokens::End || name.kind == Tokens::Invalid)
            return Fail("Expecting '}', didn't find it!", name);
        if (name.kind != Tokens::Text) return Fail("Expecting attribute name, didn't find it!");
        const Token typeName = Next();
        if (typeName.kind != Tokens::Text)
            return Fail("Expecting attribute type for attribute %s, didn't find it!", name.text.c_str());
        if (typeName.text == "elementid") return ReadId(name.text);

        const DmAttributeType_t type = CDmAttribute::FindType(typeName.text);
        // A name that is no attribute type is taken for an element's type: that element stands
        // right here, and the attribute refers to it.
        const bool isInline = type == DmAttributeType_t::Unknown; // the type of an element
        if (m_Open.back().isPrefix && (isInline || RefersToElements(type)))
            return Fail("Encountered an element%s attribute '%s' while reading the prefix element",
                        IsArrayType(type) ? " array" : "",
                        name.text.c_str());
        CDmElement* element = GetElement(m_Open.back().index);
        CDmAttribute* attribute =
            element->GetOrCreateAttribute(name.text, isInline ? DmAttributeType_t::Element : type);
        if (!attribute)
            return Fail("Attempted to read an attribute (\"%s\") of an inappropriate type %s!",
                        name.text.c_str(),
                        typeName.text.c_str());
        if (isInline) return OpenElement(typeName.text, attribute);
        if (IsArrayType(type)) return ReadArray(attribute);

        const Token value = Next();
        if (value.kind != Tokens::Text)
            return Fail("Expecting quoted attribute value for attribute \"%s\", didn't find one!", name.text.c_str());
        if (type == DmAttributeType_t::Element) return AddReference(attribute, value.text);
        return ReadValue(attribute, value.text) || Fail("Error reading attribute \"%s\"", name.text.c_str());
    }

    // --- Values ---

    static bool ReadValue(CDmAttribute* attribute, const std::string& text) {
        CUtlBuffer buffer = CUtlBuffer::Reading(text, CUtlBuffer::TEXT_BUFFER);
        const DmAttributeType_t type = attribute->GetType();
        if (!(IsArrayType(type) ? attribute->UnserializeElement(buffer) : attribute->Unserialize(buffer))) return false;
        // Bytes end before what isn't one. Here, these are the marks of a merge, or other damage.
        const bool isBinary = type == DmAttributeType_t::Binary || type == ArrayTypeOf(DmAttributeType_t::Binary);
        return !isBinary || buffer.PeekGet().empty();
    }

    bool ReadArray(CDmAttribute* attribute) {
        if (Next().kind != '[') return Fail("Expecting '[', didn't find it!");
        // The attribute may be there already, for instance from an earlier line of the same
        // element, so it is reset before its items are read.
        attribute->ResetToDefault();
        if (attribute->GetType() == DmAttributeType_t::ElementArray) {
            // Items may be whole elements, so they aren't read here: ReadOpenElements sees the
            // array and calls ReadArrayElement until the closing bracket clears it.
            m_Open.back().array = attribute;
            m_Open.back().hasItems = false;
            return true;
        }
        for (int i = 0;; ++i) {
            Token token;
            // For ["1", "2"], i = 0 reads "1" without a comma, i = 1 takes the comma and "2", and
            // i = 2 gets the bracket that ends the array.
            if (!ReadItem(i > 0, "Expecting array attribute value, didn't find it!", &token)) return false;
            if (token.kind == ']') return true;
            if (!ReadValue(attribute, token.text))
                return Fail("Error reading in array attribute \"%s\" element %d", attribute->GetName(), i);
        }
    }

    // A string, or the end of the array.
    bool ReadItem(bool needsComma, const char* message, Token* token) {
        *token = Next();
        if (token->kind == ']') return true;
        if (token->kind == Tokens::End || token->kind == Tokens::Invalid)
            return Fail("Expecting ']', didn't find it!", *token);
        if (needsComma) {
            if (token->kind != ',') return Fail("Expecting ',', didn't find it!");
            *token = Next();
        }
        // After a comma the closing bracket is no longer accepted, so an array with a comma behind
        // its last item fails.
        return token->kind == Tokens::Text || Fail(message, *token);
    }

    bool ReadArrayElement() {
        OpenedElement& open = m_Open.back();
        Token token;
        if (!ReadItem(std::exchange(open.hasItems, true), "Expecting element type, didn't find it!", &token))
            return false;
        CDmAttribute* array = open.array;
        if (token.kind == ']') return open.array = nullptr, true;
        // The word "element" is followed by the id of an element; any other text is the type of
        // one that stands here.
        if (token.text != "element") return OpenElement(token.text, array);
        const Token id = Next();
        if (id.kind != Tokens::Text) return Fail("Expecting element reference, didn't find it!");
        return AddReference(array, id.text);
    }

    // --- Ids and references ---

    bool AddReference(CDmAttribute* attribute, const std::string& idText) {
        Reference reference{attribute, -1, {}};
        // An empty text is a valid null reference: the id stays unset, and Resolve returns no
        // handle for it. In an array it still takes its place.
        if (!idText.empty() && !UniqueIdFromString(&reference.id, idText))
            return Fail("Invalid format for element ID encountered for attribute \"%s\"", attribute->GetName());
        m_References.push_back(reference);
        return true;
    }

    // When PeekId found the id free, the element was created with it, and IsInDocument ends this
    // early. The rest is for ids in use, and for id lines that aren't the element's first.
    bool ReadId(const std::string& name) {
        const Token text = Next();
        if (text.kind != Tokens::Text)
            return Fail("Expecting attribute type for attribute %s, didn't find it!", name.c_str());
        if (K_stricmp_fast(name, "id") != 0) return true;
        DmElementId_t id;
        if (!UniqueIdFromString(&id, text.text)) return Fail("Encountered invalid element ID data!");

        DmElementHandle_t& element = m_Elements[m_Open.back().index];
        // Has to come before IsInDocument and the search for existing elements, so that an element
        // with a made-up id gives way to the one for which the text states it.
        GiveUpMadeUpId(id);
        // Elements of this document don't conflict with one another: the first with an id has it, and no other is lost.
        if (IsInDocument(id)) return true;
        m_MadeUpIds.erase(*GetSavedId(element));
        if (m_Options.conflict == DmIdConflictPolicy_t::AllNewIds ||
            (m_Options.conflict == DmIdConflictPolicy_t::NewId && IsTaken(id))) {
            const CDmElement& read = *g_pDataModel->GetElement(element);
            // The element keeps its other id; m_NewIds leads references in this document from the
            // id in the text to that one.
            SetSavedId(read, id);
            m_NewIds.emplace(id, read.GetId());
            return true;
        }
        CDmElement* existing = g_pDataModel->GetElement(g_pDataModel->FindElement(id));
        if (existing && m_Options.conflict == DmIdConflictPolicy_t::KeepExisting) {
            // The element is read to its end nevertheless, to get past its text; ResolveReferences
            // then drops it and sends references to the existing one.
            m_Replaced[element] = existing->GetHandle();
            return true;
        }
        // What remains is to replace: elements found with the id are unloaded until none is left,
        // and then the one just read takes it. Its handle may change with the id, so m_Elements
        // keeps the one returned.
        for (; existing; existing = g_pDataModel->GetElement(g_pDataModel->FindElement(id)))
            g_pDataModel->UnloadElement(existing->GetHandle(), DmUnloadMode_t::Reserve);
        element = g_pDataModel->ChangeElementId(element, id);
        return true;
    }

    // What was made up for an element without an id turns out to be another one's.
    void GiveUpMadeUpId(const DmElementId_t& id) {
        const auto madeUp = m_MadeUpIds.extract(id);
        if (madeUp) g_pDataModel->ChangeElementId(madeUp.mapped(), CreateUniqueId());
    }

    void ResolveReferences() {
        std::unordered_map<CDmAttribute*, CUtlVector<DmElementHandle_t>> arrays;
        for (const Reference& reference : m_References) {
            // The owner is about to be destroyed in favour of an existing element, so its
            // attributes aren't set.
            if (m_Replaced.contains(reference.attribute->GetOwner()->GetHandle())) continue;
            const DmElementHandle_t element = Resolve(reference);
            if (IsArrayType(reference.attribute->GetType()))
                arrays[reference.attribute].push_back(element);
            else
                reference.attribute->SetValue(element);
        }
        for (auto& [attribute, elements] : arrays) CDmArrayRef<DmElementHandle_t>(attribute).SwapArray(elements);
        // The existing elements stay as they are, and take the places of those that were read.
        for (DmElementHandle_t& element : m_Elements) {
            const auto replaced = m_Replaced.find(element);
            if (replaced == m_Replaced.end()) continue;
            // Has to wait until the references are set, because m_References still points to
            // attributes of these elements.
            g_pDataModel->UnloadElement(element, DmUnloadMode_t::Destroy);
            element = replaced->second;
        }
    }

    DmElementHandle_t Resolve(const Reference& reference) const {
        if (reference.index >= 0) {
            const DmElementHandle_t element = m_Elements[reference.index];
            const auto replaced = m_Replaced.find(element);
            return replaced == m_Replaced.end() ? element : replaced->second;
        }
        if (!reference.id) return {};
        const auto newId = m_NewIds.find(reference.id);
        // An id that was replaced on reading leads to the element's new id. Others are looked up
        // in the whole data model, so a reference may leave the document.
        return g_pDataModel->FindOrCreateElementHandle(newId == m_NewIds.end() ? reference.id : newId->second);
    }

    Tokens m_Tokens;
    const int m_nVersion;
    const DmReadOptions_t& m_Options;
    std::vector<DmElementHandle_t> m_Elements; // in the order in which they begin
    std::vector<OpenedElement> m_Open;         // each inside the one before it
    std::vector<std::string> m_Trail;          // their types, and those of the last ones below them
    std::unordered_map<DmElementId_t, DmElementHandle_t> m_MadeUpIds; // of elements without one, as they are saved
    std::vector<Reference> m_References;
    std::unordered_map<DmElementId_t, DmElementId_t> m_NewIds;           // by the id in the document
    std::unordered_map<DmElementHandle_t, DmElementHandle_t> m_Replaced; // by elements with the same id from before
    int m_nRoot = -1, m_nPrefix = -1;
};

} // namespace

bool ReadKeyValues2Document(CUtlBuffer& buffer, int version, const DmReadOptions_t& options, CDmElement** root) {
    // The tokens are views into the buffer's text, and the reader keeps a reference to the
    // options, so both have to stay as they are until Read returns.
    return Reader(buffer.PeekGet(), version, options).Read(root);
}
