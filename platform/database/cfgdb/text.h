// Databases as text, to read them and to write them by hand. One statement a line; '#' starts
// a comment, a text with blanks stands in double quotes.
//
//   description 256                     length of the description, zeros at first
//   describe 4 u32 7                    a value at that place of it
//   fixed 4 text:251 "SPC SAMPLE V1R1"  the same in the fixed description
//   table 1283 specvalue max=1000       number, name; `max` and `temporary` may be left out
//   field item u32 default=5            name, type
//   index byitem unique item            name, fields; the first unique index is the key. Its
//                                       type is 2 unless `type=<n>` says otherwise
//   record 0x08148005 0                 one value for each field
//
// Types: u8 u16 u32 u64 s8 s16 s32 s64, text:<characters>, block:<bytes>, or <number>:<bytes>
// for any other type of field. Numbers are decimal or 0x..., other values are hexadecimal
// bytes. What Write() gives, Read() takes.
#pragma once
#include <istream>
#include <ostream>
#include <string>

#include "platform/database/registry.h"

namespace database
{

// False after a mistake, which then stands in `error` with its line.
bool ReadText(std::istream &text, Content &content, std::string &error);
// All of it, or one table by name or number.
void WriteText(const Content &content, std::ostream &text, const std::string &table = {});

} // namespace database
