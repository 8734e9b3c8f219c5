/*
 * Gathers a shader's source and what it includes into one text and digests it.
 * KfxReadAndPrepForCrc works through a list that begins with the shader's own file and grows
 * during the loop, as FindIncludes adds the names it meets. Each file is masked, searched for
 * includes, collapsed and then appended, so the order in which names are found decides the text
 * and with it the digest.
 */
#include "kfx/shadersource.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "kfx/logchannel.h"
#include "kfx/sourcemask.h"
#include "morv0/buffer.h"
#include "morv0/symbols.h"

namespace {

constexpr std::string_view kWhiteSpace = "\t\n\r ";

// The name in an #include line; empty when there is none.
std::string_view IncludedFile(std::string_view line) {
    // Quotes are tried before angle brackets. The empty name that results when neither pair is
    // there is refused by IsInSourceFolders.
    for (const auto& [open, close] : {std::pair{'"', '"'}, {'<', '>'}}) {
        const size_t begin = line.find(open);
        if (begin == std::string_view::npos) continue;
        const size_t end = line.find(close, begin + 1);
        if (end != std::string_view::npos) return line.substr(begin + 1, end - begin - 1);
    }
    return {};
}

void FindIncludes(std::string_view text, InternedTexts& files) {
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
        // The last line may have no end to skip, hence the limit. Of "\r\n" only the first
        // character goes here; the other one yields an empty line, which does no harm.
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        const size_t begin = line.find_first_not_of("\t ");
        if (begin != std::string_view::npos && line.substr(begin).starts_with("#include"))
            files.Add(IncludedFile(line));
    }
}

// A source can come from anyone, and must not make us read files that have nothing to do with shaders.
bool IsInSourceFolders(std::string name) {
    return !name.empty() && !K_IsAbsolutePath(name) && !IsPathSeparator(name[0]) && K_RemoveDotSlashes(name);
}

// Every run of white space is one space; none is left at the beginning.
std::string CollapseWhiteSpace(std::string_view text) {
    std::string collapsed;
    collapsed.reserve(text.size());
    // "\n a\t\tb \n" becomes "a b ": the white space at the end stays as one space. A text of
    // nothing but white space gives an empty result.
    for (size_t i = text.find_first_not_of(kWhiteSpace); i < text.size();) {
        const size_t end = std::min(text.find_first_of(kWhiteSpace, i), text.size());
        collapsed.append(text.substr(i, end - i));
        if (end < text.size()) collapsed.push_back(' ');
        i = text.find_first_not_of(kWhiteSpace, end);
    }
    return collapsed;
}

} // namespace

bool KfxReadAndPrepForCrc(CUtlBuffer& out, TextView path, int section) {
    InternedTexts files(TextCase::Ignored);
    files.Add(path);
    for (int i = 0; i < files.Count(); ++i) {
        const std::string& name = files[i];
        CUtlBuffer file;
        // The first file is the path that the caller chose, which may be absolute. The check is
        // for names found in a source.
        const bool isAllowed = i == 0 || IsInSourceFolders(name);
        if (!isAllowed || !g_pFullFileSystem->ReadFile(name.c_str(), "SHADER_SOURCE", file)) {
            LogKfxError("*** Error opening file \"%s\"!\n\n", name.c_str());
            return false;
        }
        std::string text(file.View());
        // Of included files only the comments go.
        if (!MaskUnusedShaderSource(text, i == 0 ? section : KFX_PROGRAM_FEATURES)) {
            LogKfxError("*** Error masking unused parts for \"%s\"!\n\n", name.c_str());
            return false;
        }
        // Comes after masking, so that includes in comments or in another program's blocks aren't
        // followed, and before collapsing, which takes away the line ends that the search needs.
        FindIncludes(text, files);
        const std::string collapsed = CollapseWhiteSpace(text);
        out.Put(collapsed.data(), int64_t(collapsed.size()));
    }
    // GetKfxSourceDigest passes Base() on without a length, so the text needs this byte as its
    // end.
    out.Put("", 1);
    return true;
}

std::optional<MD5Value_t> GetKfxSourceDigest(TextView shader, TextView location, KfxProgram program) {
    CBufferString path;
    CUtlBuffer source;
    const std::string name = ComposeFileName(location, shader, '\\');
    g_pFullFileSystem->RelativePathToFullPath(name.c_str(), "SHADER_SOURCE_ROOT", &path);
    if (!KfxReadAndPrepForCrc(source, path, program)) return std::nullopt;
    return MD5(source.Base()); // up to the first zero byte
}
