/*
 * Declares plain data elements whose fields are registered under the keys they have in documents.
 * The classes form two parallel families, one for source files and one for the makefiles that own
 * a list of them. The list is typed by the base class of all sources, so a source of any derived
 * kind fits into it. Many derived classes add no fields and differ from their base only in type.
 * Logic is limited to one constructor that changes a default.
 */
#pragma once
// Where the data of a scene came from: the files of modelling packages, and the makefiles that list them.

#include "datamodel/element.h"

class CDmeChannelsClip;

class CDmeSource : public CDmElement {
    FIELDS(CDmeSource)
    END_FIELDS
};

// The numbers themselves are what the field "exportType" holds, as an int32_t, so they must not be
// reordered.
enum DmeExportType_t : int32_t { EXPORT_MODEL = 0, EXPORT_ANIMATION = 1 };

class CDmeSourceDCCFile : public CDmeSource {
    FIELDS(CDmeSourceDCCFile)
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_RootDCCObjects, {}, .key = "rootDCCObjects")
    FIELD(CDmMemberVar<int32_t>, m_nExportType, EXPORT_MODEL, .key = "exportType")
    FIELD(CDmMemberVar<float>, m_flFrameStart, 0, .key = "frameStart")
    FIELD(CDmMemberVar<float>, m_flFrameEnd, 0, .key = "frameEnd")
    FIELD(CDmMemberVar<float>, m_flFrameIncrement, 1, .key = "frameIncrement")
    END_FIELDS
};

class CDmeSourceMayaFile : public CDmeSourceDCCFile {
    FIELDS(CDmeSourceMayaFile)
    END_FIELDS
};
class CDmeSourceMayaModelFile : public CDmeSourceMayaFile {
    FIELDS(CDmeSourceMayaModelFile)
    END_FIELDS
};
class CDmeSourceMayaAnimationFile : public CDmeSourceMayaFile {
public:
    // The field belongs to a base class, where it starts as EXPORT_MODEL, so an initializer list
    // here can't set it. The body runs once the base is built and turns the 0 into 1.
    CDmeSourceMayaAnimationFile() { m_nExportType = EXPORT_ANIMATION; }
    FIELDS(CDmeSourceMayaAnimationFile)
    END_FIELDS
};
class CDmeSourceXSIFile : public CDmeSourceDCCFile {
    FIELDS(CDmeSourceXSIFile)
    END_FIELDS
};

class CDmeMakefile : public CDmElement {
    FIELDS(CDmeMakefile)
    FIELD(CDmMemberElementArray<CDmeSource>, m_Sources, {}, .key = "sources")
    END_FIELDS
};
class CDmeDCCMakefile : public CDmeMakefile {
    FIELDS(CDmeDCCMakefile)
    END_FIELDS
};
class CDmeMayaMakefile : public CDmeDCCMakefile {
    FIELDS(CDmeMayaMakefile)
    END_FIELDS
};
class CDmeMayaModelMakefile : public CDmeMayaMakefile {
    FIELDS(CDmeMayaModelMakefile)
    END_FIELDS
};
class CDmeMayaAnimationMakefile : public CDmeMayaMakefile {
    FIELDS(CDmeMayaAnimationMakefile)
    END_FIELDS
};
class CDmeXSIMakefile : public CDmeDCCMakefile {
    FIELDS(CDmeXSIMakefile)
    END_FIELDS
};

class CDmeAnimationList : public CDmElement {
    FIELDS(CDmeAnimationList)
    FIELD(CDmMemberElementArray<CDmeChannelsClip>, m_Animations, {}, .key = "animations")
    END_FIELDS
};

// Who exported a file, when and with what.
class CDmeExportTags : public CDmElement {
    FIELDS(CDmeExportTags)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Date, {}, .key = "date")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Time, {}, .key = "time")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_User, {}, .key = "user")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Machine, {}, .key = "machine")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_App, {}, .key = "app")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_AppVersion, {}, .key = "appVersion")
    END_FIELDS
};
