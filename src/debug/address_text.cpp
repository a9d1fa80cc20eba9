#include "debug/address_text.h"

#include "frame/failure.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t KIND_LOCAL = 1; // a session of the board itself: no address
constexpr uint32_t KIND_MAX = 10;
constexpr uint32_t FAMILY_IPV4 = 16;
constexpr uint32_t BINARY_TEXT_SIZE = 232;
constexpr uint32_t MAX_ELEMENT = 0xFFFFFF;
constexpr uint32_t LOG_AUTO_UNLOCK = 0x0815103A;
constexpr char NOTHING[] = "**";

uint32_t WordAt(const void *pvAddr, uint32_t uiIndex)
{
    uint32_t uiWord = 0;
    memcpy(&uiWord, static_cast<const uint8_t *>(pvAddr) + uiIndex * sizeof(uiWord), sizeof(uiWord));
    return uiWord;
}

bool IsElement(uint32_t uiValue)
{
    return uiValue != 0 && uiValue <= MAX_ELEMENT;
}

uint32_t CopyOut(char *szOut, uint32_t uiSize, const char *szText)
{
    const auto uiRet = static_cast<uint32_t>(strcpy_s(szOut, uiSize, szText));
    return uiRet ? Fail(uiRet, "strcpy_s") : CFG_OK;
}

} // namespace

uint32_t CFG_GetIpValue(void *hMem, const void *pvAddr, uint32_t uiKind, char *szOut, uint32_t uiSize)
{
    if (!pvAddr || !szOut || uiSize == 0 || uiKind > KIND_MAX)
        return CFG_OK;
    switch (uiKind) {
    case 3:
    case 4:
    case 8:
        return CFG_FormatOutIpv4OrV6(hMem, pvAddr, szOut, uiSize);
    case 2:
    case 5:
        return CopyOut(szOut, uiSize, static_cast<const char *>(pvAddr) + sizeof(uint32_t));
    case 10:
        if (WordAt(pvAddr, 0) == FAMILY_IPV4 && IsElement(WordAt(pvAddr, 1))) {
            char szElement[CFG_ADDRESS_TEXT_SIZE] = "";
            uint32_t uiDone = 0;
            CFG_FormatOut2Neid(szElement, WordAt(pvAddr, 1), &uiDone);
            return CopyOut(szOut, uiSize, szElement);
        }
        return CFG_FormatOutIpv4OrV6(hMem, pvAddr, szOut, uiSize);
    default:
        return CFG_OK;
    }
}

uint32_t CFG_FormatOutIpv4OrV6(void *hMem, const void *pvAddr, char *szOut, uint32_t uiSize)
{
    char szText[BINARY_TEXT_SIZE] = "";
    const void *pvValue = static_cast<const uint8_t *>(pvAddr) + sizeof(uint32_t);
    const uint32_t uiRet = WordAt(pvAddr, 0) == FAMILY_IPV4
                               ? CFG_FormatOut(hMem, PLT_DATA_IPV4, pvValue, 4, szText, sizeof(szText))
                               : CFG_FormatOut(hMem, PLT_DATA_IPV6, pvValue, 16, szText, sizeof(szText));
    if (uiRet)
        return uiRet;
    const auto uiCopied = static_cast<uint32_t>(strcpy_s(szOut, uiSize, szText));
    if (uiCopied)
        CFG_DEBUG("The address does not fit into %u bytes, result %u.\r\n", uiSize, uiCopied);
    return uiCopied;
}

uint32_t CFG_FormatOut(void *hMem, uint32_t uiDataType, const void *pvValue, uint32_t uiLen, char *szOut,
                       uint32_t uiSize)
{
    char *pcText = nullptr;
    const uint32_t uiRet = SYS_DataType_FormatOut(hMem, uiDataType, pvValue, uiLen, &pcText);
    const bool bText = uiRet == CFG_OK && pcText && *pcText;
    const uint32_t uiCopied = bText ? static_cast<uint32_t>(strcpy_s(szOut, uiSize, pcText)) : CFG_OK;
    if (pcText)
        SYS_DataTypeFree(pcText);
    if (!bText) {
        Fail(uiRet, "pFuncFormatOut");
        return CFG_ERR_PARA_INVALID;
    }
    return uiCopied;
}

void CFG_FormatOut2Neid(char *szOut, uint32_t uiValue, uint32_t *puiDone)
{
    if (!IsElement(uiValue))
        return;
    snprintf(szOut, CFG_ADDRESS_TEXT_SIZE, "#%u-%u", uiValue >> 16, uiValue & 0xFFFF);
    *puiDone = 1;
}

void CFG_ReportAutoUnLockEventLog(uint16_t usSessionId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = pstLocal ? DEP_GetSessionCB(usSessionId) : nullptr;
    if (!pstSession) {
        Fail(CFG_ERR_PARA_NULLPTR, "AutoUnLock");
        return;
    }
    char szAddress[CFG_ADDRESS_TEXT_SIZE] = "", szUser[255] = "";
    if (pstSession->uiConnectType == KIND_LOCAL)
        CopyText(szAddress, NOTHING);
    else
        CFG_GetIpValue(pstLocal->stHead.pvMem, pstSession->auiTerminal, pstSession->uiConnectType, szAddress,
                       sizeof(szAddress));
    DEP_SessionGetUserName(pstSession, szUser, sizeof(szUser));
    if (!*szUser)
        CopyText(szUser, NOTHING);
    const uint32_t uiVpnId = pstSession->uiVpnId;
    CFG_DEBUG("[AutoUnLockLog]acUserName=%s, acUserIp=%s, uiVpnId=%u, uiVrID=%u", szUser, szAddress, uiVpnId, uiVrID);
    const uint8_t aucHead[16]{};
    Report(SSP_EventLogSecurity(pstLocal->ThisCid, aucHead, LOG_AUTO_UNLOCK, "%s%s%_T_4%_VSID", szUser, szAddress,
                                &uiVpnId, uiVrID),
           "ErrAutoUnLock");
}
