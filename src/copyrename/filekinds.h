#pragma once
// The kinds of files that can hold references or be referred to. All differences that are data stand in one table.

#include "common/fileextensions.h"

#include <memory>
#include <string_view>

class CCopyRename_Base;
class CCopyRename_HandlerMap;
struct FileKind_t;

// What a handler is made from.
struct HandlerOrigin_t {
    const char* name;
    CCopyRename_HandlerMap* handlers; // the files that are loaded together with it
    const FileKind_t* kind;
};
using CreateHandlerFn = std::unique_ptr<CCopyRename_Base> (*)(const HandlerOrigin_t& origin);

enum class FileRole : uint8_t {
    Asset,       // holds references, and may be referred to
    Bitmap,      // an image
    SceneFile,   // comes from a modelling application, and names materials
    Additional,  // a plain source file that another file names
    Placeholder, // stands for several selected assets
    Other,       // nothing is known of its references
};

// Lists of extensions are separated by blanks; "*" stands for all.
struct FileKind_t {
    const char* name; // in reports
    std::string_view extensions = {};
    CreateHandlerFn create = nullptr; // null for the kinds that the handler map makes itself
    FileRole role = FileRole::Asset;
    bool isMaterialOrModel = false;
    bool isModelPrefab = false;
    bool containsOthers = false; // files of its own kind, with all that is in them; so it can't lead to itself
    bool listedByWorkers = true; // else on the main thread
    bool ownsFiles = false;      // mip images and others that are called like it, see FindLinkedFiles
    bool hasDocument = false;    // the main thread can list files that workers can't

    // References to such files keep leading to the original when this file is copied.
    std::string_view keptChildren = {};
    std::string_view keptNamePart = {}; // also to files whose name contains this

    // GetChildren also gives what children with these extensions refer to.
    std::string_view followedChildren = {};
    bool withLinkedFiles = false; // and the files that belong to the children

    // Models take over the materials that it names.
    bool LendsMaterials() const { return isModelPrefab || role == FileRole::SceneFile; }
};

// By the extension of the name, in any case. Never null: there is a kind for all other files.
const FileKind_t* FindFileKind(TextView fileName);

// Of handlers that are not made by extension.
extern const FileKind_t g_AdditionalKind, g_PlaceholderKind;

// Whether a reference to a file with this extension can be followed.
bool IsHandledExtension(TextView extension);
// Some files name what was compiled from another one: "models/crate.kmdl" for "models/crate.kmdl_c". All else stays.
TextView GetSourceName(TextView reference);
bool IsBitmapExtension(TextView extension);
// Plain source files without a handler of their own: scripts, collision data and the like.
bool IsAdditionalExtension(TextView extension);
