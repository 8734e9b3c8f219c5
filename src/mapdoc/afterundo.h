#pragma once
// What follows from undo and redo when the whole step is done.

#include "datamodel/element.h"

// Calls it once, however often the step changes the element. Does nothing and answers false while nobody undoes.
// With `last`, it comes after all that others do then.
bool CallAfterUndo(const CDmElement& element, void (*call)(CDmElement& element), bool last = false);
