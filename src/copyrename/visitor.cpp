/*
 * Decides, for one reference at a time, which text takes its place. While listing, the reference
 * is recorded with the handler and the answer is empty. Otherwise the name is looked up among the
 * files that the handler listed before, and its key leads through the RenameIndex to the row of
 * the request with the new name. So a handler's children have to be listed before its references
 * are rewritten. The index sits in the request, where later visitors find it again.
 */
#include "copyrename/visitor.h"

#include "common/html.h"
#include "copyrename/names.h"

#include <algorithm>

// Finds an entry of a request by the file's old name. Thousands of files may move, and each of them may name thousands.
class RenameIndex {
public:
    explicit RenameIndex(const CUtlVector<CopyRenameFileEntry_t>& entries, bool isFixed) : m_bFixed(isFixed) {
        for (int i = 0; i < entries.Count(); ++i) {
            if (!isFixed) m_Names.push_back(entries[i].sourceName);
            m_Rows.try_emplace(GetAssetNameKey(entries[i].sourceName), i); // the first one counts
        }
    }
    // The dialogs fill one request again and again.
    bool IsFor(const CUtlVector<CopyRenameFileEntry_t>& entries) const {
        // Only old names are compared, in their order. A changed destination needs no new index,
        // because the map holds rows and the new name is read from the entry itself.
        return m_bFixed || std::ranges::equal(m_Names, entries, {}, {}, &CopyRenameFileEntry_t::sourceName);
    }
    int Find(const std::string& key) const {
        auto found = m_Rows.find(key);
        return found == m_Rows.end() ? -1 : found->second;
    }

private:
    const bool m_bFixed;
    std::vector<CUtlString> m_Names; // unless they are fixed
    std::unordered_map<std::string, int> m_Rows;
};

CReferenceVisitor::CReferenceVisitor(CCopyRename_Base& handler, const CopyRenameRequest_t& request,
                                     const CopyRenameFileEntry_t& file, CBufferString& report, bool isCheck)
    : m_Handler(handler), m_Request(request), m_File(file), m_Report(report), m_bIsCheck(isCheck) {
    // Listing never asks the index, so none is made for it. The index is checked only here, so the
    // entries must not change while a visitor is in use.
    if (!request.bListOnly && !(request.renameIndex && request.renameIndex->IsFor(request.entries)))
        request.renameIndex = std::make_shared<RenameIndex>(request.entries, false);
}

void FixRenameIndex(const CopyRenameRequest_t& request) {
    request.renameIndex = std::make_shared<RenameIndex>(request.entries, true);
}

std::optional<CUtlString> CReferenceVisitor::operator()(TextView reference, bool optional) {
    static constexpr std::string_view kPrefix = "ref://";
    const bool hasPrefix = StartsWithNoCase(reference, kPrefix);
    if (hasPrefix) reference.remove_prefix(kPrefix.size());
    if (reference.empty()) return std::nullopt;
    const TextView name = GetSourceName(reference);
    if (IsListing()) {
        m_Handler.AddChildReference(name, optional ? EReferenceKind::Optional : EReferenceKind::Required);
        return std::nullopt;
    }
    std::optional<CUtlString> newName = FindNewName(name, name.starts_with('.'));
    // The name is the front part of the reference, and the rest is put behind the new name: for
    // a.kmat_c the name is a.kmat and the rest _c.
    if (newName) newName->append(reference.substr(name.size()));
    if (newName && hasPrefix) {
        // Done before the prefix goes in front, so that the slashes of the prefix are not touched.
        FixSlashes(*newName);
        newName->insert(0, kPrefix);
    }
    return newName;
}

std::optional<CUtlString> CReferenceVisitor::VisitNeighbor(TextView reference) {
    if (!IsListing()) return FindNewName(reference, true);
    m_Handler.AddChildReference(ComposeFileName(GetNameFolder(m_Handler.m_sFileName), reference),
                                EReferenceKind::Required);
    return std::nullopt;
}

std::optional<CUtlString> CReferenceVisitor::VisitSourceFile(TextView reference) {
    // A name that isn't known as it stands is tried from the file's folder: box.tga in
    // models/props/box.kmdl can mean models/props/box.tga.
    if (!IsListing()) return FindNewName(reference, !FindKnownName(reference));
    m_Handler.AddAdditionalFileReference(reference);
    return std::nullopt;
}

