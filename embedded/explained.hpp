// What SQLite tells of a statement without running it. To run even a query would lock the file, and a transaction that
// has read a file can't wait for its first write to it. SQLite may change the form of its explanations: then the tests
// of computed columns and of views fail.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace embedded {

class Session;

/// The rows of a PRAGMA that describes the schema. SQLite compiles it to a program that holds them as constants.
std::vector<std::vector<std::string>> readSchema(Session& session, const std::string& pragma);

/// Whether SQLite makes one result of several queries to run this one, as for a view with a UNION. False for a text
/// that it can't explain.
bool combinesQueries(Session& session, std::string_view query);

}  // namespace embedded
