// Who generates and who consumes dynamic data.
//
// Four registries in the local data: the status of every generator and of every consumer, by
// component; and which classes each of them generated or subscribed to, by component and class.
#pragma once
#include "cfg.h"

inline constexpr uint8_t RDM_COMP_OK = 0; // the partner is there; any other value: it is not
inline constexpr uint8_t RDM_COMP_NOK = 1;

enum RDM_HELLO_STATUS : uint8_t {
    RDM_HELLO_NOK = 0, // no hello since the generator came
    RDM_HELLO_OK = 1,
    RDM_HELLO_DELETING = 2, // its records are being withdrawn
    RDM_HELLO_NO_NODE = 3,  // only to look up a generator that is not registered
};
enum RDM_GET_STATUS : uint8_t {
    RDM_GET_NOK = 0,     // subscribed; it has not asked for the present records yet
    RDM_GET_OK = 1,      // gets every change
    RDM_GET_NO_NODE = 2, // only to look up a consumer that is not registered
};

// Nodes. Callers fill the part behind the tree's node in a template and pass that.
struct RDM_GEN_STATUS {
    KEL_AVL3_NODE stNode;
    uint32_t CompId;
    uint8_t CompStatus;
    uint8_t HelloStatus;
    uint8_t DelStatus; // 1: the partner was removed while its records were being withdrawn
};
struct RDM_CUM_STATUS {
    KEL_AVL3_NODE stNode;
    uint32_t CompId;
    uint8_t CompStatus;
    uint8_t FirGetStatus;
};
struct RDM_GEN_DATA {
    KEL_AVL3_NODE stNode;
    uint32_t CompId;
    uint32_t ClassId;
};
struct RDM_CUM_DATA {
    KEL_AVL3_NODE stNode;
    uint32_t CompId;
    uint32_t ClassId;
};
struct RDM_REGISTRY {
    KEL_AVL3_TREE stTree;
    KEL_AVL3_INFO stInfo;
};

// A consumer's request. Who hands one on has made sure that its classes lie within the message.
struct __attribute__((packed)) RDM_CUM_REQUEST {
    uint32_t opCode; // RDM_CUM_OPERATION
    uint32_t hCompId;
    uint16_t classNum;
    uint16_t usRes;
    uint32_t auiClassId[];
};
static_assert(sizeof(RDM_CUM_REQUEST) == 12);

// One row of a table that finds a handler by a partner's two statuses. The tables have no end
// row: their length goes with them.
template <class Handler> struct __attribute__((packed)) RDM_STATUS_ROW {
    uint32_t uiHaStatus;
    uint32_t uiStatus; // RDM_HELLO_STATUS or RDM_GET_STATUS
    Handler pfn;
};

