#include "web/machine/time_range.h"

int ChosenTimeRange(const TWFhttpRequest& request, std::size_t count, int otherwise) {
  const int range = request.GetInt("time_range", otherwise);
  return range >= 0 && static_cast<std::size_t>(range) < count ? range : otherwise;
}

void WriteTimeRangeField(TWFhttpresource& page, std::span<const std::string> labels, int chosen) {
  page.Write(
      "<div class='form-group'><label for='time_range'>Time range:</label>\r\n"
      "<select class='form-control' id='time_range' name='time_range' onchange='this.form.submit()'>\r\n");
  for (int i = 0; i < std::ssize(labels); ++i) {
    page.Printf("<option value='%d'%s>%s</option>\r\n", i, i == chosen ? " selected" : "", labels[i].c_str());
  }
  page.Write("</select></div>\r\n");
}
