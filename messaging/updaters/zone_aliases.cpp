/*
 * Translates a time zone name into the older name that stands for it, by a linear search through a
 * constant table. Each row gives one legacy name and the zones it replaces, packed into a single
 * string that legacyZoneName cuts up at the blanks as it goes. Nothing is built or cached, so no
 * set-up has to come first. A zone found in no row yields nullopt, and the time zone updater then
 * sends the name unchanged.
 */
#include "messaging/updaters/zone_aliases.h"

#include <algorithm>

#include "protocol/name_table.h"

namespace kmx::core {
namespace {

// Both views point into string literals, which live as long as the program, so a row can be copied
// cheaply and owns no text.
struct Alias {
  // Returned as spelt here, whatever the case of the zone asked for. It needn't be in its own
  // list: "Europe/Brussels" is in none, so looking it up gives nullopt and the name is used as it
  // is.
  std::string_view legacyName;
  // Exactly one blank must part two names. A second one would make an empty name, and a missing
  // one would fuse two names into one that matches neither zone.
  std::string_view zones;  // with blanks between them
};

// The compiler joins adjacent literals without adding anything, so each line of a list but its
// last needs a blank before the closing quote. Without it "Africa/Conakry" and "Africa/Dakar"
// would become "Africa/ConakryAfrica/Dakar", and neither would be found. Rows are tried from top
// to bottom and the first hit counts, so a zone put into two rows gets the upper one's legacy
// name.
constexpr Alias aliases[] = {
    {"Atlantic/Reykjavik",
     "Africa/Abidjan Africa/Accra Africa/Bamako Africa/Banjul Africa/Bissau Africa/Conakry "
     "Africa/Dakar Africa/El_Aaiun Africa/Freetown Africa/Lome Africa/Monrovia Africa/Nouakchott "
     "Africa/Ouagadougou Africa/Sao_Tome America/Danmarkshavn Atlantic/St_Helena GMT"},
    {"Africa/Nairobi",
     "Africa/Addis_Ababa Africa/Asmara Africa/Djibouti Africa/Dar_es_Salaam Africa/Juba "
     "Africa/Kampala Africa/Khartoum Africa/Mogadishu"},
    {"Africa/Luanda",
     "Africa/Algiers Africa/Bangui Africa/Brazzaville Africa/Douala Africa/Kinshasa Africa/Lagos "
     "Africa/Libreville Africa/Malabo Africa/Ndjamena Africa/Niamey Africa/Porto-Novo"},
    {"Africa/Harare",
     "Africa/Blantyre Africa/Bujumbura Africa/Gaborone Africa/Johannesburg Africa/Kigali "
     "Africa/Lubumbashi Africa/Lusaka Africa/Maputo Africa/Maseru Africa/Mbabane Africa/Tripoli"},
    {"Europe/Brussels",
     "Africa/Ceuta Africa/Tunis Arctic/Longyearbyen Europe/Paris Europe/Andorra Europe/Belgrade "
     "Europe/Bratislava Europe/Budapest Europe/Copenhagen Europe/Gibraltar Europe/Ljubljana "
     "Europe/Luxembourg Europe/Madrid Europe/Malta Europe/Monaco Europe/Oslo Europe/Podgorica "
     "Europe/Rome Europe/Sarajevo Europe/San_Marino Europe/Skopje Europe/Stockholm Europe/Tirane "
     "Europe/Vaduz Europe/Vatican Europe/Vienna Europe/Warsaw Europe/Zagreb Europe/Zurich"},
    {"Pacific/Honolulu",
     "America/Adak Pacific/Fakaofo Pacific/Johnston Pacific/Marquesas Pacific/Rarotonga "
     "Pacific/Tahiti"},
    {"America/La_Paz",
     "America/Anguilla America/Antigua America/Aruba America/Barbados America/Blanc-Sablon "
     "America/Boa_Vista America/Curacao America/Dominica America/Grenada America/Guadeloupe "
     "America/Marigot America/Martinique America/Montserrat America/Port_of_Spain "
     "America/Porto_Velho America/Puerto_Rico America/Santo_Domingo America/St_Barthelemy "
     "America/St_Kitts America/St_Lucia America/St_Thomas America/St_Vincent America/Tortola"},
    {"America/Buenos_Aires",
     "America/Araguaina America/Argentina/Buenos_Aires America/Argentina/Catamarca "
     "America/Argentina/Cordoba America/Argentina/Jujuy America/Argentina/La_Rioja "
     "America/Argentina/Mendoza America/Argentina/Rio_Gallegos America/Argentina/Salta "
     "America/Argentina/San_Juan America/Argentina/San_Luis America/Argentina/Tucuman "
     "America/Argentina/Ushuaia America/Bahia America/Bahia_Banderas America/Belem "
     "America/Cayenne America/Fortaleza America/Maceio America/Paramaribo America/Recife "
     "America/Salvador America/Santa_Isabel America/Santarem Antarctica/Rothera"},
    {"America/Manaus", "America/Asuncion America/Campo_Grande America/Cuiaba"},
    {"America/Bogota",
     "America/Atikokan America/Cayman America/Eirunepe America/Guayaquil America/Jamaica "
     "America/Lima America/Panama America/Port-au-Prince America/Resolute America/Rio_Branco"},
    {"America/El_Salvador",
     "America/Belize America/Costa_Rica America/Guatemala America/Managua America/Swift_Current "
     "America/Tegucigalpa Pacific/Easter Pacific/Galapagos"},
    {"America/Denver",
     "America/Boise America/Cambridge_Bay America/Chihuahua America/Creston America/Edmonton "
     "America/Inuvik America/Shiprock America/Yellowknife"},
    {"America/Mexico_City",
     "America/Cancun America/Matamoros America/Merida America/Monterrey America/Ojinaga"},
    {"America/Los_Angeles", "America/Dawson America/Vancouver America/Whitehorse Pacific/Pitcairn"},
    {"America/Phoenix", "America/Dawson_Creek America/Hermosillo America/Mazatlan"},
    {"America/New_York",
     "America/Detroit America/Grand_Turk America/Havana America/Indiana/Indianapolis "
     "America/Indiana/Marengo America/Indiana/Vevay America/Indiana/Vincennes "
     "America/Indiana/Winamac America/Iqaluit America/Kentucky/Louisville "
     "America/Kentucky/Monticello America/Kralendijk America/Lower_Princes America/Montreal "
     "America/Nassau America/Nipigon America/Pangnirtung America/Thunder_Bay America/Toronto"},
    {"America/Halifax",
     "America/Glace_Bay America/Goose_Bay America/Moncton America/Thule Atlantic/Bermuda"},
    {"America/Chicago",
     "America/Indiana/Knox America/Indiana/Petersburg America/Indiana/Tell_City "
     "America/Menominee America/North_Dakota/Beulah America/North_Dakota/Center "
     "America/North_Dakota/New_Salem America/Rainy_River America/Rankin_Inlet America/Winnipeg"},
    {"America/Anchorage",
     "America/Juneau America/Metlakatla America/Nome America/Sitka America/Yakutat "
     "Pacific/Gambier"},
    {"America/Godthab", "America/Miquelon"},
    {"Atlantic/South_Georgia", "America/Noronha"},
    {"Atlantic/Azores", "America/Scoresbysund"},
    {"Asia/Singapore",
     "Antarctica/Casey Asia/Brunei Asia/Choibalsan Asia/Chongqing Asia/Harbin Asia/Hong_Kong "
     "Asia/Kashgar Asia/Kuala_Lumpur Asia/Kuching Asia/Macau Asia/Manila Asia/Makassar "
     "Asia/Urumqi"},
    {"Asia/Bangkok",
     "Antarctica/Davis Asia/Ho_Chi_Minh Asia/Hovd Asia/Jakarta Asia/Phnom_Penh Asia/Pontianak "
     "Asia/Vientiane Indian/Christmas"},
    {"Australia/Brisbane", "Antarctica/DumontDUrville Australia/Lindeman"},
    {"Australia/Hobart", "Antarctica/Macquarie"},
    {"Asia/Dhaka",
     "Antarctica/Mawson Antarctica/Vostok Asia/Almaty Asia/Bishkek Asia/Qyzylorda Asia/Thimphu "
     "Indian/Chagos"},
    {"Pacific/Auckland", "Antarctica/McMurdo Antarctica/South_Pole Pacific/Chatham"},
    {"America/Santiago", "Antarctica/Palmer"},
    {"Asia/Riyadh",
     "Antarctica/Syowa Asia/Aden Asia/Bahrain Asia/Kuwait Indian/Antananarivo Indian/Comoro "
     "Indian/Mayotte"},
    {"Asia/Magadan", "Asia/Anadyr Asia/Kamchatka Etc/GMT+12"},
    {"Asia/Karachi",
     "Asia/Aqtau Asia/Aqtobe Asia/Ashgabat Asia/Dushanbe Asia/Oral Asia/Samarkand Asia/Tashkent "
     "Indian/Kerguelen Indian/Maldives"},
    {"Asia/Colombo", "Asia/Calcutta"},
    {"Asia/Jerusalem", "Asia/Damascus Asia/Gaza Asia/Hebron Europe/Istanbul"},
    {"Asia/Tokyo", "Asia/Dili Asia/Jayapura Asia/Pyongyang Pacific/Palau"},
    {"Asia/Muscat", "Asia/Dubai Indian/Mahe Indian/Mauritius Indian/Reunion"},
    {"Asia/Katmandu", "Asia/Kathmandu"},
    {"Asia/Calcutta", "Asia/Kolkata"},
    {"Asia/Novosibirsk", "Asia/Omsk Asia/Novokuznetsk"},
    {"Europe/Athens",
     "Asia/Nicosia Europe/Bucharest Europe/Chisinau Europe/Kiev Europe/Mariehamn Europe/Riga "
     "Europe/Simferopol Europe/Sofia Europe/Tallinn Europe/Uzhgorod Europe/Vilnius "
     "Europe/Zaporozhye"},
    {"Asia/Vladivostok", "Asia/Sakhalin"},
    {"Europe/London",
     "Atlantic/Canary Atlantic/Faroe Atlantic/Madeira Europe/Dublin Europe/Guernsey "
     "Europe/Isle_of_Man Europe/Jersey Europe/Lisbon"},
    {"America/Sao_Paulo", "Atlantic/Stanley"},
    {"Australia/Adelaide", "Australia/Broken_Hill"},
    {"Australia/Sydney", "Australia/Currie Australia/Lord_Howe Australia/Melbourne"},
    {"Australia/Perth", "Australia/Eucla"},
    {"Pacific/Apia", "Etc/GMT+11 Pacific/Midway Pacific/Niue Pacific/Pago_Pago"},
    {"Pacific/Tongatapu", "Etc/GMT-12 Pacific/Enderbury"},
    {"Europe/Amsterdam", "Europe/Berlin"},
    {"Asia/Kuwait", "Europe/Kaliningrad"},
    {"Europe/Moscow", "Europe/Volgograd"},
    {"Asia/Rangoon", "Indian/Cocos"},
    {"Pacific/Guam", "Pacific/Chuuk Pacific/Port_Moresby Pacific/Saipan Pacific/Truk"},
    {"Pacific/Guadalcanal",
     "Pacific/Efate Pacific/Norfolk Pacific/Noumea Pacific/Pohnpei Pacific/Ponape"},
    {"Pacific/Fiji",
     "Pacific/Funafuti Pacific/Kiritimati Pacific/Kwajalein Pacific/Majuro Pacific/Nauru "
     "Pacific/Tarawa Pacific/Wake Pacific/Wallis"},
};

}  // namespace

// The result isn't looked up again: "Asia/Kolkata" gives "Asia/Calcutta", although that name is
// itself listed for "Asia/Colombo". An empty zone matches nothing, since the table holds no empty
// name.
std::optional<std::string> legacyZoneName(std::string_view zone) {
  // The row is taken by value because the loop below shortens zones; the table itself stays whole
  // for the next call.
  for (auto [legacyName, zones] : aliases) {
    while (!zones.empty()) {
      // For the last name find returns npos, and substr then takes all that is left. "Africa/Ceuta
      // Africa/Tunis" would yield "Africa/Ceuta" in the first round and "Africa/Tunis" in the
      // second.
      const auto name = zones.substr(0, zones.find(' '));
      // Whole names are compared, so "America/Argentina" doesn't match "America/Argentina/Salta".
      if (equalsNoCase(name, zone)) return std::string(legacyName);
      // Drops the name and the blank after it. The last name has no blank, and remove_prefix
      // mustn't be given more than the size, so min caps the count: for "Asia/Sakhalin", 13
      // characters long, min(13, 14) drops 13. That leaves zones empty and ends the loop.
      zones.remove_prefix(std::min(zones.size(), name.size() + 1));
    }
  }
  // Unknown and misspelt zones end here too; the caller can't tell them from zones that need no
  // alias.
  return std::nullopt;
}

}  // namespace kmx::core
