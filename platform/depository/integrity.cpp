// Integrity codes of configuration files: HMAC-SHA-256 with a key of the system.
//
// A text file ends with the line "!CfgFileHmac:" and 64 hexadecimal digits. The code covers all
// but the comments in front, which begin with "!" and tell when the file was saved. A database
// file has a place for the code in its head, and the code covers all behind the head.
#include <fcntl.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>
#include <openssl/sha.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <span>

#include "platform/depository/files.h"
#include "platform/depository/integrity_key.h"
#include "platform/depository/store.h"
#include "platform/log/log.h"
#include "platform/system/archive.h"
#include "platform/system/internal.h"

using namespace dep;

namespace
{

using Code = std::array<uint8_t, 32>;

constexpr std::string_view CODE_LINE = "!CfgFileHmac:";
constexpr std::string_view DATABASE_MARK{"CFGDB\0\0\1", 8};
constexpr size_t DATABASE_CODE = 16;
constexpr size_t DATABASE_HEAD = DATABASE_CODE + sizeof(Code);

std::string otherRun; // where the other board has its running system

// --- The keys -------------------------------------------------------------------------------

// The first one signs, and files with the code of any of them are good.
struct Keys : std::vector<Code> {
    Keys() = default;
    Keys(const Keys &) = delete;
    ~Keys() { OPENSSL_cleanse(data(), size() * sizeof(Code)); }
};

std::string KeyPath(const std::string &run)
{
    return run.empty() ? "" : run + "/../../../integrity.key";
}

std::string KeyPath()
{
    std::string root;
    RootPath(root);
    return KeyPath(root);
}

bool ReadKeys(const std::string &path, Keys &keys)
{
    struct stat info {
    };
    const int iFile = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (iFile < 0)
        return false;
    if (fstat(iFile, &info) == 0)
        keys.resize(static_cast<size_t>(info.st_size) / sizeof(Code));
    const size_t ulLength = keys.size() * sizeof(Code);
    const bool whole = ulLength && read(iFile, keys.data(), ulLength) == static_cast<ssize_t>(ulLength);
    close(iFile);
    return whole;
}

// Only the owner may read it. It is durable when it takes the name; other processes of the board may do the same, and
// a new key replaces none that is there.
uint32_t WriteSecret(const std::string &path, const Keys &keys, bool replaces)
{
    const std::string fresh = path + "." + std::to_string(getpid());
    int iFile = open(fresh.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    if (iFile < 0)
        return plt::CodeOf(errno);
    uint32_t uiRet = plt::WriteAll(iFile, keys.data(), keys.size() * sizeof(Code));
    if (!uiRet && fsync(iFile) != 0)
        uiRet = plt::CodeOf(errno);
    close(iFile);
    if (!uiRet && (replaces ? rename(fresh.c_str(), path.c_str()) : link(fresh.c_str(), path.c_str())) != 0 &&
        errno != EEXIST)
        uiRet = plt::CodeOf(errno);
    unlink(fresh.c_str());
    // Files signed with a key that a power cut takes away would be refused at the next start.
    if (int iFolder = open(path.substr(0, path.rfind('/')).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC); iFolder >= 0) {
        fsync(iFolder);
        close(iFolder);
    }
    return uiRet;
}

// A second copy of the keys lies beside them, with a checksum behind it that tells whether it is sound.
Code SumOf(const Keys &keys)
{
    Code sum;
    SHA256(keys.data()->data(), keys.size() * sizeof(Code), sum.data());
    return sum;
}

bool ReadCopy(const std::string &path, Keys &keys)
{
    if (!ReadKeys(path + ".copy", keys) || keys.size() < 2)
        return false;
    const Code sum = keys.back();
    keys.pop_back();
    return sum == SumOf(keys);
}

uint32_t WriteCopy(const std::string &path, const Keys &keys)
{
    Keys copy;
    copy.reserve(keys.size() + 1);
    copy.assign(keys.begin(), keys.end());
    copy.push_back(SumOf(keys));
    return WriteSecret(path + ".copy", copy, true);
}

// Takes the copy when the keys are lost or damaged, and makes it when there is none. True: it was taken.
bool MendKeys(const std::string &path)
{
    Keys keys, copy;
    const bool isThere = ReadKeys(path, keys), isSound = ReadCopy(path, copy);
    const bool isMended = isSound && !(isThere && keys == copy);
    if (isMended)
        WriteSecret(path, copy, true);
    else if (isThere && !isSound)
        WriteCopy(path, keys);
    return isMended;
}

void MakeMissingKey(const std::string &path)
{
    struct stat info;
    Keys keys;
    if (plt::Stat(path, info) == 0 || errno != ENOENT || MendKeys(path))
        return;
    keys.resize(1);
    if (RAND_bytes(keys[0].data(), sizeof(Code)) == 1)
        WriteSecret(path, keys, false);
    MendKeys(path);
}

uint32_t ReadOwnKeys(Keys &keys)
{
    const std::string path = KeyPath();
    MakeMissingKey(path);
    if (ReadKeys(path, keys))
        return PLT_OK;
    // A new one would disown every file that was signed.
    CMF_Diag(0, PLT_ERR_NO_FILE, "%s is unreadable or shorter than %zu bytes: no file can be signed or checked",
             path.c_str(), sizeof(Code));
    return PLT_ERR_NO_FILE;
}

bool Sign(std::string_view content, const Code &key, Code &code)
{
    unsigned length = code.size();
    return HMAC(EVP_sha256(), key.data(), key.size(), reinterpret_cast<const uint8_t *>(content.data()), content.size(),
                code.data(), &length);
}

uint32_t Sign(std::string_view content, Code &code)
{
    Keys keys;
    if (uint32_t uiRet = ReadOwnKeys(keys))
        return uiRet;
    return Sign(content, keys[0], code) ? PLT_OK : PLT_ERR_MEMORY;
}

uint32_t Check(std::string_view content, const Code &found, uint32_t uiWrong)
{
    Keys keys;
    if (uint32_t uiRet = ReadOwnKeys(keys))
        return uiRet;
    for (const Code &key : keys) {
        Code right;
        if (!Sign(content, key, right))
            return PLT_ERR_MEMORY;
        if (CRYPTO_memcmp(found.data(), right.data(), right.size()) == 0)
            return PLT_OK;
    }
    return uiWrong;
}

// --- Text files --------------------------------------------------------------------------------

// Calls `visit(start, line)` for each line, without its end, until that returns false.
template <class Visit> void ForEachLine(std::string_view text, Visit visit)
{
    for (size_t start = 0; start < text.size();) {
        size_t end = std::min(text.find('\n', start), text.size());
        std::string_view line = text.substr(start, end - start);
        if (line.ends_with('\r'))
            line.remove_suffix(1);
        if (!visit(start, line))
            return;
        start = end + 1;
    }
}

std::string_view Covered(std::string_view text)
{
    size_t first = 0;
    ForEachLine(text, [&](size_t start, std::string_view line) {
        if (!line.starts_with('!'))
            first = start;
        return line.starts_with('!');
    });
    return text.substr(first);
}

bool FromHexadecimal(std::string_view digits, Code &code)
{
    constexpr std::string_view DIGITS = "0123456789abcdef";
    if (digits.size() != 2 * code.size())
        return false;
    for (size_t i = 0; i < digits.size(); ++i) {
        size_t value = DIGITS.find(static_cast<char>(tolower(static_cast<unsigned char>(digits[i]))));
        if (value == DIGITS.npos)
            return false;
        code[i / 2] = static_cast<uint8_t>(code[i / 2] << 4 | value);
    }
    return true;
}

uint32_t CheckText(const char *pszPath)
{
    std::string text;
    if (uint32_t uiRet = ReadFile(pszPath, text))
        return uiRet;
    size_t codeAt = text.npos;
    std::string_view last;
    ForEachLine(text, [&](size_t start, std::string_view line) {
        if (line.starts_with(CODE_LINE))
            codeAt = start;
        last = line;
        return true;
    });
    if (codeAt == text.npos)
        return DEP_HMAC_NONE;
    Code found{};
    // Nothing may stand behind the code, because it would not be covered.
    if (!last.starts_with(CODE_LINE) || !FromHexadecimal(last.substr(CODE_LINE.size()), found))
        return DEP_HMAC_TEXT_WRONG;
    return Check(Covered(std::string_view(text).substr(0, codeAt)), found, DEP_HMAC_TEXT_WRONG);
}

uint32_t SignText(const char *pszPath)
{
    std::string text;
    if (uint32_t uiRet = ReadFile(pszPath, text))
        return uiRet;
    std::string fresh;
    fresh.reserve(text.size() + 128);
    ForEachLine(text, [&](size_t start, std::string_view line) {
        size_t behind = std::min(text.find('\n', start), text.size() - 1) + 1;
        if (!line.starts_with(CODE_LINE))
            fresh.append(text, start, behind - start);
        return true;
    });
    if (!fresh.empty() && fresh.back() != '\n')
        fresh += "\r\n";

    Code code;
    if (uint32_t uiRet = Sign(Covered(fresh), code))
        return uiRet;
    fresh += CODE_LINE;
    for (uint8_t byte : code) {
        fresh += "0123456789abcdef"[byte >> 4];
        fresh += "0123456789abcdef"[byte & 15];
    }
    fresh += "\r\n";
    return ReplaceFile(pszPath, fresh);
}

// --- Database files -------------------------------------------------------------------------------

// A product may ship its database in an archive, whose comment names the product.
uint32_t ReadPlainOrPacked(const char *pszPath, std::string &content)
{
    if (!CMF_IsZipFile(pszPath))
        return ReadFile(pszPath, content);
    const auto take = [&](const char *data, size_t length) {
        content.append(data, length);
        return PLT_OK;
    };
    return plt::ReadZipText(pszPath, "config.dat", take) ? static_cast<uint32_t>(DEP_HMAC_DATABASE_WRONG) : PLT_OK;
}

uint32_t FindCode(std::string_view content, Code &found)
{
    if (content.size() < DATABASE_HEAD || !content.starts_with(DATABASE_MARK))
        return DEP_HMAC_DATABASE_WRONG;
    memcpy(found.data(), content.data() + DATABASE_CODE, found.size());
    return PLT_OK;
}

uint32_t CheckDatabase(const char *pszPath)
{
    std::string content;
    Code found;
    if (uint32_t uiRet = ReadPlainOrPacked(pszPath, content))
        return uiRet;
    if (uint32_t uiRet = FindCode(content, found))
        return uiRet;
    if (found == Code{})
        return DEP_HMAC_NONE;
    return Check(std::string_view(content).substr(DATABASE_HEAD), found, DEP_HMAC_DATABASE_WRONG);
}

// In place: that is one sector of a file that is whole and on disk already, which need not be written again.
uint32_t WriteCode(const char *pszPath, const Code &code)
{
    const int iFile = plt::Open(plt::RealPath(pszPath), O_WRONLY, 0);
    if (iFile < 0)
        return plt::CodeOf(errno);
    lseek(iFile, DATABASE_CODE, SEEK_SET);
    uint32_t uiRet = plt::WriteAll(iFile, code.data(), code.size());
    if (!uiRet && fsync(iFile) != 0)
        uiRet = plt::CodeOf(errno);
    close(iFile);
    return uiRet;
}

uint32_t SignDatabase(const char *pszPath)
{
    std::string content;
    Code old, code;
    if (uint32_t uiRet = ReadFile(pszPath, content))
        return uiRet;
    if (uint32_t uiRet = FindCode(content, old))
        return uiRet;
    if (uint32_t uiRet = Sign(std::string_view(content).substr(DATABASE_HEAD), code))
        return uiRet;
    return WriteCode(pszPath, code);
}

// A wrong code counts more than a missing one.
uint32_t Both(uint32_t uiText, uint32_t uiDatabase)
{
    bool textWrong = uiText == DEP_HMAC_TEXT_WRONG, databaseWrong = uiDatabase == DEP_HMAC_DATABASE_WRONG;
    if (textWrong && databaseWrong)
        return DEP_HMAC_BOTH_WRONG;
    if (textWrong || databaseWrong)
        return textWrong ? uiText : uiDatabase;
    if (uiText == uiDatabase)
        return uiText;
    bool canRead =
        (uiText == PLT_OK || uiText == DEP_HMAC_NONE) && (uiDatabase == PLT_OK || uiDatabase == DEP_HMAC_NONE);
    if (canRead)
        return DEP_HMAC_ONE_ONLY;
    return uiText == PLT_OK || uiText == DEP_HMAC_NONE ? uiDatabase : uiText;
}

uint32_t Answer(DEP_HMAC_RES *pstRes, uint32_t uiRet)
{
    if (pstRes)
        pstRes->uiRet = uiRet;
    return uiRet;
}

} // namespace

void dep::PrepareIntegrityKey()
{
    const std::string path = KeyPath();
    if (!path.empty() && MendKeys(path))
        CMF_Diag(0, PLT_ERR_FILE_MISSING, "%s was damaged or lost; its copy is taken", path.c_str());
    MakeMissingKey(path); // a standby takes it before any file is signed
}

void PLT_NoteOtherBoard(const char *pszRun)
{
    otherRun = pszRun;
}

uint32_t PLT_TakeKeysOfActiveBoard(void)
{
    Keys own, all;
    if (!ReadKeys(KeyPath(otherRun), all)) // then its files have no codes
        return PLT_OK;
    const std::string path = KeyPath();
    ReadKeys(path, own);
    all.reserve(all.size() + own.size());
    for (const Code &key : own)
        if (std::ranges::find(all, key) == all.end())
            all.push_back(key);
    if (all == own)
        return PLT_OK;
    // The copy counts when they differ, so it comes first.
    const uint32_t uiRet = WriteCopy(path, all);
    return uiRet ? uiRet : WriteSecret(path, all, true);
}

bool DEP_NeedHmacChk(void)
{
    const char *pszWish = getenv("PLT_HMAC");
    return !pszWish || strcmp(pszWish, "0") != 0;
}

uint32_t DEP_ChkCfgFileHmac(const char *pszCfgFile, DEP_HMAC_RES *pstRes)
{
    return Answer(pstRes, CheckText(pszCfgFile));
}

uint32_t DEP_ChkConfigDatFileHmac(const char *pszDatFile, DEP_HMAC_RES *pstRes)
{
    return Answer(pstRes, CheckDatabase(pszDatFile));
}

uint32_t DEP_ChkDatAndCfgHmac(const char *pszCfgFile, const char *pszDatFile, DEP_HMAC_RES *pstRes)
{
    return Answer(pstRes, Both(CheckText(pszCfgFile), CheckDatabase(pszDatFile)));
}

uint32_t DEP_AddHmac2CfgFile(const char *pszCfgFile, uint32_t, DEP_HMAC_RES *)
{
    return SignText(pszCfgFile);
}

uint32_t DEP_RefreshHmac2ConfigDatFile(const char *pszDatFile, DEP_HMAC_RES *)
{
    return SignDatabase(pszDatFile);
}

bool DEP_IsHmacChkErrContinue(uint32_t uiChkRet)
{
    return uiChkRet == DEP_HMAC_NONE || uiChkRet == DEP_HMAC_ONE_ONLY;
}

void DEP_ClearHmacRecalRes(DEP_HMAC_RES *pstRes)
{
    if (!pstRes)
        return;
    free(pstRes->pData);
    *pstRes = {};
}
