/*
 * Turns numbers of message and block types into names, maps data types to the types they are
 * stored by, and prints a message as text. The names stand in two constant tables, sorted by
 * number and searched by halves. PLT_DumpMsg goes from the outside in: the head, the blocks as
 * bytes, the information items, and last the object tree if the message has one. The tree is read
 * into memory for the printing and deleted afterwards. No state is kept between calls.
 */
#include "platform/message/names.h"

#include <algorithm>
#include <arpa/inet.h>
#include <iterator>

#include "platform/message/block.h"
#include "platform/message/info_code.h"
#include "platform/message/object_tree.h"
#include "platform/message/view.h"
#include "platform/messaging/message_head.h"
#include "platform/result.h"

using namespace message;

namespace
{

// The name is a literal, so what Find returns lives as long as the program and is not to be freed.
struct Name {
    uint16_t number;
    const char *name;
};

// Both in the order of their numbers.
constexpr Name messageTypes[] = {
    {0, "MSG_CFGI_MID_RSP"},          {1, "MSG_CFGI_MID_ALTER"},
    {2, "MSG_CFGI_CANCEL"},           {3, "MSG_CFGI_EDIT_CONFIG"},
    {4, "MSG_CFGI_SET_CLI_VIEW"},     {5, "MSG_CFGI_QUERY"},
    {6, "MSG_CFGI_ACTION"},           {7, "MSG_CFGI_EDIT_SESSION"},
    {8, "MSG_CFGI_CREATE_SESSION"},   {9, "MSG_CFGI_DELETE_SESSION"},
    {10, "MSG_CFGI_LOCK_CONFIG"},     {11, "MSG_CFGI_UNLOCK_CONFIG"},
    {13, "MSG_CFGI_CREATE_TRANS"},    {14, "MSG_CFGI_DELETE_TRANS"},
    {15, "MSG_CFGI_UPDATE"},          {16, "MSG_CFGI_DISCARD"},
    {17, "MSG_CFGI_COMMIT"},          {18, "MSG_CFGI_PRE_COMMIT"},
    {20, "MSG_CFGI_PERSIST_APPDB"},   {22, "MSG_CFGI_SAVE"},
    {30, "MSG_CFGI_BUILDRUN"},        {32, "MSG_CFGI_PREVIEW"},
    {38, "MSG_CFGI_STATE"},           {41, "MSG_CFGI_DELETE_CHECKPOINT"},
    {42, "MSG_CFGI_DELETE_STARTUP"},  {44, "MSG_CFGI_SYN_DIFF"},
    {45, "MSG_CFGI_FULL_SYNC"},       {46, "MSG_CFGI_QUERY_STARTUP"},
    {49, "MSG_CFGI_GET_CFG_FILE"},    {50, "MSG_CFGI_REQUEST_APP_DATA"},
    {51, "MSG_CFGI_STOP_COMMIT"},     {52, "MSG_CFGI_BATCH_BAK_VERIFY"},
    {55, "MSG_CFGI_QUERY_SSN_EXIST"}, {56, "MSG_CFGI_LOCK_VS"},
    {57, "MSG_CFGI_LOCK_VS_COMMIT"},  {58, "MSG_CFGI_LOCK_VS_VERIFY"},
    {60, "MSG_CFGI_AUTO_EXEC"},       {61, "MSG_CFGI_BUILDRUN_RESTORE"},
    {62, "MSG_CFGI_MID_INPUT_DATA"},  {63, "MSG_CFGI_NOTIFY_INFO"},
    {64, "MSG_CFGI_DATA_READY"},      {65, "MSG_CFGI_QUERY_APP"},
    {67, "MSG_CFGI_GET_DIFF"},        {69, "MSG_CFGI_ISSU"},
    {70, "MSG_CFGI_VS_RESTORE"},      {71, "MSG_CFGI_LOC_VERIFY"},
    {72, "MSG_CFGI_GENERATOR_HELLO"}, {73, "MSG_CFGI_GENERATE_DATA"},
    {74, "MSG_CFGI_SMOOTH"},          {75, "MSG_CFGI_DISCARD_EDIT"},
    {77, "MSG_CFGI_REF_ACTION"},      {79, "MSG_CFGI_REF_QUERY"},
    {80, "MSG_CFGI_EDIT_NOTIFY"},     {82, "MSG_CFGI_CMF_LOCK"},
    {83, "MSG_CFGI_VALIDATE"},        {84, "MSG_CFGI_TEST"},
};

// A new entry belongs at the place of its number, not at the end; the assertion below stops the
// build otherwise.
constexpr Name blockTypes[] = {
    {0, "TLV_CFGI_CREATE"},
    {1, "TLV_CFGI_SET"},
    {2, "TLV_CFGI_DELETE"},
    {7, "TLV_CFGI_NOTHING"},
    {11, "TLV_CFGI_ACTION"},
    {15, "TLV_CFGI_DOMAIN"},
    {16, "TLV_CFGI_SESSION"},
    {17, "TLV_CFGI_LOCK_TYPE"},
    {18, "TLV_CFGI_LOCK_TIME"},
    {22, "TLV_CFGI_DISCARD"},
    {23, "TLV_CFGI_COMMIT"},
    {24, "TLV_CFGI_PRE_COMMIT"},
    {26, "TLV_CFGI_PERSIST_APPDB"},
    {28, "TLV_CFGI_DATA_READY"},
    {30, "TLV_CFGI_CFG_FILE"},
    {43, "TLV_CFGI_CANCEL"},
    {44, "TLV_CFGI_QUESTION"},
    {45, "TLV_CFGI_RESULT"},
    {52, "TLV_CFGI_DELETE_CHECKPOINT"},
    {56, "TLV_CFGI_END_OF_TEXT"},
    {61, "TLV_CFGI_SYN_CFGID_CONFIG_BEGIN"},
    {62, "TLV_CFGI_SYN_CFGID_CONFIG_END"},
    {64, "TLV_CFGI_STOP_COMMIT"},
    {65, "TLV_CFGI_BATCH_BAK_VERIFY"},
    {67, "TLV_CFGI_BATCH_LOCK_RETRY"},
    {83, "TLV_CFGI_DATA_READY_PATH"},
    {94, "TLV_CFGI_BUILDRUN_BEGIN"},
    {95, "TLV_CFGI_BUILDRUN_END"},
    {114, "TLV_CFGI_DEVICE_FILE"},
    {117, "TLV_CFGI_DESCRIPTION"},
    {118, "TLV_CFGI_FILE_NAME"},
    {119, "TLV_CFGI_FILE_RESULT"},
    {121, "TLV_CFGI_LABEL_FLAG"},
    {122, "TLV_CFGI_DIFF_TEXT"},
    {125, "TLV_CFGI_FLOW_ID"},
    {134, "TLV_CFGI_LABEL"},
    {137, "TLV_CFGI_RESTORE_OPTION"},
    {138, "TLV_CFGI_LOC_VERIFY"},
    {145, "TLV_CFGI_RAW"},
    {147, "TLV_CFGI_DATABASE_FILE"},
    {152, "TLV_CFGI_STARTUP_FILE"},
    {162, "TLV_CFGI_SAVE_FILE"},
    {175, "TLV_CFGI_OBJECT_TREE"},
    {178, "TLV_CFGI_NETCONF"},
    {179, "TLV_CFGI_PERSIST_TOKEN"},
    {180, "TLV_CFGI_PERSIST_ID"},
    {184, "TLV_CFGI_GENERATED_CANDIDATE"},
    {193, "TLV_CFGI_CMF_LOCK"},
    {194, "TLV_CFGI_CMF_UNLOCK"},
    {196, "TLV_CFGI_VALIDATE"},
    {197, "TLV_CFGI_AUTO_ID"},
    {198, "TLV_CFGI_STOP_COMMIT_ALL"},
    {204, "TLV_CFGI_AUTO_TEXT"},
    {205, "TLV_CFGI_CHANGE_TIME"},
    {210, "TLV_CFGI_NOT_SHOWN"},
};

// Looks at the number alone, so that Find can search with an entry that has no name.
constexpr bool Less(const Name &a, const Name &b)
{
    return a.number < b.number;
}
// Guards the order that the binary search in Find relies on. Two entries with the same number
// would still pass, and Find would then give the first of them.
static_assert(std::is_sorted(std::begin(messageTypes), std::end(messageTypes), Less));
static_assert(std::is_sorted(std::begin(blockTypes), std::end(blockTypes), Less));

template <size_t N> const char *Find(const Name (&names)[N], uint16_t number, const char *unknown)
{
    // Gives the first entry that is not below the number, which need not be a match. For message
    // type 12 it stops at 13, and the comparison after it turns that into the unknown name.
    const Name *found = std::lower_bound(std::begin(names), std::end(names), Name{number, nullptr}, Less);
    return found != std::end(names) && found->number == number ? found->name : unknown;
}

// Prints at most 64 bytes and marks a longer value with dots. It ends the line even for length 0,
// so callers print only what stands before the bytes.
void DumpBytes(FILE *file, const uint8_t *bytes, uint32_t length)
{
    constexpr uint32_t most = 64;
    for (uint32_t i = 0; i < std::min(length, most); i++)
        fprintf(file, " %02x", bytes[i]);
    fprintf(file, "%s\n", length > most ? " ..." : "");
}

// Prints the children of parent, or the top nodes for null, and calls itself for containers. The
// limit of 32 levels bounds the recursion, since the depth comes from the message; a container at
// the last level is printed without its content.
void DumpTree(FILE *file, const CMF_MOTREE *tree, const CMF_MONODE *parent, int depth)
{
    constexpr int deepest = 32;
    for (const CMF_MONODE *node = nullptr; depth < deepest && (node = PLT_MOTreeNext(tree, parent, node));) {
        uint16_t id;
        uint8_t kind;
        uint32_t value;
        const void *data;
        // What value means depends on the kind: the number itself for an integer, the length of
        // data for bytes.
        PLT_MOTreeNodeGet(node, &id, &kind, &value, &data);
        fprintf(file, "      %*s%u:", 2 * depth, "", id);
        if (kind == PLT_MO_INT)
            fprintf(file, " %u\n", value);
        else if (kind == PLT_MO_BYTES)
            DumpBytes(file, static_cast<const uint8_t *>(data), value);
        else
            fprintf(file, "\n"), DumpTree(file, tree, node, depth + 1);
    }
}

void DumpItems(FILE *file, const DMS_MSG *msg)
{
    // The handle is null behind the last item, which ends the loop. Each call counts from the
    // first item again, which is acceptable for a display.
    for (uint32_t i = 0; const CFGI_INFOCODE_ITEM *item = CMF_GetInfoCodeHandle(msg, i); i++) {
        fprintf(file, "  information code %u, %u parameters\n", CMF_GetInfoCodeID(item), item->ucParaNum);
        uint16_t type, length;
        const void *value;
        // Ends at the first parameter that cannot be read. For a damaged item fewer may therefore
        // follow than the line above announces, as that number comes straight from the item's
        // head.
        for (uint32_t n = 0; CMF_GetInfoCodeField(item, n, &type, &length, &value) == PLT_OK; n++) {
            fprintf(file, "    type %u:", type);
            DumpBytes(file, static_cast<const uint8_t *>(value), length);
        }
    }
}

} // namespace

