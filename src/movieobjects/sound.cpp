/*
 * Registers the three sound element classes, each with its base.
 */
#include "movieobjects/sound.h"

#include "movieobjects/dag.h"
#include "movieobjects/elementlinks.h"

ELEMENT_CLASS(CDmeSound, CDmElement)
ELEMENT_CLASS(CDmeGameSound, CDmeSound)
ELEMENT_CLASS(CDmeSoundEvent, CDmeSound)
