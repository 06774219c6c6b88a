// The C interface of a client library or an embedded-server library, which is opened by name.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Base/Errors.h"
#include "Base/Module.h"
#include "Base/Process.h"

namespace rynx {

// The library's handles.
struct MYSQL;
struct MYSQL_RES;
struct MYSQL_STMT;

// The beginning of its description of a column.
struct MYSQL_FIELD {
  const char *Name, *OrgName, *Table, *OrgTable, *Database, *Catalog, *Default;
  unsigned long Length, MaxLength;
  unsigned TextLengths[7];
  unsigned Flags, Decimals, CharsetNr, Type;
};

// Where it finds a parameter, or leaves a value. The members without a meaning here are its own.
struct MYSQL_BIND {
  unsigned long* Length;
  char* IsNull;
  void* Buffer;
  char* Error;
  void* OwnPointers[4];
  unsigned long BufferLength;
  unsigned long OwnLengths[2];
  unsigned OwnNumbers[2];
  unsigned Type;
  char OwnError;
  char IsUnsigned;
  char OwnFlags[2];
  void* Extension;
};

// A date, a time or both, as a parameter's buffer holds them.
struct MYSQL_TIME {
  unsigned Year, Month, Day, Hour, Minute, Second;
  unsigned long Microseconds;
  char IsNegative = false;
  int Kind = 1;            // date and time; the type of the parameter says which parts count
  int TimeZoneOffset = 0;  // only newer libraries have it
};

enum TMySqlOption : int {
  MYSQL_OPT_CONNECT_TIMEOUT = 0,
  MYSQL_SET_CHARSET_NAME = 7,
  MYSQL_OPT_LOCAL_INFILE = 8,
  MYSQL_OPT_PROTOCOL = 9,
  MYSQL_OPT_SSL_VERIFY_SERVER_CERT = 21,  // in MariaDB's libraries
};

// One for each name, for as long as the process lives: a server that has ended cannot be started again, and a library
// that is unloaded leaves its threads behind.
class TMySqlLibrary {
  // Calling a function that the library lacks is an error; lacking it is not.
  template <class TFunction>
  class TEntry {
   public:
    TEntry(const TMySqlLibrary* library, const char* name)
        : library_(library), function_(library->file_.Find<TFunction>(name)) {}

    template <class... TArgs>
    auto operator()(TArgs... args) const {
      if (!function_) library_->ThrowNotLinked();
      return function_(args...);
    }

   private:
    const TMySqlLibrary* library_;
    TFunction* function_;
  };

  // In front of the entries, which need them.
  const std::string name_;
  const bool isEmbedded_;
  const kelvorn::TSharedLibrary file_;

 public:
  // Throws when there is no such library, or when it is older than 4.1.
  static TMySqlLibrary& Load(const std::string& name, bool isEmbedded);
  // Before the first connect. The arguments are those of the embedded server, which runs from then on: with others,
  // or after a start that failed, this throws.
  void Start(const std::vector<std::string>& arguments);
  // Ends the embedded server, which must have no connection left.
  void End() const;

  bool IsEmbedded() const { return isEmbedded_; }
  bool IsMariaDB() const { return file_.Find<void()>("mariadb_connection"); }
  // TServerStatus as of the last result.
  uint16_t ServerStatus(const MYSQL* mysql) const;

  using TText = const char*;
  using TSize = unsigned long;
  using TCount = unsigned long long;
#define ENTRY(name, ...)           \
  const TEntry<__VA_ARGS__> name { \
    this, #name                    \
  }
  ENTRY(mysql_get_client_info, TText());
  ENTRY(mysql_server_init, int(int, char**, char**));
  ENTRY(mysql_server_end, void());
  ENTRY(mysql_thread_init, char());
  ENTRY(mysql_thread_end, void());

