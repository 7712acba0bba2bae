// The directories of the stores, their owners and their access lists. Wine keeps neither of the last two, so stand-ins
// note what is set and say who owns.
#include "Interfaces/SecureStore/impl/UserProfile.hpp"

#include <gmock/gmock.h>

#include "BasisClient/IO/FileAccess/SimpleFile.hpp"
#include "BasisClient/System/AccessControl_windows.hpp"
#include "testing/environment.hpp"
#include "testing/expect_error.hpp"
#include "testing/replaced.hpp"
#include "testing/temporary_directory.hpp"
#include "zemt/string.hpp"

namespace SecureStore {
namespace {

using SystemClient::Sid;
using testing::ElementsAre;
using testing::HasSubstr;
using zemtc::impl::locally_allocated;

constexpr char LOCAL_SYSTEM[] = "S-1-5-18";
constexpr char ADMINISTRATORS[] = "S-1-5-32-544";

std::string textOf(PSID sid) {
    char* text = nullptr;
    ::ConvertSidToStringSidA(sid, &text);
    return locally_allocated<char*>(text).get();
}

/// An entry as " <whom it allows>:<rights>:<flags>".
std::string entry(const std::string& sid, DWORD rights, int flags) {
    return " " + sid + ":" + std::to_string(rights) + ":" + std::to_string(flags);
}

std::string entriesOf(ACL* list) {
    std::string entries;
    void* found = nullptr;
    for (DWORD index = 0; index < list->AceCount && ::GetAce(list, index, &found); ++index) {
        auto* const allowed = static_cast<ACCESS_ALLOWED_ACE*>(found);
        EXPECT_EQ(allowed->Header.AceType, ACCESS_ALLOWED_ACE_TYPE);
        entries += entry(textOf(&allowed->SidStart), allowed->Mask, allowed->Header.AceFlags);
    }
    return entries;
}

std::string privateEntries(const std::string& user, int flags) {
    return entry(user, FILE_ALL_ACCESS, flags) + entry(LOCAL_SYSTEM, FILE_ALL_ACCESS, flags) +
           entry(ADMINISTRATORS, FILE_ALL_ACCESS, flags);
}

class Profile : public testing::Test {
protected:
    Profile() {
        self = this;
        testing::setVariable("ALLUSERSPROFILE", allUsers.path().c_str());
        testing::setVariable("ZQB_USE_STORE_PATH", nullptr);
        testing::setVariable("ZQB_USE_IDENT", "id");
        Sid user;
        user.assignCurrentUser();
        owner = me = textOf(user.get());
    }

    static void note(std::string_view path, const std::string& what) {
        self->notes.push_back(std::string(path.substr(path.find_last_of("/\\") + 1)) + what);
    }

    static BOOL WINAPI createDirectory(const char* path, SECURITY_ATTRIBUTES* attributes) {
        const auto* const descriptor =
            attributes != nullptr ? static_cast<SECURITY_DESCRIPTOR*>(attributes->lpSecurityDescriptor) : nullptr;
        const bool isProtected = descriptor != nullptr && (descriptor->Control & SE_DACL_PROTECTED) != 0;
        note(path, isProtected ? " made with only" + entriesOf(descriptor->Dacl) : " made");
        return ::CreateDirectoryA(path, nullptr);
    }

    /// Everything belongs to `owner`, and the administrators may do the least there is.
    static DWORD WINAPI getNamedSecurityInfo(const char*, SE_OBJECT_TYPE, SECURITY_INFORMATION, PSID* owner, PSID*,
                                             ACL** list, ACL**, PSECURITY_DESCRIPTOR* descriptor) {
        const std::string text = "O:" + self->owner + "D:(A;;0x1;;;BA)";
        ::ConvertStringSecurityDescriptorToSecurityDescriptorA(text.c_str(), SDDL_REVISION_1, descriptor, nullptr);
        BOOL ignored = FALSE;
        return (owner != nullptr ? ::GetSecurityDescriptorOwner(*descriptor, owner, &ignored)
                                 : ::GetSecurityDescriptorDacl(*descriptor, &ignored, list, &ignored))
                   ? 0
                   : ::GetLastError();
    }

    static DWORD WINAPI setNamedSecurityInfo(char* path, SE_OBJECT_TYPE, SECURITY_INFORMATION what, PSID, PSID,
                                             ACL* list, ACL*) {
        note(path, ((what & PROTECTED_DACL_SECURITY_INFORMATION) != 0 ? " allows only" : " allows") + entriesOf(list));
        return self->listError;
    }

    static BOOL WINAPI setFileSecurity(const char* path, SECURITY_INFORMATION what, PSECURITY_DESCRIPTOR descriptor) {
        EXPECT_EQ(what, OWNER_SECURITY_INFORMATION);
        note(path, " goes to " + textOf(static_cast<SECURITY_DESCRIPTOR*>(descriptor)->Owner));
        return TRUE;
    }

    std::string ownPath(bool create = true) {
        UserProfile::getUserProfilePath(path, "ignored", true, false, create);
        return path.c_str();
    }
    void open(const char* user) { UserProfile::openUserProfilePath(path, user, nullptr, true); }

