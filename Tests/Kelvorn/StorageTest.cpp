// The lists of a storage, and the files that its items come from.
#include <unistd.h>

#include "Base/Files.h"
#include "ErrorOf.h"
#include "Identity.h"
#include "Secure/FileStorage.h"
#include "Support/MessageOf.h"

using namespace kelvorn;

namespace {

TEST(Storage, KeepsOneItemOfANameInEachList) {
  TKvMemoryStorage storage;
  storage.Keys().Add({"a", {1}});
  storage.Certificates().Add({"a", {2}}, true);
  // With true as second argument a name that is taken is refused and the old item stays; without
  // it, as below, the new item replaces the old one.
  EXPECT_EQ(ErrorOf([&] { storage.Keys().Add({"a", {3}}, true); }), seDuplicateObjName);
  EXPECT_EQ(storage.Keys().Find("a")->Data, TBytes{1});
  storage.Keys().Add({"a", {4}});
  EXPECT_EQ(storage.Keys().GetCount(), 1u);
  EXPECT_EQ(storage.Keys().Find("a")->Data, TBytes{4});

  storage.Keys().Clear();
  EXPECT_EQ(storage.Keys().Find("a"), nullptr);
  EXPECT_EQ(storage.Certificates().GetCount(), 1u);
}

TEST(ReadFile, ReadsAllOfAFileAndNothingElse) {
  const TFolder folder;
  for (const size_t size : {0, 8192, 20'000}) {
    const TBytes content(size, 'x');
    EXPECT_EQ(ToBytes(ReadFile(folder.Write("file", content))), content);
  }
  // A missing file, a folder, and a device that has no end, on which reading up to the end would
  // not return.
  for (const std::string& path : {folder / "none", folder / "", std::string("/dev/zero")})
    EXPECT_THROW(ReadFile(path), EFileError) << path;
}

TEST(FileStorage, BelievesNoFileThatOthersMayHaveWritten) {
  const TFolder folder;
  const std::string file = folder.Write("host", "ssh-ed25519 AAAA");
  // Answers the error's message, or an empty one if the key was found. Each call makes a new
  // storage, so nothing read under earlier permissions can be reused.
  const auto refusal = [](const std::string& path) {
    TKvFileStorage storage;
    storage.SetPath(path);
    return MessageOf<EFileError>([&] { EXPECT_NE(storage.Keys().Find("host"), nullptr); });
  };
  // Writable by the owner alone, by the group too, and by everybody.
  for (const mode_t mode : {0644, 0664, 0646}) {
    chmod(file.c_str(), mode);
    EXPECT_EQ(refusal(folder.Path()).ends_with("Other users can write to it"), mode != 0644) << mode;
  }

  // In the folder that nobody has named, and where everybody can put a file, the owner counts too. Only root can give
  // a file away.
  chmod(file.c_str(), 0644);
  // The current folder belongs to the whole process, so it is put back below.
  const auto before = std::filesystem::current_path();
  std::filesystem::current_path(folder.Path());
  EXPECT_EQ(refusal("."), "");
  if (chown(file.c_str(), 1, 1) == 0) {
    EXPECT_TRUE(refusal(".").ends_with("It belongs to another user"));
    EXPECT_EQ(refusal(folder.Path()), "");
    // Once everybody may write to the folder, the owner counts even though the folder was named.
    chmod(folder.Path().c_str(), 01777);
    EXPECT_TRUE(refusal(folder.Path()).ends_with("It belongs to another user"));
  }
  std::filesystem::current_path(before);

  unlink(file.c_str());
  // Opening a pipe to read normally waits for a writer, so the storage has to notice the kind of
  // file without getting stuck.
  ASSERT_EQ(mkfifo(file.c_str(), 0644), 0);
  EXPECT_TRUE(refusal(folder.Path()).ends_with("It is not a regular file"));
}

}  // namespace