const char *CMF_GetMsgTypeName(uint8_t ucMsgType)
{
    return Find(messageTypes, ucMsgType, "MSG_CFGI_UNKNOWN");
}

const char *CMF_GetMsgOpTypeName(uint16_t usOpType)
{
    return Find(blockTypes, usOpType, "TLV_CFGI_UNKNOWN");
}

// Whole numbers fall together by size: 1 and 2 become 2, 3 and 4 become 4, 5 to 8 become 6. For an
// unknown type the output is left as it was.
uint32_t CMF_GetBaseType(uint32_t uiDataType, uint32_t *puiBaseType)
{
    if (!puiBaseType)
        return PLT_ERR_NULL;
    switch (uiDataType) {
    case 1:
    case 2:
        *puiBaseType = 2;
        return PLT_OK;
    case 3:
    case 4:
        *puiBaseType = 4;
        return PLT_OK;
    case 5:
    case 6:
    case 7:
    case 8:
        *puiBaseType = 6;
        return PLT_OK;
    case 13:
    case 25:
    case 26:
    case 29:
    case 31:
    case 32:
        *puiBaseType = uiDataType;
        return PLT_OK;
    // Types built on others: dates and addresses are stored as they stand.
    case 17:
    case 21:
    case 22:
    case 277:
        *puiBaseType = uiDataType;
        return PLT_OK;
    default:
        return PLT_ERR_ARGUMENT;
    }
}