  ENTRY(mysql_init, MYSQL*(MYSQL*));
  ENTRY(mysql_options, int(MYSQL*, TMySqlOption, const void*));
  ENTRY(mysql_ssl_set, char(MYSQL*, TText key, TText cert, TText ca, TText caPath, TText cipher));
  ENTRY(mysql_set_local_infile_handler,
        void(MYSQL*, int (*open)(void**, TText, void*), int (*read)(void*, char*, unsigned), void (*close)(void*),
             int (*error)(void*, char*, unsigned), void*));
  ENTRY(mysql_real_connect, MYSQL*(MYSQL*, TText host, TText user, TText password, TText database, unsigned port,
                                   TText socket, TSize flags));
  ENTRY(mysql_close, void(MYSQL*));
  ENTRY(mysql_get_socket, int(MYSQL*));
  ENTRY(mysql_get_ssl_cipher, TText(MYSQL*));
  ENTRY(mysql_get_server_info, TText(MYSQL*));
  ENTRY(mysql_get_host_info, TText(MYSQL*));
  ENTRY(mysql_thread_id, TSize(MYSQL*));
  ENTRY(mysql_errno, unsigned(MYSQL*));
  ENTRY(mysql_sqlstate, TText(MYSQL*));
  ENTRY(mysql_error, TText(MYSQL*));

  ENTRY(mysql_select_db, int(MYSQL*, TText));
  ENTRY(mysql_ping, int(MYSQL*));
  ENTRY(mysql_stat, TText(MYSQL*));

  ENTRY(mysql_real_query, int(MYSQL*, TText, TSize));
  ENTRY(mysql_field_count, unsigned(MYSQL*));
  ENTRY(mysql_affected_rows, TCount(MYSQL*));
  ENTRY(mysql_insert_id, TCount(MYSQL*));
  ENTRY(mysql_warning_count, unsigned(MYSQL*));
  ENTRY(mysql_info, TText(MYSQL*));
  ENTRY(mysql_more_results, char(MYSQL*));
  ENTRY(mysql_next_result, int(MYSQL*));
  ENTRY(mysql_use_result, MYSQL_RES*(MYSQL*));
  ENTRY(mysql_num_fields, unsigned(MYSQL_RES*));
  ENTRY(mysql_fetch_field_direct, const MYSQL_FIELD*(MYSQL_RES*, unsigned));
  ENTRY(mysql_fetch_row, char**(MYSQL_RES*));
  ENTRY(mysql_fetch_lengths, TSize*(MYSQL_RES*));
  ENTRY(mysql_free_result, void(MYSQL_RES*));

  ENTRY(mysql_stmt_init, MYSQL_STMT*(MYSQL*));
  ENTRY(mysql_stmt_prepare, int(MYSQL_STMT*, TText, TSize));
  ENTRY(mysql_stmt_param_count, TSize(MYSQL_STMT*));
  ENTRY(mysql_stmt_bind_param, char(MYSQL_STMT*, MYSQL_BIND*));
  ENTRY(mysql_stmt_execute, int(MYSQL_STMT*));
  ENTRY(mysql_stmt_result_metadata, MYSQL_RES*(MYSQL_STMT*));
  ENTRY(mysql_stmt_bind_result, char(MYSQL_STMT*, MYSQL_BIND*));
  ENTRY(mysql_stmt_store_result, int(MYSQL_STMT*));
  ENTRY(mysql_stmt_fetch, int(MYSQL_STMT*));
  ENTRY(mysql_stmt_fetch_column, int(MYSQL_STMT*, MYSQL_BIND*, unsigned column, TSize offset));
  ENTRY(mysql_stmt_free_result, char(MYSQL_STMT*));
  ENTRY(mysql_stmt_next_result, int(MYSQL_STMT*));
  ENTRY(mysql_stmt_close, char(MYSQL_STMT*));
  ENTRY(mysql_stmt_errno, unsigned(MYSQL_STMT*));
  ENTRY(mysql_stmt_sqlstate, TText(MYSQL_STMT*));
  ENTRY(mysql_stmt_error, TText(MYSQL_STMT*));
#undef ENTRY

 private:
  TMySqlLibrary(const std::string& name, bool isEmbedded);

  [[noreturn]] void ThrowNotLinked() const;
  size_t FindServerStatus() const;
  void InitServer();

  size_t statusOffset_ = 0;
  // Of the one start. The server goes on pointing into them.
  std::optional<std::vector<std::string>> arguments_;
  std::vector<char*> argv_;
  std::string startFailure_;
  kelvorn::TProcessMark startedIn_;
};

}  // namespace rynx
