// Stands in the place of a board's partner: takes what it gets, and says nothing.
#pragma once
#include <vector>

#include "board/partner/partner.h"

struct Silent : board::Partner {
    // An instance of another board than 0 has that one's number in its second byte.
    explicit Silent(uint32_t type, uint32_t instance = 1) : Partner(Removed(type, instance), instance) {}
    void Handle(const DMS_MSG &message) override { got.push_back(message.ucMsgType); }
    std::vector<uint8_t> got;

private:
    static uint32_t Removed(uint32_t type, uint32_t instance)
    {
        PLT_RemovePeer(PLT_MakeCid(type, instance >> 8, instance), false);
        return type;
    }
};