    /// Returns the number and the message.
    static std::string errorOf(const std::function<void()>& action) {
        const std::string report = testing::reportOf(action);
        return report.substr(report.find(' ') + 1);
    }

    static inline Profile* self = nullptr;
    const testing::TemporaryDirectory allUsers;
    const testing::Replaced<SystemClient::SecurityCalls> standIns{
        SystemClient::securityCalls(),
        SystemClient::SecurityCalls{createDirectory, getNamedSecurityInfo, setNamedSecurityInfo, setFileSecurity}};
    zemtc::string path{zemtc::allocator::global_allocator()};
    std::string me;
    std::string owner;
    DWORD listError = 0;
    std::vector<std::string> notes;
};

TEST_F(Profile, IsMadeOnlyWhenAskedAndClosedToOthers) {
    EXPECT_THAT(errorOf([&] { ownPath(false); }), testing::StartsWith("91013 "));
    EXPECT_EQ(ownPath(), allUsers.path() + "\\.zqb\\id\\" + me);
    EXPECT_THAT(notes, ElementsAre(".zqb made", "id made",
                                   me + " made with only" + privateEntries(me, SUB_CONTAINERS_AND_OBJECTS_INHERIT)));

    UserProfile::getZqbKeystoreProfilePath(path, true);
    EXPECT_EQ(path.c_str(), allUsers.path() + "\\.zqb\\" + std::getenv("COMPUTERNAME") + "\\" + me);
}

TEST_F(Profile, IsRefusedWhenAStrangerOwnsIt) {
    for (const std::string& trusted : std::vector<std::string>{me, LOCAL_SYSTEM, ADMINISTRATORS}) {
        owner = trusted;
        EXPECT_NO_THROW(ownPath());
    }
    owner = "S-1-5-21-1-2-3-1001";
    EXPECT_THAT(errorOf([&] { ownPath(); }),
                testing::StartsWith("91001 System call 'GetNamedSecurityInfo' failed, rc=5:"));
}

TEST_F(Profile, AnAdministratorTakesAnotherUsersStoreAndHandsItBack) {
    const std::string system = LOCAL_SYSTEM;
    open("SYSTEM");
    EXPECT_EQ(path.c_str(), allUsers.path() + "\\.zqb\\id\\" + system);
    EXPECT_EQ(notes.back(), system + " goes to " + me);

    allUsers.write(".zqb/id/" + system + "/Plimsec_ZQB.DAT", "");
    notes.clear();
    UserProfile::closeUserProfilePath("SYSTEM", nullptr, true);
    const auto modifies =
        AllOf(HasSubstr(" allows "), HasSubstr(entry(system, 0x1301BF, 0)), HasSubstr(entry(ADMINISTRATORS, 1, 0)));
    EXPECT_THAT(notes,
                ElementsAre(system + " goes to " + system, modifies, "Plimsec_ZQB.DAT goes to " + system, modifies));

    EXPECT_THAT(errorOf([&] { open("no such user"); }),
                testing::StartsWith("91001 System call 'LookupAccountName' failed, rc=1332:"));
}

TEST_F(Profile, NobodyElseGetsAtAnotherUsersStore) {
    HANDLE own = nullptr;
    HANDLE restricted = nullptr;
    const Sid administrators(WinBuiltinAdministratorsSid);
    SID_AND_ATTRIBUTES disabled{administrators.get(), 0};
    ASSERT_TRUE(::OpenProcessToken(::GetCurrentProcess(), TOKEN_ALL_ACCESS, &own));
    ASSERT_TRUE(::CreateRestrictedToken(own, 0, 1, &disabled, 0, nullptr, 0, nullptr, &restricted));
    const zemtc::impl::owned_handle tokens[] = {zemtc::impl::owned_handle(own), zemtc::impl::owned_handle(restricted)};
    ASSERT_TRUE(::ImpersonateLoggedOnUser(restricted));
    EXPECT_EQ(errorOf([&] { open("SYSTEM"); }), "91006 Administrative privileges required");
    EXPECT_THAT(notes, ElementsAre(".zqb made"));
    EXPECT_NO_THROW(open(std::getenv("USERNAME")));
    ::RevertToSelf();
}

TEST_F(Profile, RightsForTheOwnerAloneReplaceTheListOrFail) {
    const std::string file = allUsers.write("file", "");
    EXPECT_EQ(FileAccessClient::setPermissions(file.c_str(), 0644), 0);
    EXPECT_EQ(FileAccessClient::setPermissions(file.c_str(), 0600), 0);
    EXPECT_THAT(notes, ElementsAre("file allows only" + entry("S-1-3-0", FILE_ALL_ACCESS, 0) + privateEntries(me, 0)));
    listError = ERROR_ACCESS_DENIED;
    EXPECT_EQ(FileAccessClient::setPermissions(file.c_str(), 0600), ERROR_ACCESS_DENIED);
}

}  // namespace
}  // namespace SecureStore
