// Time ranges: named instances whose status tells whether now lies in one of their absolute
// and one of their periodic ranges. The active board keeps the status up to date and passes
// changes on as inner configuration.
#pragma once
#include "frame/time/timer.h"

inline constexpr uint32_t CFG_TRNG_CLASS_INST = 0x0D040752;
inline constexpr uint32_t CFG_TRNG_CLASS_ABSOLUTE = 0x0D040753;
inline constexpr uint32_t CFG_TRNG_CLASS_PERIODIC = 0x0D040754;
inline constexpr uint32_t CFG_TRNG_CLASS_SUBSCRIBE = 0x1D0419AE;
inline constexpr uint32_t CFG_TRNG_BATCH = 256;
inline constexpr uint32_t CFG_TRNG_YEAR_NUM = 130; // 1970 to 2099
inline constexpr uint32_t CFG_TRNG_NO_TIME = 0xFFFFFFFF;
inline constexpr uint32_t CFG_TRNG_EVERY_DAY = 0x200; // of a day mask; bits 0 to 6 are Sunday to Saturday

#pragma pack(push, 1)
struct CFG_TRNG_STATUS_REC {
    char szName[33];
    uint32_t uiInstId;
    uint32_t uiStatus; // 0 now is in the range, 1 it is not
    uint32_t uiVsId;
    uint32_t auiCarried[2];
};
struct CFG_TRNG_INST {
    uint32_t uiSpare;
    CFG_TRNG_STATUS_REC stStatus;
};
struct CFG_TRNG_TIME {
    uint16_t usYear;
    uint8_t ucMonth, ucDay, ucHour, ucMinute, ucSecond;
};
struct CFG_TRNG_HOUR {
    uint8_t ucHour;
    uint8_t ucMinute;
};
struct CFG_TRNG_ABSOLUTE_REC {
    uint32_t auiSpare[2];
    CFG_TRNG_TIME stStart;
    CFG_TRNG_TIME stEnd;
};
struct CFG_TRNG_PERIODIC_REC {
    uint32_t auiSpare[2];
    uint32_t uiDayMask;
    CFG_TRNG_HOUR stStart;
    CFG_TRNG_HOUR stEnd; // 00:00 is midnight at the day's end
};
#pragma pack(pop)
static_assert(sizeof(CFG_TRNG_STATUS_REC) == 53 && offsetof(CFG_TRNG_INST, stStatus) == 4);
static_assert(offsetof(CFG_TRNG_STATUS_REC, uiStatus) == 37 && sizeof(CFG_TRNG_TIME) == 7);
static_assert(offsetof(CFG_TRNG_ABSOLUTE_REC, stEnd) == 15 && offsetof(CFG_TRNG_PERIODIC_REC, stEnd) == 14);

// A moment in the board's local time.
struct CFG_TRNG_NOW {
    uint32_t uiSecond;     // since 1970
    uint8_t ucDayBit;      // 1 << weekday, Sunday is 0
    uint32_t uiDayMinute;  // of the day
    uint32_t uiWeekMinute; // of the week
};

struct CFG_TRNG_CB {
    CFG_TIMER stRefreshTimer;
    CFG_TIMER stOnceTimer; // one refresh after a burst of changes
    uint16_t ausLeapBefore[12];
    uint8_t aucLeapDays[12];
    uint16_t ausBefore[12];
    uint8_t aucDays[12];
    uint16_t ausYearDays[CFG_TRNG_YEAR_NUM];
    uint32_t auiDaysBefore[CFG_TRNG_YEAR_NUM];
    uint16_t usInstLen, usAbsoluteLen, usPeriodicLen, usSubscribeLen; // of the tables' records
    uint16_t usChangeNum;
    CFG_TRNG_STATUS_REC astChange[CFG_TRNG_BATCH];
    uint32_t uiSubscribeNum;
    uint16_t usCheckCounter;
};

extern "C" {

// Null on the standby and when memory is short.
CFG_TRNG_CB *CFG_TrngInit(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TrngDestroy(CFG_LOCAL_DATA *pstLocal); // stops both timers; may be called twice

CFG_TIMEOUT_FN CFG_TrngTimerRefresh;
CFG_TIMEOUT_FN CFG_TrngCfgRefresh;

// An instance was configured; and whether anybody subscribed to it.
CFG_ATOM_FN CFG_TrngOperOnceTmr;
bool CFG_TrngIsExistInstance(uint32_t uiInstId, CFG_LOCAL_DATA *pstLocal);
// For other components.
uint32_t CFG_TrngGetInstData(const CMF_DB_CONDS *pstConds, CMF_DB_RECBUF *pstResult, CFG_LOCAL_DATA *pstLocal);

// Calendar.
void CFG_TrngInitLocalArray(CFG_TRNG_CB *pstCb);
void CFG_TrngCreateDayFrom1970(CFG_TRNG_CB *pstCb, uint32_t uiYearNum);
uint32_t CFG_TrngMktime(const CFG_TRNG_TIME *pstTime, const CFG_TRNG_CB *pstCb); // or CFG_TRNG_NO_TIME
uint32_t CFG_TrngGetCurrentTime(CFG_TRNG_NOW *pstNow, const CFG_TRNG_CB *pstCb);
uint32_t CFG_TrngGetCurrentDay(uint32_t *puiWeekday, const CFG_TRNG_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
// For other components: a stored time, and an hour of today, in the form of "now".
uint32_t CFG_TrngMkAbsTime(CFG_TRNG_NOW *pstOut, CFG_LOCAL_DATA *pstLocal, const CFG_TRNG_TIME *pstTime);
uint32_t CFG_TrngMkPerTime(CFG_TRNG_NOW *pstOut, CFG_LOCAL_DATA *pstLocal, const CFG_TRNG_HOUR *pstHour);
bool CFG_TrngTimeInPeriodic(const CFG_TRNG_NOW *pstNow, CFG_LOCAL_DATA *pstLocal, const CFG_TRNG_PERIODIC_REC *pstRec);

// One refresh: all instances, or those with subscriptions; a batch; one instance.
uint32_t CFG_UpdateTrngStatusByDimRec(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateTrngStatusByDimInstance(uint32_t uiInstId, CFG_LOCAL_DATA *pstLocal); // 0: all
uint32_t CFG_TrngUpdateStatus(const CMF_DB_CONDS *pstConds, CMF_DB_RECBUF *pstBatch, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TrngUpdateStatusBySubCount(CMF_DB_RECBUF *pstBatch, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TrngRefreshOneTimeInst(const CFG_TRNG_NOW *pstNow, const CFG_TRNG_INST *pstInst,
                                    const CMF_DB_CONDS *pstConds, uint32_t *puiChanged, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TrngGetQueryTblHandle(const CMF_DB_CONDS *pstConds, const CMF_DB_FIELDS *pstFields, uint32_t uiClassId,
                                   uint32_t *puiSelect, uint32_t uiBatch, CMF_DB_RECBUF *pstResult,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TrngGetTablLength(CFG_TRNG_CB *pstCb, CFG_LOCAL_DATA *pstLocal);

// Changes go to the applications.
uint32_t CFG_TrngInnerUpdateStatus(uint16_t usNum, CFG_TRNG_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TrngSendInnerCFGMsg(uint16_t usNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InnerCfgUpdateTrngSubCount(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateAndSendInnerCfgMsg(CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_InitTrngTimeProcTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopTrngTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TrngStartOnceTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TrngStopOnceTimer(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
