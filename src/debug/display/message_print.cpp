/*
 * Writes messages and session state changes to the debug log as framed blocks of text.
 * CFG_MsgDebug handles the configuration messages: it filters by log level, receiver and length,
 * then prints the time, the head, the result if the message is a response, and a table of its
 * blocks. The parts can also be called alone, but they do not repeat the length check.
 * CFG_SsnFsmDebug and CFG_AppcfgiMsgDebug print session states and application messages in the
 * same style. Messages are only read, and codes without a name in a table appear as INVALID.
 */
#include "debug/display/message_print.h"

#include <cstring>

#include "commit/edit/command_object.h"
#include "debug/name_table.h"
#include "frame/entry/session_machine.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"

namespace
{

constexpr char LINE[] = "|---------------------------------------------------------------------------";
// Bits of the transaction type in a message head. The three response bits are compared as a group,
// the other two are flags of their own.
constexpr uint8_t RESPONSE_BITS = 0x0E, STANDBY_FLAG = 0x10, FRAGMENT_FLAG = 0x20;
// The highest result code that is still looked up by name; it belongs to the range itself.
constexpr uint32_t LAST_OWN_CODE = 0x00802001;

bool IsResponse(uint8_t ucTransType)
{
    // The mask removes the standby and fragment flags, so a fragment of a response still counts as
    // a response.
    return (ucTransType & RESPONSE_BITS) == CFG_MSGTRANS_TYPE_MID_RSP;
}

const char *PhaseName(uint8_t ucPhase)
{
    // The phase comes from a message and can exceed the table, hence the bound.
    return ucPhase < std::size(g_apszCfgMsgTransNameTbl) ? g_apszCfgMsgTransNameTbl[ucPhase] : "INVALID";
}

void PrintTime()
{
    // Zeroed first, so the line prints zeros if the clock call fills in nothing.
    QEB_SYSTIME stTime{};
    QEB_SystimeGet(&stTime);
    CFG_DEBUG("| Msg Debug Time       : UTC %u-%u-%u, %u:%u:%u:%u, week: %u", stTime.usYear, stTime.ucMonth,
              stTime.ucDay, stTime.ucHour, stTime.ucMinute, stTime.ucSecond, stTime.uiMillSec, stTime.ucWeek);
}

// A word of a block, counted from its head; 0 when the message ends before it.
uint32_t BlockWord(const DMS_MSG *pstMsg, const CFG_CFGI_BLOCK *pstBlock, uint32_t uiOffset)
{
    // The block must lie inside the message given, because the end is worked out from the
    // message's start and length.
    const auto *pucWord = reinterpret_cast<const uint8_t *>(pstBlock) + uiOffset;
    const uint8_t *pucEnd = reinterpret_cast<const uint8_t *>(pstMsg) + CFG_CommMsgLenGet(pstMsg);
    uint32_t uiWord = 0;
    // The whole word must fit. In a message of 100 bytes with a block at 92, offset 4 ends at 100
    // and is read, while offset 8 would end at 104 and gives 0. The copy also avoids any need for
    // alignment.
    if (pucWord + sizeof(uiWord) <= pucEnd)
        memcpy(&uiWord, pucWord, sizeof(uiWord));
    return uiWord;
}

// The class stands at a different offset in each kind of message. Query data has it at 172 in
// requests and responses alike, edit and action messages at 4 but only in requests; everything
// else shows 0xFFFFFFFF for no class.
uint32_t ClassColumn(const DMS_MSG *pstMsg, const CFG_CFGI_BLOCK *pstBlock)
{
    constexpr uint32_t CLASS = 4, QUERY_CLASS = 172;
    uint8_t ucType = pstMsg->ucMsgType;
    if (ucType == CFG_CFGI_QUERY_DATA)
        return BlockWord(pstMsg, pstBlock, QUERY_CLASS);
    // A request has none of the three response bits set.
    bool bRequest = (CfgiHead(pstMsg)->usTransType & RESPONSE_BITS) == 0;
    return (ucType == CFG_CFGI_EDIT_CONFIG || ucType == CFG_CFGI_ACTION) && bRequest
               ? BlockWord(pstMsg, pstBlock, CLASS)
               : 0xFFFFFFFF;
}

uint32_t ResultColumn(const DMS_MSG *pstMsg, const CFG_CFGI_BLOCK *pstBlock)
{
    bool bHasResult = pstBlock->usType == CFG_BLOCK_RESULT || pstBlock->usType == CFG_BLOCK_FILE_RESULT ||
                      pstBlock->usType == CFG_BLOCK_AUTO_ID;
    // In these three block types the result is the word right behind the block head. Other blocks
    // show 0, so a zero in the column does not prove that a result was sent.
    return bHasResult ? BlockWord(pstMsg, pstBlock, sizeof(*pstBlock)) : 0;
}

// Base codes by which a reader finds the module that a foreign code belongs to.
struct Reference {
    // Must hold exactly two numeric places, since the loop that prints the rows passes both codes
    // each time.
    const char *szFormat;
    uint32_t uiLeft, uiRight;
};
const Reference g_references[] = {
    {"|          SMP_ERR    -- (0x%08x)    CFG_ERR    -- (0x%08x)", 0x00800000, 0x00800200},
    {"|          CLI_ERR    -- (0x%08x)    NCF_ERR    -- (0x%08x)", 0x00800100, 0x00800A00},
    {"|          ECM_ERR    -- (0x%08x)    ADM_ERR    -- (0x%08x)", 0x00801100, 0x00801200},
    {"|          DB_ERR     -- (0x%08x)    DBMS_ERR   -- (0x%08x)", 0x202A0000, 0x00801400},
    {"|          MIMLIB_ERR -- (0x%08x)    APPCFG_ERR -- (0x%08x)", 0x00801500, 0x00801300},
    {"|          FM_ERR     -- (0x%08x)    PM_ERR     -- (0x%08x)", 0x00800500, 0x00800600},
    {"|          XPL_ERR    -- (0x%08x)    AAA_ERR    -- (0x%08x)", 0x00801000, 0x00800300},
    {"|          FTP_ERR    -- (0x%08x)    TFTP_ERR   -- (0x%08x)", 0x00800700, 0x00800E00},
    {"|          TEL_ERR    -- (0x%08x)    SSH_ERR    -- (0x%08x)", 0x00800D00, 0x00800C00},
    {"|          TTY_ERR    -- (0x%08x)    SNMP_ERR   -- (0x%08x)", 0x00800F00, 0x00800B00},
};

} // namespace

