/*
 * Loads a DMX file into a tree of records that a context owns, and offers ways to search and walk
 * such trees. UnserializeDMX finds the encoding in the header and passes the file on to the binary
 * or the text reader, together with the context's arena. SetDmxAttributes sorts an element's
 * attributes by name, and FindAttribute relies on that order. What a tree hands out holds until
 * its context is reset, which is also the first step of each load.
 */
#include "datamodel/light/records.h"

#include "common/streambuffer.h"
#include "morv0/byteordermark.h"
#include "morv0/logging.h"

#include <algorithm>
#include <set>

// --- Records ---

const CDmxAttribute* CDmxElement::FindAttribute(std::string_view name) const {
    // The search ends at the first name that isn't less than the wanted one, so it must still be
    // compared: among "alpha" and "gamma", "beta" lands on "gamma" and gives null.
    const auto found = std::ranges::lower_bound(attributes, name, {}, &CDmxAttribute::name);
    return found != attributes.end() && found->name == name ? &*found : nullptr;
}

const CDmxElement* CDmxElement::FindElement(std::string_view name) const {
    const CDmxAttribute* attribute = FindAttribute(name);
    // Null can mean that there is no such attribute, that it has another type, such as an array of
    // elements, or that it refers to nothing.
    return attribute && attribute->type == DmAttributeType_t::Element ? attribute->GetElements()[0] : nullptr;
}

std::string_view CDmxElement::FindString(std::string_view name) const {
    const CDmxAttribute* attribute = FindAttribute(name);
    return attribute && attribute->type == DmAttributeType_t::String ? attribute->GetStrings()[0] : "";
}

const DmxValueType_t& GetDmxValueType(DmAttributeType_t valueType) {
#define ROW(T, code, typeName, floats, ...) {typeName, sizeof(T), alignof(T), floats},
    // The empty row takes index 0 and also answers for whatever isn't a value type. The others are
    // found by their number in the enum, so the list has to keep the enum's order.
    static constexpr DmxValueType_t kTypes[] = {{}, DM_VALUE_TYPES(ROW)};
#undef ROW
    // These three give the size of the records in memory, not in a file; the binary reader
    // measures them in its own way.
    static constexpr DmxValueType_t kElement{"element", sizeof(void*), alignof(void*)};
    static constexpr DmxValueType_t kString{"string", sizeof(std::string_view), alignof(std::string_view)};
    static constexpr DmxValueType_t kBinary{"binary", sizeof(std::string_view), alignof(std::string_view)};
    switch (valueType) {
    case DmAttributeType_t::Element: return kElement;
    case DmAttributeType_t::String: return kString;
    case DmAttributeType_t::Binary: return kBinary;
    default: return kTypes[IsValueType(valueType) ? int(valueType) : 0];
    }
}

CDmxElement* NewDmxElement(std::pmr::memory_resource& arena, std::string_view type) {
    return new (AllocateValues<CDmxElement>(arena, 1)) CDmxElement{.type = type, .id = {}, .attributes = {}};
}

void SetDmxAttributes(std::pmr::memory_resource& arena, CDmxElement& element, std::vector<CDmxAttribute>& attributes,
                      DmxContents contents) {
    // Of equal names the last one stays. From a=1, b=2, a=3 reversing makes a=3, b=2, a=1, sorting
    // a=3, a=1, b=2, and unique leaves a=3, b=2. It takes a stable sort, or either a could come
    // first.
    std::ranges::reverse(attributes);
    std::ranges::stable_sort(attributes, {}, &CDmxAttribute::name);
    const auto unused = std::ranges::unique(attributes, {}, &CDmxAttribute::name);
    attributes.erase(unused.begin(), unused.end());
    if (contents == DmxContents::References)
        std::erase_if(attributes, [](const CDmxAttribute& attribute) {
            const DmAttributeType_t type = IsArrayType(attribute.type) ? ValueTypeOf(attribute.type) : attribute.type;
            return type != DmAttributeType_t::String && type != DmAttributeType_t::Element;
        });
    CDmxAttribute* kept = AllocateValues<CDmxAttribute>(arena, attributes.size());
    std::ranges::uninitialized_copy(attributes, std::span(kept, attributes.size()));
    element.attributes = {kept, attributes.size()};
    attributes.clear();
}

void VisitDmxElements(const CDmxElement* root, bool state,
                      const std::function<void(const CDmxElement&, bool, const DmxNextFn&)>& visit) {
    using Place = std::pair<const CDmxElement*, bool>;
    std::vector<Place> open{{root, state}}, found;
    // The state belongs to the key, so an element can be visited twice, once with each state, but
    // not more. That also ends cycles.
    std::set<Place> visited;
    const DmxNextFn next = [&](const CDmxElement* element, bool elementState) {
        // Collected apart from open, whose end is taken first: for A and then B, B is added before
        // A and A is visited next.
        found.emplace_back(element, elementState);
    };
    while (!open.empty()) {
        const Place place = open.back();
        open.pop_back();
        // Null references are dropped here, so visitors may pass them on. A place is marked when
        // it is taken out, not when it is found, which keeps the order depth first.
        if (!place.first || !visited.insert(place).second) continue;
        visit(*place.first, place.second, next);
        open.insert(open.end(), found.rbegin(), found.rend()); // the first of them comes next
        found.clear();
    }
}

