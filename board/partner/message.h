// Messages as partners write and read them: requests of their own, answers to those of others.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "frame/message/message.h"
#include "platform/message/view.h"

namespace board
{

using Bytes = std::span<const uint8_t>;
template <class T> Bytes BytesOf(const T &value)
{
    return {reinterpret_cast<const uint8_t *>(&value), sizeof value};
}

struct FreeMessage {
    void operator()(DMS_MSG *message) const { DMS_MsgFree(message); }
};
using Message = std::unique_ptr<DMS_MSG, FreeMessage>;

// A copy that outlives the handler of the original, with its addresses.
Message Copy(const DMS_MSG &message);

inline uint32_t TransNo(const DMS_MSG &message)
{
    return MsgTransNo(&message);
}

// The first block of a type, as far as it lies within the message; without one an empty span.
Bytes FindBlock(const DMS_MSG &message, uint16_t type);
// A number at an offset of a block's value; 0 beyond its end.
template <class T> T Number(Bytes value, size_t offset = 0)
{
    return offset + sizeof(T) <= value.size() ? message::Load<T>(&value[offset]) : T{};
}
// A text of fixed room that ends at its zero.
std::string_view TextOf(Bytes value, size_t offset, size_t room);
// A field of a command block; empty or 0 when it is not given.
std::string TextField(const void *block, uint16_t fid);
uint32_t NumberField(const void *block, uint16_t fid);

// What an answer tells beside its result: one item as it travels.
using Information = std::vector<uint8_t>;
// A code with a text as its one parameter, or with none.
Information InformationOf(uint32_t code, const char *text = nullptr);
Information InformationOf(uint32_t code, std::initializer_list<uint32_t> numbers);
// The items of an answer on the application interface.
std::vector<Information> InformationIn(const DMS_MSG &answer);

// Builds one message of the configuration interface:
//   Writer(*this, CFG_CFGI_COMMIT, session).Add(23, parameters).SendTo(component);
class Writer
{
public:
    // A request. Who is asked recognises its answers by session and transaction number.
    Writer(uint32_t sender, uint8_t type, uint16_t session, uint32_t transNo);
    // An answer: what it has to repeat comes from the request.
    Writer(uint32_t sender, const DMS_MSG &request, uint8_t phase = CFG_MSGTRANS_TYPE_TER_RSP);

    Writer &Add(uint16_t type, Bytes value = {});
    // The result block, which is the first one of nearly every answer.
    Writer &Result(uint32_t code, std::span<const Information> items = {});
    // Blocks whose heads are written already.
    Writer &AddWhole(Bytes blocks, uint16_t count);
    template <class T> Writer &Set(uint32_t offset, T value)
    {
        message::View(message.get()).Set(offset, value);
        return *this;
    }

    uint32_t Send(); // an answer: to the request's sender
    uint32_t SendTo(uint32_t receiver);
    Message Take() { return std::move(message); }
    // Bytes that one more block may have.
    size_t Room() const;

private:
    Message message; // null when memory was short: then nothing is sent
};

// An action that is over is cancelled, or asked for again: the answer may be lost, and is given once more. False when the
// partner has not answered such a request lately.
bool RepeatAnswer(uint32_t partner, const DMS_MSG &message);
// A cancel that finds no order may have overtaken it: then the order is not carried out when it comes.
void ExpectCancelled(uint32_t partner, const DMS_MSG &cancel);
bool IsCancelled(uint32_t partner, const DMS_MSG &order);
// A partner that begins anew knows of none. 0: the component does, and counts its requests from the beginning.
void ForgetAnswers(uint32_t partner);

} // namespace board
