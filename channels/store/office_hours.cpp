/*
 * Checks, stores and queries a channel's weekly hours. The Interval constructor that takes text
 * validates a day and two HH:MM times; update then writes each interval as two counts of seconds
 * since the start of Sunday, in place of the former rows. The loading constructor splits these
 * counts into day and time again, while isInOfficeHours compares them in SQL with a moment of the
 * week. The time zone is in the ChannelData row, so the two tables must be read and changed
 * together.
 */
#include "channels/store/office_hours.h"

#include "channels/store/channel_data.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "store/query.h"

namespace kmx::channels::data {

using db::Insert;
using db::Query;
using db::Update;
using std::chrono::seconds;

namespace {

constexpr std::string_view className = "kmx::channels::data::ChannelOfficeHours";
constexpr std::uint32_t secondsInDay = 24 * 60 * 60;

// HH:MM
seconds parseTime(const char* what, const std::string& text) {
  const auto digit = [&](int index) { return text[index] - '0'; };
  const auto isDigit = [&](int index) { return digit(index) >= 0 && digit(index) <= 9; };
  // The size is tested first, so that the digit tests don't index past the end of a shorter text.
  // "9:30" has four characters and is refused; it must be "09:30".
  if (text.size() == 5 && isDigit(0) && isDigit(1) && text[2] == ':' && isDigit(3) && isDigit(4)) {
    const int hours = digit(0) * 10 + digit(1), minutes = digit(3) * 10 + digit(4);
    // 24:00 is refused, so the latest end that can be given as text is 23:59.
    if (hours < 24 && minutes < 60)
      return std::chrono::hours(hours) + std::chrono::minutes(minutes);
  }
  throw invalid_remote_data(std::string(what) + " must be given as HH:MM; got " + text);
}

}  // namespace

ChannelOfficeHours::Interval::Interval(unsigned day, const std::string& start,
                                       const std::string& end, bool enabled)
    : day(day), enabled(enabled) {
  if (day > 6) {
    throw invalid_remote_data("Day must be in the range of [0-6]; got " + std::to_string(day));
  }
  this->start = parseTime("Start", start);
  this->end = parseTime("End", end);
  // Equal times are refused too, so an interval is never empty. One that passes midnight, such as
  // 22:00 to 02:00, must be split over two days.
  if (this->start >= this->end) {
    throw invalid_remote_data("Start must be less than end; got " + start + " >= " + end);
  }
}

std::string ChannelOfficeHours::formatTime(seconds time) {
  const auto twoDigits = [](std::int64_t number) {
    return (number < 10 ? "0" : "") + std::to_string(number);
  };
  // The cast drops odd seconds: 34200 seconds are 570 minutes, which gives 9 and 30, printed as
  // 09:30.
  const auto minutes = std::chrono::duration_cast<std::chrono::minutes>(time).count();
  return twoDigits(minutes / 60) + ':' + twoDigits(minutes % 60);
}

// No change of the time zone and a change to none both end up as no time zone here.
ChannelOfficeHours::ChannelOfficeHours(const Fields& fields)
    : timezone(fields.timezone.value_or(std::nullopt)),
      intervals(fields.intervals.value_or(std::vector<Interval>())) {}

ChannelOfficeHours::ChannelOfficeHours(MasterDb& db, std::int64_t channelDataId,
                                       std::optional<std::string> timezone)
    : channelDataId(channelDataId), timezone(std::move(timezone)) {
  Query rows(db,
             "select Enabled, IntervalBegin, IntervalEnd from ChannelOfficeHours"
             " where ChannelDataId = @id");
  rows.bind("@id", channelDataId);
  while (rows.next()) {
    bool enabled;
    std::uint32_t begin, end;
    rows >> enabled >> begin >> end;
    // Reverses ofWeek in update: 120600 / 86400 is day 1, and the remainder of 34200 seconds is
    // 09:30 on Monday.
    const auto day = begin / secondsInDay;
    // An end at exactly midnight counts as the next day, so a row from 0 to 86400 throws.
    if (day != end / secondsInDay || day > 6) {
      throw yul::db::db_error("Unable to establish day for interval with start=" +
                              std::to_string(begin) + " and end=" + std::to_string(end) +
                              "; channel data row id=" + std::to_string(channelDataId));
    }
    intervals.emplace_back(day, seconds(begin % secondsInDay), seconds(end % secondsInDay),
                           enabled);
  }
}

bool ChannelOfficeHours::update(MasterDb& db, const Fields& fields) {
  const auto text =
      ": Failed to update channel data with channelId=" + fields.channelExternalId + ": ";
  bool updated = false;
  succeeds(className, text, [&] {
    const auto id = ChannelData::getId(db, fields.channelExternalId);
    db::Transaction transaction(db);
    // A time zone that is set but null is written as well and clears the column; one that isn't
    // set leaves the column alone.
    if (fields.timezone && !Update(db, "ChannelData")
                                .put("OfficeHoursTimezone", *fields.timezone)
                                .where("ChannelDataId", id)
                                .run()) {
      YUL_LOG(2) << className
                 << ": Error updating OfficeHoursTimezone in ChannelData with row id=" << id;
      // Leaves before the commit and before any interval is touched, with updated still false.
      return;
    }
    if (fields.intervals) {
      // An empty list thus removes all hours, after which isInOfficeHours finds the channel open
      // at any time.
      Query(db, "delete from ChannelOfficeHours where ChannelDataId = @id").bind("@id", id).run();
      for (const auto& interval : *fields.intervals) {
        const auto ofWeek = [&](seconds time) {
          // The largest value from parsed times is Saturday 23:59, 6 * 86400 + 86340 = 604740.
          return static_cast<std::uint32_t>(interval.day * secondsInDay + time.count());
        };
        Insert(db, "ChannelOfficeHours")
            .put("ChannelDataId", id)
            .put("Enabled", interval.enabled)
            .put("IntervalBegin", ofWeek(interval.start))
            .put("IntervalEnd", ofWeek(interval.end))
            .run();
      }
    }
    transaction.commit();
    updated = true;
  });
  return updated;
}

bool ChannelOfficeHours::isInOfficeHours(MasterDb& db, std::int64_t channelDataId,
                                         std::optional<std::uint32_t> secondsSinceSunday) {
  std::optional<std::string> timezone;
  {
    // The join gives a row if the channel has any interval, even a disabled one. With a time zone
    // and nothing but disabled intervals, the channel is therefore closed, not open.
    Query row(db,
              "select D.OfficeHoursTimezone from ChannelOfficeHours H"
              " join ChannelData D on H.ChannelDataId = D.ChannelDataId"
              " where H.ChannelDataId = @id limit 1");
    if (!row.bind("@id", channelDataId).next()) return true;
    row >> timezone;
  }
  if (!timezone) return true;

  // A moment given by the caller is used as it is; the time zone isn't applied to it.
  if (!secondsSinceSunday) {
    const auto& compute = db.config().secondsSinceSunday;
    // Without a means to compute the moment the answer is closed, unlike for missing hours or a
    // missing time zone, which mean open.
    if (!compute) return false;
    const auto now = kmx::data::now();
    try {
      secondsSinceSunday = compute(*timezone, now);
    } catch (const yul::os::system_error& e) {
      YUL_LOG(2) << className << ": Cannot determine if in office hours: " << e.what()
                 << "; assuming not in office hours";
      return false;
    }
    YUL_LOG(6) << className << ": Calculated " << *secondsSinceSunday
               << " seconds between Sunday and now=" << now << " for id=" << channelDataId
               << " timezone=" << *timezone;
  }
  // Sunday 09:00 to 17:00 is stored as 32400 to 61200: 61199 is inside, 61200 is not.
  return Query(db,
               "select 1 from ChannelOfficeHours where ChannelDataId = @id and Enabled = 1"
               " and IntervalBegin <= @seconds and IntervalEnd > @seconds")
      .bind("@id", channelDataId)
      .bind("@seconds", *secondsSinceSunday)
      .next();
}

}  // namespace kmx::channels::data
