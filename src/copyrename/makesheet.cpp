// Make-sheets: text files that list the images of a sheet, one frame a line.
//
//     frame smoke1.tga smoke2.tga(group of layers) 1.0 noalphacrop // comment
//     frame color.tga{r=0},mask.tga{a=a} 1.0
//     ga_frame color.tga mask.tga 1.0
//
// The last word, and what stands in brackets, names no image. Images are named from the sheet's folder.

#include "copyrename/create.h"
#include "copyrename/fixup.h"
#include "copyrename/names.h"
#include "morv0/byteordermark.h"

#include <algorithm>
#include <filesystem>

namespace {

constexpr FixupTexts_t kTexts{
    .begin = "&nbsp;&nbsp;Fixing up references in MKS file:<br>{path}<br><br>\n",
    .preview = "<font color = orange>&nbsp;&nbsp;PREVIEW: File saved MKS: {path} <br></font>\n",
    .saved = "&nbsp;&nbsp;File saved MKS: {path}<br>\n",
};
constexpr std::string_view kBlanks = " \t";

// The words are views into `line`, so they last only as long as its buffer, and RemapLine counts
// on that to turn them into offsets. Runs of blanks give no empty words, and a blank line gives
// none at all.
std::vector<std::string_view> SplitWords(std::string_view line) {
    std::vector<std::string_view> words;
    for (size_t start = 0; (start = line.find_first_not_of(kBlanks, start)) != line.npos;) {
        const size_t end = std::min(line.find_first_of(kBlanks, start), line.size());
        words.push_back(line.substr(start, end - start));
        start = end;
    }
    return words;
}

bool IsWord(std::string_view word, std::string_view expected) { return K_stricmp_fast(word, expected) == 0; }

// Works line by line on the text. A line in which no image gets a new name goes back as it was,
// with its spacing, comment and line ending.
class CCopyRename_MKS final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;

    bool FixupReferences(CReferenceVisitor& visit) override {
        return FixupFile(visit, kTexts, [&](std::string& content, CBufferString&) {
            // The length of the byte order mark, or 0. The mark is copied ahead of the lines, for
            // otherwise it would stick to the first word and a "frame" there would not be
            // recognised.
            const size_t mark = content.size() - WithoutByteOrderMark(content).size();
            std::string result = content.substr(0, mark);
            for (size_t start = mark; start < content.size();) {
                // `end` lies behind the newline, so each piece keeps its own. A last line without
                // one ends with the text: in "a\nb" the pieces end at 2 and at 3.
                const size_t end = std::min(content.find('\n', start), content.size() - 1) + 1;
                result += RemapLine(visit, content.substr(start, end - start));
                start = end;
            }
            content = std::move(result);
            return true;
        });
    }

private:
    std::string RemapLine(CReferenceVisitor& visit, const std::string& line) {
        // Only what stands before a comment or the line ending is taken apart. The rest is put
        // back unchanged in the last step.
        const size_t codeEnd = std::min({line.find("//"), line.find_first_of("\r\n"), line.size()});
        std::string code = line.substr(0, codeEnd);
        std::vector<std::string_view> words = SplitWords(code);
        if (words.size() == 4 && IsWord(words[0], "ga_frame")) {
            // The short form can't name the colour's image in three channels.
            const std::string color(words[1]), mask(words[2]), rest(words[3]);
            // This becomes the line only if an image in it is renamed; otherwise the short form
            // stays. The assignment replaces the buffer that `words` points into, so the words
            // must be split again.
            code = "frame " + color + "{r=0}," + color + "{g=a}," + color + "{b=0}," + mask + "{a=a} " + rest;
            words = SplitWords(code);
        }
        if (words.size() < 3 || !IsWord(words[0], "frame")) return line;
        // The index of the word after the images. Both "frame a.tga b.tga 1.0" and "frame a.tga
        // b.tga 1.0 noalphacrop" give 3. With only three words nothing is taken off for
        // "noalphacrop", so at least one word is left for the images.
        const size_t last = words.size() - (words.size() >= 4 && IsWord(words.back(), "noalphacrop") ? 2 : 1);
        const size_t start = words[1].data() - code.data(), end = words[last].data() - code.data();
        const std::string images = code.substr(start, end - start), newImages = RemapImages(visit, images);
        return newImages == images ? line : code.replace(start, end - start, newImages) + line.substr(codeEnd);
    }

    // Each pass takes a name, the brackets joined to it and one separator, so it moves on by at
    // least one character. In "a.tga{r=0},b.tga " the first pass takes "a.tga{r=0}," and the
    // second "b.tga ". The name is empty where a second blank or a bracket after a blank comes
    // first.
    std::string RemapImages(CReferenceVisitor& visit, std::string_view images) {
        std::string result;
        while (!images.empty()) {
            const size_t nameEnd = std::min(images.find_first_of(" \t,({"), images.size());
            if (nameEnd > 0) result += RemapImage(visit, images.substr(0, nameEnd));
            // Brackets may go on after a blank, and whatever is joined to them belongs to them.
            size_t next = nameEnd;
            // A bracket that isn't closed reaches to the end of the images.
            if (next < images.size() && (images[next] == '(' || images[next] == '{'))
                next = std::min(images.find(images[next] == '(' ? ')' : '}', next), images.size());
            next = std::min(images.find_first_of(" \t,", next), images.size() - 1) + 1;
            result += images.substr(nameEnd, next - nameEnd);
            images.remove_prefix(next);
        }
        return result;
    }

    std::string RemapImage(CReferenceVisitor& visit, std::string_view image) {
        const std::optional<CUtlString> newName = visit.VisitNeighbor(image);
        if (!newName) return std::string(image);
        // The visitor's answer is made relative to the folder that the sheet itself will have, not
        // the one it has now. For a sheet going to materials/fx, materials/smoke1.tga becomes
        // ../smoke1.tga.
        const std::filesystem::path newFolder = GetNameFolder(visit.m_File.destinationName);
        return std::filesystem::path(newName->c_str()).lexically_relative(newFolder).generic_string();
    }
};

} // namespace

std::unique_ptr<CCopyRename_Base> CreateMakeSheetHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_MKS>(origin);
}
