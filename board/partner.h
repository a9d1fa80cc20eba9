// What all partners of the component have in common: a name by which messages reach them, and
// a table that leads each message to its handler.
#pragma once
#include <iterator>

#include "board/message.h"

namespace board
{

class Partner
{
public:
    // Messages come as soon as it is made. The instance may name a board, too (runtime.h).
    explicit Partner(uint32_t type, uint32_t instance = 1);
    virtual ~Partner();
    Partner(const Partner &) = delete;
    Partner &operator=(const Partner &) = delete;

    uint32_t Id() const { return id; }

protected:
    virtual void Handle(const DMS_MSG &message) = 0;

    // One row for each type of message that a partner serves.
    template <class Self> struct Row {
        uint8_t type;
        void (Self::*handle)(const DMS_MSG &message);
    };
    // False: the table has no row for it.
    template <class Self, size_t N> static bool Serve(Self &self, const Row<Self> (&rows)[N], const DMS_MSG &message)
    {
        for (const Row<Self> &row : rows)
            if (row.type == message.ucMsgType)
                return (self.*row.handle)(message), true;
        return false;
    }

    Writer Answer(const DMS_MSG &request, uint32_t result) { return std::move(Writer(id, request).Result(result)); }
    // "Still working": the component's wait starts anew.
    void StillWorking(const DMS_MSG &request) { Writer(id, request, CFG_MSGTRANS_TYPE_MID_RSP).Result(CFG_OK).Send(); }

private:
    uint32_t id;
};

} // namespace board
