/*
 * Declares the fixture that gives a test its own file of elements, with undo disabled by a member,
 * and the helpers that compare results within a tolerance.
 */
#pragma once
// A file for the elements of a test.

#include "common/dmetime.h"
#include "datamodel/element.h"
#include "datamodel/framework.h"

#include <gtest/gtest.h>

class MovieObjectsTest : public testing::Test {
protected:
    MovieObjectsTest();
    ~MovieObjectsTest() override;

    // Puts the element into m_File, which is how the destructor gets rid of it.
    template <class Class> Class* Create(const char* name = "") {
        return g_pDataModel->CreateElement<Class>(name, m_File);
    }
    static void ResolveChanges() { g_pDmElementFramework->BeginEdit(); }

    DmFileId_t m_File;

private:
    // Lives as long as the fixture; a test that needs undo switches it on itself and off again.
    const CDisableUndo m_DisableUndo;
};

void ExpectNear(const Vector& actual, const Vector& expected, float tolerance = 1e-4f);
void ExpectSameRotation(const Quaternion& actual, const Quaternion& expected, float tolerance = 1e-4f);
