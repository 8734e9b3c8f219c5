#include "modeldata/traceresult.h"

#include "morv0/stringtoken.h"

const CHitBox* GetInvalidHitBox() {
    static const CHitBox hitbox = [] {
        CHitBox box;
        box.m_name = "invalid_hitbox";
        box.m_sBoneName = "invalid_bone";
        // Taken from the bone name, which therefore has to be set before.
        box.m_nBoneNameHash = CUtlStringToken(box.m_sBoneName).m_nHashCode;
        box.m_sSurfaceProperty = "default";
        return box;
    }();
    return &hitbox;
}
