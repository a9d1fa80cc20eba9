// Sessions of masters with older software: each layout is brought to the next one, and from there
// on restored as today's.
#include "backup/payload.h"
#include "backup/type/session_type.h"

namespace
{

// Where the longer layout has four bytes more. Bytes 0 to 201 keep their place and the old byte
// 202 moves to 206.
constexpr uint32_t WORD_NEW_IN_B260 = 202;
// What stands before the first body. Convert copies it unchanged, so the count in the head of a
// list stays valid.
constexpr uint32_t SINGLE_HEAD = offsetof(CFG_BAK_SSN_REC, stBody), ALL_HEAD = sizeof(CFG_BAK_ALL_SSN_HEAD);

typedef void ConvertBody(const uint8_t *pucOld, uint8_t *pucNew);

void ToB260(const uint8_t *pucOld, uint8_t *pucNew)
{
    memcpy(pucNew, pucOld, WORD_NEW_IN_B260);
    // The old layout has no value for this word, so it is filled with all ones, which reads as
    // UINT32_MAX.
    memset(pucNew + WORD_NEW_IN_B260, 0xFF, sizeof(uint32_t));
    memcpy(pucNew + WORD_NEW_IN_B260 + sizeof(uint32_t), pucOld + WORD_NEW_IN_B260,
           CFG_BAKSSN_BODY_B250 - WORD_NEW_IN_B260);
}

// The two names became longer, and what stands behind them moved.
void ToB280(const uint8_t *pucOld, uint8_t *pucNew)
{
    // Each text had 86 bytes and now has 254, so what follows the first moves by 168 and what
    // follows the second by 336: 122 becomes 290 and 354 becomes 690. The second text is copied up
    // to 85 bytes, which leaves out the old byte 353.
    static constexpr struct {
        uint32_t uiOld, uiNew, uiLen;
        bool bText;
    } PIECES[] = {
        {0, 0, 36, false}, {36, 36, 86, true}, {122, 290, 146, false}, {268, 436, 85, true}, {354, 690, 40, false},
    };
    for (const auto &stPiece : PIECES) {
        const auto *pcOld = reinterpret_cast<const char *>(pucOld + stPiece.uiOld);
        // A text is copied up to its terminator, so leftovers behind it are not carried along. No
        // terminator is written, and bytes that no piece covers keep what the new block held.
        memcpy(pucNew + stPiece.uiNew, pcOld, stPiece.bText ? strnlen(pcOld, stPiece.uiLen) : stPiece.uiLen);
    }
}

// One step between neighbouring layouts: the size of a body before and after, and the function
// that rewrites one body.
struct Layout {
    uint32_t uiOldBody, uiNewBody;
    ConvertBody *pfnConvert;
};
constexpr Layout B250_TO_B260{CFG_BAKSSN_BODY_B250, CFG_BAKSSN_BODY_B260, ToB260};
constexpr Layout B260_TO_B280{CFG_BAKSSN_BODY_B260, CFG_BAKSSN_BODY_B280, ToB280};

// A new payload with the same head and every body converted.
uint32_t Convert(const Layout &stLayout, uint32_t uiHead, uint32_t uiNum, const void *pvIn, void **ppvOut,
                 uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal)
{
    PayloadReader reader(pvIn, *puiLen);
    // Checked for all bodies at once, before any memory is taken, so the reads in the loop below
    // cannot run short.
    if (reader.Left() < uiHead + uiNum * stLayout.uiOldBody)
        return Fail(CFG_ERR_PARA_INVALID, "SessionLayout");
    uint32_t uiNewLen = *puiLen + uiNum * (stLayout.uiNewBody - stLayout.uiOldBody);
    // The block belongs to this function until release() hands it to the caller. The output
    // pointer and the length are written only at the end, so a failure leaves both as the caller
    // set them.
    Block<uint8_t> pucNew(NewBlock<uint8_t>(pstLocal, uiNewLen));
    if (!pucNew)
        return Fail(CFG_ERR_MALLOC_FAILED, "SessionLayout");
    memcpy(pucNew.get(), reader.TakeBytes(uiHead), uiHead);
    // The source advances by the old size and the target by the new one, so no body overlaps the
    // next.
    for (uint32_t uiNo = 0; uiNo < uiNum; ++uiNo)
        stLayout.pfnConvert(reader.TakeBytes(stLayout.uiOldBody), pucNew.get() + uiHead + uiNo * stLayout.uiNewBody);
    *ppvOut = pucNew.release();
    *puiLen = uiNewLen;
    return CFG_OK;
}

uint32_t ConvertOne(const Layout &stLayout, const void *pvIn, void **ppvOut, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvIn || !ppvOut || !puiLen)
        return Fail(CFG_ERR_PARA_NULLPTR, "SessionLayout");
    return Convert(stLayout, SINGLE_HEAD, 1, pvIn, ppvOut, puiLen, pstLocal);
}

