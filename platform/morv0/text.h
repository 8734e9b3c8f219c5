#pragma once
// Operations on text, and on paths as text.
//
// Letter case means ASCII letters only, whatever the locale. Nothing here touches the disk: see files.h.

#include "morv0/strings.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// A text to read: any kind of string, or a pointer that may be null and then reads as the empty text.
struct TextView : std::string_view {
    constexpr TextView() = default;
    constexpr TextView(const char* text) : std::string_view(text ? text : "") {}
    constexpr TextView(std::string_view text) : std::string_view(text) {}
    TextView(const std::string& text) : std::string_view(text) {}
};

constexpr char LowerChar(char c) { return c >= 'A' && c <= 'Z' ? char(c + ('a' - 'A')) : c; }
constexpr char UpperChar(char c) { return c >= 'a' && c <= 'z' ? char(c - ('a' - 'A')) : c; }
constexpr bool IsWhitespaceChar(int c) { return (c >= 9 && c <= 13) || c == ' '; }

std::string LowerText(TextView text);
std::string UpperText(TextView text);
// Without white space at both ends.
std::string TrimText(TextView text);

// --- Comparing without regard to case ---

// Below 0, 0 or above 0, as strcmp.
int K_stricmp_fast(TextView a, TextView b);
bool StartsWithNoCase(TextView text, TextView prefix);
bool EndsWithNoCase(TextView text, TextView suffix);
// Where the text contains the part, or std::string::npos.
size_t K_stristr_fast(TextView text, TextView part);

// For std::map and std::unordered_map; all take a std::string_view as a key too.
struct NoCaseLess {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return K_stricmp_fast(a, b) < 0; }
};
struct NoCaseEqual {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return K_stricmp_fast(a, b) == 0; }
};
struct NoCaseHash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const;
};

// --- Patterns and parts ---

// 0 when the name matches the pattern, in which every '*' stands for any characters or none.
int K_CompareNameWithWildcards(TextView pattern, TextView name, bool caseSensitive = false);

// What follows the prefix (in any case), or nothing when the text doesn't begin with it.
std::optional<std::string> K_StringAfterPrefix(TextView text, TextView prefix);
// The number that follows the prefix (in any case) and ends the text, or -1.
int K_IndexAfterPrefix(TextView text, TextView prefix);

// The pieces between the separator characters. Empty pieces are left out.
std::vector<CUtlString> K_SplitString(TextView text, std::string_view separators);

// The text with every occurrence of `find` replaced.
std::string ReplaceText(TextView text, TextView find, TextView replacement, bool caseSensitive = true);

// --- Texts for people ---

// 1234567 is "1,234,567".
std::string K_PrettifyNum(int64_t number);
// 1536 with one decimal is "1.5 KB". A unit is 1024 of the one below, or 1000.
std::string K_PrettifyMem(double bytes, int decimals = 2, bool binaryUnits = true);
// "m_flBlendTime" is "Blend Time": no prefix, words apart, each with a capital.
std::string K_TryAndMakeFriendlyNameFromCppName(TextView name);

// --- UTF-8 ---

bool K_UnicodeValidate(TextView text);
// Every byte that belongs to no valid character becomes '?'.
std::string K_UnicodeRepair(TextView text);

// --- Paths ---
//
// '/' and '\' both separate folders. Functions that write separators take the one to write.

constexpr bool IsPathSeparator(char c) { return c == '/' || c == '\\'; }
// With a drive letter, as in "c:/maps".
bool K_IsAbsolutePath(TextView path);

// For "maps/forest.kmap": "forest.kmap", "forest", "kmap" and "maps".
std::string K_UnqualifiedFileName(TextView path);
std::string K_FileBase(TextView path);
std::string GetFileExtension(TextView path);
std::string GetFileFolder(TextView path);

std::string StripExtension(TextView path);
// Replaces the extension or adds one; the new one comes with or without its dot.
std::string SetExtension(TextView path, TextView extension);

void FixSlashes(std::string& path, char separator = '/');
// Removes "." and "..", and separators that follow one another. False, and nothing changed, when ".." leads out of the
// path's beginning.
bool K_RemoveDotSlashes(std::string& path, char separator = '/');
// Both of these: one kind of separator, and no dots where that is possible.
void FixupPathName(std::string& path, char separator);

// Folder and name with one separator between them; the name alone when the folder is empty.
std::string ComposeFileName(TextView folder, TextView name, char separator = '/');

// Whether the path is the root or lies below it; the kind of separators and letter case make no difference.
bool K_PathContainsPath(TextView root, TextView path);
// What follows the root in such a path, as it is spelled there.
std::optional<std::string> MakeRelativePath(TextView path, TextView root);
