/*
 * Turns a configuration into command text in a file, plain or zipped, and gets the text back out
 * of such a file. Both writers open the base configuration, gather the whole text in memory and
 * hand it to Place, which builds the new file in a folder beside the old one and then renames it.
 * Reading goes through ReadTextFile, and LineLeftOut uses that to try a text on a base
 * configuration of its own. A result other than 0 comes from the step that failed, and the steps
 * that depend on it are left out.
 */
#include "board/language/configuration_file.h"

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>

#include "cfg.h"
#include "platform/helpers/description.h"
#include "platform/model/system_class.h"
#include "platform/model/version.h"
#include "platform/system/archive.h"
#include "platform/system/startup_package.h"
#include "vs/description.h"
#include "vs/save_merge.h"

namespace board
{
namespace
{

namespace fs = std::filesystem;

std::string Real(const std::string &path)
{
    char real[512] = "";
    PLT_RealPath(path.c_str(), real, sizeof real);
    return real;
}

std::string HeadLine(const char *what, const QEB_SYSTIME &time, const char *user)
{
    char text[40] = "", line[400];
    // A year of 0, or a time that cannot be formatted, gives no line at all, so the head never
    // shows half a line.
    if (time.usYear == 0 || CMF_SystimeToDateFormat(&time, text, sizeof text))
        return "";
    std::string name = user; // whatever a client has given itself: it must not end the line
    // The parameter is unsigned because iscntrl must not get a negative number, which a byte from
    // 0x80 on would be as a signed char.
    std::ranges::replace_if(
        name, [](uint8_t c) { return iscntrl(c); }, '?');
    // The longest line fits: 11 characters for "!Changed = ", 39 for the date, 12 for the point,
    // ten digits and a blank, 255 for the name and 1 for the line end make 318 of 400. So the
    // length returned is that of what stands in the buffer.
    int length = snprintf(line, sizeof line, "!%s = %s.%03u %.255s\n", what, text, time.uiMillSec, name.c_str());
    return {line, static_cast<size_t>(length)};
}

// Who changed and saved the configuration last, and what it was written with.
std::string Head(const Configuration &configuration, const char *savedBy)
{
    QEB_SYSTIME now{};
    QEB_GMT_SystimeGet(&now);
    // A save is stamped with the present moment before the description is read, so its line is
    // there even when the description is not.
    std::string changed, saved = savedBy ? HeadLine("Saved", now, savedBy) : "";
    auto description = std::make_unique<helpers::Description>();
    if (!MIM_RDB_ReadDescOf(configuration.db, reinterpret_cast<uint8_t *>(description.get())))
        for (const CFG_EXTRA_INFO &change : description->changes)
            if (change.uiVsId == DetachedOrFirst(configuration.vs)) {
                changed = HeadLine("Changed", change.stChange, change.acChangeUser);
                if (!savedBy)
                    saved = HeadLine("Saved", change.stSave, change.acSaveUser);
                break;
            }
    return changed + saved + VersionLines();
}

uint32_t WriteWhole(const std::string &path, const std::string &text)
{
    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    file << text;
    // Closed before the test, because the last buffered bytes go out only here and a full disk may
    // not show earlier. Any failure of the stream, also to open the file, comes back as the one
    // code for missing space.
    file.close();
    return file ? CFG_OK : CFG_ERR_NOT_ENOUGH_DISK_SPACE;
}

// The code by which a startup file is known to be unchanged stands in the text, also in an archive.
uint32_t SignText(const std::string &path)
{
    DEP_HMAC_RES check{};
    uint32_t result = DEP_AddHmac2CfgFile(path.c_str(), 0, &check);
    DEP_ClearHmacRecalRes(&check);
    return result;
}

bool IsArchiveName(const std::string &path)
{
    return path.ends_with(".zip") || path.ends_with(".chk");
}

uint32_t Place(const std::string &text, const std::string &path, bool isSigned)
{
    std::string real = Real(path);
    // Errors in making the folders are passed over: writing into a folder that is missing fails
    // just after and gives the result.
    std::error_code ignored;
    fs::create_directories(fs::path(real).parent_path(), ignored);
    // Beside the file: a folder of its own, because an archive's member has the name that it has there.
    // The component takes a zipped text for a startup file by its member's name.
    fs::path folder = real + ".new";
    // For "/a/b.zip" the text becomes "/a/b.zip.new/running.cfg", is packed as
    // "/a/b.zip.new/archive.zip" and is then renamed to "/a/b.zip". The member of "/a/b.chk" is
    // called "b.chk" itself.
    fs::path member = folder / (real.ends_with(".zip") ? "running.cfg" : fs::path(real).filename());
    fs::create_directories(folder, ignored);
    uint32_t result = WriteWhole(member, text);
    // Signing changes the text, so it has to come before the packing.
    if (!result && isSigned)
        result = SignText(member);
    if (!result && IsArchiveName(real)) {
        fs::path archive = folder / "archive.zip";
        result = KEL_Zip(member.c_str(), archive.c_str(), 0, 0);
        if (!result)
            member = archive;
    }
    // Reached with 0 only when each step before it went well; otherwise the old file is not
    // touched. The folder lies in the same directory, so the rename need not cross file systems.
    if (!result)
        result = KEL_Rename(member.c_str(), real.c_str());
    // Runs after success and failure alike: what is left is the unpacked member, or whatever was
    // made before a step failed.
    fs::remove_all(folder, ignored);
    return result;
}

// The virtual systems that share the configuration of virtual system 0.
std::vector<CMF_VS_CONTAINER> Attached(const Configuration &configuration)
{
    std::vector<CMF_VS_CONTAINER> found;
    ForEachRow(configuration, *MIM_LIB_SearchClassInfoByCid(CFG_CLASS_VS_CONTAINER_TABLE), [&](model::Row row) {
        const auto container = model::Load<CMF_VS_CONTAINER>(row.Values().data());
        // Virtual system 0 is passed over, since its own commands are the common part and not a
        // section.
        if (container.uiVsId && container.uiMode == CFG_VS_MODE_ATTACHED)
            found.push_back(container);
    });
    return found;
}

// Writes the commands of one virtual system between a begin and an end line, and notes each in
// lines, by which WriteTextFile keeps them out of the common part. A system without a usable name
// adds nothing and notes nothing, so its commands stay in the common part.
uint32_t AddSection(const Configuration &base, const Configuration &configuration, const CMF_VS_CONTAINER &attached,
                    std::string &text, std::set<std::string> &lines)
{
    // Its name becomes part of a line of commands.
    if (!*attached.acName || strpbrk(attached.acName, "\r\n"))
        return CFG_OK;
    text += std::string(CFG_VSYS_SECTION_BEGIN) + attached.acName + "\n";
    const uint32_t result = WriteConfiguration(base, configuration.Of(attached.uiVsId), [&](const std::string &line) {
        text += line + "\n";
        lines.insert(line);
    });
    text += std::string(CFG_VSYS_SECTION_END) + "\n";
    return result;
}

} // namespace

Configuration Running(uint32_t vs)
{
    Configuration running{.vs = vs};
    CFG_GetRDBID(OwnLogicalSystem(), 0, &running.db, nullptr);
    return running;
}

std::string VersionLines()
{
    char model[256] = "";
    uint32_t master = PLT_DB_NONE;
    CFG_GetMasterDBID(&master, nullptr);
    CMF_GetMasterDbVersionByDBId(master, model);
    // Every line begins with "!" or "#", which the reader of command text takes for comments.
    std::string lines = std::string("!Version = ") + RPM_GetQebVersion() + "\n!Model = " + model + "\n";
    if (const uint32_t records = PLT_ModelRecordsCode())
        lines += "!Records = " + std::to_string(records) + "\n";
    return lines + "#\n";
}

uint32_t WriteTextFile(const Configuration &configuration, const std::string &path, const char *savedBy)
{
    BaseConfiguration base("board_write");
    if (base.Result())
        return base.Result();
    std::string text = Head(configuration, savedBy), sections;
    std::set<std::string> apart;
    // The sections come first although they stand last in the file: the common part can leave out
    // their lines only when these are known.
    if (savedBy && configuration.vs == 0)
        for (const CMF_VS_CONTAINER &attached : Attached(configuration))
            if (uint32_t result = AddSection(base.Get(), configuration, attached, sections, apart))
                return result;
    auto add = [&](const std::string &line) { text += apart.contains(line) ? "" : line + "\n"; };
    const uint32_t result = WriteConfiguration(base.Get(), configuration, add);
    // The name of who saves doubles as the flag for signing: with a null pointer the file is not
    // signed.
    return result ? result : Place(text + sections, path, savedBy);
}

// The file has neither head nor code. A system that is not among the attached ones, 0 included,
// gives the error at the end.
uint32_t WriteSectionFile(const Configuration &configuration, uint32_t vs, const std::string &path)
{
    BaseConfiguration base("board_write");
    if (base.Result())
        return base.Result();
    for (const CMF_VS_CONTAINER &attached : Attached(configuration))
        if (attached.uiVsId == vs) {
            std::string text;
            std::set<std::string> lines;
            const uint32_t result = AddSection(base.Get(), configuration, attached, text, lines);
            return result ? result : Place(text, path, false);
        }
    return CFG_ERR_LRVR_NOT_EXSIT;
}

uint32_t ChecksumOf(const std::string &path)
{
    uint32_t crc = 0;
    if (CMF_IsZipFile(path.c_str()))
        CMF_GetZipCfgFileCRC(path.c_str(), &crc);
    else
        CFG_CalculateFileCRCCode(path.c_str(), &crc, nullptr);
    return crc;
}

uint32_t ReadTextFile(const std::string &path, std::string &text)
{
    text.clear();
    if (!CMF_IsZipFile(path.c_str())) {
        const int32_t file = CMF_FOpen(path.c_str(), PLT_OPEN_READ, nullptr, 0);
        if (file < 0)
            return CFG_ERR_FILE_IS_NOT_EXIST;
        std::vector<char> piece(65536);
        int32_t length;
        // 0 ends the loop at the end of the file, a negative length at a failure. After a failure
        // the text still holds the pieces read before it, so a caller must go by the result.
        while ((length = KEL_VFS_Read(file, piece.data(), static_cast<uint32_t>(piece.size()))) > 0)
            text.append(piece.data(), static_cast<size_t>(length));
        CMF_FClose(file);
        return length < 0 ? CFG_ERR_FILE_READ_FAILED : CFG_OK;
    }
    // A startup file that was packed is read by a second pass through this function, while inner
    // still lives. If it could not be got out, its error is the result.
    if (const InnerStartupFile inner(path.c_str()); inner.WasPacked() || inner.Result())
        return inner.Result() ? inner.Result() : ReadTextFile(inner.Path(), text);
    const uint32_t result = PLT_ReadPackedText(path.c_str(), text);
    return result == PLT_ERR_SYSTEM ? CFG_ERR_FILE_READ_FAILED : result; // half of it must not pass for a whole one
}

std::string LineLeftOut(const std::string &path, bool isByHand)
{
    std::string text;
    if (ReadTextFile(path, text) || (!isByHand && !IsOfOtherVersion(text)))
        return "";
    BaseConfiguration base("board_leftout");
    if (base.Result())
        return "";
    // The loader writes into the base database opened here, whose name differs from that of the
    // writers.
    TextLoader loader(base.Get().db);
    return loader.LoadAsStart(text) ? loader.Error() : "";
}

} // namespace board