extern "C" {

typedef uint32_t RDM_HELLO_FN(uint32_t uiGenerator, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);
typedef uint32_t RDM_GENERATE_FN(DMS_MSG *pstReq, CMF_MOTREE *pstTree, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
typedef uint32_t RDM_CONSUMER_FN(const RDM_CUM_REQUEST *pstAtom, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);
typedef RDM_STATUS_ROW<RDM_HELLO_FN *> RDM_HELLO_ROW;
typedef RDM_STATUS_ROW<RDM_GENERATE_FN *> RDM_GENERATE_ROW;
typedef RDM_STATUS_ROW<RDM_CONSUMER_FN *> RDM_CONSUMER_ROW;
static_assert(sizeof(RDM_HELLO_ROW) == 16);

// The handler of the first row that fits, or null.
RDM_HELLO_FN *RDM_GetGenHelloFunc(const RDM_HELLO_ROW *pstRows, uint32_t uiNum, uint32_t uiHaStatus, uint32_t uiStatus,
                                  CFG_LOCAL_DATA *pstLocal);
RDM_GENERATE_FN *RDM_GetGenGenerateFunc(const RDM_GENERATE_ROW *pstRows, uint32_t uiNum, uint32_t uiHaStatus,
                                        uint32_t uiStatus, CFG_LOCAL_DATA *pstLocal);
RDM_CONSUMER_FN *RDM_GetCumSubscribeFunc(const RDM_CONSUMER_ROW *pstRows, uint32_t uiNum, uint32_t uiHaStatus,
                                         uint32_t uiStatus, CFG_LOCAL_DATA *pstLocal);
RDM_CONSUMER_FN *RDM_GetCumRequestFunc(const RDM_CONSUMER_ROW *pstRows, uint32_t uiNum, uint32_t uiHaStatus,
                                       uint32_t uiStatus, CFG_LOCAL_DATA *pstLocal);

// Orders of the registries: by one number, and by two.
int32_t RDM_CompareUint32(const void *pvKeyA, const void *pvKeyB);
int32_t RDM_CompareTwoUint32(const void *pvKeyA, const void *pvKeyB);

void RDM_InitGenStatusTree(CFG_LOCAL_DATA *pstLocal);
void RDM_InitCumStatusTree(CFG_LOCAL_DATA *pstLocal);
void RDM_InitGenDataTree(CFG_LOCAL_DATA *pstLocal);
void RDM_InitCumDataTree(CFG_LOCAL_DATA *pstLocal);
void RDM_UnInitGenStatusTree(CFG_LOCAL_DATA *pstLocal); // free every node
void RDM_UnInitCumStatusTree(CFG_LOCAL_DATA *pstLocal);
void RDM_UnInitGenDataTree(CFG_LOCAL_DATA *pstLocal);
void RDM_UnInitCumDataTree(CFG_LOCAL_DATA *pstLocal);

// The template is copied. A second node with the same key is refused.
uint32_t RDM_InsertGenStatusNode(const RDM_GEN_STATUS *pstNode, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_InsertCumStatusNode(const RDM_CUM_STATUS *pstNode, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_InsertGenDataNode(const RDM_GEN_DATA *pstNode, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_InsertCumDataNode(const RDM_CUM_DATA *pstNode, CFG_LOCAL_DATA *pstLocal);

// Deleting what is not there succeeds.
uint32_t RDM_DeleteGenStatusNode(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_DeleteCumStatusNode(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_DeleteCumDataNode(const RDM_CUM_DATA *pstNode, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_DeleteGenDataNodeByComp(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_DeleteCumDataNodeByComp(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal);

// The registry's own node, to be changed in place; null: not registered.
RDM_GEN_STATUS *RDM_FindGenStatusNode(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal);
RDM_CUM_STATUS *RDM_FindCumStatusNode(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal);
RDM_GEN_DATA *RDM_FindGenDataNode(const RDM_GEN_DATA *pstNode, CFG_LOCAL_DATA *pstLocal);
RDM_CUM_DATA *RDM_FindCumDataNode(const RDM_CUM_DATA *pstNode, CFG_LOCAL_DATA *pstLocal);

// Lists, which the caller frees. None found: success, number 0 and a null list. "Ok" consumers
// are there and have got the records that were present when they subscribed.
uint32_t RDM_FindAllOkCumsByClass(uint32_t uiClassId, uint16_t *pusNum, uint32_t **ppuiCompId,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_FindAllClassByCum(uint32_t uiCompId, uint16_t *pusNum, uint32_t **ppuiClassId, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_FindAllClassByGen(uint32_t uiCompId, uint16_t *pusNum, uint32_t **ppuiClassId, CFG_LOCAL_DATA *pstLocal);

// Whether the framework tells us when this partner comes and goes.
uint32_t RDM_SubscribeCompStatus(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal);

// For other components: the distribution itself forgets a generator whole, serves only "ok"
// consumers, and goes on watching a partner that has left.
uint32_t RDM_DeleteGenDataNode(const RDM_GEN_DATA *pstNode, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_FindAllCumsByClass(uint32_t uiClassId, uint16_t *pusNum, uint32_t **ppuiCompId, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_UnSubscribeCompStatus(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The framework reports one that the component knows already; any other has to be watched.
bool IsKnownPartner(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal);
uint32_t WatchPartner(uint32_t uiCompId, CFG_LOCAL_DATA *pstLocal);
