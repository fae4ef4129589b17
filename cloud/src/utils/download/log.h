// The loggers of this folder's files.
#pragma once

#include "utils/log/log.h"

namespace talvo_sdk::download {

inline const logging::Logger log("talvo_sdk::download", "Downloader");
inline const logging::Logger manager_log("talvo_sdk::download", "DownloadManager");

}  // namespace talvo_sdk::download
