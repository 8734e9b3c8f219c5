#pragma once
// Objects of classes that this version doesn't know. A document keeps them as its file has them: they can be seen,
// moved and deleted, and are saved again.
//
// Each family of classes has one that stands for the unknown ones. It is a row of unknownclasses.inc.

#include "animgraph/parameters/parameters.h"
#include "animgraph/settings.h"
#include "animgraph/tags/tags.h"
#include "animgraphdoclib/component.h"
#include "animgraphdoclib/node.h"

// After the members of the known base: all others, and the name of the class.
void SaveUnknownObject(const RemembersStoredForm& object, CKV3TransferSaveContext& context);
void CollectUnknownIDs(const RemembersStoredForm& object, AnimGraphDocUsedIDs& used); // whatever could be one

#define UNKNOWN_OBJECT(Class)                                                                                          \
    FIELDS(Class)                                                                                                      \
    END_FIELDS                                                                                                         \
    void SaveUnknown(CKV3TransferSaveContext& context) const { SaveUnknownObject(*this, context); }
#define UNKNOWN_CLASS(Class, Base) REFLECTED_CLASS(Class, Base, .label = "Unknown", .save = CALL(Class::SaveUnknown))

class CAnimGraphDoc_UnknownNode final : public CAnimGraphDoc_Node {
public:
    UNKNOWN_OBJECT(CAnimGraphDoc_UnknownNode)
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override; // an error
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override { CollectUnknownIDs(*this, used); }
};

class CAnimGraphDoc_UnknownComponent final : public CAnimGraphDoc_Component {
public:
    UNKNOWN_OBJECT(CAnimGraphDoc_UnknownComponent)
    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override; // an error
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override { CollectUnknownIDs(*this, used); }
};

class CUnknownAnimTag final : public CAnimTagBase {
public:
    UNKNOWN_OBJECT(CUnknownAnimTag)
};

class CUnknownAnimParameter final : public CAnimParameterBase {
public:
    UNKNOWN_OBJECT(CUnknownAnimParameter)
    AnimParamType_t GetType() const override { return AnimParamType_t::ANIMPARAM_NONE; }
    CAnimVariant GetDefaultValue() const override { return {}; }
    void SetDefaultValue(const CAnimVariant&) override {}
    CAnimVariant GetMinValue() const override { return {}; }
    CAnimVariant GetMaxValue() const override { return {}; }
    CAnimVariant ClampValue(const CAnimVariant& value) const override { return value; }
};

class CUnknownAnimGraphSettings final : public CAnimGraphSettingsGroup {
public:
    UNKNOWN_OBJECT(CUnknownAnimGraphSettings)
};
