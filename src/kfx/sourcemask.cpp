// A shader's source consists of blocks. Each begins with a keyword at the start of a line and ends with the first line
// that starts with "}". Most concern only some of the programs.

#include "kfx/sourcemask.h"

#include "kfx/logchannel.h"

#include <algorithm>

namespace {

// One bit for each section: For(KFX_PROGRAM_VS, KFX_PROGRAM_RTX) sets bits 1 and 6, which is 66.
// The highest section is 12, so 32 bits are enough.
template <class... Sections> constexpr uint32_t For(Sections... sections) { return ((1u << sections) | ...); }
constexpr uint32_t kAllPrograms =
    For(KFX_PROGRAM_VS, KFX_PROGRAM_PS, KFX_PROGRAM_GS, KFX_PROGRAM_CS, KFX_PROGRAM_PSRS, KFX_PROGRAM_RTX);
constexpr uint32_t kSettings =
    For(KFX_SECTION_VERSION, KFX_SECTION_DEV_SHADER, KFX_SECTION_COMPILE_TARGETS, KFX_SECTION_DESCRIPTION);
// In the order of the sections from KFX_SECTION_VERSION on, since MaskBlock takes the difference
// as index: KFX_SECTION_COMPILE_TARGETS is 11, less 9 gives 2.
constexpr std::string_view kSettingNames[] = {"Version", "DevShader", "CompileTargets", "Description"};

// What stays of a block that concerns the section.
enum class Keeps { All, Content, Setting, Line };

// A keyword that begins with another stands before it.
constexpr struct Keyword {
    // Compared with the start of a line, without skipping tabs or spaces; what follows the keyword
    // on its line doesn't matter.
    std::string_view text;
    uint32_t sections;
    // All leaves the block whole. Content drops the keyword's line and the lines that start with a
    // brace. Setting leaves one value of the block. Line is for a keyword that has no block after
    // it.
    Keeps keeps;
} kKeywords[] = {
    {"HEADER", kSettings, Keeps::Setting},
    {"COMMON", kAllPrograms, Keeps::Content},
    {"#line", kAllPrograms, Keeps::Line},
    {"MODES", For(KFX_SECTION_MODES), Keeps::Content},
    {"FEATURES", ~0u, Keeps::All},
    {"struct VS_INPUT", For(KFX_PROGRAM_VS, KFX_PROGRAM_RTX), Keeps::All},
    {"struct PS_INPUT", For(KFX_PROGRAM_VS, KFX_PROGRAM_PS, KFX_PROGRAM_GS, KFX_PROGRAM_RTX), Keeps::All},
    {"struct GS_INPUT", For(KFX_PROGRAM_VS, KFX_PROGRAM_GS), Keeps::All},
    {"VS_RTX", For(KFX_PROGRAM_VS, KFX_PROGRAM_RTX), Keeps::Content},
    {"VS", For(KFX_PROGRAM_VS), Keeps::Content},
    {"PS_RENDER_STATE", For(KFX_PROGRAM_PSRS), Keeps::Content},
    {"PS_RTX", For(KFX_PROGRAM_PS, KFX_PROGRAM_RTX), Keeps::Content},
    {"PS", For(KFX_PROGRAM_PS), Keeps::Content},
    {"GS", For(KFX_PROGRAM_GS), Keeps::Content},
    {"CS", For(KFX_PROGRAM_CS), Keeps::Content},
    {"RTX", For(KFX_PROGRAM_RTX), Keeps::Content},
};

// Overwrites instead of erasing, so that the text keeps its length, and spans and line numbers
// stay right.
void Mask(std::span<char> text) { std::ranges::fill(text, ' '); }

std::string_view View(std::span<const char> text) { return {text.data(), text.size()}; }

void MaskComments(std::span<char> text) {
    const std::string_view view = View(text);
    // The view shares its memory with the text, so a slash that was blanked is not found again.
    for (size_t i = 0; (i = view.find('/', i)) < view.size();) {
        const bool isLine = view.substr(i).starts_with("//"), isBlock = view.substr(i).starts_with("/*");
        if (!isLine && !isBlock) {
            ++i;
            continue;
        }
        const size_t end = isLine ? view.find_first_of("\r\n", i) : view.find("*/", i + 2);
        const size_t next = end == std::string_view::npos ? view.size() : end + 2 * isBlock;
        // Line ends inside a block comment stay, or the lines after it would move up and messages
        // would give wrong numbers.
        for (; i < next; ++i)
            if (text[i] != '\r' && text[i] != '\n') text[i] = ' ';
    }
}

// The lines of a text, without their ends.
class Lines {
public:
    explicit Lines(std::span<char> text) : m_Rest(text) {}

