#pragma once
// Scripts in the keys of entities. A key names them by their base names alone, several with blanks between them: "wave
// boss" is scripts/kscripts/wave.lua and scripts/kscripts/boss.lua. Only the key's type tells that it does.

#include "fgdlib/gamedata.h"

#include <functional>

constexpr bool IsScriptKeyType(FGDType type) { return type == FGD_SCRIPT || type == FGD_SCRIPTLIST; }

// Whether a key can name this file: it must lie in the folder of the scripts.
bool CanKeysNameScript(TextView path);

// Shows `replace` the path of each script. When it is true for one, the text names all of them by their paths.
bool ReplaceScripts(CUtlString& text, const std::function<bool(CUtlString& path)>& replace);
