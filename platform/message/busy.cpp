#include "platform/message/busy.h"

#include "platform/result.h"

namespace
{

struct Event {
    uint32_t event, infoCode; // 0: the text is shown instead
    const char *text;
    uint32_t locks[3]; // the lock events that mean it
};

constexpr Event events[] = {
    {1, 0, "a commit is running", {0x800262}},
    {2, 12954, "the configuration is being saved", {0x800265}},
    {3, 0, "a rollback is running", {0x8002C2}},
    {4, 0, "a rollback is running", {}},
    {5, 0, "a trial commit is running", {0x800283, 0x8002F5}},
    {6, 0, "interface configuration is being cleared", {0x8002F8}},
    {7, 0, "a rollback is running", {}},
    {8, 0, "a rollback is running", {}},
    {9, 0, "another user has locked the configuration", {0x800267, 0x801FC1}},
    {10, 0, "an inner configuration is running", {0x800263, 0x801FB3, 0x801FB4}},
    {11, 12942, "the start-up configuration is not complete yet", {}},
    {12, 0, "another query of a configuration file is running", {}},
    {15, 0, "the configuration is being synchronised", {0x800264, 0x800268}},
    {16, 0, "a virtual system is being restored", {0x8002D5}},
    {17, 12955, "the standby board is being prepared", {0x800272, 0x8002A8}},
    {18, 12962, "the system is upgrading", {0x800292, 0x8002FA}},
    {22, 0, "checkpoints are in use", {}},
    {23, 0, "configuration data are being deleted", {0x801F0A}},
    {PLT_BUSY_OTHER, 0, "another operation is running", {}},
    {39, 0, "a script holds the save lock", {}},
    {49, 13458, "the configuration is being initialised", {0x801F15, 0x801F24}},
};

const Event *Find(uint32_t number)
{
    for (const Event &event : events)
        if (event.event == number)
            return &event;
    return nullptr;
}

} // namespace

uint32_t CMF_GetInfoCodeByBusyEvent(uint32_t uiEvent, uint32_t *puiInfoCode)
{
    if (!puiInfoCode)
        return PLT_ERR_NULL;
    const Event *event = Find(uiEvent);
    if (!event || !event->infoCode)
        return PLT_ERR_NOT_FOUND;
    *puiInfoCode = event->infoCode;
    return PLT_OK;
}

const char *CMF_GetSysBusyDescByEvent(uint32_t uiEvent)
{
    const Event *event = Find(uiEvent);
    return event ? event->text : nullptr;
}

uint32_t CMF_GetSysLockRetByLockEvent(uint32_t uiLockEvent)
{
    if (uiLockEvent == 0)
        return PLT_BUSY_NOT;
    for (const Event &event : events)
        for (uint32_t lock : event.locks)
            if (lock == uiLockEvent)
                return event.event;
    return PLT_BUSY_OTHER;
}
