// The result codes that the whole platform shares: the same failure has the same code
// in every area. 0 is success. Codes of one area only are in that area's headers.
#pragma once
#include <cstdint>

enum PLT_RESULT : uint32_t {
    PLT_OK = 0,
    PLT_ERR_NULL = 0x00800210,     // a null argument; outputs stay as they were
    PLT_ERR_ARGUMENT = 0x00800211, // a value, length, index or kind that cannot be
    PLT_ERR_MEMORY = 0x00800212,   // no memory
    PLT_ERR_DAMAGED = 0x00800213,  // a message that contradicts itself or is cut off
    PLT_ERR_NO_ROOM = 0x00800215,  // a message would become too long; nothing has changed
    PLT_ERR_NO_SESSION = 0x00800217,
    PLT_ERR_NO_VS = 0x00800221,         // no such logical or virtual system
    PLT_ERR_NO_DEPOSITORY = 0x0080022A, // before DEP_Init or after DEP_Destroy
    PLT_ERR_TIMEOUT = 0x0080021F,       // it took too long
    PLT_ERR_NOT_FOUND = 0x202A0056,     // no such record, instance or item; end of a walk
};
