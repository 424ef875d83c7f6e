#include "web/machine/job_list.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "frameworklib/core/utilities.h"
#include "frameworklib/core/write_filter.h"
#include "frameworklib/http/text.h"
#include "model/records/printed_jobs.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "web/machine/job_texts.h"
#include "web/machine/time_range.h"

namespace {

/// The reader can choose from `rangeCount` time ranges: all time, the present month and the 30 months before
/// it.
constexpr int rangeCount = 32, rowsPerPage = 500;

/// A time range to choose from. Range 0 is all time, 1 is the present month, 2 is the month before, and so
/// on.
struct TimeRange {
  explicit TimeRange(int range) {
    if (range == 0) return;
    // The months are those of the calendar in which TIME_Format shows dates: UTC on the panel computer, and
    // local time elsewhere.
    const plat::Zone zone = WriteFilter_EmbeddedEdition() ? plat::Zone::utc : plat::Zone::local;
    const plat::Calendar today = plat::calendar(plat::now().seconds, zone);
    // The number of months from January of the year 0 to the month of this range. Below, the month 13 stands
    // for January of the next year.
    const int months = today.year * 12 + today.month - range;
    begin = plat::seconds_of({months / 12, months % 12 + 1}, zone);
    end = plat::seconds_of({months / 12, months % 12 + 2}, zone);

    constexpr const char* names[] = {"January", "February", "March",     "April",   "May",      "June",
                                     "July",    "August",   "September", "October", "November", "December"};
    label = fmt::format("{} {:02}", names[months % 12], months / 12 % 100);
  }

  /// Returns true when the time lies in the range. The midnight between two months lies in both of them.
  [[nodiscard]] bool Holds(std::int64_t time) const { return end == 0 || (begin <= time && time <= end); }

