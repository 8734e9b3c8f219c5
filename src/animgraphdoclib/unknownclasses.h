#pragma once
// Objects of classes that this version doesn't know. A document keeps them as its file has them: they can be seen,
// moved and deleted, and are saved again.
//
// Each family of classes has one that stands for the unknown ones. It is a row of unknownclasses.inc.

#include "animgraph/parameters.h"
#include "animgraph/settings.h"
#include "animgraph/tags.h"
#include "animgraphdoclib/component.h"
#include "animgraphdoclib/node.h"
#include "schemalib/transfer.h"

// The members of an unknown object, and the name of its class.
class AnimGraphDocUnknown {
public:
    void Load(CKV3TransferLoadContext& context);
    void Save(CKV3TransferSaveContext& context) const;    // after the members of the known base
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const; // whatever could be one

private:
    KeyValues3 m_Stored;
};

#define UNKNOWN_OBJECT(Class)                                                                                          \
    FIELDS(Class)                                                                                                      \
    END_FIELDS                                                                                                         \
    void LoadUnknown(CKV3TransferLoadContext& context) { m_Unknown.Load(context); }                                    \
    void SaveUnknown(CKV3TransferSaveContext& context) const { m_Unknown.Save(context); }                              \
    AnimGraphDocUnknown m_Unknown;
#define UNKNOWN_CLASS(Class, Base)                                                                                     \
    REFLECTED_CLASS(Class, Base, .label = "Unknown", .save = CALL(Class::SaveUnknown), .load = CALL(Class::LoadUnknown))

class CAnimGraphDoc_UnknownNode final : public CAnimGraphDoc_Node {
public:
    UNKNOWN_OBJECT(CAnimGraphDoc_UnknownNode)
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override; // an error
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override { m_Unknown.CollectUsedIDs(used); }
};

class CAnimGraphDoc_UnknownComponent final : public CAnimGraphDoc_Component {
public:
    UNKNOWN_OBJECT(CAnimGraphDoc_UnknownComponent)
    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override; // an error
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override { m_Unknown.CollectUsedIDs(used); }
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
