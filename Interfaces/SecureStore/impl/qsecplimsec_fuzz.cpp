// Takes any bytes for a data file. Reading must not crash, and a conversion must either refuse and change nothing, or
// keep every record that could be listed but a torn last one.
#include <cstdio>
#include <string>

#include "Interfaces/SecureStore/impl/CallPlimsec.hpp"
#include "testing/require.hpp"
#include "testing/skip.hpp"
#include "testing/temporary_directory.hpp"

namespace {

using namespace SecureStore;
using testing::require;

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const testing::TemporaryDirectory directory;
    static const bool isSilent = std::freopen(testing::onWindows ? "NUL" : "/dev/null", "w", stdout) != nullptr;
    require(isSilent);
    Quenda_qsecPlimsecSetConfigurationEx("ZQB", directory.path().c_str(), directory.path().c_str(), true);
    const std::string content(data, data + size);
    directory.write("Plimsec_ZQB.DAT", content);

    const CallPlimsecGet get("ZQB/A/DB_PASSWORD", nullptr);
    const CallPlimsecListZQBKeys keys(false, nullptr);
    const CallPlimsecList before;
    if (CallPlimsecConvert(nullptr).rc() != QSEC_PLIMSEC_RC_OK) {
        require(directory.read("Plimsec_ZQB.DAT") == content);
        return 0;
    }
    const CallPlimsecList after;
    require(after.rc() == QSEC_PLIMSEC_RC_OK && after->out_nDeletedRecords == 0);
    require(before->out_nActiveRecords - after->out_nActiveRecords <= (before.rc() != QSEC_PLIMSEC_RC_OK ? 1 : 0));
    return 0;
}
