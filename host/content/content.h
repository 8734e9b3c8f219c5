#pragma once
// The content that comes with the system: the mod `core`, with what the editor draws by itself, and the mod
// `village`, a small game to try it on. All of it is made here, so a workspace can be written anywhere.

#include <string>
#include <vector>

struct ContentFile {
    std::string path; // below the workspace: "content/village/materials/village/plaster.kmat"
    std::string data;
};

std::vector<ContentFile> CoreMod();
std::vector<ContentFile> VillageMod();

// Writes both mods into the folder, which is made when missing. Existing files stay untouched: then nothing is
// written at all. Returns what went wrong, or "".
std::string WriteSampleWorkspace(const std::string& folder);