// No session at all is a head alone, which the next step and the restore take as it is.
uint32_t ConvertAll(const Layout &stLayout, const void *pvIn, void **ppvOut, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvIn || !ppvOut || !puiLen)
        return Fail(CFG_ERR_PARA_NULLPTR, "SessionLayout");
    CFG_BAK_ALL_SSN_HEAD stHead{};
    if (!GetRecord(stHead, *puiLen, pvIn))
        return Fail(CFG_ERR_PARA_INVALID, "SessionLayout");
    // The number of bodies comes from the head. With 0 the loop does not run and the result is a
    // copy of the head.
    return Convert(stLayout, ALL_HEAD, stHead.usNum, pvIn, ppvOut, puiLen, pstLocal);
}

uint32_t RestoreFrom(uint32_t uiVersion, uint32_t uiType, CFG_BAK_RESTORE_FN *pfnRestore, uint32_t uiLen, void *pvData,
                     CFG_LOCAL_DATA *pstLocal)
{
    void *pvNew = nullptr;
    // The length goes in as that of the old payload and comes back as that of the converted one,
    // which the restore below then receives.
    if (uint32_t uiRet = CFG_HaDataTrans(uiType, uiVersion, CFG_BAK_VER_B280, pvData, &pvNew, &uiLen, pstLocal))
        return Fail(uiRet, "HaDataTrans");
    // Holds the converted payload until the restore has returned, whether that succeeds or not;
    // pfnRestore must therefore not keep pointers into it.
    Block<void> pvOwned(pvNew);
    return pfnRestore(uiLen, pvNew, pstLocal);
}

} // namespace

// The first of two steps. A B250 payload has to pass this one before the step to B280, whose
// offsets count on the word inserted here.
uint32_t CFG_Baktype_CreateSessionDataTransFromYqB250ToB260(void *pvIn, void **ppvOut, uint32_t *puiLen,
                                                            CFG_LOCAL_DATA *pstLocal)
{
    return ConvertOne(B250_TO_B260, pvIn, ppvOut, puiLen, pstLocal);
}

uint32_t CFG_Baktype_CreateSessionDataTransFromYqB260ToB280(void *pvIn, void **ppvOut, uint32_t *puiLen,
                                                            CFG_LOCAL_DATA *pstLocal)
{
    return ConvertOne(B260_TO_B280, pvIn, ppvOut, puiLen, pstLocal);
}

// Same step for a list of sessions; it differs from the single one in the head and in the number
// of bodies.
uint32_t CFG_Baktype_CreateAllUsrSsnDataTransFromYqB250ToB260(void *pvIn, void **ppvOut, uint32_t *puiLen,
                                                              CFG_LOCAL_DATA *pstLocal)
{
    return ConvertAll(B250_TO_B260, pvIn, ppvOut, puiLen, pstLocal);
}

uint32_t CFG_Baktype_CreateAllUsrSsnDataTransFromYqB260ToB280(void *pvIn, void **ppvOut, uint32_t *puiLen,
                                                              CFG_LOCAL_DATA *pstLocal)
{
    return ConvertAll(B260_TO_B280, pvIn, ppvOut, puiLen, pstLocal);
}

// Makes two functions from each restore, one for every older layout.
// CFG_Baktype_CreateSessionRestore, for instance, yields
// CFG_Baktype_CreateSessionRestoreFromYqB250Data and its B260 twin, both of which convert first
// and then call the present restore.
#define RESTORE_FROM(name, type, restore)                                                                              \
    uint32_t name##FromYqB250Data(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)                              \
    {                                                                                                                  \
        return RestoreFrom(CFG_BAK_VER_B250, type, restore, uiLen, pvData, pstLocal);                                  \
    }                                                                                                                  \
    uint32_t name##FromYqB260Data(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)                              \
    {                                                                                                                  \
        return RestoreFrom(CFG_BAK_VER_B260, type, restore, uiLen, pvData, pstLocal);                                  \
    }
RESTORE_FROM(CFG_Baktype_CreateSessionRestore, CFG_BACKUP_TYPE_CREATE_SESSION_V1, CFG_Baktype_CreateSessionRestore)
RESTORE_FROM(CFG_Baktype_CreateAllUsrSsnRestore, CFG_BACKUP_TYPE_ALL_SESSIONS_V1, CFG_Baktype_CreateAllUsrSsnRestore)
RESTORE_FROM(CFG_Baktype_UpdateSessionStateRestore, CFG_BACKUP_TYPE_SESSION_STATE_V1,
             CFG_Baktype_UpdateSessionStateRestore)
RESTORE_FROM(CFG_Baktype_UpdateSessionTransRestore, CFG_BACKUP_TYPE_SESSION_TRANS_V1,
             CFG_Baktype_UpdateSessionTransRestore)
RESTORE_FROM(CFG_BakType_UpdateSessionRecRestore, CFG_BACKUP_TYPE_SESSION_REC_V1, CFG_BakType_UpdateSessionRecRestore)
RESTORE_FROM(CFG_Baktype_CreateTempSsnRestore, CFG_BACKUP_TYPE_TEMP_SESSION_V1, CFG_Baktype_CreateTempSsnRestore)
#undef RESTORE_FROM
