/*
 * Rewrites a request block by block so that atoms holding a class and a name hold the object's
 * index instead. CFG_CopyName2IndexMsg makes a copy with its head filled; one of the two functions
 * behind it then finds the session's databases and runs Convert, which walks the blocks with a
 * Converter and a block function for edits or for queries. The Converter keeps separate places for
 * reading and writing, because the output may fall behind the input. After success the result is
 * also written back over the request; after a failure the copy is freed.
 */
#include "frame/message/name_to_index.h"

#include <span>

#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t HEAD = sizeof(CFG_CFGI_MSG_HDR);
constexpr uint32_t FIRST_CHANGED = 8; // length and transaction number of a request stay its sender's
constexpr uint16_t BY_NAME = 0xFFFF;
constexpr uint32_t INFO_NO_OBJECT = 18, INFO_NO_QUERIED_OBJECT = 31973;
constexpr uint32_t CLASS_SAYS_OBJECT = 2;

#pragma pack(push, 1)
struct EditHead {
    CFG_CFGI_BLOCK stBlock;
    uint8_t aucSpare4[6];
    uint8_t ucAtomNum;
    uint8_t ucSpare11;
    uint8_t ucFlags; // bit 0: names are converted in a change of view, too
    uint8_t aucSpare13[7];
};
struct QueryHead {
    CFG_CFGI_BLOCK stBlock;
    uint8_t aucSpare4[4];
    uint32_t uiDbId; // of a pure query
    uint8_t aucSpare12[164];
    uint8_t ucKind;
    uint8_t ucAtomNum;
    uint8_t ucTailLen;
    uint8_t aucSpare179[5];
};
struct Atom {
    uint32_t uiSpare0;
    uint16_t usIndex; // BY_NAME: the value is a class and a name
    uint16_t usLen;
};
#pragma pack(pop)
// These structures are filled by memcpy from the bytes of the message, so a member that moves
// would be read from the wrong place.
static_assert(sizeof(EditHead) == 20 && offsetof(EditHead, ucAtomNum) == 10 && offsetof(EditHead, ucFlags) == 12);
static_assert(sizeof(QueryHead) == 184 && offsetof(QueryHead, ucKind) == 176 && sizeof(Atom) == 8);

// Where the names of a block are looked up.
struct Lookup {
    uint16_t usSessionId = CFG_SESSION_NONE;
    uint32_t uiCdbId = CFG_DB_NONE, uiDbId = CFG_DB_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
};

uint32_t GetLookup(uint16_t usSessionId, Lookup *pstLookup, CFG_LOCAL_DATA *pstLocal)
{
    pstLookup->usSessionId = usSessionId;
    if (uint32_t uiRet = DEP_SessionGetDBID(usSessionId, &pstLookup->uiCdbId, &pstLookup->uiDbId))
        return Fail(uiRet, "SessionGetDBID");
    return Report(DEP_SessionGetDomainIDBySessId(usSessionId, &pstLookup->uiLrID, &pstLookup->uiVrID, pstLocal),
                  "GetDomainID");
}

// Reads the data of a request and writes them to its copy, which has room for as many. An index
// is never longer than the name that it replaces, so the copy only gets shorter.
class Converter
{
public:
    // Both messages must outlive the converter, which keeps only pointers into them. A message no
    // longer than its head gives an empty range instead of a length that wraps.
    Converter(const DMS_MSG *pstSrc, DMS_MSG *pstDst, CFG_LOCAL_DATA *pstLocal)
        : pstLocal(pstLocal), pucDst(reinterpret_cast<uint8_t *>(pstDst) + HEAD)
    {
        const uint32_t uiLen = CFG_CommMsgLenGet(pstSrc);
        data = {reinterpret_cast<const uint8_t *>(pstSrc) + HEAD, uiLen > HEAD ? uiLen - HEAD : 0};
    }

    // The structure at the present place; false when less is left of the block.
    template <class T> bool Peek(T *pstOut) const
    {
        // ulIn never passes ulEnd, so the difference cannot wrap, whereas adding a length to ulIn
        // first would need a check of its own.
        if (ulEnd - ulIn < sizeof(T))
            return false;
        memcpy(pstOut, &data[ulIn], sizeof(T));
        return true;
    }
    bool Copy(size_t ulLen)
    {
        if (ulEnd - ulIn < ulLen)
            return false;
        // The room in the copy is not checked here. It suffices because ulOut never gets ahead of
        // ulIn and the copy is as large as the source.
        memcpy(pucDst + ulOut, data.data() + ulIn, ulLen);
        ulIn += ulLen;
        ulOut += ulLen;
        return true;
    }