void PLT_DumpMsg(FILE *pFile, const DMS_MSG *pstMsg)
{
    if (!pFile || !pstMsg)
        return;
    messaging::MsgRoute route = messaging::RouteOf(pstMsg);
    // The line shows two lengths, the view's and in brackets the one from the route, so that a
    // difference between them is visible. The transaction number is big-endian in the message and
    // is turned round for display; the session is printed as it stands.
    View view(pstMsg);
    fprintf(pFile,
            "0x%08x -> 0x%08x interface %u.%u length %u (%u), type %u %s, transaction %u, session %u, phase %u, %u "
            "blocks\n",
            route.sender, route.receiver, route.intf, route.subIntf, view.Length(), route.length, view.Type(),
            view.IsCfgi() ? CMF_GetMsgTypeName(view.Type()) : "", ntohl(view.Get<uint32_t>(OffsetTransNo)),
            view.Get<uint16_t>(OffsetSession), view.PhaseOf(), view.BlockNum());
    // Blocks are shown by their place in the message, not by index. The names belong to the
    // configuration interface, so for the other one the number stands alone.
    for (Walk walk(view); walk; ++walk) {
        fprintf(pFile, "  %u: type %u %s, length %u:", walk.Place(), walk.Head().type,
                view.IsCfgi() ? CMF_GetMsgOpTypeName(walk.Head().type) : "", walk.Head().length);
        DumpBytes(pFile, walk.Value(), walk.Head().length);
    }
    DumpItems(pFile, pstMsg);
    CMF_MO_MSG_INFO info;
    // Most kinds of message need not carry a tree, so a failure here just ends the output.
    if (CMF_MOMsgInfo_ParseCfgBlock(pstMsg, &info) != PLT_OK)
        return;
    // A damaged tree is refused as a whole and prints nothing here; the start of its bytes has
    // already appeared among the blocks.
    if (CMF_MOTREE *tree = CMF_MOTree_Read(nullptr, info.pvData, info.uiLen)) {
        DumpTree(pFile, tree, nullptr, 0);
        CMF_MOTree_Delete(tree);
    }
}
