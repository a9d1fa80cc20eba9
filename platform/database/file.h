// Database files.
//
//   0   "CFGDB" 0 0 1, u32 0x01020304: made on a machine with this byte order
//   12  u32 length of the file
//   16  32 bytes integrity code, written and checked in place by others; zeros: not signed
//   48  u32 length and bytes of the description, the same of the fixed description
//       u32 number of tables; for each: its definition, u32 number of records, the records
//   the last 4 bytes: u32 CRC-32 of everything from 48 up to here
//
// Numbers are in the machine's order. There is no time and no padding in it: the same
// content gives the same bytes, on every board.
#pragma once
#include <span>
#include <string>

#include "platform/database/registry.h"

namespace database
{

constexpr size_t FILE_HEAD = 48;
constexpr size_t FILE_TAIL = 4;

// Reads a database out of a file's bytes. Everything is checked before it is used: length,
// byte order, CRC, each count, each definition, each key. Throws std::bad_alloc.
uint32_t ParseFile(std::span<const uint8_t> file, Content &content);
// Its description alone; the file's length and CRC are checked all the same.
uint32_t ParseDescription(std::span<const uint8_t> file, std::vector<uint8_t> &description);

// Writes a database, without its temporary tables, so that at every moment either the old
// file or the new one stands there whole.
uint32_t WriteFile(const Content &content, const std::string &realPath);

// Loads a plain file, or when `archives` is set also one inside an archive.
uint32_t LoadFile(const char *path, bool archives, Content &content);
uint32_t LoadDescription(const char *path, std::vector<uint8_t> &description);

} // namespace database
