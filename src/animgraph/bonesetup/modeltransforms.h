#pragma once
// Where bones are in the model, computed only for those that somebody asks for.

#include "modeldata/model.h"

class ModelTransforms {
public:
    // The array has all bones relative to their parents. What was computed stays when it changes.
    ModelTransforms(const CModel& model, std::span<const CTransform> local)
        : m_Model(model), m_Local(local), m_Transforms(local.size()), m_IsKnown(local.size()) {}

    const CTransform& operator[](int bone) {
        if (!m_IsKnown[bone]) {
            const int parent = m_Model.GetBoneParent(bone);
            Set(bone, parent < 0 ? m_Local[bone] : ConcatCTransforms((*this)[parent], m_Local[bone]));
        }
        return m_Transforms[bone];
    }
    void Set(int bone, const CTransform& transform) {
        m_Transforms[bone] = transform;
        m_IsKnown[bone] = true;
    }
    CTransform GetLocal(int bone) { // as it follows from where the bone and its parent are
        const int parent = m_Model.GetBoneParent(bone);
        return parent < 0 ? (*this)[bone] : ConcatCTransforms(InvertCTransform((*this)[parent]), (*this)[bone]);
    }

private:
    const CModel& m_Model;
    std::span<const CTransform> m_Local;
    std::vector<CTransform> m_Transforms;
    std::vector<bool> m_IsKnown;
};
