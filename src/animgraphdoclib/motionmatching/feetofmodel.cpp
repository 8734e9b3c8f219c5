/*
 * Looks up each name among the model's feet by comparing it with all of them, and keeps the
 * results in the order of the names.
 */
#include "feetofmodel.h"

#include "modeldata/model.h"

CUtlVector<int32_t> FindFeet(const CModel& model, const CUtlVector<CUtlString>& names, SameFootName choice) {
    CUtlVector<int32_t> feet;
    for (const CUtlString& name : names) {
        int32_t& found = feet.emplace_back(-1);
        for (int i = 0; i < model.m_Feet.Count(); ++i)
            if (model.m_Feet[i].m_name == name && (found < 0 || choice == SameFootName::Last)) found = i;
    }
    return feet;
}
