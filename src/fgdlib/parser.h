#pragma once
// Reads what a game says about its entities from its files (".fgd").
//
//     @PointClass base(Targetname) color(0 200 100) = light_lamp : "A lamp."
//     [
//         radius(float) : "Radius" : "100" : "How far it shines"
//         input TurnOn(void) : "Turns it on"
//     ]

#include "fgdlib/gamedata.h"
#include "morv0/keyvalues.h"

#include <optional>

// Each error is a line with the file and the place. Most of them cost one class, and the rest of the file is read.
// False when a file can't be read to its end; what stands before that place is there.
struct FGDErrors_t {
    std::vector<CUtlString> lines;
    CUtlString failedFile; // that ended the reading
};

// One file with those that it includes, and then the classes take over what their bases have. To be called once for all
// files that belong together.
bool LoadFGDFiles(CFGDGameData& gameData, std::span<const CUtlString> paths, FGDErrors_t& errors);

// What gameinfo.gi says for the level editor, with what "scripts/tolmerinfo.txt" adds and replaces; nothing when it has
// no such section.
std::optional<KeyValues> ReadEditorSection(const KeyValues* gameInfo);

// The files that the level editor's section of gameinfo.gi names, with the game's items and units. False with what to
// tell the user.
bool LoadEditorFGDFiles(CFGDGameData& gameData, CUtlString* error);

// The items and units of a game, which some keys choose from: a file, or all files of a folder.
bool LoadFGDItems(CFGDGameData& gameData, const char* path);
bool LoadFGDUnits(CFGDGameData& gameData, const char* path);