uint32_t CFG_MsgDebug(uint32_t uiSender, uint32_t uiReceiver, const char *szText, const DMS_MSG *pstMsg)
{
    // Asked first, so that with the log off the call costs little and even null arguments return
    // CFG_OK.
    if (!CMF_LOG_ON(8))
        return CFG_OK;
    if (!pstMsg || !szText)
        return Fail(CFG_ERR_PARA_NULLPTR, "MsgDebug");
    // A message for another receiver, or one too short for the head, is passed over quietly and is
    // no error. The length has to be known before the head is read below.
    if (CFG_CommMsgRecvIIDGet(pstMsg) != (CFG_INTF_SMP << 8 | CFG_SUBINTF_CFG) ||
        CFG_CommMsgLenGet(pstMsg) < sizeof(CFG_CFGI_MSG_HDR))
        return CFG_OK;
    const CFG_CFGI_MSG_HDR *pstHead = CfgiHead(pstMsg);
    CFG_DEBUG("%s", LINE);
    PrintTime();
    CFG_DEBUG("| CoMsgPad RecvSeqNo      : %u", pstHead->uiPadRecvSeq);
    CFG_DEBUG("| CoMsgPad SendSeqNo      : %u", pstHead->uiPadSendSeq);
    CFG_DEBUG("| CoMsgPad WinSSeqNo      : %u", pstHead->usWindowSeq);
    CFG_MsgHeaderDebug(szText, uiSender, uiReceiver, pstMsg->ucMsgType, CfgiPhase(pstMsg), pstMsg);
    // Only a response carries a result, so requests go straight on to the blocks.
    if (IsResponse(pstHead->usTransType))
        CFG_MsgResultDebug(pstMsg);
    CFG_MsgBlockDebug(pstMsg);
    CFG_DEBUG("%s\r\n", LINE);
    return CFG_OK;
}

