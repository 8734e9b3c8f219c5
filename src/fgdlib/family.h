#pragma once
// An entity class with all its bases, each of which is asked once: there may be a million ways to one of them.

#include <functional>

class CFGDClass;

// The first that has it: the bases come first, in their order. Null when none does.
const CFGDClass* FindInFamily(const CFGDClass& fgdClass, const std::function<bool(const CFGDClass&)>& has);
