/*
 * Turns the text files of a data model into the files of a board's data folder, and signs files.
 * PLT_MakeBoardData works out the folder of the open board and leaves the rest to
 * PLT_MakeBoardDataIn. That has the model made first, then takes the specification and policy
 * databases out of the base_config.dat in the folder, and signs paf.dat last. The steps are linked
 * only by the files in the folder, so their order is fixed, and the first failure ends the run
 * with its code.
 */
#include "platform/database/cfgdb/board_data.h"

#include <openssl/evp.h>
#include <openssl/pem.h>
#include <sys/stat.h>

#include <memory>
#include <string>

#include "platform/database/database.h"
#include "platform/database/file.h"
#include "platform/model/model.h"
#include "platform/system/internal.h"

using namespace database;

namespace
{

// ---- Signatures -------------------------------------------------------------------------

using Key = std::unique_ptr<EVP_PKEY, decltype([](EVP_PKEY *key) { EVP_PKEY_free(key); })>;
using Digest = std::unique_ptr<EVP_MD_CTX, decltype([](EVP_MD_CTX *digest) { EVP_MD_CTX_free(digest); })>;
using Memory = std::unique_ptr<BIO, decltype([](BIO *memory) { BIO_free(memory); })>;

// Commit is reached only after a complete write, so a failed write is never committed.
uint32_t WriteWhole(const std::string &path, const std::string &bytes, uint32_t mode = 0644)
{
    plt::Replacement file(path, mode);
    uint32_t ret = file.Write(bytes.data(), bytes.size());
    return ret ? ret : file.Commit(true);
}

// The text belongs to the memory BIO, so it is copied into the result before the BIO is freed.
// When OpenSSL fails the length is 0 and the result is an empty string.
std::string PemOf(EVP_PKEY *key, bool secret)
{
    Memory memory(BIO_new(BIO_s_mem()));
    char *text = nullptr;
    bool good = memory && (secret ? PEM_write_bio_PrivateKey(memory.get(), key, nullptr, nullptr, 0, nullptr, nullptr)
                                  : PEM_write_bio_PUBKEY(memory.get(), key)) == 1;
    long length = good ? BIO_get_mem_data(memory.get(), &text) : 0;
    return {text, static_cast<size_t>(length)};
}

// Gives the key from the file, or a new Ed25519 key when there is no file name or nothing could be
// read. A file that can be read but holds no private key is PLT_ERR_ARGUMENT and is not replaced.
// The code is set on every path, so callers may pass an uninitialised one.
Key ReadKey(const char *file, uint32_t &ret)
{
    std::string path = file ? plt::RealPath(file) : "", pem;
    if (!path.empty() && plt::ReadAll(path, pem)) {
        Memory memory(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
        Key key(memory ? PEM_read_bio_PrivateKey(memory.get(), nullptr, nullptr, nullptr) : nullptr);
        ret = key ? 0 : PLT_ERR_ARGUMENT;
        return key;
    }
    Key key(EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519"));
    // Only a key with a file name is stored, readable for its owner alone. If storing fails the
    // key is still returned, so callers must look at the code and not at the key.
    ret = !key ? PLT_ERR_MEMORY : file ? WriteWhole(path, PemOf(key.get(), true), 0600) : 0;
    return key;
}

uint32_t Sign(const std::string &path, EVP_PKEY *key)
{
    // The buffer has the largest size that the key can need, which is 64 bytes for Ed25519.
    // EVP_DigestSign takes that size in length and puts the real one there, to which the signature
    // is cut before it is written.
    std::string data, signature(EVP_PKEY_get_size(key), '\0');
    size_t length = signature.size();
    if (!plt::ReadAll(path, data))
        return plt::CodeOf(errno);
    Digest digest(EVP_MD_CTX_new());
    auto bytes = [](std::string &text) { return reinterpret_cast<unsigned char *>(text.data()); };
    // No digest is named, because Ed25519 hashes the message itself. It also needs the whole
    // message in one call, which is why the file is read completely instead of being fed in
    // pieces.
    if (!digest || EVP_DigestSignInit(digest.get(), nullptr, nullptr, nullptr, key) != 1 ||
        EVP_DigestSign(digest.get(), bytes(signature), &length, bytes(data), data.size()) != 1)
        return PLT_ERR_ARGUMENT;
    signature.resize(length);
    return WriteWhole(path + ".sig", signature);
}

// ---- Databases that come from the base configuration ------------------------------------

constexpr uint16_t SPECIFICATION_TABLE = 1283, POLICY_TABLES[] = {15475, 15476};

// The table without what only a running database has: the words in front that say which
// fields are set, and the index at the end.
uint32_t AddPlain(const Table &from, Content &to)
{
    const std::vector<Field> &fields = from.layout->fields;
    std::vector<CMF_DB_FIELDDEF> plain;
    // Leaves out the first and the last field: of six fields, numbers 1 to 4 are taken. Writing i
    // + 1 on the left keeps the unsigned size from wrapping when there are no fields.
    for (size_t i = 1; i + 1 < fields.size(); ++i) {
        CMF_DB_FIELDDEF &field = plain.emplace_back();
        memcpy(field.acName, fields[i].acName, sizeof field.acName);
        field.uiDefault = fields[i].uiDefault;
        field.uiType = fields[i].ucType;
        field.uiSize = fields[i].usDefLen;
    }
    CMF_DB_INDEXDEF key{"key", 2, 1, 1, {0}};
    // The definition points into plain and key, so it is filled only after the last field is
    // added; growing the vector would move its data.
    CMF_DB_TBLDEF def{{}, 0, 0, 0, static_cast<uint32_t>(plain.size()), 1, plain.data(), &key, 0};
    from.layout->name.copy(def.acName, sizeof def.acName - 1);
    Table &table = to.tables[from.id];
    table.id = from.id;
    if (uint32_t ret = Layout::Make(def, table.layout))
        return ret;
    View view;
    view.table = &table;
    // A row is copied as one piece. It starts at the offset of field 1, which drops the words in
    // front, and has the length of the new layout, which drops the index behind. This holds only
    // while the plain fields keep the order and sizes of the original.
    for (Tree<Row>::Cursor at(from.rows.byKey); at.Get(); at.Next())
        if (uint32_t ret = view.Insert(at.Get()->Get().subspan(fields[1].offset, table.layout->length)))
            return ret;
    return 0;
}

// The specification database says its version in the fixed description, behind four
// characters of its own; it must be the master's.
void DescribeSpecification(const Content &base, Content &specification)
{
    constexpr size_t VERSION = 16, TEXT = 4, MARK = 4;
    auto text = reinterpret_cast<const char *>(&base.description[VERSION]);
    // The version starts at byte 16 of the base description and may fill it without a terminator,
    // hence strnlen. For example, "V1" there becomes "SPC V1" in bytes 4 to 9 of the
    // specification's fixed description. The copy stops before the last byte of that.
    std::string version = "SPC " + std::string(text, strnlen(text, base.description.size() - VERSION));
    static_assert(sizeof "SPC " - 1 == MARK);
    version.copy(reinterpret_cast<char *>(&specification.fixedDescription[TEXT]), FIXED_DESCRIPTION - TEXT - 1);
}

uint32_t MakeOthers(const std::string &folder)
{
    Content base, specification, policies;
    if (uint32_t ret = LoadFile((folder + "/base_config.dat").c_str(), false, base))
        return ret;
    // The specification table is taken over as it is, while the policy tables lose their running
    // fields. A table that the base configuration lacks is just absent from the result, without an
    // error.
    for (const auto &[id, table] : base.tables) {
        if (id == SPECIFICATION_TABLE)
            specification.tables[id] = table;
        else if (std::find(std::begin(POLICY_TABLES), std::end(POLICY_TABLES), id) != std::end(POLICY_TABLES))
            if (uint32_t ret = AddPlain(table, policies))
                return ret;
    }
    DescribeSpecification(base, specification);
    uint32_t ret = WriteFile(specification, folder + "/paf.dat");
    return ret ? ret : WriteFile(policies, folder + "/com_cb_cfg.dat");
}

} // namespace

uint32_t PLT_SignFile(const char *szFile, const char *szKeyFile, const char *szPublicKeyFile)
{
    if (!szFile)
        return PLT_ERR_NULL;
    uint32_t ret;
    Key key = ReadKey(szKeyFile, ret);
    if (!ret)
        ret = Sign(plt::RealPath(szFile), key.get());
    // The public key is written only after signing succeeded. When szKeyFile is null the private
    // key is gone after this call, so this is the last chance to keep the matching public key.
    if (!ret && szPublicKeyFile)
        ret = WriteWhole(plt::RealPath(szPublicKeyFile), PemOf(key.get(), false));
    return ret;
}

uint32_t PLT_MakeBoardData(const char *const *ppcModels, uint32_t uiNum, const char *szKeyFile)
{
    char root[256];
    if (uint32_t ret = QEB_GetCommonRootPath(root, sizeof root))
        return ret;
    return PLT_MakeBoardDataIn((std::string(root) + "/data").c_str(), ppcModels, uiNum, szKeyFile);
}

uint32_t PLT_MakeBoardDataIn(const char *szFolder, const char *const *ppcModels, uint32_t uiNum, const char *szKeyFile)
{
    const std::string folder = szFolder;
    if (uint32_t ret = PLT_DmMakeModel(ppcModels, uiNum, folder.c_str()))
        return ret;
    // Running out of memory in MakeOthers becomes a code here, because an exception must not reach
    // callers of this C interface.
    try {
        if (uint32_t ret = MakeOthers(folder))
            return ret;
    } catch (const std::bad_alloc &) {
        return PLT_ERR_MEMORY;
    }
    return PLT_SignFile((folder + "/paf.dat").c_str(), szKeyFile, (folder + "/paf.pub").c_str());
}
