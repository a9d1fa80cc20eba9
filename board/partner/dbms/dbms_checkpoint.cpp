/*
 * Turns the running configuration into packed checkpoint text and remembers which snapshot each
 * stored file was made of. Write, WriteCopy and Tell first go through Follow, which brings the
 * kept text of the virtual system up to date and takes a new snapshot; then they store the text
 * packed or hand it out whole. Once a file is stored, its snapshot is noted with the checksum,
 * where Find and FindCopy look for it. Texts and notes belong to one model version and are dropped
 * together when that changes.
 */
#include "board/partner/dbms/dbms_checkpoint.h"

#include <algorithm>

#include "board/language/configuration_file.h"
#include "board/language/packed_text.h"
#include "checkpoint/commit_checkpoint.h"
#include "commit/trial/testrun.h"
#include "platform/helpers/checkpoint_folder.h"
#include "platform/system/protected_file.h"

namespace board
{
namespace
{

uint32_t Store(uint32_t vs, const std::string &name, const std::string &bytes)
{
    char path[256] = "", folder[256] = "";
    auto *pathOf = name == CFG_TESTRUN_CKP_FILE ? CFG_GetMngCkpFileRelPath : CFG_GetCkpFileRelPath;
    // Each step runs only while the result is 0, so the first failure is the one that the caller
    // gets.
    uint32_t result = pathOf(vs, name.c_str(), path, nullptr);
    if (!result)
        result = CMF_GetDirPathFromFullPath(path, folder);
    if (!result)
        result = KEL_CreateDir(folder);
    if (!result) // one is there when it is a trial's, or when a power cut has left it and the start has protected it
        result = KEL_VFS_IsFileExist(path) ? PLT_WriteOver(bytes, path)
                                           : PLT_WriteNewFile(path, bytes.data(), static_cast<uint32_t>(bytes.size()));
    return result == PLT_ERR_DISK_FULL ? CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE : result;
}

std::string NextName(const char *kind)
{
    // Both kinds share the counter: a base made first and a snapshot after it become base1 and
    // snap2.
    static uint32_t number;
    return kind + std::to_string(++number);
}

} // namespace

// Members are set in the order of their declaration, so db has its default before the call for
// result fills it. With result declared first, the default would overwrite the number.
Snapshot::Snapshot(uint32_t of) : name(NextName("snap")), result(PLT_StoreSnapshot(of, name.c_str(), &db)) {}

Snapshot::~Snapshot()
{
    // After a failed store there is nothing of ours to drop.
    if (!result)
        CMF_TPC_DropDB(name.c_str(), 1);
}

class CheckpointWriter::Text
{
public:
    // After a failure the text is of no use.
    uint32_t Follow(const Configuration &running)
    {
        if (base.Result())
            return base.Result();
        auto set = [&](std::string place, std::string lines) { packed.Set(std::move(place), std::move(lines)); };
        const bool follows = snapshot && WriteChangedObjects(base.Get(), snapshot->Db(), running, set);
        // True only if there was a snapshot to compare with and the changes could not be followed.
        // The first text of a virtual system is written whole too, but does not count.
        hasMuchChanged = snapshot && !follows;
        if (!follows) {
            // The attempt to follow may have set some places already; they must not mix with the
            // full text.
            packed.Clear();
            set("", VersionLines());
            if (uint32_t result = WriteObjects(base.Get(), running, set))
                return result;
        }
        // Replaces only this reference. The older snapshot lives on as long as a written
        // checkpoint or a copy still shares it.
        snapshot = std::make_shared<const Snapshot>(running.db);
        return snapshot->Result();
    }
    PackedText::Archive Pack(const std::string &name) { return packed.Pack(name); }
    std::string Whole() const { return packed.Whole(); }
    bool HasMuchChanged() const { return hasMuchChanged; }
    const std::shared_ptr<const Snapshot> &Source() const { return snapshot; }

private:
    BaseConfiguration base{NextName("base").c_str()};
    std::shared_ptr<const Snapshot> snapshot;
    bool hasMuchChanged = false;
    PackedText packed;
};

CheckpointWriter::CheckpointWriter() = default;
CheckpointWriter::~CheckpointWriter() = default;

CheckpointWriter::Text *CheckpointWriter::Follow(const Configuration &running, uint32_t &result)
{
    // Nobody tells this partner that a virtual system is gone, or that the model was patched.
    std::erase_if(texts, [](const auto &text) { return DetachedOrFirst(text.first) != text.first; });
    if (const std::string head = VersionLines(); head != version) {
        texts.clear();
        written.clear();
        copies.clear();
        version = head;
    }
    std::unique_ptr<Text> &text = texts[running.vs];
    if (!text)
        text = std::make_unique<Text>();
    result = text->Follow(running);
    // A text that failed may be half changed, so it goes, and the next call starts with a full
    // one.
    if (result)
        texts.erase(running.vs);
    else if (text->HasMuchChanged()) { // earlier ones would hold on to all that was replaced
        written.clear();
        copies.clear();
    }
    return result ? nullptr : text.get();
}

CFG_CKP_SAVE_RESULT CheckpointWriter::Write(const Configuration &running, const std::string &name)
{
    uint32_t result = CFG_OK;
    Text *text = Follow(running, result);
    if (!text)
        return {result, 0};
    const PackedText::Archive archive = text->Pack(name);
    if (archive.bytes.empty())
        return {CFG_ERR_MALLOC_FAILED, 0};
    result = Store(running.vs, name, archive.bytes);
    if (result)
        return {result, archive.checksum};
    // Makes room first, so the list never exceeds CFG_CKP_MAX_NUM entries; the oldest gives way.
    if (written.size() == CFG_CKP_MAX_NUM)
        written.pop_front();
    written.push_back({running.vs, name, archive.checksum, text->Source()});
    return {CFG_OK, archive.checksum};
}

std::shared_ptr<const Snapshot> CheckpointWriter::Find(uint32_t vs, const std::string &path, uint32_t checksum) const
{
    // Without a slash rfind gives npos, and npos + 1 is 0, so the whole path is the name;
    // "a/b.cfg" gives "b.cfg".
    const std::string name = path.substr(path.rfind('/') + 1);
    // From the newest back, for a name may have been written more than once.
    const auto found = std::find_if(written.rbegin(), written.rend(), [&](const Written &one) {
        return one.vs == vs && one.name == name && one.checksum == checksum;
    });
    // The version is compared here as well, because the model may have changed since Follow last
    // ran.
    const bool isGood = found != written.rend() && version == VersionLines() && KEL_VFS_IsFileExist(path.c_str());
    return isGood ? found->snapshot : nullptr;
}

uint32_t CheckpointWriter::WriteCopy(const Configuration &running, const std::string &path)
{
    uint32_t result = CFG_OK;
    Text *text = Follow(running, result);
    if (!text)
        return result;
    const PackedText::Archive archive = text->Pack("running.cfg");
    result = archive.bytes.empty()
                 ? CFG_ERR_MALLOC_FAILED
                 : PLT_ReplaceFile(path.c_str(), archive.bytes.data(), static_cast<uint32_t>(archive.bytes.size()));
    if (result)
        return result;
    // Leaves the last copy and adds the new one: with A and B kept and B the last, writing C drops
    // A. It comes after the file is replaced, so a failure leaves both entries as they were.
    std::erase_if(copies, [&](const auto &copy) { return copy.first != lastCopy; });
    lastCopy = archive.checksum;
    copies[lastCopy] = text->Source();
    return CFG_OK;
}

Told CheckpointWriter::Tell(const Configuration &running)
{
    constexpr uint32_t FREE_INDEX = 0x60000000; // far from those that objects get when they are made or loaded
    uint32_t result = CFG_OK;
    const Text *text = Follow(running, result);
    return text ? Told{text->Whole(), text->Source(), FREE_INDEX} : Told{};
}

std::shared_ptr<const Snapshot> CheckpointWriter::FindCopy(const std::string &path) const
{
    // Goes by the checksum and not by the name, so it does not matter under which path the copy
    // lies.
    const auto found = copies.find(ChecksumOf(path));
    return found == copies.end() || version != VersionLines() ? nullptr : found->second;
}

} // namespace board
