// The numbers of logs and events that several subsystems write.
#pragma once
#include <cstdint>

inline constexpr uint32_t CFG_LOG_RESTORE_FAILED = 0x0815001C;
inline constexpr uint32_t CFG_LOG_CKP_NO_SPACE = 0x0815101E;
inline constexpr uint32_t CFG_LOG_CONFIG_DELETED = 0x0815102D;
inline constexpr uint32_t CFG_LOG_DATABASE_DELETED = 0x08151034;
inline constexpr uint32_t CFG_LOG_SYSTEM_LOCK = 0x08151035;
inline constexpr uint32_t CFG_LOG_SAVE_REFUSED = 0x0815103D;
inline constexpr uint32_t CFG_LOG_EDIT_ERROR = 0x08151045;
inline constexpr uint32_t CFG_LOG_BUSY = 0x08151055;
inline constexpr uint32_t CFG_LOG_FACT = 0x0815107A;
inline constexpr uint32_t CFG_LOG_TRANSFER = 0x0815107D;
inline constexpr uint32_t CFG_LOG_AUTO_FILE_FAILED = 0x081510E4;
inline constexpr uint32_t CFG_LOG_AUTO_FILE_SAVED = 0x081510E5;
inline constexpr uint32_t CFG_LOG_AUTO_FILE_DELETED = 0x081510E6;
inline constexpr uint32_t CFG_FLOWLOG_LEVEL = 1;
inline constexpr uint32_t CFG_START_LOG = 16;

// Steps of the component's life that CMF_ReportEvent records, as far as several subjects reach them.
inline constexpr uint32_t CFG_LIFE_BACKUP_READY = 12;
inline constexpr uint32_t CFG_LIFE_DATA_READY = 33;
