/*
 * Works out where a copied or renamed asset goes: first its name, then the full path below a
 * content folder. That folder is the one the rules give, or else what remains of the source's path
 * without its name. The Make functions compute and return, while the Compose functions add the
 * lookup of the source and write the results through pointers.
 */
#include "shiftwell/runs/destination.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/text.h"

#include <algorithm>

void GetFirstContentSearchPath(CUtlString* out) {
    CBufferString folders;
    g_pFullFileSystem->GetSearchPath("CONTENT", false, &folders, -1);
    const std::vector<CUtlString> pieces = K_SplitString(folders, ";");
    *out = pieces.empty() ? CUtlString() : pieces.front();
}

void GetContentModName(CUtlString* out) {
    GetFirstContentSearchPath(out);
    // With the separator left on, nothing would follow it and the mod's name would be empty:
    // "c:/content/mod/" has to give "mod".
    if (!out->empty() && IsPathSeparator(out->back())) out->pop_back();
    *out = K_UnqualifiedFileName(*out);
}

CUtlString FindContentPath(TextView name) {
    std::string source(name);
    FixupPathName(source, '/');
    CBufferString path;
    g_pFullFileSystem->RelativePathToFullPath(source.c_str(), "CONTENT", &path);
    FixSlashes(path);
    return std::string(path);
}

CUtlString MakeDestinationName(const CopyRenameRules_t& rules, TextView sourceName, TextView nameSuffix) {
    std::string name(sourceName);
    // The steps build on each other, and the replacement sees the folders too. With folder
    // "models/new", base "b" and suffix "_1", "models/old/a.vmdl" becomes "models/new/a.vmdl" and
    // then "models/new/b_1.vmdl".
    if (rules.bReplace && !rules.sReplaceFrom.empty())
        name = ReplaceText(name, rules.sReplaceFrom, rules.sReplaceTo, false);
    if (rules.bDestinationFolder) name = ComposeFileName(rules.sDestinationFolder, K_UnqualifiedFileName(name));
    if (rules.bGenerateNames) {
        const std::string base = rules.sBaseName + std::string(nameSuffix);
        name = ComposeFileName(GetFileFolder(name), base + '.' + GetFileExtension(name));
    }
    FixSlashes(name);
    return name;
}

CUtlString MakeDestinationPath(const CopyRenameRules_t& rules, TextView destinationName, TextView sourceName,
                               TextView sourcePath) {
    std::string root = rules.sContentFolder;
    if (!rules.bOverrideContentFolder) {
        std::string source(sourceName);
        FixupPathName(source, '/');
        // Compares from the end and cuts off what matches: "c:/mod/models/a.vmdl" with the name
        // "models/a.vmdl" leaves "c:/mod/". When the path is just the name, as for a source that
        // wasn't found, nothing is left, and the test below answers "".
        const auto difference =
            std::mismatch(sourcePath.rbegin(), sourcePath.rend(), source.rbegin(), source.rend(), [](char a, char b) {
                return LowerChar(a) == LowerChar(b);
            });
        root = std::string(sourcePath.begin(), difference.first.base());
    }
    if (!K_IsAbsolutePath(root)) return "";
    std::string path = ComposeFileName(root, destinationName);
    FixSlashes(path);
    return path;
}

void ComposeDestinationPaths(const CopyRenameRules_t& rules, const char* destinationName, const char* sourceName,
                             CUtlString* outName, CUtlString* outSourcePath, CUtlString* outDestinationPath) {
    // The results may be the callers' own names, so nothing is written before the end.
    const CUtlString name = destinationName, sourcePath = FindContentPath(sourceName);
    *outDestinationPath = MakeDestinationPath(rules, name, sourceName, sourcePath);
    *outName = name;
    *outSourcePath = sourcePath;
}

void ComposeDestinationName(const CopyRenameRules_t& rules, const char* sourceName, const char* nameSuffix,
                            CUtlString* outName, CUtlString* outSourcePath, CUtlString* outDestinationPath) {
    const CUtlString name = MakeDestinationName(rules, sourceName, nameSuffix);
    ComposeDestinationPaths(rules, name.c_str(), sourceName, outName, outSourcePath, outDestinationPath);
}
