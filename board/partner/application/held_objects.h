// What an application holds of the configuration, and how the ADM finds out whether that is right.
//
// Both sides know a set of objects by one number, the sum of its objects' codes. With the number
// that the running database keeps for the location, it makes the location's verification code.
#pragma once
#include <map>
#include <ranges>
#include <string>
#include <vector>

#include "board/partner/message.h"
#include "platform/model/model.h"

namespace board
{

// Messages between the ADM and an application, beside its updates. Those to the application have one block with a code.
enum SmoothingStep : uint8_t {
    APP_COMPARE = 200, // with the sum of the objects that it should hold; answered with 0 or APP_DIFFERS, or
                       // CFG_ERR_SYSTEM_BUSY by one that is still being told of them
    APP_RENEW = 201,   // all objects follow as updates
    APP_RENEWED = 202, // what was not among them goes; then as APP_COMPARE
    APP_CODE = 203,    // the location's number; not answered
    APP_FETCH = 204,   // the board has started or taken over: ask for your objects; not answered
    APP_BEGUN = 205,   // from an application that begins; not answered
};
inline constexpr uint16_t APP_CODE_BLOCK = 1;
inline constexpr uint32_t APP_DIFFERS = 1;

uint64_t CodeOfObject(uint32_t cid, Bytes values);

class HeldObjects
{
public:
    struct Object {
        uint32_t cid = 0;
        std::vector<uint8_t> values;
        bool doubted = false;
    };

    // False: it was in doubt, and is right as it is.
    bool Keep(const MIM_CLASS_INFO &info, Bytes values);
    void Drop(const MIM_CLASS_INFO &info, Bytes values);
    void DoubtAll();
    // Those that nobody has confirmed since.
    std::vector<Object> DropDoubted();
    uint64_t Code() const;
    auto All() const { return std::views::values(objects); }

private:
    using Key = std::pair<uint32_t, std::string>;
    static Key KeyOf(const MIM_CLASS_INFO &info, Bytes values);
    std::map<Key, Object> objects;
};

} // namespace board
