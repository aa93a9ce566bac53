// Databases for tests: SQLite files, and a PostgreSQL and a MariaDB server that the tests start themselves.
// Functions throw if a server or a statement fails, so that the test fails too.
#pragma once

#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <optional>

#include "support/shell.h"
#include "support/temp_folder.h"

namespace varnock {

// Runs the statements on the file, which is created if necessary. Returns the rows on separate lines, with
// "|" between values.
inline std::string runSqlite(const std::string& path, const std::string& statements) {
    // Uses the program sqlite3 only for statements with these words, because the library doesn't know them.
    // Starting the program takes longer than most statements.
    constexpr const char* ownWords[] = {".dbconfig", "generate_series", "readfile"};
    if (std::ranges::any_of(ownWords,
                            [&](const char* word) { return statements.find(word) != std::string::npos; })) {
        const TempFolder scratch;
        scratch.write("script.sql", "PRAGMA synchronous = OFF;\n" + statements);
        return runShell("sqlite3 -bail '" + path + "' < " + scratch.path("script.sql"));
    }
    sqlite3* opened = nullptr;
    const bool isOpen = sqlite3_open(path.c_str(), &opened) == SQLITE_OK;
    const std::unique_ptr<sqlite3, int (*)(sqlite3*)> database(opened, sqlite3_close);
    std::string rows;
    const auto addRow = [](void* answer, int count, char** values, char**) {
        std::string& all = *static_cast<std::string*>(answer);
        for (int i = 0; i < count; ++i) all.append(i > 0 ? "|" : "").append(values[i] ? values[i] : "");
        all += '\n';
        return 0;
    };
    const std::string text = "PRAGMA synchronous = OFF;\n" + statements;
    if (!isOpen || sqlite3_exec(opened, text.c_str(), addRow, &rows, nullptr) != SQLITE_OK)
        throw std::runtime_error(path + ": " + sqlite3_errmsg(opened));
    return rows;
}
inline std::string runSqliteFile(const std::string& path, const std::string& script) {
    std::ifstream file(script);
    if (!file) throw std::runtime_error("can't read " + script);
    return runSqlite(path, {std::istreambuf_iterator<char>(file), {}});
}

// Returns the beginning of a shell command that runs the rest as this user if the tests run as root. Database
// servers refuse to run as root.
inline std::string asUser(const std::string& name) {
    if (geteuid() != 0) return {};
    return "env USER=" + name + " setpriv --reuid=" + name + " --regid=" + name + " --clear-groups ";
}

// A PostgreSQL server. It can be reached only through a socket in its own folder, and takes about two seconds
// to start.
class PostgresCluster {
public:
    static constexpr const char* dataSource = "TestCluster";
    static constexpr const char* database = "postgres";
    static constexpr const char* user = "reporter";
    static constexpr const char* password = "s3cr;et} 'w\"ord";

    PostgresCluster() {
        folder_.write("password", password);
        if (geteuid() == 0) runShell("chown -R postgres " + folder_.path());
        change("initdb -N -E UTF8 --locale=C -A scram-sha-256 -U " + std::string(user) +
               " --pwfile=password -D data");
        start();
        folder_.write("odbc.ini", "[" + std::string(dataSource) +
                                      "]\nDriver=PostgreSQL Unicode\nServername=" + folder_.path() +
                                      "\nDatabase=" + database + "\nCommLog=0\nReadOnly=1\n");
        setenv("ODBCINI", odbcIni().c_str(), 1);
    }

    // Returns the value of ODBCINI with which other processes find the data source. The constructor sets it
    // for this process.
    std::string odbcIni() const { return folder_.path("odbc.ini"); }
    std::string socketFolder() const { return folder_.path(); }

