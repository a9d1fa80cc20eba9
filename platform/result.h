// The result codes that the whole platform shares: the same failure has the same code
// in every area. 0 is success. Codes of one area only are in that area's headers.
#pragma once
#include <cstdint>

inline constexpr uint32_t PLT_OK = 0;
inline constexpr uint32_t PLT_ERR_NULL = 0x00800210;     // a null argument; outputs stay as they were
inline constexpr uint32_t PLT_ERR_ARGUMENT = 0x00800211; // a value, length, index or kind that cannot be
inline constexpr uint32_t PLT_ERR_MEMORY = 0x00800212;   // no memory
inline constexpr uint32_t PLT_ERR_DAMAGED = 0x00800213;  // a message that contradicts itself or is cut off
inline constexpr uint32_t PLT_ERR_NO_ROOM = 0x00800215;  // a message would become too long; nothing has changed
inline constexpr uint32_t PLT_ERR_NO_SESSION = 0x00800217;
inline constexpr uint32_t PLT_ERR_TIMEOUT = 0x0080021F;       // it took too long
inline constexpr uint32_t PLT_ERR_NO_VS = 0x00800221;         // no such logical or virtual system
inline constexpr uint32_t PLT_ERR_NO_DEPOSITORY = 0x0080022A; // before DEP_Init or after DEP_Destroy
inline constexpr uint32_t PLT_ERR_DOES_NOT_FIT = 0x0080023D;  // a record or value that does not fit its class
inline constexpr uint32_t PLT_ERR_OTHER_VERSION = 0x00800258; // made on another version of the data model
inline constexpr uint32_t PLT_ERR_FULL = 0x00801F12;          // no room is left in a buffer, block or range of numbers
inline constexpr uint32_t PLT_ERR_EXISTS = 0x202A0030;        // a key, name, identifier or file that is there already
inline constexpr uint32_t PLT_ERR_NOT_FOUND = 0x202A0056;     // no such record, instance or item; end of a walk

// Of files.
inline constexpr uint32_t PLT_ERR_NO_FILE = 0x8019002C;       // from functions that work on any file or folder
inline constexpr uint32_t PLT_ERR_FILE_MISSING = 0x0080024D;  // from those for configuration files and checksums
inline constexpr uint32_t PLT_ERR_FILE_UNUSABLE = 0x0080023E; // not of the expected kind, or damaged
inline constexpr uint32_t PLT_ERR_FILE_PROTECTED = 0x8019002B;
inline constexpr uint32_t PLT_ERR_FILE_BUSY = 0x20190010;
inline constexpr uint32_t PLT_ERR_SHORT_READ = 0x8019003A;
inline constexpr uint32_t PLT_ERR_SHORT_WRITE = 0x8019003B;
inline constexpr uint32_t PLT_ERR_DISK_FULL = 0x80190045;
inline constexpr uint32_t PLT_ERR_SYSTEM = 0x80190001; // any other failure of the operating system
inline constexpr uint32_t PLT_ERR_PATH_TOO_LONG = 0x0080027F;
inline constexpr uint32_t PLT_ERR_NO_BACKUP_AREA = 0x00801F05; // the board has no second area: nothing to copy
inline constexpr uint32_t PLT_ERR_UNPACKED_TOO_LARGE = 0x2082015A;

// Of checkpoints and configuration points.
inline constexpr uint32_t PLT_ERR_CHECKPOINT_MISSING = 0x00801560;
inline constexpr uint32_t PLT_ERR_CHECKPOINT_DISK_FULL = 0x008002F2; // no room for a checkpoint or point
inline constexpr uint32_t PLT_ERR_NO_POINT = 0x008015C3;             // no configuration point applies
inline constexpr uint32_t PLT_ERR_POINT_DAMAGED = 0x008015C4;        // or a gap between two points
inline constexpr uint32_t PLT_ERR_MERGE_ENDED_EARLY = 0x008015C8;
inline constexpr uint32_t PLT_ERR_POINTS_OLDER = 0x008015CD; // than the database