  std::string label = "All";
  std::int64_t begin = 0, end = 0;  ///< seconds since 1970; both are 0 for all time
};

/// Returns the numbers of the jobs that were started in the range and have this text in their names. Upper
/// and lower case don't matter. The newest job comes first.
std::vector<int> Matching(const PrintJobs& jobs, const TimeRange& range, std::string_view partOfName) {
  const std::string part = plat::upper(partOfName);
  std::vector<int> numbers;
  for (int number = static_cast<int>(jobs.size()) - 1; number >= 0; --number) {
    const PrintJobRecord& job = jobs[number];
    if (!range.Holds(job.startTime)) continue;
    if (part.empty() || plat::upper(job.name).find(part) != std::string::npos) numbers.push_back(number);
  }
  return numbers;
}

std::string DateOf(const PrintJobRecord& job) {
  return TIME_Format(timeDate | timeHourMinute, job.startTime);
}

std::string MetresOf(const PrintJobRecord& job) {
  return IsIdleEntry(job) ? "" : fmt::format("{:.1f}", PrintedMetres(job));
}

std::string DurationOf(const PrintJobRecord& job) {
  const std::int64_t seconds = SecondsFrom(job.startTime, job.endTime);
  return seconds != 0 ? JobDurationText(seconds) : "";
}

/// Returns how the job has ended. `errorSeparator` stands between the numbers of an error. Returns an empty
/// text for an entry that stands for the idle time between two jobs.
std::string StatusOf(const PrintJobRecord& job, std::string_view errorSeparator) {
  if (IsIdleEntry(job)) return {};
  if (job.status == PrintJobRecord::Status::error) return "error #" + JobErrorText(job, errorSeparator);
  return std::string(JobStatusText(job.status));
}

// The next two functions serve to write the list as a CSV file.

/// Returns the name of the job in quotes, with each quote inside the name doubled, as a CSV file needs it. A
/// job without a name gets one that is made from its number.
std::string CsvName(const PrintJobRecord& job, int number) {
  if (job.name.empty()) return fmt::format("Job #{}", number);
  std::string field = "\"";
  for (const char c : job.name) field.append(c == '"' ? 2 : 1, c);
  return field + '"';
}

/// Writes a CSV file with one line for each entry of the job list that begins in the time range. These are
/// jobs, and idle times between two jobs. The amounts of ink are in litres.
void WriteCsv(TWFhttpresource& file, const PrintJobs& jobs, const TimeRange& range) {
  // With this type the browser saves the file, and does not show it.
  file.SetContentType("application/octet-stream");
  std::string csv = "Date,Name,Meters,Duration,Ink Used,Status\r\n";
  for (const int number : Matching(jobs, range, "")) {
    const PrintJobRecord& job = jobs[number];
    double millilitres = 0;
    for (const PrintJobRecord::Ink& ink : job.inks) millilitres += double{ink.inkToPrint} + ink.inkToClean;
    // The numbers of an error are separated by '/', because a comma would begin a new column.
    csv += fmt::format("{},{},{},{},{:.3f},{}\r\n", DateOf(job), CsvName(job, number), MetresOf(job),
                       DurationOf(job), millilitres / 1000, StatusOf(job, "/"));
  }
  // The whole file is in one character set: Windows-1252 if it has all the characters, else UTF-8.
  file.Write(plat::any_from_utf8(csv));
}

// What follows writes the list as an HTML page.

constexpr const char* style =
    "tr td { padding-top:0px !important; padding-bottom:0px !important; padding-left:5px !important; }\r\n"
    "td.item { max-width: 350px; text-overflow: ellipsis; overflow: hidden; white-space: nowrap; }";
/// JavaScript for the field in which the reader types a part of a name. A mark in the field empties it, and
/// is shown only while the field holds text.
constexpr const char* clearMarkScript =
    "$(function() {\r\n"
    "  var field = $('#name_filter'), mark = $('#searchclear');\r\n"
    "  field.on('input', function() { mark.toggle(field.val() != ''); }).trigger('input');\r\n"
    "  mark.click(function() { field.val('').focus().trigger('input'); });\r\n"
    "});";

/// Which jobs the reader of the page has chosen to see.
struct Choice {
  int range;               ///< number of the time range, see TimeRange
  std::string partOfName;  ///< only jobs with this text in their names are listed; empty for all jobs
  std::int64_t page;       ///< number of the page, from 0; each page has `rowsPerPage` jobs
};

/// Writes the bar at the top of the page, where the reader chooses which jobs he sees. `pages` is the number
/// of pages that the list has for this choice.
void WriteNavbar(TWFhttpresource& page, const Choice& choice, std::int64_t pages) {
  std::vector<std::string> labels;
  for (int range = 0; range < rangeCount; ++range) labels.push_back(TimeRange(range).label);
  const auto button = [&](const char* name, std::string_view caption, bool isEnabled, std::string_view link) {
    page.Write(
        fmt::format("<button type='button' class='btn btn-default' name='{}' "
                    "onclick=\"location.href='{}'\"{}>{}</button>\r\n",
                    name, link, isEnabled ? "" : " disabled", caption));
  };
  // The links to other pages of the list keep the time range, but not the text for the names. So after a
  // click the field for the name is empty, and the list has jobs of all names.
  const auto linkTo = [&](std::int64_t number) {
    return fmt::format("pjlist?current_page={}&time_range={}", number, choice.range);
  };

  page.Navbar("Printed job list", {}, "name='filter' action='pjlist' method='GET'");
  page.Printf(
      "<div class='form-group' style='position: relative'><label for='name_filter'>Name:</label>\r\n"
      "<input type='text' class='form-control' id='name_filter' name='name_string' value='%s'>\r\n"
      "<span id='searchclear' class='glyphicon glyphicon-remove-circle' "
      "style='position: absolute; right: 8px; bottom: 10px; cursor: pointer'></span></div>\r\n",
      HTTP_EscapeHtml(choice.partOfName).c_str());
  WriteTimeRangeField(page, labels, choice.range);
  page.Write("<div class='btn-group'>\r\n");
  button("prev", "&lsaquo;", choice.page > 0, linkTo(choice.page - 1));
  button("page", fmt::format("Page {} of {}", choice.page + 1, std::max<std::int64_t>(pages, 1)), true,
         linkTo(choice.page));
  button("next", "&rsaquo;", choice.page < pages - 1, linkTo(choice.page + 1));
  page.Write("</div>\r\n");
  button("export", "Export", true,
         fmt::format("PrintedJobs-{}.csv?time_range={}", labels[choice.range], choice.range));
  page.EndNavbar();
}

/// Writes the row of one job. An entry of the list that stands for the idle time between two jobs has no
/// status, so its column "Status" only tells how many events there were. `number` is the entry's place in the
/// list.
void WriteRow(TWFhttpresource& page, const PrintJobRecord& job, int number) {
  std::string status = StatusOf(job, ",");
  if (IsIdleEntry(job)) {
    status = fmt::format("({} events)", job.eventCount);
  } else if (job.eventCount != 0) {
    status += fmt::format(" ({} events)", job.eventCount);
  }
  const std::string name = job.name.empty() ? fmt::format("Job #{}", number) : HTTP_EscapeHtml(job.name);
  // The class "item" cuts a name that is too long for its column.
  page.Write(
      fmt::format("<tr><td>{}</td>\r\n<td{}><a href='jobs.html?id={}'>{}</a></td>\r\n"
                  "<td>{}</td>\r\n<td>{}</td>\r\n<td>{}</td>\r\n</tr>\r\n",
                  DateOf(job), job.name.empty() ? "" : " class='item'", number, name, MetresOf(job),
                  DurationOf(job), status));
}

void WritePage(TWFhttpresource& page, const PrintJobs& jobs, const Choice& choice) {
  const std::vector<int> numbers = Matching(jobs, TimeRange(choice.range), choice.partOfName);
  const std::int64_t first = std::min(choice.page * rowsPerPage, std::ssize(numbers));
  const std::int64_t end = std::min(first + rowsPerPage, std::ssize(numbers));

  page.SetStyle(style);
  page.SetScript(clearMarkScript);
  page.Body("root", "fluid");
  WriteNavbar(page, choice, (std::ssize(numbers) + rowsPerPage - 1) / rowsPerPage);
  page.Write("<div id='list' style='height: 450px; overflow: auto'>\r\n");
  page.PanelTable("<span id='table_caption'></span>");
  page.Write("<tr><th>Date</th><th>Job name</th><th>Meters</th><th>Duration</th><th>Status</th></tr>\r\n");
  // Only the jobs that this page shows are added up.
  double metres = 0;
  for (std::int64_t i = first; i < end; ++i) {
    WriteRow(page, jobs[numbers[i]], numbers[i]);
    metres += PrintedMetres(jobs[numbers[i]]);
  }
  page.EndPanelTable();
  // The list takes the height that the window has below the bar, and scrolls.
  page.Write(
      fmt::format("</div>\r\n<script>\r\n"
                  "$('#table_caption').text('Showing {} out of {} jobs for a total of {:.1f} meters');\r\n"
                  "$('#list').height(window.innerHeight - 120);\r\n</script>\r\n",
                  end - first, jobs.size(), metres));
  page.EndBody();
  page.EndHtml();
}

}  // namespace

TWFhttpResult TWF_HTTP_HTML_PrintJob_List::Handle(const TWFhttpRequest& request) {
  constexpr int presentMonth = 1;
  constexpr bool stripQuotes = true;
  const int range = ChosenTimeRange(request, rangeCount, presentMonth);
  // The button "Export" of the page leads to a path like "/PrintedJobs-All.csv".
  if (request.path.starts_with("/PrintedJobs")) {
    WriteCsv(*this, GetPrintJobs(), TimeRange(range));
  } else {
    WritePage(*this, GetPrintJobs(),
              {range, request.GetString("name_string", {}, stripQuotes),
               std::max(0, request.GetInt("current_page", 0))});
  }
  return TWFhttpResult::done;
}