    // "\r\n" counts as one line end, as does either character alone. From "a\r\nb" the first call
    // gives "a" and skips 2 characters, the second gives "b", and the third returns false.
    bool Next() {
        if (m_Rest.empty()) return false;
        const size_t length = std::min(View(m_Rest).find_first_of("\r\n"), m_Rest.size());
        const size_t end = View(m_Rest).substr(length).starts_with("\r\n") ? 2 : 1;
        line = m_Rest.first(length);
        m_Rest = m_Rest.subspan(std::min(length + end, m_Rest.size()));
        ++number;
        return true;
    }
    // Looks at the line with its indentation. That is why an indented "}" inside a block doesn't
    // end it.
    bool StartsWith(std::string_view start) const { return View(line).starts_with(start); }
    // From the first character on that is no tab or space.
    std::span<char> Text() const { return line.subspan(std::min(View(line).find_first_not_of("\t "), line.size())); }

    // Points into the text itself, so masking it changes the caller's text.
    std::span<char> line;
    int number = 0;

private:
    std::span<char> m_Rest;
};

// Of "Version = 5;" the 5 is left.
bool KeepSetting(const Lines& lines, std::string_view name) {
    const std::span<char> text = lines.Text();
    // A line with another setting is blanked, which is no error.
    if (!View(text).starts_with(name)) return Mask(text), true;
    const size_t equals = View(text).find('=', name.size());
    if (equals == std::string_view::npos) {
        LogKfxError("*** Error masking unused parts! Equal sign not found after token \"%s\"! (line %d)\n",
                    std::string(name).c_str(),
                    lines.number);
        return false;
    }
    // In "Version = 5;" the equal sign is at 8, so 9 characters are blanked; then the semicolon
    // goes too.
    Mask(text.first(equals + 1));
    std::ranges::replace(text, ';', ' ');
    return true;
}

// Expects the keyword's line as the current one and moves the caller's cursor on to the line that
// closes the block. If no line starts with "}", the block reaches to the end of the text.
bool MaskBlock(Lines& lines, const Keyword& keyword, int section) {
    // For the pixel program, section 2, "struct GS_INPUT" has bits 1 and 3 set: 10 shifted by 2 is
    // 2, whose lowest bit is 0, so the block goes.
    const bool isKept = keyword.sections >> section & 1;
    const bool keepsFrame = isKept && (keyword.keeps == Keeps::All || keyword.keeps == Keeps::Line);
    if (!keepsFrame) Mask(lines.line);
    if (keyword.keeps == Keeps::Line) return true;
    for (bool isLast = false; !isLast && lines.Next();) {
        isLast = lines.StartsWith("}");
        // Lines with braces are blanked here and never reach KeepSetting. The index into the names
        // stays in range because HEADER is kept for the four settings and no other section.
        if (!isKept || (!keepsFrame && (isLast || lines.StartsWith("{"))))
            Mask(lines.line);
        else if (keyword.keeps == Keeps::Setting && !KeepSetting(lines, kSettingNames[section - KFX_SECTION_VERSION]))
            return false;
    }
    return true;
}

} // namespace

bool MaskUnusedShaderSource(std::span<char> text, int section) {
    // Must come first: a keyword or brace at the start of a line within a comment would otherwise
    // be taken for a block's, and a comment between blocks for unknown text.
    MaskComments(text);
    // Included files are masked with this section too, so they need not consist of blocks.
    if (section == KFX_PROGRAM_FEATURES) return true;
    for (Lines lines(text); lines.Next();) {
        // Takes the first match, which is why "VS_RTX" has to precede "VS" in the table.
        const auto keyword =
            std::ranges::find_if(kKeywords, [&](const Keyword& k) { return lines.StartsWith(k.text); });
        if (keyword != std::end(kKeywords)) {
            if (!MaskBlock(lines, *keyword, section)) return false;
        } else if (!lines.Text().empty()) {
            constexpr size_t kShownLength = 31;
            LogKfxError(
                "\n*** Error masking unused parts! Unknown text found. This is usually caused by a '{' or '}' not "
                "tabbed properly or an invalid declaration at the global scope. (line %d):\n%s\n\n",
                lines.number,
                std::string(View(lines.Text()).substr(0, kShownLength)).c_str());
            return false;
        }
    }
    return true;
}