std::optional<CUtlString> CReferenceVisitor::FindNewName(TextView reference, bool isRelative) {
    const CUtlString* known = isRelative ? FindRelativeName(reference) : FindKnownName(reference);
    if (!known) return std::nullopt;
    const int row = m_Request.renameIndex->Find(GetAssetNameKey(*known));
    const CUtlString& newName = row < 0 ? *known : m_Request.entries[row].destinationName;
    const bool isMoved = row >= 0 && !IsSameAssetName(newName, *known);
    const std::string folder = GetNameFolder(m_File.destinationName);
    // A relative name also has to change when the file itself goes elsewhere, unless both go together.
    if (!isMoved && (!isRelative || folder == GetNameFolder(m_Handler.m_sFileName))) return std::nullopt;
    // When x.kmdl and t.tga both go from folder a to b, the reference t.tga already leads to
    // b/t.tga and stays.
    if (isRelative && IsSameAssetName(ComposeFileName(folder, reference), newName)) return std::nullopt;
    ++m_RemapReport[FormatHtml(
        "&nbsp;&nbsp;&nbsp;&nbsp;Map: %s<br> &nbsp;&nbsp;&nbsp;&nbsp;&nbsp;To: %s<br><br>\n", *known, newName)];
    m_bReferencesChanged = true;
    return newName;
}

// The name counts from the file's own folder or from one above it. Files may have left their places by now, so only
// what was listed tells which one is meant.
const CUtlString* CReferenceVisitor::FindRelativeName(TextView reference) {
    // The empty folder is tried too, as the last one: t.tga in models/props/box.kmdl is looked up
    // as models/props/t.tga, models/t.tga and t.tga.
    for (std::string folder = GetNameFolder(m_Handler.m_sFileName);; folder = GetFileFolder(folder)) {
        const CUtlString* known = FindKnownName(ComposeFileName(folder, reference));
        if (known || folder.empty()) return known;
    }
}

const CUtlString* CReferenceVisitor::FindKnownName(TextView reference) {
    // Filled once: the handler itself is added too, so the map is not empty afterwards. Children
    // that are listed later are not seen.
    if (m_KnownNames.empty()) {
        const auto add = [&](const CCopyRename_Base* file) {
            m_KnownNames.try_emplace(GetAssetNameKey(file->m_sFileName), file->m_sFileName);
        };
        std::ranges::for_each(m_Handler.GetDirectChildren(), add);
        std::ranges::for_each(m_Handler.GetDirectAdditionalFiles(), add);
        add(&m_Handler);
    }
    const auto found = m_KnownNames.find(GetAssetNameKey(ToModRelativeName(reference)));
    return found == m_KnownNames.end() ? nullptr : &found->second;
}

const CopyRenameFileEntry_t* CReferenceVisitor::FindMovedFile(TextView path) const {
    // A listing visitor may have no index to ask. The result points into the request's entries and
    // holds only while they stay in place.
    const int row = IsListing() ? -1 : m_Request.renameIndex->Find(GetAssetNameKey(ToModRelativeName(path)));
    if (row < 0) return nullptr;
    const CopyRenameFileEntry_t& entry = m_Request.entries[row];
    return IsSameAssetName(entry.sourceName, entry.destinationName) ? nullptr : &entry;
}

void CReferenceVisitor::ReportTo(CBufferString& out, std::string_view text, std::string_view reason) const {
    const std::pair<std::string_view, std::string_view> words[] = {{"{path}", m_File.destinationPath},
                                                                   {"{source}", m_Handler.m_sContentPath},
                                                                   {"{name}", m_Handler.m_sFileName},
                                                                   {"{reason}", reason}};
    // The text is read once from left to right and inserted words are not read again, so a path
    // that contains {name} stays as it is. Words are escaped, while the text's own markup is kept.
    while (!text.empty()) {
        const size_t brace = std::min(text.find('{'), text.size());
        out.Append(text.substr(0, brace));
        text.remove_prefix(brace);
        const auto* word = std::ranges::find_if(words, [&](auto& row) { return text.starts_with(row.first); });
        const bool isWord = word != std::end(words);
        out.Append(isWord ? EscapeHtml(word->second) : std::string(text.substr(0, 1)));
        // A brace that begins no known word is copied alone, and the search goes on behind it. At
        // the end of the text there is no character left to remove, hence the minimum.
        text.remove_prefix(isWord ? word->first.size() : std::min<size_t>(1, text.size()));
    }
}

void CReferenceVisitor::ReportRemaps() {
    if (!m_RemapReport.empty()) m_Report.Append("<br>&nbsp;&nbsp;Remap references:<br>");
    // Lines come out in the map's order, not in that of the document.
    for (const auto& [line, count] : m_RemapReport) {
        if (count >= 2) m_Report.AppendFormat("&nbsp;&nbsp;&nbsp;&nbsp;%d Instances:<br>", count);
        m_Report.Append(line);
    }
    m_RemapReport.clear();
}
