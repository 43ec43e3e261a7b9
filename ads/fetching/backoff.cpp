#include "ads/fetching/backoff.h"

#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "runtime/os/random.h"

namespace kmxads::ads {
namespace {

using data::Lane;
using data::Setback;
using Invalid = yul::json::parser::exception;

constexpr auto name = "kmxads::ads::AdClient";

std::string tableName(Lane::type lane, Setback::type setback) {
  constexpr const char* lanes[] = {"PostAdFetch", "PostAdPrefetch", "ChatListAdFetch",
                                   "ChatListAdPrefetch", "PostAdFetch"};
  return std::string("backoffTable") + lanes[lane] +
         (setback == Setback::NotFound ? "TimeSinceNotFoundError" : "TimeSinceLastFailure");
}

struct Row {
  std::uint32_t minimum, maximum;
};

std::vector<Row> readRows(const std::string& table) {
  std::vector<Row> rows;
  for (const auto& element : yul::json::parser::Array(table)) {
    const auto pair = element.asArray();
    if (pair.size() != 2) throw Invalid("Expected the size of every second array to be 2");
    rows.push_back({pair.at(0).asUint32(), pair.at(1).asUint32()});
  }
  if (rows.empty()) throw Invalid("Empty table");
  return rows;
}

}  // namespace

void checkBackoffTable(const std::string& text) {
  for (const Row& row : readRows(text)) {
    if (row.minimum > row.maximum) throw Invalid("Invalid value: min > max");
  }
}

Backoff::Backoff(data::Settings& settings) : settings_(settings) {
  for (std::size_t lane = 0; lane < Lane::count; ++lane) {
    for (const auto setback : {Setback::LastFailure, Setback::NotFound}) {
      nextRows_[lane][setback] = settings->lanes[lane].backoff[setback].row;
    }
  }
}

Duration Backoff::nextBackoff(Kind kind, bool prefetch, Setback::type setback) {
  const auto lane = Lane::of(kind, prefetch);
  if (lane) try {
      const auto& tables = kind == data::Ad::KmxdsType::ChatList ? settings_->chatListBackoffTables
                                                                 : settings_->postBackoffTables;
      const auto rows = readRows(tables[setback]);
      const auto row = std::min<std::uint32_t>(nextRows_[*lane][setback], rows.size() - 1);
      if (rows[row].maximum < rows[row].minimum) throw Invalid("min/max values are nonsense");
      std::uniform_int_distribution draw(rows[row].minimum, rows[row].maximum);
      data::Settings::Fields fields;
      fields.lanes[*lane].backoff[setback] = {std::chrono::seconds(draw(yul::random::generator())),
                                              row};
      settings_.update(fields);
      nextRows_[*lane][setback] = row + 1;
    } catch (const Invalid& error) {
      YUL_LOG(2) << name << ": Failed to parse " << tableName(*lane, setback) << ": "
                 << error.what();
    } catch (const yul::db::db_error& error) {
      YUL_LOG(2) << name << ": Failed to record " << tableName(*lane, setback) << ": "
                 << error.what();
    }
  return settings_->lanes[lane.value_or(Lane::Post)].backoff[setback].delay;
}

void Backoff::resetBackoff(Kind kind, bool prefetch) {
  const auto lane = Lane::of(kind, prefetch);
  if (!lane) return;
  data::Settings::Fields fields;
  for (const auto setback : {Setback::LastFailure, Setback::NotFound}) {
    fields.lanes[*lane].backoff[setback].row = nextRows_[*lane][setback] = 0;
  }
  succeeds(name, ": Failed to reset the back-off: ", [&] { settings_.update(fields); });
}

void Backoff::postponeRequests(Kind kind, bool prefetch, std::optional<Duration> delay) {
  const auto lane = Lane::of(kind, prefetch);
  if (!lane) return;
  const std::int64_t stored = settings_->lanes[*lane].nextRequestTime;
  const std::int64_t time =
      delay
          ? std::max<std::int64_t>(stored, (kmx::data::nowInMilliseconds() + delay->count()) / 1000)
          : 0;
  if (time == stored) return;
  data::Settings::Fields fields;
  fields.lanes[*lane].nextRequestTime = time;
  settings_.update(fields);
}

}  // namespace kmxads::ads
