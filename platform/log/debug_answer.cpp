// The print callback behind the component's debug query.
//
// A display writes a heading, a body and a closing, in this order and sometimes goes on
// after the closing. While all three fit, the text stays in the response's one record;
// then it moves to a file, whole and in order, and everything after it is appended there.
#include <algorithm>
#include <cstring>
#include <unistd.h>

#include "platform/log/debug_answer.h"
#include "platform/log/log_text.h"
#include "platform/message/message.h"
#include "platform/messaging/messaging.h"

using namespace plt;

namespace
{

constexpr uint32_t FILE_CLOSED = 0xFFFFFFFF;
constexpr uint32_t OPEN_EMPTY = 28;
constexpr uint32_t MODE = 0640;
enum Section { HEADING, BODY, CLOSING };

// The record lies in the response message; its text areas end with a zero.
CFG_CMF_INFO_REC *RecordIn(CFG_CMF_INFO_CTX &ctx)
{
    void *place = nullptr;
    PLT_REC_AREA area{};
    if (PLT_GetRecArea(ctx.pstRsp, &place, &area) != 0 || area.usRecNum == 0 ||
        area.usRecLen < sizeof(CFG_CMF_INFO_REC))
        return nullptr;
    return reinterpret_cast<CFG_CMF_INFO_REC *>(const_cast<uint8_t *>(area.pucRecs));
}

uint32_t CreateResponse(CFG_CMF_INFO_CTX &ctx)
{
    uint32_t ret = CMF_CreateMsg(ctx.pstCurReq, 3, &ctx.pstRsp);
    if (ret == 0)
        ret = CMF_AddQueryRec(ctx.pstRsp, 0);
    if (ret == 0) {
        memset(&ctx.stRec, 0, sizeof(ctx.stRec));
        ret = CMF_AddRec(ctx.pstRsp, &ctx.stRec, sizeof(ctx.stRec), CFG_CMF_INFO_CLASS);
        ret = ret == 1 ? 0 : ret; // added, and no second one would fit
    }
    return ret;
}

uint32_t AppendFile(CFG_CMF_INFO_CTX &ctx, Section section, const char *text, size_t length)
{
    if (length && CMF_FWriteBuf(static_cast<int32_t>(ctx.uiFile), text, length) != static_cast<int32_t>(length))
        return PLT_ERR_SHORT_READ;
    ctx.auiSectionSize[section] += length;
    ctx.uiFileSize += length;
    return 0;
}

uint32_t MoveToFile(CFG_CMF_INFO_CTX &ctx, CFG_CMF_INFO_REC &rec)
{
    char folder[256];
    if (uint32_t ret = CMF_GetTimestampDir(folder, sizeof(folder)))
        return ret;
    snprintf(ctx.szFile, sizeof(ctx.szFile), "%.240s/debug.txt", folder);
    int32_t file = CMF_FOpen(ctx.szFile, OPEN_EMPTY, nullptr, MODE);
    if (file < 0)
        return PLT_ERR_NO_FILE;
    ctx.uiFile = file;
    ctx.uiDone = 0;
    uint32_t ret = AppendFile(ctx, HEADING, rec.szHeading, strlen(rec.szHeading));
    ret = ret ? ret : AppendFile(ctx, BODY, rec.szBody, strlen(rec.szBody));
    ret = ret ? ret : AppendFile(ctx, CLOSING, rec.szClosing, strlen(rec.szClosing));
    rec.szHeading[0] = rec.szBody[0] = rec.szClosing[0] = '\0';
    return ret;
}

bool Append(char *area, size_t size, const std::string &text)
{
    size_t used = strnlen(area, size);
    if (used + text.size() >= size)
        return false;
    memcpy(area + used, text.c_str(), text.size() + 1);
    return true;
}

// Text that follows a closing banner pushes the banner into the body.
bool ClosingIntoBody(CFG_CMF_INFO_REC &rec)
{
    if (!Append(rec.szBody, sizeof(rec.szBody), rec.szClosing))
        return false;
    rec.szClosing[0] = '\0';
    return true;
}

bool AppendRecord(CFG_CMF_INFO_REC &rec, uint32_t phase, const std::string &text)
{
    if (phase == 2)
        return Append(rec.szClosing, sizeof(rec.szClosing), text);
    if (rec.szClosing[0] && !ClosingIntoBody(rec))
        return false;
    if (phase == 0 && !rec.szBody[0])
        return Append(rec.szHeading, sizeof(rec.szHeading), text);
    return Append(rec.szBody, sizeof(rec.szBody), text);
}

} // namespace

uint32_t APPCFG_DBG_DebugInfoWrite(uint32_t uiPhase, void *pOutput, const char *szFormat, ...)
{
    if (!pOutput || !szFormat)
        return PLT_ERR_NULL;
    va_list args;
    va_start(args, szFormat);
    std::string text = FormatPrintf(szFormat, args);
    va_end(args);

    auto &ctx = *static_cast<CFG_CMF_INFO_CTX *>(pOutput);
    if (!ctx.pstRsp)
        if (uint32_t ret = CreateResponse(ctx))
            return ret;
    if (ctx.uiFile == FILE_CLOSED) {
        CFG_CMF_INFO_REC *rec = RecordIn(ctx);
        if (!rec)
            return PLT_ERR_DAMAGED;
        if (AppendRecord(*rec, uiPhase, text))
            return 0;
        if (uint32_t ret = MoveToFile(ctx, *rec))
            return ret;
    }
    // The sections follow each other in the file, so text after the closing belongs to it.
    bool closing = uiPhase == 2 || ctx.auiSectionSize[CLOSING] != 0;
    return AppendFile(ctx, closing ? CLOSING : BODY, text.data(), text.size());
}
