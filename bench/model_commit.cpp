// What the data model adds to a commit: result table, checkpoint, configuration point, merge.
// The time of one object must not depend on how many are configured. Each commit makes one
// small durable write; on a memory file system (TMPDIR=/dev/shm) what is left is our own work.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "platform/database/database.h"
#include "platform/depository/depository.h"
#include "platform/model/model.h"
#include "platform/model/record.h"
#include "platform/system/system.h"

namespace
{

// Must be the class number in the model text that the constructor writes, or the class is not
// found in Change.
constexpr uint32_t PORT = 0x07F01F01;
constexpr uint16_t SESSION = 40;

// A board with so many ports, and a session that changes some of them.
class Board
{
public:
    // Builds the board from nothing: a model text is made into files in the folder, and the master
    // and running databases are loaded from them. The results are gathered in `failed` and looked
    // at once, before the first transaction.
    explicit Board(uint32_t ports)
    {
        std::filesystem::create_directories(folder);
        PLT_BoardOpen(folder.c_str());
        std::string source = folder + "/port.model";
        std::ofstream(source)
            << "version 1 BENCH\nclass 0x07F01F01 port\n 1 name str:31 key name\n 2 mtu u32\n 3 descr str:80\n";
        const char *file = source.c_str();
        char name[64];
        uint32_t master = 0, failed = PLT_DmMakeModel(&file, 1, folder.c_str());
        failed |= PLT_StoreLoad((folder + "/master").c_str(), "mstdata", &master);
        failed |= CFG_SetMasterDBID(master, nullptr) | DEP_Init(nullptr) | PLT_ModelLoad(master);
        failed |= CFG_MakeNameForRDB(0, 0, name);
        failed |= PLT_StoreLoad((folder + "/base_config.dat").c_str(), name, &rdb);
        failed |= MIM_LIB_IdxRestoreFromDB(rdb, nullptr) | CMF_DBDiff_Init(0, 0, nullptr);
        DEP_VsCommCBInsert(0, 0, nullptr);
        DEP_SetCanSaveConfigPointFlag(1, nullptr);
        CFG_SESSION_CB session{};
        session.usSsnId = SESSION;
        session.uiRunningConfigDataID = rdb;
        // No candidate yet: Begin puts its identifier here.
        session.uiCandidateConfigDataID = session.uiSyncResDB = session.uiSyncTgtDB = 0xFFFFFFFF;
        failed |= DEP_InsertSession(&session);
        if (failed)
            abort();
        // The first transaction creates all ports with mtu 0, without a checkpoint and before
        // anything is timed.
        Begin();
        Change(ports, 0);
        Commit(false);
    }
    // The modules go first, then the databases they worked on, and the folder with the files last.
    ~Board()
    {
        CMF_DBDiff_Destroy(0);
        MIM_LIB_IdxDestruct();
        DEP_Destroy();
        PLT_ModelUnload();
        for (const char *name : {"mstdata", "rdb0"})
            CMF_TPC_DropDB(name, 1);
        std::filesystem::remove_all(folder);
    }
    // The new candidate's identifier is written straight into the session's block, where Change
    // looks it up. Begin must therefore come before Change.
    void Begin() { CMF_TPC_BeginCDB(rdb, &DEP_GetSessionCB(SESSION)->uiCandidateConfigDataID); }
    // Writes whole rows for port0 onwards into the candidate. Name and index depend only on the
    // position, so a later call meets the same rows: Change(1, 5) gives port0 the mtu 5 and leaves
    // its index at 1.
    void Change(uint32_t ports, uint32_t mtu)
    {
        const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(PORT);
        uint32_t cdb = DEP_GetSessionCB(SESSION)->uiCandidateConfigDataID;
        for (uint32_t i = 0; i < ports; ++i) {
            model::NewRow row(info);
            row.SetText(1, "port" + std::to_string(i));
            row.SetNumber(2, mtu);
            row.SetIndex(i + 1);
            // The change only points to the row's bytes, so the row has to live until it is
            // applied.
            PLT_CHANGE change{info.usTblId, 0, model::RowLength(info), nullptr, row.Bytes().data()};
            PLT_StoreApply(cdb, rdb, &change);
        }
    }
    // The order matters: the result table is built from the candidate before anything is merged,
    // the checkpoint is made from the session's data while the change is still pending, and
    // PLT_DmPersist comes after both. The table is cleared at the end, so that the next commit
    // does not find these entries.
    void Commit(bool checkpoint)
    {
        DEP_SESSION_PUBINFO info{};
        uint32_t changed = 0;
        PLT_DmBuildResult(SESSION);
        CMF_GetRsltTblRecNum(SESSION, &changed, nullptr);
        DEP_GetSessionPubInfo(SESSION, &info);
        if (checkpoint)
            CMF_GenerateCkpinfo(&info, ++flowId, nullptr);
        if (PLT_DmPersist(SESSION))
            abort();
        CMF_ClearCfgRsltSeqTab(SESSION, nullptr);
    }

private:
    // The process number keeps two runs at the same time out of each other's folder.
    std::string folder = std::filesystem::temp_directory_path() / ("bench" + std::to_string(getpid()));
    uint32_t rdb = 0, flowId = 0;
};

// Only Commit is timed; opening the candidate and editing it are not. The mtu starts at 1 and
// rises with each round, while the ports were made with 0, so each round has a real change to
// commit.
void Commit(benchmark::State &state)
{
    Board board(static_cast<uint32_t>(state.range(0)));
    uint32_t mtu = 0;
    for (auto _ : state) {
        state.PauseTiming();
        board.Begin();
        board.Change(static_cast<uint32_t>(state.range(1)), ++mtu);
        state.ResumeTiming();
        board.Commit(true);
    }
}
BENCHMARK(Commit)
    ->ArgNames({"configured", "changed"})
    ->Args({1000, 1})
    ->Args({100000, 1})
    ->Args({100000, 10000})
    ->Unit(benchmark::kMicrosecond);

} // namespace