    // Runs the statements, and returns the rows in the form of `runSqlite`.
    std::string run(const std::string& statements) const {
        folder_.write("script.sql", statements);
        return runShell("PGCLIENTENCODING=UTF8 PGPASSWORD=\"$(cat " + folder_.path("password") + ")\" " +
                        programs_ + "/psql -XqAt -v ON_ERROR_STOP=1 -h " + folder_.path() + " -U " + user +
                        " -d " + database + " -f " + folder_.path("script.sql"));
    }
    void start() const {
        change("pg_ctl -w -D data -l log -o \"-k " + folder_.path() +
               " -c listen_addresses= -c fsync=off\" start");
    }
    // Stops the server without telling its clients.
    void stop() const { runShell(stopping_); }
    // Returns the process ids of all sessions except that of `run`, one on each line.
    std::string sessions() const {
        return run(
            "SELECT pid FROM pg_stat_activity WHERE backend_type = 'client backend' AND pid <> "
            "pg_backend_pid() ORDER BY pid");
    }
    // Makes one session crash. The server then ends all other sessions and restarts. Returns once it accepts
    // connections again.
    void crashSession() const {
        const std::string writer =
            "SELECT pid FROM pg_stat_activity WHERE backend_type = 'background writer'";
        const std::string before = run(writer);
        const std::string all = sessions();
        runShell("kill -9 " + all.substr(0, all.find('\n')));
        for (int attempt = 0; attempt < 300; ++attempt) {
            usleep(100'000);
            try {
                if (run(writer) != before) return;
            } catch (const std::runtime_error&) {
                // Tries again, because the server is still restarting.
            }
        }
        throw std::runtime_error("the server didn't come back");
    }

private:
    std::string tool(const std::string& command, const std::string& lock = {}) const {
        return "cd " + folder_.path() + " && " + lock + asUser("postgres") + programs_ + "/" + command;
    }
    // Runs a command that changes the server's files. It holds a lock, so that `end_` deletes the folder only
    // after the command has ended, even if the tests are killed meanwhile.
    void change(const std::string& command) const { runShell(tool(command, "flock -o . ")); }

    TempFolder folder_;
    std::string programs_ = runShell("printf %s \"$(ls -dv /usr/lib/postgresql/*/bin | tail -n 1)\"");
    std::string stopping_ = tool("pg_ctl -w -D data -m immediate stop");
    Companion end_{"read -r _; exec 9<" + folder_.path() + "; flock 9; " + stopping_ + "; rm -rf " +
                   folder_.path()};
};

// A MariaDB server. It can be reached only through a socket in its own folder, and takes about three seconds
// to start.
class MariaDbServer {
public:
    static constexpr const char* database = "shop";
    static constexpr const char* user = "reporter";
    static constexpr const char* password = "pass word";

    MariaDbServer() {
        if (geteuid() == 0) runShell("chown -R mysql " + folder_.path());
        // Turns InnoDB off, because the server then starts in half the time. Sets `tmpdir`, because servers
        // with a common folder delete each other's temporary tables when they start.
        const std::string options =
            " --no-defaults --innodb=OFF --default-storage-engine=Aria --debug-no-sync --datadir=" +
            folder_.path("data") + " --tmpdir=" + folder_.path("data");
        // The script locks the folder while it installs the server, so that the folder is deleted only
        // afterwards, even if the tests are killed meanwhile. Debian installs mariadbd in /usr/sbin, which
        // only root has in the path.
        server_.emplace("{ PATH=$PATH:/usr/sbin; exec 9<" + folder_.path() + "; flock 9; " + asOwner_ +
                        "mariadb-install-db --skip-test-db" + options + " && exec " + asOwner_ + "mariadbd" +
                        options + " --skip-networking --socket=" + socket() + "; } >" + folder_.path("log") +
                        " 2>&1 & read -r _; kill -9 $!; flock " + folder_.path() + " rm -rf " +
                        folder_.path());
        for (int attempt = 0; access(socket().c_str(), F_OK) != 0; ++attempt) {
            if (attempt == 300) throw std::runtime_error("MariaDB doesn't start: " + folder_.read("log"));
            usleep(100'000);
        }
        run("CREATE USER " + std::string(user) + " IDENTIFIED BY '" + password + "'; GRANT ALL ON *.* TO " +
            user);
    }

    std::string socket() const { return folder_.path("socket"); }

    // Runs the statements, and returns the rows in the form of `runSqlite`.
    std::string run(const std::string& statements) const {
        folder_.write("script.sql", statements);
        std::string rows =
            runShell(asOwner_ + "mariadb --no-defaults --default-character-set=utf8mb4 -NB -S " + socket() +
                     " < " + folder_.path("script.sql"));
        std::ranges::replace(rows, '\t', '|');
        return rows;
    }

private:
    TempFolder folder_;
    std::string asOwner_ = asUser("mysql");
    std::optional<Companion> server_;
};

// Return the server that all tests of a program share. The first call starts it.
inline const PostgresCluster& sharedPostgresCluster() {
    static const PostgresCluster cluster;
    return cluster;
}
inline const MariaDbServer& sharedMariaDbServer() {
    static const MariaDbServer server;
    return server;
}

}  // namespace varnock
