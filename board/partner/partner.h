// What all partners of the component have in common: a name by which messages reach them, and
// a table that leads each message to its handler.
#pragma once
#include <iterator>

#include "board/partner/message.h"

namespace board
{

// The words of CFG_DEBUG that name partners: each of those writes a debug line for every message it gets.
void TracePartners(const char *words);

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
    // Each request is answered: one that has no row, or comes by another interface, is refused.
    template <class Self, size_t N>
    void Serve(const Row<Self> (&rows)[N], const DMS_MSG &message, uint8_t subInterface = CFG_SUBINTF_CFG)
    {
        if (DMS_QEB_MSG_GET_INTF(&message) == CFG_INTF_SMP && DMS_QEB_MSG_GET_SUB_INTF(&message) == subInterface)
            for (const Row<Self> &row : rows)
                if (row.type == message.ucMsgType)
                    return (static_cast<Self *>(this)->*row.handle)(message);
        Refuse(message);
    }
    // Answers CFG_ERR_COMPMSG_UNKNOWN, unless the message is no request.
    void Refuse(const DMS_MSG &message);
    // For those to whom the component connects only once, at its start: one that comes back has to ask.
    // Before that start, and on a standby, it does nothing.
    void Reconnect();
    // For the rows of what needs nothing but a yes.
    void Agree(const DMS_MSG &message) { Answer(message, CFG_OK).Send(); }

    Writer Answer(const DMS_MSG &request, uint32_t result, std::span<const Information> items = {})
    {
        return std::move(Writer(id, request).Result(result, items));
    }
    // "Still working": the component's wait starts anew.
    void StillWorking(const DMS_MSG &request) { Writer(id, request, CFG_MSGTRANS_TYPE_MID_RSP).Result(CFG_OK).Send(); }

private:
    static void Receive(DMS_MSG *message, void *self);
    uint32_t id;
};

} // namespace board