void VisitDmxElements(const CDmxElement* root, const std::function<void(const CDmxElement&)>& visit) {
    // The state stays false throughout, so each element is visited once.
    VisitDmxElements(root, false, [&](const CDmxElement& element, bool state, const DmxNextFn& next) {
        visit(element);
        for (const CDmxAttribute& attribute : element.attributes)
            for (const CDmxElement* child : attribute.GetElements()) next(child, state);
    });
}

// --- Files ---

namespace {

struct Encoding {
    std::string_view name;
    bool isBinary;
    bool isLegacy = false; // named by the whole header, which gives no versions
};
constexpr std::string_view kFlatText = "keyvalues2_flat";
constexpr Encoding kEncodings[] = {
    {"keyvalues2", false},
    {"keyvalues2_noids", false},
    {kFlatText, false},
    {"binary", true},
    {"binary_seqids", true},
    {"keyvalues2_v1", false, true},
    {"keyvalues2_flat_v1", false, true},
    {"binary_v1", true, true},
    {"binary_v2", true, true},
};

struct Header {
    const Encoding* encoding;
    int version = 0;
    CUtlString format;
    size_t end; // of the comment that it is
};

// A header that doesn't end within these bytes isn't found, and the file is refused.
constexpr int64_t kLongestHeader = 256;

// "<!-- dmx encoding keyvalues2 4 format ktex 1 -->", and "<!-- DMXVersion binary_v2 -->" in old files.
std::optional<Header> ReadHeader(std::string_view data) {
    const size_t end = data.find("-->");
    if (end == std::string_view::npos) return std::nullopt;
    // With a byte order mark in front, the first word wouldn't be "<!--". The end is still counted
    // from the start of the data, mark included.
    const std::vector<CUtlString> words = K_SplitString(WithoutByteOrderMark(data.substr(0, end)), " \t\r\n");
    if (words.size() < 3 || words[0] != "<!--") return std::nullopt;
    const bool isLegacy = words[1] == "DMXVersion";
    if (!isLegacy && (words.size() < 7 || words[1] != "dmx" || words[2] != "encoding" || words[5] != "format"))
        return std::nullopt;
    // In the first example above this is "keyvalues2", with the version 4 in words[4] and the
    // format "ktex" in words[6]. The format's own version isn't looked at.
    const CUtlString& name = words[isLegacy ? 2 : 3];
    for (const Encoding& encoding : kEncodings)
        if (encoding.isLegacy == isLegacy && K_stricmp_fast(encoding.name, name) == 0)
            return Header{&encoding, isLegacy ? 0 : K_atoi(words[4]), isLegacy ? name : words[6], end + 3};
    return std::nullopt;
}

} // namespace

void CDmxContext::Reset() {
    m_pRoot = m_pPrefixElement = nullptr;
    m_Arena.release();
    m_File.Clear();
}

bool UnserializeDMX(const char* fileName, const char* pathID, CDmxContext* context, DmxContents contents,
                    DmxFlatText flatText) {
    // Comes before anything can fail, so that no failure leaves the tree of an earlier file
    // behind.
    context->Reset();
    CUtlStreamBuffer stream(fileName, pathID, CUtlBuffer::READ_ONLY);
    if (!stream.IsOpen()) {
        Warning("UnserializeDMX: Unable to open file \"%s\"\n", fileName);
        return false;
    }
    const int64_t start = std::min(stream.Size(), kLongestHeader);
    // Only peeked at, so the header is still there for the binary reader, which takes it as its
    // first text.
    const std::optional<Header> header = ReadHeader({static_cast<const char*>(stream.PeekGet(start)), size_t(start)});
    if (!header || (header->encoding->name == kFlatText && flatText == DmxFlatText::Refuse)) return false;
    if (header->encoding->isLegacy)
        Warning("reading file '%s' of legacy format '%s' - elbrant this file to a newer format!\n",
                fileName,
                header->format.c_str());
    std::optional<DmxTree> tree;
    if (header->encoding->isBinary) {
        tree = ReadBinaryDmx(context->m_Arena, stream, header->version, contents);
    } else {
        const std::string_view text = stream.PeekGet();
        // The stream ends with this function, so the text reader works on a copy that the context
        // keeps.
        context->m_File.Put(text.data(), int64_t(text.size()));
        tree = ReadTextDmx(context->m_Arena, context->m_File.View(), header->end, fileName, contents);
    }
    // A reader may have made records before it failed; resetting frees them, so false comes with
    // an empty context.
    if (!tree) return context->Reset(), false;
    context->m_pRoot = tree->root;
    context->m_pPrefixElement = tree->prefixElement;
    return true;
}