    // From here up to EndBlock nothing beyond the block can be reached.
    bool BeginBlock(CFG_CFGI_BLOCK *pstBlock)
    {
        // ulEnd still marks the end of the previous block and has to be widened before the next
        // head can be read. Peek does not advance, so the block functions find the block's head as
        // the first member of their own head structure.
        ulEnd = data.size();
        if (!Peek(pstBlock) || ulEnd - ulIn - sizeof(*pstBlock) < pstBlock->usLen)
            return false;
        ulEnd = ulIn + sizeof(*pstBlock) + pstBlock->usLen;
        ulBlock = ulOut;
        return true;
    }
    // Copies whatever the block function left unread, which for a raw block is all of it, and then
    // writes the block's new length over the old one. The length leaves out the block's own head:
    // 34 bytes written for a block with a 4-byte head give 30.
    void EndBlock()
    {
        Copy(ulEnd - ulIn);
        const uint16_t usLen = static_cast<uint16_t>(ulOut - ulBlock - sizeof(CFG_CFGI_BLOCK));
        memcpy(pucDst + ulBlock + offsetof(CFG_CFGI_BLOCK, usLen), &usLen, sizeof(usLen));
    }
    // What follows the last block; the new length of the data.
    size_t Finish()
    {
        ulEnd = data.size();
        Copy(ulEnd - ulIn);
        return ulOut;
    }

    // Copies an atom as it is, or replaces its class and name by the index found. With usLen 14 (4
    // bytes of class, 10 of name) and an index of 4 bytes, reading advances by 8 + 14 = 22 and
    // writing by 8 + 4 = 12, so the copy becomes 10 bytes shorter.
    uint32_t ConvertAtom(const Lookup &stLookup, bool bNames)
    {
        Atom stAtom;
        if (!Peek(&stAtom) || ulEnd - ulIn - sizeof(stAtom) < stAtom.usLen)
            return Fail(CFG_ERR_COMPMSG_INVALID, "AtomLen");
        if (stAtom.usIndex != BY_NAME || !bNames)
            return Copy(sizeof(stAtom) + stAtom.usLen) ? CFG_OK : CFG_ERR_COMPMSG_INVALID;
        const uint8_t *pucValue = &data[ulIn + sizeof(stAtom)];
        uint32_t uiIndex = 0;
        uint16_t usIndexLen = 0;
        if (stAtom.usLen < sizeof(uiClassId))
            return Fail(CFG_ERR_COMPMSG_INVALID, "NameLen");
        // Kept in the member before the lookup, so that Convert can still tell which class was
        // meant when the lookup finds nothing.
        memcpy(&uiClassId, pucValue, sizeof(uiClassId));
        if (uint32_t uiRet = CMF_QueryIndexByName(stLookup.uiCdbId, stLookup.uiDbId, stLookup.uiVrID, pucValue,
                                                  stAtom.usLen, &uiIndex, &stAtom.usIndex, &usIndexLen, pstLocal))
            return Fail(uiRet, "QueryIndexByName");
        // A longer index would be read from beyond uiIndex, and one longer than the name would let
        // the output overtake the input and break the promise about room.
        if (usIndexLen > sizeof(uiIndex) || usIndexLen > stAtom.usLen)
            return Fail(CFG_ERR_COMPMSG_INVALID, "IndexLen");
        ulIn += sizeof(stAtom) + stAtom.usLen;
        stAtom.usLen = usIndexLen;
        // usIndex was BY_NAME and has been overwritten by the lookup, so the atom now goes out as
        // one that carries an index.
        memcpy(pucDst + ulOut, &stAtom, sizeof(stAtom));
        memcpy(pucDst + ulOut + sizeof(stAtom), &uiIndex, usIndexLen);
        ulOut += sizeof(stAtom) + usIndexLen;
        return CFG_OK;
    }

    uint32_t uiClassId = 0; // of the last name

private:
    CFG_LOCAL_DATA *pstLocal;
    std::span<const uint8_t> data;
    uint8_t *pucDst;
    size_t ulIn = 0, ulOut = 0, ulEnd = 0, ulBlock = 0;
};

