/*
 * Keeps the tags of a document and the spans that say when they are active. Adding, replacing and
 * removing a tag goes through m_Index, which finds tags by id, and loading rebuilds it. Whatever
 * has spans gets the methods to add and remove them from a common interface.
 */
#include "animgraphdoclib/tagmanager.h"

#include "animgraph/tags/tagtypes.h"
#include "animgraphdoclib/factories.h"
#include "reflection/attributes.h"

static void Reflect(Reflection::CTypeInfo& type) {
    using Manager = CAnimGraphDoc_TagManager;
    // Looked up by the published name, not by m_tags, and used without a check, so it must match
    // the name in the header.
    Reflection::CField& field = *type.FindField("tags");
    field.AddAttribute(Attribute::Icon({"game:tools/images/animgraph_editor/animgraph_tag_icon.png"}));
    field.AddAttribute(Attribute::ArrayOperator({&Manager::GetTagTypes, &Manager::AddTag, &Manager::RemoveTag}));
}
CLASS(CAnimGraphDoc_TagManager, Reflection::Object, .load = CALL(CAnimGraphDoc_TagManager::OnLoaded),
      .reflect = Reflect)

CAnimTagBase* CAnimGraphDoc_TagManager::AddTag(const char* className) {
    auto* tag = g_AnimGraphDocTagFactory.Create(className);
    // The id is chosen against the tags already listed, so this comes before Add.
    if (tag) tag->m_tagID = m_Index.NewID(m_tags);
    return m_Index.Add(m_tags, tag);
}
CAnimTagBase* CAnimGraphDoc_TagManager::AddTagCopy(const CAnimTagBase& source) {
    return m_Index.Add(m_tags, CloneAs(source));
}
void CAnimGraphDoc_TagManager::ReplaceTagAt(int index, const CAnimTagBase& source) {
    m_Index.Replace(m_tags, index, CloneAs(source));
}

std::vector<const Reflection::CTypeInfo*> CAnimGraphDoc_TagManager::GetTagTypes(bool includeDeprecated) const {
    return g_AnimGraphDocTagFactory.GetRegisteredTypes(includeDeprecated);
}

void CAnimGraphDoc_TagManager::OnLoaded(CKV3TransferLoadContext&) {
    // Dropping empty places moves the tags behind them, so the index is built afterwards.
    std::erase_if(m_tags, [](const auto& tag) { return !tag; });
    m_Index.Rebuild(m_tags);
}

// --- Spans ----------------------------------------------------------------------------------------------

CLASS(IAnimGraphDoc_TagSpan, void)
REFLECTED_CLASS(CAnimGraphDoc_TagSpan, Reflection::Object,
                .bases = BASES(CAnimGraphDoc_TagSpan, Reflection::Object, IAnimGraphDoc_TagSpan),
                KEEPS_STORED_FORM(CAnimGraphDoc_TagSpan))
CLASS(IAnimGraphDoc_TagSpanContainer, void)

CAnimGraphDoc_TagSpan* IAnimGraphDoc_TagSpanContainer::AddTagSpan(AnimTagID tag) {
    CSmartPtr<CAnimGraphDoc_TagSpan> span(new CAnimGraphDoc_TagSpan);
    span->m_id = tag;
    // A container that isn't an object of a document leaves the span without an owner.
    if (auto* owner = dynamic_cast<CAnimGraphDoc_Object*>(this)) span->SetOwner(owner->GetOwner());
    GetTagSpans().push_back(span);
    return span.Get();
}
void IAnimGraphDoc_TagSpanContainer::RemoveTagSpan(const IAnimGraphDoc_TagSpan* span) {
    // Holds the span during the erasure, as the list may have the last reference to it. A null or
    // foreign span ends here; otherwise null would match every empty place and remove it.
    const CSmartPtr<const CAnimGraphDoc_TagSpan> held(dynamic_cast<const CAnimGraphDoc_TagSpan*>(span));
    if (held) std::erase_if(GetTagSpans(), [&](const auto& other) { return other.Get() == held.Get(); });
}
