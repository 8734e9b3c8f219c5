/*
 * Copies the state of one map node into another. CreateCopy makes an element of the same type and
 * hands it to CopyFrom, which copies plain members first and then, unless MAPCOPY_STATE is set,
 * the attributes through CopyAttribute. Children and the two ids are left out, so whoever needs
 * these has to set them afterwards.
 */
#include "datamodel/graph.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/memberattributes.h"
#include "mapdoc/ownelements.h"

std::vector<CDmElement*> CollectOwnElements(CMapNode& node) {
    // One reference to a node is enough to keep the walk out of the whole attribute, or it would
    // run on into other nodes and collect their elements too.
    const auto leadsToNoNode = [](const CDmAttribute& attribute) {
        return std::ranges::none_of(attribute.GetReferences(), [](DmElementHandle_t handle) {
            return g_pDataModel->GetElement<CMapNode>(handle);
        });
    };
    return DmWalk(&node, {.sameFileOnly = true, .follow = leadsToNoNode}).Collect();
}

// Elements that the source owns are copied with it. References to nodes and to shared elements stay.
static void CopyAttribute(const CDmAttribute& source, CDmElement& target) {
    const auto copyOwned = [&](DmElementHandle_t handle) {
        const CDmElement* element = g_pDataModel->GetElement(handle);
        // DMATTRIBUTE_MUST_FOLLOW wins: an attribute that has both flags still has its elements
        // copied.
        const bool isOwned = source.IsFlagSet(DMATTRIBUTE_MUST_FOLLOW) || !source.IsFlagSet(DMATTRIBUTE_EXTERNAL);
        if (!element || !isOwned || ElementCast<CMapNode>(const_cast<CDmElement*>(element))) return handle;
        CDmElement* copy = element->Copy(DmTraversalDepth_t::NotNeverFollow);
        if (!copy) return DmElementHandle_t();
        // The same depth as in the copy above, so that the file changes for what has been copied
        // with the element too.
        copy->SetFileId(target.GetFileId(), DmTraversalDepth_t::NotNeverFollow);
        return copy->GetHandle();
    };
    CDmAttribute* attribute = target.GetOrCreateAttribute(source.GetName(), source.GetType());
    if (!attribute) return;
    if (source.GetType() == DmAttributeType_t::Element) {
        attribute->SetValue(copyOwned(source.GetValue<DmElementHandle_t>()));
    } else if (source.GetType() == DmAttributeType_t::ElementArray) {
        // One entry for each of the source's, in the same order. A copy that fails leaves an empty
        // handle in its place, and so the later ones keep their index.
        CUtlVector<DmElementHandle_t> copies;
        for (const DmElementHandle_t handle : source.GetReferences()) copies.push_back(copyOwned(handle));
        CDmArrayRef<DmElementHandle_t>(attribute).CopyArray(copies);
    } else {
        attribute->SetValueFromAttribute(source);
    }
}

void CMapNode::CopyFrom(const CMapNode& source, uint32_t flags) {
    if (&source == this) return;
    if (!(flags & MAPCOPY_STATE)) MarkModified();

    // The members of all classes that both derive from.
    const ClassInfo* common = &GetClassInfo();
    while (!source.GetClassInfo().DerivesFrom(*common)) common = common->base;
    const ObjectRef from(source), to(*this);
    char* const fromCommon = static_cast<char*>(CastToBase(from.object, *from.info, *common));
    ForEachMember({CastToBase(to.object, *to.info, *common), *common}, [&](const FieldInfo& field, char* part) {
        // Attributes are left to CopyAttribute below, which decides for each element whether it is
        // copied or shared.
        if (field.property || GetDmMemberType(field)) return;
        // The common class may lie at another place in each of the two objects, so only the
        // distance from its start is carried over. A part 16 bytes into it with a field at 8 is
        // read from 24 bytes after fromCommon.
        const ptrdiff_t offset = part - static_cast<char*>(CastToBase(to.object, *to.info, *common));
        CopyValue(*field.type, part + field.offset, fromCommon + offset + field.offset);
    });
    m_pUnknownData = source.m_pUnknownData;
    if (flags & MAPCOPY_STATE) return;

    std::vector<const CDmAttribute*> attributes; // the newest comes first
    for (const CDmAttribute* a = source.FirstAttribute(); a; a = a->NextAttribute())
        if (a != source.m_Children.GetAttribute() && a != source.m_nNodeID.GetAttribute() &&
            a != source.m_nReferenceID.GetAttribute())
            attributes.push_back(a);
    // Backwards, so that attributes which the target lacks are created in the order in which the
    // source got them.
    for (auto a = attributes.rbegin(); a != attributes.rend(); ++a) CopyAttribute(**a, *this);
    for (const auto& helper : m_Helpers) helper->OnTransformChanged();
    OnNodeChanged(MAPNODE_TRANSFORMED);
}

CMapNode* CMapNode::CreateCopy(DmFileId_t file) const {
    auto* copy = g_pDataModel->GetElement<CMapNode>(g_pDataModel->CreateElement(GetType(), GetName(), file));
    if (copy) copy->CopyFrom(*this, 0);
    return copy;
}