// Tells the agent of which class there is no such object.
void ReportUnknown(uint32_t uiClassId, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal)
{
    MIM_CLASS_INFO stClass{};
    // A failure here is only logged. The caller still returns the error of the lookup that brought
    // it here.
    if (uint32_t uiRet = CMF_GetCfgClassInfo(uiClassId, &stClass, pstLocal)) {
        Fail(uiRet, "GetCfgClassInfo");
        return;
    }
    // Queries pass the other code and therefore always get the class name in the text.
    const bool bObject = uiInfoCode == INFO_NO_OBJECT && (CMF_GetClassExtend(&stClass) & CLASS_SAYS_OBJECT);
    // One byte longer than the class name and zeroed, so the text ends even when the name fills
    // its array.
    char szName[sizeof(stClass.acName) + 1] = "";
    memcpy(szName, stClass.acName, sizeof(stClass.acName));
    AddTextInfoCode(uiInfoCode, bObject ? "object" : szName, pstLocal);
}

bool IsRaw(const CFG_CFGI_BLOCK &stBlock)
{
    return stBlock.usType == CFG_BLOCK_RAW || stBlock.usType == CFG_BLOCK_FLOWID ||
           stBlock.usType == CFG_BLOCK_OTHER_CLASS;
}

uint32_t ConvertEditBlock(Converter &converter, const CFG_CFGI_BLOCK &stBlock, uint8_t ucMsgType,
                          const Lookup &stLookup)
{
    EditHead stHead;
    // Nothing is consumed for a raw block; EndBlock then copies it whole, head included.
    if (IsRaw(stBlock))
        return CFG_OK;
    if (!converter.Peek(&stHead) || !converter.Copy(sizeof(stHead)))
        return Fail(CFG_ERR_COMPMSG_INVALID, "EditHead");
    const bool bNames = ucMsgType != CFG_CFGI_SET_CLI_VIEW || (stHead.ucFlags & 1);
    for (uint32_t n = 0; n < stHead.ucAtomNum; ++n)
        if (uint32_t uiRet = converter.ConvertAtom(stLookup, bNames))
            return uiRet;
    return CFG_OK;
}

// Takes the lookup by value, because the kind of one block changes where its names are searched
// and must not affect the next block.
uint32_t ConvertQueryBlock(Converter &converter, const CFG_CFGI_BLOCK &, uint8_t, Lookup stLookup)
{
    constexpr uint8_t KIND_RUNNING = 1, KIND_PURE = 17, KIND_PURE_EX = 21;
    QueryHead stHead;
    if (!converter.Peek(&stHead) || !converter.Copy(sizeof(stHead)))
        return Fail(CFG_ERR_COMPMSG_INVALID, "QueryHead");
    const bool bPure = stHead.ucKind == KIND_PURE || stHead.ucKind == KIND_PURE_EX;
    // These kinds do without the session's uiCdbId. A pure query also replaces uiDbId by the one
    // it carries, while KIND_RUNNING keeps the session's.
    if (bPure || stHead.ucKind == KIND_RUNNING)
        stLookup.uiCdbId = CFG_DB_NONE;
    if (bPure) {
        stLookup.uiDbId = stHead.uiDbId;
        CFG_DEBUG("[just_query]\r\n");
    }
    for (uint32_t n = 0; n < stHead.ucAtomNum; ++n)
        if (uint32_t uiRet = converter.ConvertAtom(stLookup, true))
            return uiRet;
    return converter.Copy(stHead.ucTailLen) ? CFG_OK : Fail(CFG_ERR_COMPMSG_INVALID, "QueryTail");
}

// Runs the block function between BeginBlock and EndBlock for each block that the head announces.
// The first error ends the walk and leaves the copy half filled, with its lengths not yet
// adjusted, so the caller must not use it.
template <class ConvertBlock>
uint32_t Convert(const Lookup &stLookup, const DMS_MSG *pstSrc, DMS_MSG *pstDst, uint32_t uiInfoCode,
                 ConvertBlock pfnConvert, CFG_LOCAL_DATA *pstLocal)
{
    Converter converter(pstSrc, pstDst, pstLocal);
    for (uint32_t n = 0; n < CfgiHead(pstSrc)->usBlockNum; ++n) {
        CFG_CFGI_BLOCK stBlock;
        if (!converter.BeginBlock(&stBlock))
            return Fail(CFG_ERR_COMPMSG_INVALID, "BlockLen");
        if (uint32_t uiRet = pfnConvert(converter, stBlock, pstSrc->ucMsgType, stLookup)) {
            if (uiRet == PLT_ERR_NOT_FOUND)
                ReportUnknown(converter.uiClassId, uiInfoCode, pstLocal);
            return uiRet;
        }
        converter.EndBlock();
    }
    const uint32_t uiLen = HEAD + static_cast<uint32_t>(converter.Finish());
    // The data length shrinks by as much as the whole message: from 100 bytes with 60 of data, a
    // saving of 10 leaves 90 and 50. It stops at 0 rather than wrapping.
    const uint32_t uiShorter = CFG_CommMsgLenGet(pstSrc) - uiLen;
    uint16_t &usDataLen = CfgiHead(pstDst)->usDataLen;
    usDataLen = static_cast<uint16_t>(usDataLen > uiShorter ? usDataLen - uiShorter : 0);
    pstDst->usLenBe = __builtin_bswap16(static_cast<uint16_t>(uiLen));
    CFG_CommMsgLenSet(pstDst, uiLen);
    return CFG_OK;
}

} // namespace

