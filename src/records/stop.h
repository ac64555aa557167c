#pragma once
#include <exception>
#include <string>
#include <string_view>

// The end of a run before its time. Nobody catches it but who starts runs: every file is closed then, so that the listing is
// complete, and the program ends with status 1, after the other models of a batch.
struct Stop : std::exception {
  std::string message;  // for the screen; blank when the listing says all
  std::string reason;   // lines for standard error; blank when they are the last ones of the listing
  explicit Stop(std::string_view message, std::string_view reason = "") : message(message), reason(reason) {}
  const char* what() const noexcept override { return message.c_str(); }
};

// The common stop routine. Whoever finds a fatal error writes what is wrong to the listing first.
[[noreturn]] inline void USTOP(std::string_view message = "", std::string_view reason = "") {
  throw Stop(message, reason);
}
