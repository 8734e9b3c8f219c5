/*
 * Gives each test a document of its own, builds logs in it from plain lists of keys and reads the
 * keys back. The constructor makes the file and its root, MakeLog hangs each log on that root, and
 * the destructor drops the file and checks that no element is left.
 */
#pragma once
// Logs and layers for tests.

#include "curvelog/log.h"
#include "datamodel/framework.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

template <class T> using TestKeys = std::vector<std::pair<int, T>>; // time in ticks, value

template <class T> TestKeys<T> KeysOf(const CDmeTypedLogLayer<T>& layer) {
    TestKeys<T> keys;
    for (int i = 0; i < layer.GetKeyCount(); ++i) keys.push_back({layer.m_Times[i].m_nTicks, layer.GetKeyValue(i)});
    return keys;
}

class LogTest : public testing::Test {
protected:
    LogTest() {
        g_pDataModel->AddElementClasses(g_CurveLogClasses);
        m_File = g_pDataModel->FindOrCreateFileId("z:/logs.dmx");
        const CDisableUndo disableUndo;
        m_pRoot = g_pDataModel->CreateElement<CDmElement>("root", m_File);
        g_pDataModel->SetFileRoot(m_File, m_pRoot->GetHandle());
    }
    ~LogTest() override {
        // The count comes after the file and the undo history are gone, so an element that still
        // exists is held by neither.
        g_pDataModel->RemoveFileId(m_File);
        g_pDataModel->WipeUndo();
        g_pDmElementFramework->BeginEdit();
        EXPECT_EQ(g_pDataModel->GetElementCount(), 0) << "elements that nobody can reach";
    }

    // A log of the document with a layer for each list of keys.
    template <class T> CDmeTypedLog<T>* MakeLog(const std::vector<TestKeys<T>>& layers) {
        const CDisableUndo disableUndo;
        auto* log = static_cast<CDmeTypedLog<T>*>(CreateLogForAttributeType(DmValueType<T>::type, m_File));
        m_pRoot->SetValue("log" + std::to_string(m_nLogs++), log->GetHandle());
        for (size_t i = 0; i < layers.size(); ++i) {
            // The first list goes into the layer that a new log already has, so only further lists
            // add one.
            if (i > 0) log->AddNewLayer();
            for (const auto& [time, value] : layers[i]) log->GetTopLayer()->SetKey({time}, value);
        }
        return log;
    }
    template <class T = float> CDmeTypedLogLayer<T>* MakeLayer(const TestKeys<T>& keys) {
        return MakeLog<T>({keys})->GetTopLayer();
    }

    DmFileId_t m_File;
    CDmElement* m_pRoot;
    int m_nLogs = 0;
};
