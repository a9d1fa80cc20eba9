// A process of the system inside a test: it starts on the manual clock and stops at the end.
#pragma once
#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>
#include <vector>

#include "platform/messaging/messaging.h"
#include "platform/result.h"

template <class T> T At(const DMS_MSG *msg, size_t offset)
{
    T value;
    memcpy(&value, reinterpret_cast<const char *>(msg) + offset, sizeof value);
    return value;
}

// A partner that keeps what it receives and answers as the test says.
struct Partner {
    std::function<void(DMS_MSG *)> onMessage;
    std::vector<std::string> texts; // what the bodies hold from offset 8 on
    std::vector<uint16_t> interfaces;

    static void Handle(DMS_MSG *msg, void *context)
    {
        auto &self = *static_cast<Partner *>(context);
        self.interfaces.push_back(DMS_MsgRecvIidGet(msg));
        if (DMS_MsgLenGet(msg) > 8)
            self.texts.emplace_back(reinterpret_cast<char *>(msg) + 8);
        if (self.onMessage)
            self.onMessage(msg);
    }
};

inline DMS_MSG *TextMessage(uint32_t sender, const std::string &text)
{
    DMS_MSG *msg = QEB_MsgAlloc_F(sender, static_cast<uint32_t>(9 + text.size()), __FILE__, __LINE__);
    if (msg)
        memcpy(reinterpret_cast<char *>(msg) + 8, text.c_str(), text.size());
    return msg;
}

inline uint32_t SendText(uint32_t sender, uint32_t receiver, const std::string &text, uint32_t queue = 0)
{
    DMS_MSG *msg = TextMessage(sender, text);
    return QEB_SEND_MSG(receiver, queue, 0x0105, msg, DMS_MsgLenGet(msg));
}

class ProcessTest : public testing::Test
{
protected:
    void SetUp() override
    {
        folder = std::filesystem::temp_directory_path() / ("plt" + std::to_string(getpid()));
        setenv("PLT_BOARD", folder.c_str(), 1);
        Start();
    }
    void Start(PLT_CFG cfg = {.uiBoard = 1, .uiRole = 0, .bManualClock = true, .bManualHa = true})
    {
        ASSERT_EQ(0, PLT_Start(&cfg));
    }
    void TearDown() override
    {
        PLT_Stop();
        std::filesystem::remove_all(folder);
    }
    std::filesystem::path folder;
};
