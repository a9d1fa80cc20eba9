// Product adaptation files: a specification database with a signature beside it, or both in
// an archive. The signature is a detached Ed25519 one over the database file.
#include <openssl/evp.h>
#include <openssl/pem.h>

#include <filesystem>
#include <memory>
#include <string>

#include "platform/database/database.h"
#include "platform/log/log.h"
#include "platform/system/internal.h"

namespace
{

constexpr char DATABASE[] = "paf.dat", PUBLIC_KEY[] = "data/paf.pub";

// Makes a deleter out of one of OpenSSL's free functions. The function is part of the type, so the
// pointers below carry no extra data and release their objects on every way out.
template <auto Free> struct Freed {
    template <class T> void operator()(T *item) const { Free(item); }
};
using Key = std::unique_ptr<EVP_PKEY, Freed<EVP_PKEY_free>>;
using Digest = std::unique_ptr<EVP_MD_CTX, Freed<EVP_MD_CTX_free>>;
using Input = std::unique_ptr<BIO, Freed<BIO_free>>;

std::string KeyFile()
{
    char root[plt::PATH_ROOM];
    if (QEB_GetCommonRootPath(root, sizeof root))
        return {};
    std::string path = root;
    // The root may come with or without a slash at its end; either way exactly one stands before
    // the rest.
    return path + (path.ends_with('/') ? "" : "/") + PUBLIC_KEY;
}

uint32_t Check(const std::string &file)
{
    std::string data, signature, pem;
    // The reads stop at the first that fails, so errno still belongs to that one when it is turned
    // into a code.
    if (!plt::ReadAll(plt::RealPath(file.c_str()), data) ||
        !plt::ReadAll(plt::RealPath((file + plt::SIGNATURE_END).c_str()), signature) ||
        !plt::ReadAll(plt::RealPath(KeyFile().c_str()), pem))
        return plt::CodeOf(errno);
    // The BIO reads straight from `pem` and makes no copy. The string must live at least as long,
    // which its earlier declaration ensures.
    Input input(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
    Key key(input ? PEM_read_bio_PUBKEY(input.get(), nullptr, nullptr, nullptr) : nullptr);
    Digest digest(EVP_MD_CTX_new());
    // No digest is named because Ed25519 does its own hashing. For the same reason the data must
    // be handed over in one piece below; OpenSSL has no stepwise checking for it.
    if (!key || !digest || EVP_DigestVerifyInit(digest.get(), nullptr, nullptr, nullptr, key.get()) != 1)
        return PLT_ERR_ARGUMENT;
    auto bytes = [](const std::string &text) { return reinterpret_cast<const unsigned char *>(text.data()); };
    // The call gives 1 for a match, 0 or a negative number otherwise. Comparing with 1 keeps an
    // error inside it, such as over a signature of the wrong length, from passing as a match.
    bool good = EVP_DigestVerify(digest.get(), bytes(signature), signature.size(), bytes(data), data.size()) == 1;
    return good ? 0 : PLT_DB_WRONG_SIGNATURE;
}

} // namespace

uint32_t MIM_PAF_GetCorrectPafFilePath(const char *pcPaf, char *pcDbFile, char *pcTmpDir)
{
    if (!pcPaf || !pcDbFile || !pcTmpDir)
        return PLT_ERR_NULL;
    // Cleared before anything can fail, so the caller can hand it to MIM_PAF_DeleteTmpPafDir in
    // every case; an empty name there means nothing to delete.
    pcTmpDir[0] = '\0';
    if (!CMF_IsZipFile(pcPaf))
        return plt::Give(pcPaf, pcDbFile, plt::PATH_ROOM);
    char folder[plt::PATH_ROOM];
    if (uint32_t ret = CMF_GetUnZipTmpDir(folder, sizeof folder))
        return ret;
    // A partly unpacked folder is deleted here because the caller has not been told its name yet.
    if (uint32_t ret = KEL_Unzip(pcPaf, folder, 0)) {
        CMF_DeleteDir(folder);
        return ret;
    }
    std::string file = std::string(folder) + (std::string_view(folder).ends_with('/') ? "" : "/") + DATABASE;
    uint32_t ret = plt::Give(file, pcDbFile, plt::PATH_ROOM);
    // On success with an archive the folder is the caller's to delete, once the database in it is
    // no longer needed. Both output buffers must have PATH_ROOM bytes.
    return ret ? ret : plt::Give(folder, pcTmpDir, plt::PATH_ROOM);
}

uint32_t MIM_PAF_VerifyCodeSignature(const char *pcDbFile, uint32_t)
{
    return pcDbFile ? Check(pcDbFile) : PLT_ERR_NULL;
}

uint32_t MIM_PAF_DigitalSignatureCheck(const char *, const char *pcDbFile, const char *, uint32_t uiKind,
                                       char *pcSigFile)
{
    if (!pcDbFile || !pcSigFile)
        return PLT_ERR_NULL;
    // The path of the signature is given out before the check, so the caller can still name the
    // file when the check fails.
    uint32_t ret = plt::Give(std::string(pcDbFile) + plt::SIGNATURE_END, pcSigFile, plt::PATH_ROOM);
    return ret ? ret : MIM_PAF_VerifyCodeSignature(pcDbFile, uiKind);
}

// Deletes nothing but folders below the board's temporary one, whatever it is given.
uint32_t MIM_PAF_DeleteTmpPafDir(const char *pcTmpDir)
{
    char temporary[plt::PATH_ROOM];
    if (!pcTmpDir || !*pcTmpDir)
        return 0;
    if (uint32_t ret = CMF_GetTmpDirByBoard(temporary, sizeof temporary))
        return ret;
    namespace fs = std::filesystem;
    // A path with a slash at its end would keep an empty last name after normalizing. Taking the
    // parent drops it, so both spellings of a folder compare as equal.
    auto real = [](const char *path) {
        fs::path normal = fs::path(plt::RealPath(path)).lexically_normal();
        return normal.has_filename() ? normal : normal.parent_path();
    };
    // Seen from /t, the folder /t/a is "a" and is accepted. /t itself is "." and /x is "../x", and
    // both are refused, as is an empty result, which means no relative path exists. After
    // normalizing, the first part alone tells these cases apart.
    fs::path inside = real(pcTmpDir).lexically_relative(real(temporary));
    if (inside.empty() || *inside.begin() == ".." || *inside.begin() == ".")
        return PLT_ERR_ARGUMENT;
    return CMF_DeleteDir(pcTmpDir);
}

void MIM_PAF_DiagLog(uint32_t uiCid, const void *, const char *pcDbFile, const char *pcSigFile, uint32_t uiResult)
{
    SSP_DiagLog(uiCid, 0, "PAF check: database %s, signature %s, result 0x%08x", pcDbFile ? pcDbFile : "-",
                pcSigFile ? pcSigFile : "-", uiResult);
}

uint32_t MIM_LCS_SetPafStarupPath(const char *pcPath)
{
    static char path[plt::PATH_ROOM]; // for whoever looks at the process
    return pcPath ? plt::Give(pcPath, path, sizeof path) : PLT_ERR_NULL;
}
