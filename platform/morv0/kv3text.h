#pragma once
// Reads and writes KeyValues3 documents: text for people, binary for speed. README.md holds the grammar.
//
// A file names its encoding and its format in the first line. Nothing is lost on the way: what a form can't
// hold makes saving fail, and a document that was loaded into a context keeps its comments.

#include "morv0/keyvalues3.h"
#include "morv0/strings.h"

#include <array>
#include <map>
#include <string_view>

class CUtlBuffer;
class IFileSystem;

// The name and the identifier by which files tell encodings and formats apart.
struct KV3ID_t {
    std::string_view name;
    std::string_view identifier;
};

inline constexpr KV3ID_t g_KV3Encoding_Text{"text", "e21c7f3c-8a33-41c5-9977-a76d3a32aa0d"};
inline constexpr KV3ID_t g_KV3Encoding_BinaryBC{"binary_bc", "95791a46-95bc-4f6c-a70b-05bca1b7dfd2"};

inline constexpr KV3ID_t g_KV3Format_Generic{"generic", "7412167c-06e9-4698-aff2-e63eb59037e7"};
inline constexpr KV3ID_t g_KV3Format_ModelDoc{"modeldoc32", "c5dcef98-b629-46ab-88e3-a17c005c935e"};
inline constexpr KV3ID_t g_KV3Format_AnimGraph{"animgraph27", "b058fa1e-3b40-478f-b497-e4623b7bfc02"};
inline constexpr KV3ID_t g_KV3Format_ParticleSystem{"kpcf57", "4f75132e-4f5d-493c-958e-3bb4328089ba"};
inline constexpr KV3ID_t g_KV3Format_SmartProp{"smartprop2", "4dddb66e-c6ed-4bd0-a4ef-afb45a02acc2"};

// Containers may nest this deep in a file.
inline constexpr int kKV3MaxDepth = 512;

// Reads a document in either encoding. The generic format accepts every file, any other must be the file's.
// On failure the value is null and `error` says what is wrong and where: "name(line, column): reason".
bool LoadKV3(KeyValues3* value, CUtlString* error, std::string_view data, const KV3ID_t& format = g_KV3Format_Generic,
             std::string_view sourceName = {});
bool LoadKV3(CKeyValues3Context* context, CUtlString* error, std::string_view data,
             const KV3ID_t& format = g_KV3Format_Generic, std::string_view sourceName = {});
bool LoadKV3(CKeyValues3Context* context, CUtlString* error, const CUtlBuffer& data,
             const KV3ID_t& format = g_KV3Format_Generic, std::string_view sourceName = {});
// The file is looked for in the search path, such as "CONTENT"; null for a full path.
bool LoadKV3FromFile(CKeyValues3Context* context, CUtlString* error, IFileSystem* files, const char* path,
                     const char* searchPath, const KV3ID_t& format = g_KV3Format_Generic);
// Reads one value without the first line of a file.
bool LoadKV3Text_NoHeader(KeyValues3* value, CUtlString* error, std::string_view text,
                          std::string_view sourceName = {});

// Writes a document. On failure `out` is left as it was and `error` names the value that can't be written.
bool SaveKV3(const KV3ID_t& encoding, const KV3ID_t& format, const KeyValues3& value, CUtlString* error,
             std::string* out);
bool SaveKV3(const KV3ID_t& encoding, const KV3ID_t& format, const KeyValues3& value, CUtlString* error,
             CUtlBuffer* out); // at the end of the buffer
bool SaveKV3Text_NoHeader(const KeyValues3& value, CUtlString* error, std::string* out);

// Prints a value to the debug log, also one that can't be saved.
void DebugPrintKV3(const KeyValues3* value);

// What the text of a file says about a value beside its content.
struct KV3Annotation {
    enum Place {
        Above,
        Behind, // on the same line
        Inside, // before the closing bracket
        Below,  // after the whole document
    };
    uint32_t flags = 0;
    std::map<Place, std::vector<CUtlString>> comments; // as written, with their "//" or "/*"
};
inline constexpr uint32_t KV3_ANNOTATION_MULTILINE = 1; // the text is written with """, in lines of its own
