// Jobs of the other files over TLS. Both sides check the server's certificate and its name against a CA file.
#include "Million.h"

namespace {

// The member pointer picks the side. The job is looked up only when this runs, since it may be
// registered later than the jobs here.
std::function<void()> OverTls(const char* job, std::function<void()> TJob::*side) {
  return [=] {
    const std::string ca = TestServer().Certificates + "/ca.pem";
    way.Keywords = "Use SSL=True;SSL CA Cert=" + ca + ";Ignore Server Certificate Constraints=False;";
    // Holds ca by reference, which is good only until the function returns; way is emptied before
    // that, which also keeps later jobs off TLS.
    way.Configure = [&ca](MYSQL* connection) {
      const my_bool yes = true;
      mysql_options(connection, MYSQL_OPT_SSL_CA, ca.c_str());
      mysql_options(connection, MYSQL_OPT_SSL_VERIFY_SERVER_CERT, &yes);
    };
    (JobNamed(job).*side)();
    way = {};
  };
}

// The repeated job's own Prepare is not taken over, so "tls-rows" has to pass MakeMillion again.
TJob Repeating(const char* job, const char* name, const char* text, std::function<void()> prepare = {}) {
  return {name, text, OverTls(job, &TJob::Yardstick), OverTls(job, &TJob::Driver), std::move(prepare)};
}

const TJobs kJobs = {
    Repeating("connect", "tls-connect", "500 connects over TLS"),
    Repeating("query", "tls-query", "20,000 times SELECT 1 over TLS"),
    Repeating("rows", "tls-rows", "a million rows over TLS", MakeMillion),
    Repeating("text", "tls-text", "20 texts of 16 MB over TLS"),
};

}  // namespace
