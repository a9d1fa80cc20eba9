// A log of preallocated blocks in which a configuration point becomes durable with one small
// write: no file is made and none grows, so the file system has nothing else to flush. The
// points' own files are written later, many at a time. Only this folder's files include this
// header.
//
// A record begins on a block: {"CFGPOINT", u32 round, u32 block, u32 length, u32 CRC-32}, then
// the bytes. Records count from the first block on as long as they are whole and of one round.
#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <string>

namespace model
{

class PointLog
{
public:
    PointLog() = default;
    ~PointLog();
    PointLog(const PointLog &) = delete;
    PointLog &operator=(const PointLog &) = delete;

    // Opens the log or makes it, and shows the records that it has. Without one (no room, a
    // file system that refuses it) nothing fits. False when the file was missing, or damaged where
    // more records may have been: a Reset keeps those from coming back.
    bool Open(const std::string &path, const std::function<void(std::span<const uint8_t>)> &visit);
    void Close();

    bool IsOpen() const { return m_file >= 0; }
    // It is there, and could not be read when it was to be opened.
    bool IsUnread() const { return m_isUnread; }
    bool IsEmpty() const { return !m_hasRecords; }
    // Whether an empty log has room for it.
    static bool Takes(size_t length);
    bool Fits(size_t length) const;
    // Durable when this returns 0; after a failure the record is not there.
    uint32_t Append(std::span<const uint8_t> record);
    // Forgets all records, durably.
    uint32_t Reset();

private:
    bool Make(const std::string &path);
    bool ReadRecords(const std::function<void(std::span<const uint8_t>)> &visit);
    uint32_t WriteBlocks(std::span<const uint8_t> record);

    int m_file = -1;
    uint32_t m_round = 0, m_next = 0; // the next record's round and block
    bool m_hasRecords = false, m_isUnread = false;
};

} // namespace model
