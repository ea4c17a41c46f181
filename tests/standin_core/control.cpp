#include "standin_core/control.h"

#include <fstream>
#include <sstream>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace standin {
namespace {

json::object toJson(const Order& order) {
  json::object object{{"print", order.Print}, {"error", order.Error},           {"code", order.Code},
                      {"hang", order.Hang},   {"disconnect", order.Disconnect}, {"always", order.Always}};
  // Left out when unset, so that toOrder reads it back as no status and Obey does not exit.
  if (order.Status) object["status"] = *order.Status;
  return object;
}

Order toOrder(const json::object& object) {
  const auto text = [&](const char* key) { return std::string(FindText(object, key)); };
  // A missing value, or one of another type, counts as false.
  const auto flag = [&](const char* key) {
    const json::value* value = object.if_contains(key);
    return value && value->is_bool() && value->get_bool();
  };
  const auto number = [&](const char* key) -> std::optional<int> {
    const json::value* value = object.if_contains(key);
    if (!value || !value->is_int64()) return std::nullopt;
    return static_cast<int>(value->get_int64());
  };
  return {.Print = text("print"),
          .Status = number("status"),
          .Error = text("error"),
          .Code = number("code").value_or(2),
          .Hang = flag("hang"),
          .Disconnect = flag("disconnect"),
          .Always = flag("always")};
}

// Returns the object under the key, and puts an empty one there if it is missing or of another
// type. The reference is for immediate use within an edit.
json::object& member(json::object& object, std::string_view key) {
  json::value& value = object[key];
  if (!value.is_object()) value = json::object();
  return value.get_object();
}

}  // namespace

void Control::Give(const std::string& name, const Order& order) {
  change([&](json::object& control) {
    json::value& orders = member(control, "orders")[name];
    if (!orders.is_array()) orders = json::array();
    orders.get_array().push_back(toJson(order));
  });
}

void Control::Forget(const std::string& name) {
  change([&](json::object& control) { member(control, "orders").erase(name); });
}

std::optional<Order> Control::Take(const std::string& name) {
  // A look without the lock spares rewriting the file in the usual case, when nothing was ordered
  // for this name.
  const json::object now = read();
  const json::object* known = FindObject(now, "orders");
  if (!known || !known->contains(name)) return std::nullopt;
  std::optional<Order> order;
  change([&](json::object& control) {
    json::value& orders = member(control, "orders")[name];
    // Checked again under the lock. The array stays in the file after its last order is taken, so
    // a known name may have none left.
    if (!orders.is_array() || orders.get_array().empty()) return;
    order = toOrder(orders.get_array().front().as_object());
    // An order that applies always stays in front, so those given after it are not reached until
    // Forget removes them all.
    if (!order->Always) orders.get_array().erase(orders.get_array().begin());
  });
  return order;
}

void Control::Flow(const std::string& counter, std::int64_t bytes) {
  change([&](json::object& control) {
    json::value& flowed = member(control, "flows")[counter];
    // A counter that is not there yet starts from 0: flows of 100 and 50 are stored as 150.
    flowed = (flowed.is_int64() ? flowed.get_int64() : 0) + bytes;
  });
}

std::vector<std::pair<std::string, std::int64_t>> Control::TakeFlows() {
  std::vector<std::pair<std::string, std::int64_t>> flows;
  if (!read().contains("flows")) return flows;
  // Reading and clearing happen under one lock, so bytes that Flow adds meanwhile are either
  // returned now or kept for the next call.
  change([&](json::object& control) {
    for (const auto& [name, bytes] : member(control, "flows")) flows.emplace_back(name, bytes.as_int64());
    control.erase("flows");
  });
  return flows;
}

void Control::Set(const std::string& name, json::value value) {
  // Values lie next to "orders" and "flows" in the same object, so those two names are taken.
  change([&](json::object& control) { control[name] = std::move(value); });
}

json::value Control::Get(const std::string& name) const {
  const json::object control = read();
  const json::value* value = control.if_contains(name);
  return value ? *value : json::value();
}

void Control::Log(const std::string& line) const {
  // O_CREAT is absent on purpose: without the file there is no log. O_APPEND and a single write
  // put each line at the end, even with several writers.
  const int file = open(LogPath().c_str(), O_WRONLY | O_APPEND | O_CLOEXEC);
  if (file < 0) return;
  const std::string text = line + "\n";
  if (write(file, text.data(), text.size()) < 0) perror("standin.log");
  close(file);
}

std::vector<std::string> Control::Lines() const {
  std::vector<std::string> lines;
  std::ifstream file(LogPath());
  // A line without its end is still being written.
  for (std::string line; std::getline(file, line) && !file.eof();) lines.push_back(line);
  return lines;
}

json::object Control::read() const {
  std::ostringstream text;
  text << std::ifstream(path()).rdbuf();
  // A missing file, or one that does not parse, counts as an empty object.
  return ParseJsonObject(text.str()).value_or(json::object());
}

void Control::change(const std::function<void(json::object&)>& edit) const {
  // The lock is on the folder because rename replaces the file itself, and a lock on the old file
  // would not hold back those who open the new one. An edit must not call `change`: the second
  // flock would wait for the first forever.
  const int folder = open(folder_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  flock(folder, LOCK_EX);
  json::object control = read();
  edit(control);
  const std::string next = path() + ".new";
  // The temporary stream is closed at the end of this statement, so the text is written out before
  // the rename.
  std::ofstream(next) << CompactJson(control);
  rename(next.c_str(), path().c_str());
  // Closing the folder releases the lock.
  close(folder);
}

void Obey(const Order& order) {
  FILE* const stream = order.Print.starts_with("panic: ") ? stderr : stdout;
  fputs(order.Print.c_str(), stream);
  // _exit does not flush the standard streams, so the text would be lost without this.
  fflush(stream);
  if (order.Status) _exit(*order.Status);
}

}  // namespace standin
