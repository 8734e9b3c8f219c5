/*
 * Registers the camera's element class, derived from the scene node class.
 */
#include "movieobjects/camera.h"

#include "movieobjects/elementlinks.h"

ELEMENT_CLASS(CDmeCamera, CDmeDag)
