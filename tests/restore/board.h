// A board that starts as often as a test wants, from what is in its folder: the data model of
// cfgdb's sample, and the component as far as its restore goes.
#pragma once
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "frame/state/domain.h"
#include "frame/state/local_data.h"

class BoardTest : public testing::Test
{
protected:
    void SetUp() override;
    void TearDown() override;

    // Restores everything as construction does; the result is that of the step that failed. What that
    // left of the component can be looked at before it goes.
    uint32_t Start(std::function<void(CFG_LOCAL_DATA *)> look = nullptr);
    void Stop();

    // Paths are those of the component.
    static std::string Real(const std::string &path);
    static void Put(const std::string &path, const std::string &content);
    static std::string Content(const std::string &path);

    // The mtu of a port in the running database; 0 without such a port.
    static uint32_t MtuOf(const std::string &port);
    static void SetMtuOf(const std::string &port, uint32_t uiMtu);
    // A value of the running database: a policy, or one of the product's specification.
    static constexpr uint16_t TABLE_POLICY = 15475, TABLE_SPECIFICATION = 1283;
    static void SetValue(uint16_t usTable, uint32_t uiItem, uint32_t uiValue);
    // Changes one byte of the policies that the software ships; the field is that of the class. Counts
    // from the next start on.
    static void SetPolicy(uint8_t ucField, uint8_t ucValue);
    // Was this told to the log since the start?
    static bool Logged(PLT_LOG_SINK sink, const std::string &text) { return PLT_LogCount(sink, 0, text.c_str()) > 0; }

    CFG_LOCAL_DATA *pstLocal = nullptr; // while the board runs
    CFG_VR_CTRL_CB *pstDomain = nullptr;
    std::string folder;
    std::function<void()> beforeRestore; // for failures that a start shall meet
};