// Expects a message that holds at least the whole head; CFG_MsgDebug has tested this before it
// calls. Type and phase are passed in by the caller, the other values come from the head.
uint32_t CFG_MsgHeaderDebug(const char *szText, uint32_t uiSender, uint32_t uiReceiver, uint8_t ucMsgType,
                            uint8_t ucPhase, const DMS_MSG *pstMsg)
{
    if (!pstMsg || !szText)
        return Fail(CFG_ERR_PARA_NULLPTR, "MsgHeaderDebug");
    const CFG_CFGI_MSG_HDR *pstHead = CfgiHead(pstMsg);
    CFG_DEBUG("| Msg Description      : %s", szText);
    CFG_DEBUG("| Msg Sender PID       : 0x%08x", uiSender);
    CFG_DEBUG("| Msg Receive PID      : 0x%08x", uiReceiver);
    CFG_DEBUG("| Msg Type             : 0x%04x  (%s)", ucMsgType, CMF_GetMsgTypeName(ucMsgType));
    CFG_DEBUG("| Msg Transaction Type : 0x%04x  (%s)", ucPhase, PhaseName(ucPhase));
    CFG_DEBUG("| Msg Ssn ID           : 0x%x", pstHead->usSessionId);
    CFG_DEBUG("| Msg Transaction ID   : 0x%x", MsgTransNo(pstMsg));
    // The flag is shown in its own place and not as 0 or 1: 0x10 when set here, and 0x20 for the
    // fragment flag below.
    CFG_DEBUG("| Msg Slave Flag       : 0x%x", pstHead->usTransType & STANDBY_FLAG);
    CFG_DEBUG("| Msg Frag Flag        : 0x%x", pstHead->usTransType & FRAGMENT_FLAG);
    CFG_DEBUG("| Msg Block Number     : 0x%x", pstHead->usBlockNum);
    CFG_DEBUG("| Msg Block Sequence   : 0x%x", pstHead->ucBlockSeq);
    CFG_DEBUG("| Msg Data Size        : 0x%x", pstHead->usDataLen);
    CFG_DEBUG("| Msg ConfigChgFlow ID : 0x%x", pstHead->uiFlowId);
    CFG_DEBUG("| Msg cmd flag         : 0x%x", pstHead->usCmdFlag);
    CFG_DEBUG("| Msg bit flag         : 0x%x", pstHead->usFlag);
    return CFG_OK;
}

// Sorts the result into three cases: success, a foreign code that is printed with the list of base
// codes, and an own code that is printed with its name.
uint32_t CFG_MsgResultDebug(const DMS_MSG *pstMsg)
{
    if (!pstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "MsgResultDebug");
    // These two message types are not asked for a result and are shown as CFG_OK.
    bool bByReference = pstMsg->ucMsgType == CFG_CFGI_REF_ACTION || pstMsg->ucMsgType == CFG_CFGI_REF_QUERY;
    uint32_t uiResult = bByReference ? CFG_OK : CFG_GetCfgiMsgRst(pstMsg);
    if (uiResult == CFG_OK) {
        CFG_DEBUG("| Msg Process Result  : 0x%08x  (CFG_OK)", 0);
        return CFG_OK;
    }
    // The base itself counts as foreign and LAST_OWN_CODE as own. Since anything up to the base
    // leaves here, the subtraction below cannot wrap.
    if (uiResult <= CFG_ERR_BASE || uiResult > LAST_OWN_CODE) {
        CFG_DEBUG("| Msg Process Result   : 0x%08x  (Other module occur error)", uiResult);
        CFG_DEBUG("| Error Code Reference : The list of smp error code as follow ");
        for (const Reference &stRow : g_references)
            CFG_DEBUG(stRow.szFormat, stRow.uiLeft, stRow.uiRight);
        return CFG_OK;
    }
    uint32_t uiIndex = uiResult - CFG_ERR_BASE;
    // The names are indexed by distance from the base, so base + 5 takes entry 5. The range can
    // reach past the table, and such a code is shown as INVALID.
    CFG_DEBUG("| Msg Process Result  : 0x%08x  (%s)", uiResult,
              uiIndex < std::size(g_apszCfgErrCodeNameTbl) ? g_apszCfgErrCodeNameTbl[uiIndex] : "INVALID");
    return CFG_OK;
}

uint32_t CFG_MsgBlockDebug(const DMS_MSG *pstMsg)
{
    if (!pstMsg) {
        CFG_DEBUG("file=[%s] line=[%d]  \r\n", __FILE__, __LINE__);
        return CFG_ERR_PARA_NULLPTR;
    }
    // The number the head announces. It bounds the loop, which may still end earlier.
    uint16_t usNum = CfgiHead(pstMsg)->usBlockNum;
    CFG_DEBUG("| Msg Block Reference  : The list of block as follow (%u)", usNum);
    CFG_DEBUG("%s", LINE);
    CFG_DEBUG("|  No.    |   OpType   |    ClassID       | OpName      --> Result -->ucReservered");
    for (uint16_t usIndex = 0; usIndex < usNum; ++usIndex) {
        CFG_CFGI_BLOCK *pstBlock = nullptr;
        // The first block that cannot be found ends the table, so fewer rows than the announced
        // number can appear.
        if (CFG_GetBlockHeader(pstMsg, usIndex, &pstBlock) != CFG_OK || !pstBlock)
            break;
        // Only result blocks have this value, in the top byte of the word at offset 8: 0x05001234
        // gives 5.
        uint32_t uiReserved = pstBlock->usType == CFG_BLOCK_RESULT ? BlockWord(pstMsg, pstBlock, 8) >> 24 : 0;
        CFG_DEBUG("%s", LINE);
        // Rows are numbered from 1, while blocks are looked up from 0.
        CFG_DEBUG("|  %-3u    |   0x%04x   |  0x%08x      | %-12s  --> 0x%08x -->0x%08x", usIndex + 1, pstBlock->usType,
                  ClassColumn(pstMsg, pstBlock), CMF_GetMsgOpTypeName(pstBlock->usType), ResultColumn(pstMsg, pstBlock),
                  uiReserved);
    }
    return CFG_OK;
}

