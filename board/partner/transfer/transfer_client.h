// One file on its way to or from a server: FTP, TFTP, SFTP, or whichever of them or HTTP a URL names.
// This is the part that waits for the network. It touches no file but the known hosts, and runs on any
// thread.
#pragma once
#include <stop_token>
#include <string>

#include "file/operation/operation_file.h"

namespace board
{

inline constexpr size_t MOST_FILE_BYTES = 256 << 20; // a file is held in memory until it is whole

struct TransferOutcome {
    uint32_t failure = 0;    // an information code (operation_result.h); 0: the file has arrived
    const char *reason = ""; // for the log: a fixed text, with nothing of the order in it
};

// Sends the content, or fetches it. An SFTP server must show the key that the file knownHosts has for
// it. Gives up soon after a stop, and after a minute in which the server says nothing.
TransferOutcome Exchange(const CFG_QVCM_TRANSFILE_REC &order, const std::string &knownHosts, std::string &content,
                         std::stop_token stop);

} // namespace board
