/*
 * Lets tests write documents in a short form and compare the results as text. The short form is
 * expanded to keyvalues2 text and read into the global data model; a step then changes the root,
 * and the outcome is written, shortened again and compared with the expected text in the same
 * normal form. A Document switches settings of the shared data model when it is built and sets
 * them again when it is destroyed, so the lifetimes of two shouldn't overlap.
 */
#include "documents.h"

#include "formatupdaters/formats.h"

#include <regex>

// One digit short of a full id; "#1" supplies the last one, so a single digit has to follow the
// "#".
static const std::string s_IdStart = "00000000-0000-0000-0000-00000000000";

// Every word of the text, replaced.
template <class Change> static std::string ReplaceWords(const std::string& text, Change&& change) {
    // A quoted string counts as one word, quotes included, whatever it contains. Brackets, commas
    // and white space belong to no word and are copied as they are.
    static const std::regex word(R"("[^"]*"|[^\s\[\]{},"]+)");
    std::string result;
    auto copied = text.begin();
    for (std::sregex_iterator match(text.begin(), text.end(), word), end; match != end; ++match) {
        result.append(copied, (*match)[0].first).append(change(match->str()));
        copied = (*match)[0].second;
    }
    return result.append(copied, text.end());
}

std::string Normalized(const std::string& text) {
    // Removes single spaces at both ends, before a comma or closing bracket and after an opening
    // one, so "[ 1 , 2 ]" becomes "[1, 2]". Longer white space must be reduced to one space first.
    static const std::regex extraSpace("^ | $| (?=[,}\\]])|([\\[{]) "), space("\\s+");
    const std::string unquoted = ReplaceWords(text, [](const std::string& word) {
        // Quotes stay where the word would otherwise vanish or fall apart.
        const bool needsQuotes = word == "\"\"" || word.find_first_of(" []{},\n") != word.npos;
        return word[0] == '"' && !needsQuotes ? word.substr(1, word.size() - 2) : word;
    });
    return std::regex_replace(std::regex_replace(unquoted, space, " "), extraSpace, "$1");
}

static std::string GetTextDocument(const std::string& text) {
    return "<!-- dmx encoding keyvalues2_noids 4 format dmx 1 -->\n" + ReplaceWords(text, [](const std::string& word) {
               if (word[0] == '"') return word;
               return '"' + (word[0] == '#' ? s_IdStart + word.substr(1) : word) + '"';
           });
}

Document::Document(const std::string& text) : Document(GetTextDocument(text), "") { EXPECT_TRUE(m_pRoot) << text; }

Document::Document(const std::string& text, const char* encoding, const char* file) {
    g_pDataModel->Init();
    InstallDocumentFormats();
    g_pDataModel->SetUndoEnabled(false);
    g_pDataModel->SetDefaultFactoryForAllTypes(true);
    CUtlBuffer buffer = CUtlBuffer::Reading(text);
    DmElementHandle_t root;
    g_pDataModel->Unserialize(buffer, encoding, "", file, DmIdConflictPolicy_t::NewId, &root, DMREAD_NO_UPDATE);
    m_File = g_pDataModel->FindFileId(file);
    m_pRoot = g_pDataModel->GetElement(root);
}

Document::~Document() {
    g_pDataModel->RemoveFileId(m_File);
    g_pDataModel->SetDefaultFactoryForAllTypes(false);
    g_pDataModel->SetUndoEnabled(true);
}

std::string Document::Write(const char* encoding) const {
    CUtlBuffer buffer(CUtlBuffer::TEXT_BUFFER);
    const bool isWritten = m_pRoot && g_pDataModel->Serialize(buffer, encoding, "dmx", m_pRoot->GetHandle());
    return isWritten ? std::string(buffer.View()) : "";
}

std::string Document::Text() const {
    std::string text = Write("keyvalues2_noids");
    // Skips the header. Without "-->" the minimum is size - 3, which gives an empty rest; for an
    // empty text that wraps around, and adding 3 brings it back to 0.
    text = Normalized(text.substr(std::min(text.find("-->"), text.size() - 3) + 3));
    // Known ids must be shortened first, or the pattern below would match them too and give them
    // letters.
    text = ReplaceText(text, s_IdStart, "#");
    const std::regex newId("[0-9a-f]{8}-[0-9a-f-]{27}");
    std::smatch id;
    // Letters go by first appearance in the text, so the random ids of new elements don't affect
    // the comparison.
    for (char letter = 'a'; std::regex_search(text, id, newId); ++letter)
        text = ReplaceText(text, id.str(), std::string("#") + letter);
    return text;
}

void ExpectUpdate(DmUpdateStep_t step, const std::string& before, const std::string& after) {
    const Document document(before);
    EXPECT_TRUE(step(document.Root())) << before;
    EXPECT_EQ(document.Text(), Normalized(after));
}

void ExpectUpdates(std::span<const DmUpdateStep_t> steps, std::span<const UpdateCase> cases) {
    for (const auto& [version, before, after] : cases) {
        SCOPED_TRACE(version);
        // Versions count from 1: version 1 runs steps[0], and the highest allowed is the number of
        // steps.
        ExpectUpdate(steps[version - 1], before, after);
    }
}
