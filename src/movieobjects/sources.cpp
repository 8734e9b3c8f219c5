/*
 * Registers the source and makefile element classes with their bases. Both families branch alike:
 * a DCC class under the root, then Maya and XSI, with Maya split into model and animation. The
 * last two classes derive straight from CDmElement.
 */
#include "movieobjects/sources.h"

#include "movieobjects/clip.h"
#include "movieobjects/elementlinks.h"

ELEMENT_CLASS(CDmeSource, CDmElement)
ELEMENT_CLASS(CDmeSourceDCCFile, CDmeSource)
ELEMENT_CLASS(CDmeSourceMayaFile, CDmeSourceDCCFile)
ELEMENT_CLASS(CDmeSourceMayaModelFile, CDmeSourceMayaFile)
ELEMENT_CLASS(CDmeSourceMayaAnimationFile, CDmeSourceMayaFile)
ELEMENT_CLASS(CDmeSourceXSIFile, CDmeSourceDCCFile)

ELEMENT_CLASS(CDmeMakefile, CDmElement)
ELEMENT_CLASS(CDmeDCCMakefile, CDmeMakefile)
ELEMENT_CLASS(CDmeMayaMakefile, CDmeDCCMakefile)
ELEMENT_CLASS(CDmeMayaModelMakefile, CDmeMayaMakefile)
ELEMENT_CLASS(CDmeMayaAnimationMakefile, CDmeMayaMakefile)
ELEMENT_CLASS(CDmeXSIMakefile, CDmeDCCMakefile)

ELEMENT_CLASS(CDmeAnimationList, CDmElement)
ELEMENT_CLASS(CDmeExportTags, CDmElement)