uint32_t CFG_CopyCommMsgDoName2Index(uint16_t usSessionId, const DMS_MSG *pstSrc, DMS_MSG *pstDst,
                                     CFG_LOCAL_DATA *pstLocal)
{
    Lookup stLookup;
    if (uint32_t uiRet = GetLookup(usSessionId, &stLookup, pstLocal))
        return uiRet;
    if (pstSrc->ucMsgType == CFG_CFGI_ACTION) // actions work on what is committed
        stLookup.uiCdbId = CFG_DB_NONE;
    return Convert(stLookup, pstSrc, pstDst, INFO_NO_OBJECT, ConvertEditBlock, pstLocal);
}

uint32_t CFG_CopyQueryMsgDoName2Index(uint16_t usSessionId, const DMS_MSG *pstSrc, DMS_MSG *pstDst,
                                      CFG_LOCAL_DATA *pstLocal)
{
    Lookup stLookup;
    if (uint32_t uiRet = GetLookup(usSessionId, &stLookup, pstLocal))
        return uiRet;
    return Convert(stLookup, pstSrc, pstDst, INFO_NO_QUERIED_OBJECT, ConvertQueryBlock, pstLocal);
}

// The caller owns the returned copy. On null the request keeps its names, and a *puiResult that is
// still CFG_OK means a failure other than an unknown name.
DMS_MSG *CFG_CopyName2IndexMsg(uint16_t usSessionId, DMS_MSG *pstMsg, uint32_t *puiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !puiResult || !pstLocal) {
        Fail(CFG_ERR_PARA_NULLPTR, "CopyName2Index");
        return nullptr;
    }
    *puiResult = CFG_OK;
    // The range from 3 to 6 takes in edits, changes of view, queries and actions. Other types have
    // no block layout that is known here.
    if (pstMsg->ucMsgType < CFG_CFGI_EDIT_CONFIG || pstMsg->ucMsgType > CFG_CFGI_ACTION) {
        Fail(CFG_ERR_PARA_INVALID, "invalid msgtype");
        return nullptr;
    }
    DMS_MSG *pstCopy = CFG_CopyCommMsgHeader(pstMsg, pstLocal);
    // The copy has as much room as the message says that it is long.
    if (!pstCopy || CFG_CommMsgLenGet(pstCopy) < CFG_CommMsgLenGet(pstMsg)) {
        Fail(CFG_ERR_COPY_MSG_FAILED, "copycommmsgFail");
        if (pstCopy)
            CFG_FreeCommMsg(pstCopy, pstLocal);
        return nullptr;
    }
    const uint32_t uiRet = pstMsg->ucMsgType == CFG_CFGI_QUERY_DATA
                               ? CFG_CopyQueryMsgDoName2Index(usSessionId, pstMsg, pstCopy, pstLocal)
                               : CFG_CopyCommMsgDoName2Index(usSessionId, pstMsg, pstCopy, pstLocal);
    if (uiRet) {
        // The mark goes into the request, since the copy is about to be freed.
        if (uiRet == PLT_ERR_NOT_FOUND) {
            CfgiHead(pstMsg)->usCmdFlag |= CFG_CMD_FLAG_BAD_NAME;
            *puiResult = CFG_ERR_NAME2INDEXFAILED;
        }
        CFG_FreeCommMsg(pstCopy, pstLocal);
        return nullptr;
    }
    const uint32_t uiLen = CFG_CommMsgLenGet(pstCopy);
    // The new length is never greater than the old, so the request has room for it. The message
    // type and transaction number in front are not touched, and the length is set separately
    // below.
    memcpy(reinterpret_cast<uint8_t *>(pstMsg) + FIRST_CHANGED,
           reinterpret_cast<const uint8_t *>(pstCopy) + FIRST_CHANGED, uiLen - FIRST_CHANGED);
    pstMsg->usLenBe = pstCopy->usLenBe;
    CFG_CommMsgLenSet(pstMsg, uiLen);
    return pstCopy;
}
