// The whole configuration of a session's candidate as text, which the DBMS writes for an
// application's query. The component stands between the two.
#pragma once
#include <map>

#include "board/language/command_text.h"
#include "board/partner/message.h"

namespace board
{

class Previews
{
public:
    // Answers a query with the next part of its text, or confirms its cancel. False: it is no preview.
    bool Answer(const DMS_MSG &query);
    // What was never read to its end goes with the session.
    void Forget(uint16_t session);

private:
    std::map<std::pair<uint16_t, uint32_t>, PagedText> unread; // by session and the query's number
};

} // namespace board
