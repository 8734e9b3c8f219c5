/*
 * Destroys what an owner's attributes refer to, sparing elements that belong to a file or that
 * another element still refers to.
 */
#include "movieobjects/elementlinks.h"

static bool IsReferredByOthers(DmElementHandle_t element, const CDmElement* owner) {
    for (const CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(element))
        if (attribute.GetOwner() != owner) return true;
    return false;
}

void DestroyOwnedElements(std::initializer_list<const CDmAttribute*> attributes) {
    for (const CDmAttribute* attribute : attributes) {
        const std::span<const DmElementHandle_t> references = attribute->GetReferences();
        // The loop runs over a copy of the handles, so it doesn't depend on the attribute's array
        // while elements are being destroyed.
        for (const DmElementHandle_t handle : CUtlVector<DmElementHandle_t>(references.begin(), references.end())) {
            const CDmElement* element = g_pDataModel->GetElement(handle);
            if (element && !element->GetFileId() && !IsReferredByOthers(handle, attribute->GetOwner()))
                g_pDataModel->DestroyElement(handle);
        }
    }
}