uint32_t CFG_SsnFsmDebug(const char *szText, uint16_t usSessionId, uint32_t uiState, uint8_t ucMsgType, uint8_t ucPhase)
{
    if (!szText)
        return Fail(CFG_ERR_PARA_NULLPTR, "SsnFsmDebug");
    CFG_DEBUG("%s", LINE);
    CFG_DEBUG("| SSN FSM debug  : %s", szText);
    CFG_DEBUG("| Ssn ID         : 0x%x", usSessionId);
    // The state is printed as a number in any case, so one beyond the table can still be read
    // although its name is INVALID.
    CFG_DEBUG("| Session State  : 0x%04x  (%s)", uiState,
              uiState < std::size(g_apszCfgSsnStateDesTbl) ? g_apszCfgSsnStateDesTbl[uiState] : "INVALID");
    CFG_DEBUG("| Msg Type       : 0x%04x  (%s)", ucMsgType, CMF_GetMsgTypeName(ucMsgType));
    CFG_DEBUG("| Msg Trans      : 0x%04x  (%s)", ucPhase, PhaseName(ucPhase));
    CFG_DEBUG("%s\r\n", LINE);
    return CFG_OK;
}

uint32_t CFG_AppcfgiMsgDebug(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (!CMF_LOG_ON(8))
        return CFG_OK;
    // A message too short for the head returns the same code as a null one, and the log then shows
    // only the place in the source.
    if (!pstMsg || CFG_CommMsgLenGet(pstMsg) < sizeof(CFG_APPCFGI_MSG_HDR)) {
        CFG_DEBUG("file=[%s] line=[%d]  \r\n", __FILE__, __LINE__);
        return CFG_ERR_PARA_NULLPTR;
    }
    const CFG_APPCFGI_MSG_HDR *pstHead = AppcfgiHead(pstMsg);
    uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    // Tells whether the sender is this component; pstLocal is used for nothing else here.
    bool bOwn = IsOwnId(uiSender, pstLocal);
    CFG_DEBUG("%s", LINE);
    PrintTime();
    // Both conditions are needed for "send": a response from another sender and a request, even an
    // own one, are printed as received.
    CFG_DEBUG("%s", IsResponse(pstHead->usTransType) && bOwn
                        ? "| Msg Description      : send a package of APPCFGI message ----> ----> "
                        : "| Msg Description      : ----> ----> Receive a package of APPCFGI message");
    CFG_DEBUG("| Msg Sender PID       : 0x%08x", uiSender);
    CFG_DEBUG("| Msg Receive PID      : 0x%08x", CFG_CommMsgRecvIdGet(pstMsg));
    CFG_DEBUG("| Msg Type             : 0x%08x", pstHead->ucMsgType);
    // The mask leaves the phase without the flags, which have their own lines below. It is printed
    // as a number only.
    CFG_DEBUG("| Msg Transaction Type : 0x%08x", pstHead->usTransType & CFG_MSGTRANS_MASK);
    CFG_DEBUG("| Msg Ssn ID           : 0x%x", pstHead->usSessionId);
    CFG_DEBUG("| Msg Transaction ID   : 0x%x", MsgTransNo(pstMsg));
    CFG_DEBUG("| Msg Slave Flag       : 0x%x", pstHead->usTransType & STANDBY_FLAG);
    CFG_DEBUG("| Msg Frag Flag        : 0x%x", pstHead->usTransType & FRAGMENT_FLAG);
    CFG_DEBUG("| Msg Block Number     : 0x%x", pstHead->usBlockNum);
    CFG_DEBUG("| Msg Block Sequence   : 0x%x", pstHead->ucBlockSeq);
    CFG_DEBUG("| Msg Data Size        : 0x%x", pstHead->usDataLen);
    CFG_DEBUG("| Msg APP ID           : 0x%x", pstHead->uiSenderId);
    // The length is held in the opposite byte order, unlike the other fields, which are printed as
    // they stand: 0x3400 in memory order of the machine is shown as 0x34.
    CFG_DEBUG("| Msg Length           : 0x%x", __builtin_bswap16(pstHead->usLen));
    CFG_DEBUG("%s\r\n", LINE);
    return CFG_OK;
}
