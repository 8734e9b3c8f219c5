#pragma once
// Where hulls and capsules touch what they lie on: at several points, so that they lie still. Bullet's own search finds
// one point for most of them, none for what is exactly as far away as it should be, and is vague beside large
// triangles.

#include <BulletCollision/CollisionDispatch/btCollisionCreateFunc.h>
#include <BulletCollision/CollisionDispatch/btCollisionDispatcher.h>

class ContactSearch {
public:
    explicit ContactSearch(btCollisionDispatcher& dispatcher); // which uses it from now on, and mustn't last longer

private:
    template <class Algorithm> struct Maker final : btCollisionAlgorithmCreateFunc {
        btCollisionAlgorithm* CreateCollisionAlgorithm(btCollisionAlgorithmConstructionInfo& info,
                                                       const btCollisionObjectWrapper* first,
                                                       const btCollisionObjectWrapper* second) override;
    };
    std::unique_ptr<btCollisionAlgorithmCreateFunc> m_pHulls, m_pRound;
};
