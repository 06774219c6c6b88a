// The lists of a storage, and the files that its items come from.
#include "Secure/Storage.h"

#include "Base/Files.h"
#include "ErrorOf.h"
#include "Identity.h"

using namespace kelvorn;

namespace {

TEST(Storage, KeepsOneItemOfANameInEachList) {
  TKvMemoryStorage storage;
  storage.Keys().Add({"a", {1}});
  storage.Certificates().Add({"a", {2}}, true);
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
  for (const std::string& path : {folder / "none", folder / "", std::string("/dev/zero")})
    EXPECT_THROW(ReadFile(path), EFileError) << path;
}

}  // namespace
