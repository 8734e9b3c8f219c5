/*
 * Declares the hitbox types, which have no bases, to the schema system.
 */
#include "modeldata/hitboxes.h"

CLASS(CHitBox, void)
CLASS(CHitBoxSet, void)
CLASS(CHitBoxSetList, void)
