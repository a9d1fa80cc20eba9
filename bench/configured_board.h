// A whole board with so many ports.
#pragma once
#include "board/language/configuration_file.h"
#include "frame/state/vs_handle.h"
#include "tests/fixture/board.h"

class ConfiguredBoard : public BoardScenario
{
public:
    ConfiguredBoard(int64_t ports, bool keepsCheckpoints)
    {
        // No test runner drives this object, so the constructor and destructor call SetUp and
        // TearDown themselves; the empty TestBody only makes the class concrete.
        SetUp();
        CFG_SetVsSaveCkpSw(0, keepsCheckpoints, Local());
        std::string text;
        for (int64_t port = 0; port < ports; ++port)
            text += "port more" + std::to_string(port) + " mtu 1500\n";
        // One load for all ports; 0 ports give an empty text.
        board::TextLoader(board::Running().db).Load(text);
    }
    ~ConfiguredBoard() override { TearDown(); }
    void TestBody() override {}
};
