// Wallets in files and in what stands for the registry, made by the openssl program.
#include "TlsPeer.h"
#include "Transport/SsoStorage.h"

TEST(Wallet, SplitsItsLocation) {
  const struct {
    const char *Location, *Path, *FileName;
  } files[] = {
      {"/a/b", "/a/b", "cwallet.sso"}, {"/a.d/", "/a.d/", "cwallet.sso"}, {" /a/b.p12 ", "/a/", "b.p12"},
      {"./a", "./a", "cwallet.sso"},   {"..", "..", "cwallet.sso"},       {"b.sso", "", "b.sso"},
  };
  for (const auto& c : files) {
    TODBCSsoFileStorage wallet;
    wallet.SetFullWalletPath(c.Location);
    EXPECT_EQ(std::tie(wallet.Path(), wallet.FileName()), std::tie(c.Path, c.FileName)) << c.Location;
  }

  const TFolder root;
  std::filesystem::create_directories(root / "A/B/C");
  const std::string usual = TODBCSsoRegStorage().KeyPath().substr(0, TODBCSsoRegStorage().KeyPath().find("DEFAULT"));
  const struct {
    std::string Location, KeyPath, ValueName;
  } keys[] = {
      {"db", usual + "db", "cwallet.sso"}, {"db\\", usual + "db", "cwallet.sso"},
      {"db\\mine", usual + "db", "mine"},  {"\\A\\B\\C", "\\A\\B\\C", "cwallet.sso"},
      {"\\A\\B\\D", "\\A\\B", "D"},
  };
  for (const auto& c : keys) {
    TODBCSsoRegStorage wallet;
    wallet.SetRootKey(root / "");
    wallet.SetFullWalletRegPath(c.Location);
    EXPECT_EQ(std::tie(wallet.KeyPath(), wallet.ValueName()), std::tie(c.KeyPath, c.ValueName)) << c.Location;
  }
}

TEST(Wallet, IsReadOnFirstUseAndAgainAfterAnError) {
  const TFolder folder;
  const std::string exported = "pkcs12 -export -inkey " + Pki() / "key" + " -in " + Pem("client") + " -passout pass:";
  TODBCSsoFileStorage wallet;
  wallet.SetFullWalletPath(folder / "");
  EXPECT_THROW(wallet.Keys().GetCount(), EFileError);
  folder.Write("cwallet.sso", AsBytes("\xA1\xF8\x4E\x36"));
  EXPECT_EQ(MessageOf([&] { wallet.Keys().GetCount(); }), ErrorText(seWrongPKCS12Context));
  folder.Write("cwallet.sso", OpenSSL(exported + "secret"));
  EXPECT_EQ(MessageOf([&] { wallet.Keys().GetCount(); }), ErrorText(sePKCS12DataBroken));
  folder.Write("cwallet.sso", OpenSSL(exported + " -keypbe NONE"));
  EXPECT_EQ(wallet.Keys().GetCount(), 1u);

  folder.Write("cwallet.sso", OpenSSL(exported + " -nokeys"));
  EXPECT_EQ(wallet.Certificates().GetCount(), 2u);
  EXPECT_EQ(wallet.Keys().GetCount(), 1u);
  wallet.DeleteStorage();
  EXPECT_EQ(wallet.Keys().GetCount(), 0u);
}

TEST(Wallet, GivesTheClientItsCertificateAndItsAuthorities) {
  const TFolder home;
  setenv("XDG_CONFIG_HOME", (home / "").c_str(), true);
  std::filesystem::create_directories(home / "A/B");
  home.Write("A/B/cwallet.sso",
             OpenSSL("pkcs12 -export -inkey " + Pki() / "key" + " -in " + Pem("client") + " -passout pass:"));
  const auto outcome = [](const char* shown, std::string TSSLOptions::*where, const std::string& location,
                          const char* ca = "") {
    TSSLOptions ssl = Believing(ca);
    ssl.*where = location;
    return Outcome(Serving(shown, SayWhoCame, Curious), ssl);
  };
  EXPECT_EQ(outcome("good", &TSSLOptions::WalletPath, home / "A/B"), "client");
  EXPECT_EQ(outcome("public", &TSSLOptions::WalletPath, home / "A/B"), ErrorText(seCertNotTrusted));
  EXPECT_EQ(outcome("own", &TSSLOptions::WalletPath, home / "A/B", "own"), "client");
  EXPECT_EQ(outcome("good", &TSSLOptions::WalletReg, "\\A\\B"), "client");
  EXPECT_EQ(outcome("good", &TSSLOptions::WalletReg, "\\A\\B\\other"), ErrorText(seWrongPKCS12Context));
  EXPECT_EQ(outcome("public", &TSSLOptions::WalletReg, "nowhere"), "nobody");
}
