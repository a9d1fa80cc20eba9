#include "board/partner/dbms/dbms_checkpoint.h"

#include <utility>

#include "board/language/configuration_file.h"
#include "board/language/packed_text.h"
#include "commit/trial/testrun.h"
#include "platform/helpers/checkpoint_folder.h"

namespace board
{
namespace
{

uint32_t Store(uint32_t vs, const std::string &name, const std::string &bytes)
{
    char path[256] = "", folder[256] = "";
    auto *pathOf = name == CFG_TESTRUN_CKP_FILE ? CFG_GetMngCkpFileRelPath : CFG_GetCkpFileRelPath;
    uint32_t result = pathOf(vs, name.c_str(), path, nullptr);
    if (!result)
        result = CMF_GetDirPathFromFullPath(path, folder);
    if (!result)
        result = KEL_CreateDir(folder);
    if (!result)
        result = PLT_ReplaceFile(path, bytes.data(), static_cast<uint32_t>(bytes.size()));
    return result == PLT_ERR_DISK_FULL ? CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE : result;
}

} // namespace

class CheckpointWriter::Text
{
public:
    explicit Text(uint32_t vs) : base(("ckpb" + std::to_string(vs)).c_str()), snapshotName("ckp" + std::to_string(vs))
    {
    }
    ~Text() { DropSnapshot(); }

    // After a failure the text is of no use.
    uint32_t Follow(const Configuration &running)
    {
        if (base.Result())
            return base.Result();
        auto set = [&](std::string place, std::string lines) { packed.Set(std::move(place), std::move(lines)); };
        const std::string head = VersionLines();
        if (snapshot == PLT_DB_NONE || head != version || !WriteChangedObjects(base.Get(), snapshot, running, set)) {
            packed.Clear();
            set("", version = head);
            if (uint32_t result = WriteObjects(base.Get(), running, set))
                return result;
        }
        DropSnapshot();
        return PLT_StoreSnapshot(running.db, snapshotName.c_str(), &snapshot);
    }
    PackedText::Archive Pack(const std::string &name) { return packed.Pack(name); }

private:
    void DropSnapshot()
    {
        if (std::exchange(snapshot, PLT_DB_NONE) != PLT_DB_NONE)
            CMF_TPC_DropDB(snapshotName.c_str(), 1);
    }

    BaseConfiguration base;
    const std::string snapshotName;
    uint32_t snapshot = PLT_DB_NONE;
    std::string version;
    PackedText packed;
};

CheckpointWriter::CheckpointWriter() = default;
CheckpointWriter::~CheckpointWriter() = default;

CFG_CKP_SAVE_RESULT CheckpointWriter::Write(const Configuration &running, const std::string &name)
{
    // Nobody tells this partner that a virtual system is gone.
    std::erase_if(texts, [](const auto &text) { return DetachedOrFirst(text.first) != text.first; });
    std::unique_ptr<Text> &text = texts[running.vs];
    if (!text)
        text = std::make_unique<Text>(running.vs);
    if (uint32_t result = text->Follow(running)) {
        texts.erase(running.vs);
        return {result, 0};
    }
    const PackedText::Archive archive = text->Pack(name);
    const uint32_t result = archive.bytes.empty() ? CFG_ERR_MALLOC_FAILED : Store(running.vs, name, archive.bytes);
    return {result, result ? 0 : archive.checksum};
}

} // namespace board
