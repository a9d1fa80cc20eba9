// Stands in the place of a board's partner: takes what it gets, and says nothing.
#pragma once
#include <vector>

#include "board/partner/partner.h"

struct Silent : board::Partner {
    explicit Silent(uint32_t type) : Partner(Removed(type)) {}
    void Handle(const DMS_MSG &message) override { got.push_back(message.ucMsgType); }
    std::vector<uint8_t> got;

private:
    static uint32_t Removed(uint32_t type)
    {
        PLT_RemovePeer(PLT_MakeCid(type, 0, 1), false);
        return type;
    }
};
