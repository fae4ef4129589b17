// Strict reading, ordered writing and debug texts, tried on records of the shapes that the services use.
#include "utils/json/json.h"

#include <cmath>

#include <gtest/gtest.h>

#include "utils/text/times.h"

namespace talvo_sdk::json {
namespace {

// Gives the error of a read, or what was read, written as JSON.
template <typename T>
std::string reread(std::string_view text) {
  // Writing the result again shows in one string what was read, which defaults were filled in, and
  // in which order and under which names the fields are written.
  const Expected<T, Error> result = read<T>(text);
  return result ? write(*result) : result.error().text;
}

enum class Product { Noise, Accent, Other };

EnumNames json_names(Product) {
  // The third text is the name in JSON, the second the one in debug texts. Other has no third, so
  // it goes by "Other" in both.
  static constexpr EnumName names[] = {
      {Product::Noise, "Noise", "NC"}, {Product::Accent, "Accent", "AT"}, {Product::Other, "Other"}};
  return names;
}

enum class Switch { On, Off };

EnumNames json_names(Switch) {
  // A value may stand here twice to be read under two names. It is written under the first, so
  // "ON" comes back as "on".
  static constexpr EnumName names[] = {
      {Switch::On, "On", "on"}, {Switch::On, "On", "ON"}, {Switch::Off, "Off", "off"}};
  return names;
}

struct Link {
  std::string url;
  // A required field never takes this default when read. It shows only in a Link made in code, as
  // in the debug test below.
  std::int32_t size_in_mb = 7;
  std::string sha256;

  void fields(Fields& f) {
    f.required("url", url);
    f.required("sizeInMb", size_in_mb);
    // An array may leave out the fields after this point: ["u",1] is a Link with an empty sha256,
    // but ["u"] is refused. An array with more values than fields is refused too.
    f.array_may_end_here();
    f.defaulted("sha256", sha256);
  }
};

struct Model {
  Product product = Product::Other;
  std::uint32_t limit = 0;
  std::optional<std::string> note;
  std::optional<std::string> key;
  bool dynamic = true;
  std::vector<Link> links;

  void fields(Fields& f) {
    // The order of these calls is the order of the keys when written and of the values in an
    // array.
    f.required("product", product);
    f.required("limit", limit);
    f.optional("note", note);
    // An empty key is left out of the written object, while an empty note is written as null. In
    // an array both still take their place.
    f.optional("key", key).leave_out_empty();
    f.defaulted("isDynamic", dynamic);
    f.defaulted("links", links);
  }
};

TEST(JsonTest, ReadsRecordsStrictly) {
  const std::string plain = R"({"product":"NC","limit":3,"note":null,"isDynamic":true,"links":[]})";
  // The position in an error is where the value at fault begins: the inner value for a wrong type
  // or name, the second value for a duplicate, and the whole object or array for a missing field
  // or a wrong length. When several fields are missing, the first in the list is named.
  const struct {
    std::string_view text, expected;
  } cases[] = {
      {R"({"product":"NC","limit":3})", plain},
      {"\n{ \"limit\" : 3,\t\"more\":[{\"limit\":null}], \"product\" : \"NC\" } \r\n", plain},
      {R"({"product":{"NC":null},"limit":3})", plain},
      {R"(["NC",3,null,null,true,[]])", plain},
      {R"({"product":"AT","limit":4294967295,"note":"n","key":"k","isDynamic":false,"links":[["u",1]]})",
       R"({"product":"AT","limit":4294967295,"note":"n","key":"k","isDynamic":false,)"
       R"("links":[{"url":"u","sizeInMb":1,"sha256":""}]})"},

      {R"({"Product":"NC"})", "missing field `product` at line 1 column 1"},
      {R"({"product":"NC"})", "missing field `limit` at line 1 column 1"},
      {"{\"limit\":3,\n \"note\":null,\n \"note\":null}", "duplicate field `note` at line 3 column 9"},
      {R"({"product":"nc","limit":3})",
       "unknown variant `nc`, expected one of `NC`, `AT`, `Other` at line 1 column 12"},
      {R"({"product":{"NC":1},"limit":3})",
       "invalid type: object, expected a string for `product` at line 1 column 12"},
      {R"({"product":"NC","limit":"secret"})",
       "invalid type: string, expected an integer from 0 to 4294967295 for `limit` at line 1 column 25"},
      {R"({"product":"NC","limit":3,"isDynamic":null})",
       "invalid type: null, expected a boolean for `isDynamic` at line 1 column 39"},
      {R"({"product":"NC","limit":3,"links":[{"url":"u","sizeInMb":1},{"url":"u"}]})",
       "missing field `sizeInMb` at line 1 column 61"},
      {R"({"product":"NC","limit":3,"links":[["u"]]})",
       "invalid length 1, expected struct Link with 3 elements at line 1 column 36"},
      {R"({"product":"NC","limit":3,"links":[["u",1,"",0]]})",
       "invalid length 4, expected struct Link with 3 elements at line 1 column 36"},
      {R"(["NC",3,null,null,true])",
       "invalid length 5, expected struct Model with 6 elements at line 1 column 1"},
      {"null", "invalid type: null, expected struct Model at line 1 column 1"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(reread<Model>(text), expected) << text;
}

TEST(JsonTest, TakesExactlyOneValue) {
  // 128 levels are the most that can be read. The million brackets show that the reader gives up
  // at the 129th instead of following the text down, which could exhaust the stack.
  const std::string deepest = std::string(128, '[') + std::string(128, ']');
  EXPECT_EQ(reread<Any>(deepest), deepest);
  EXPECT_EQ(reread<Any>(std::string(1'000'000, '[')), "nested too deep at line 1 column 129");

  // Here the position is where reading stopped, which may be one past the end: " tru" has four
  // characters, and the error is at column 5. The text with a NUL needs its explicit size, or the
  // string_view would end before it.
  const struct {
    std::string_view text, expected;
  } cases[] = {
      {"", "invalid JSON at line 1 column 1"},
      {"{\"a\":\n tru", "invalid JSON at line 2 column 5"},
      {R"({"a":1,})", "invalid JSON at line 1 column 8"},
      {"{} {}", "trailing characters at line 1 column 4"},
      {std::string_view("{}\0", 3), "trailing characters at line 1 column 3"},
      {"\"\xFF\"", "invalid JSON at line 1 column 2"},
      {"1e999", "invalid JSON at line 1 column 5"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(reread<Any>(text), expected) << text;
}

TEST(JsonTest, KeepsIntegersWithinTheirType) {
  EXPECT_EQ(reread<std::int64_t>("-9223372036854775808"), "-9223372036854775808");
  EXPECT_EQ(reread<std::uint64_t>("18446744073709551615"), "18446744073709551615");
  EXPECT_EQ(reread<std::int16_t>("-32768"), "-32768");
  // "1.0" and "1e2" are whole numbers, but their notation makes them fractions to the reader.
  // "18446744073709551616" is one more than the largest 64-bit integer, so it must not wrap round
  // to 0.
  for (const char* text : {"32768", "-32769", "1.0", "1e2", "18446744073709551616", "true"}) {
    EXPECT_FALSE(read<std::int16_t>(text)) << text;
  }
  EXPECT_FALSE(read<std::uint64_t>("-1"));
  // A double does take an integer, and gets ".0" when written, so that it still reads as a double.
  EXPECT_EQ(reread<double>("5"), "5.0");
}

TEST(JsonTest, WritesNumbersInTheirShortestForm) {
  // These stand on both sides of where the exponent begins: 0.00001 is written out and 0.000001 is
  // not, 1e15 is and 1e16 is not. 9007199254740993 is 2^53 + 1, which no double can hold, so it is
  // rounded to 2^53. NaN has no form in JSON and becomes null.
  const struct {
    double number;
    std::string_view expected;
  } cases[] = {
      {0, "0.0"},
      {-0.0, "-0.0"},
      {3, "3.0"},
      {-12.5, "-12.5"},
      {0.1, "0.1"},
      {0.00001, "0.00001"},
      {0.000001, "1e-6"},
      {1.5e-7, "1.5e-7"},
      {1e15, "1000000000000000.0"},
      {9007199254740993e0, "9007199254740992.0"},
      {1e16, "1e+16"},
      {-1.5e300, "-1.5e+300"},
      {5e-324, "5e-324"},
      {NAN, "null"},
  };
  for (const auto& [number, expected] : cases) EXPECT_EQ(write(number), expected);
}

TEST(JsonTest, WritesAnyBytesAsValidText) {
  EXPECT_EQ(write(std::string("\"\\/\b\t\n\v\f\r\x1f\x7fß")),
            "\"\\\"\\\\/\\b\\t\\n\\u000b\\f\\r\\u001f\x7fß\"");
  // The literals are split because "b" and "c" would otherwise count as further hex digits of the
  // escape before them. The cut-off sequence E2 82 gives one U+FFFD, but C0 AF gives two, as C0
  // can't begin a character.
  EXPECT_EQ(write(std::string("a\xFF"
                              "b\xE2\x82"
                              "c\xF0\x9F\x98\x80\xC0\xAF")),
            "\"a\uFFFDb\uFFFDc😀\uFFFD\uFFFD\"");
}

TEST(JsonTest, IndentsForPeople) {
  // The string in "d" holds a brace, a bracket, a comma, a colon, an escaped quote and a final
  // backslash, none of which may change the indentation or end the string early. The empty object
  // and array are there since they get no line breaks inside.
  const std::string text = R"({"a":{},"b":[],"c":[1,{"d":"{\"[,:\\"}],"e":null})";
  EXPECT_EQ(indented(text), nlohmann::ordered_json::parse(text).dump(2));
}

// ---- Records whose object holds more than their own fields

struct Common {
  std::string app_version;
  std::string user_id = "u";  // stays in the process

  void fields(Fields& f) {
    f.required("AppVersion", app_version);
    // Neither read nor written, so a key of this name in the text would be skipped like any
    // unknown one. Only debug() shows it.
    f.debug_only("user_id", user_id);
  }
};

struct ScreenLock {
  Common common;
  std::string os_version;

  void fields(Fields& f) {
    // The fields of Common stand directly in the object of ScreenLock, while the debug text keeps
    // them nested under this name.
    f.embedded("common", common);
    f.required("OSVersion", os_version);
  }
};

struct Features {
  std::optional<Link> accent;
  Members<Link> others;

  void fields(Fields& f) {
    f.optional("accent", accent);
    // Takes each key that isn't "accent", with the key as the member's name.
    f.further("others", others);
  }
};

TEST(JsonTest, MixesRecordsIntoOneObject) {
  const std::string text = R"({"AppVersion":"2","OSVersion":"12"})";
  EXPECT_EQ(reread<ScreenLock>(R"({"OSVersion":"12","x":1,"AppVersion":"2"})"), text);
  EXPECT_EQ(reread<ScreenLock>("{}"), "missing field `OSVersion` at line 1 column 1");
  EXPECT_EQ(reread<ScreenLock>(R"({"OSVersion":"12"})"), "missing field `AppVersion` at line 1 column 1");
  // With an embedded record the values have no agreed places in an array, so only an object will
  // do.
  EXPECT_EQ(reread<ScreenLock>(R"(["2","12"])"),
            "invalid type: array, expected struct ScreenLock at line 1 column 1");
  EXPECT_EQ(debug(*read<ScreenLock>(text)),
            R"(ScreenLock { common: Common { app_version: "2", user_id: "u" }, os_version: "12" })");
}

TEST(JsonTest, CollectsFurtherKeysInOrder) {
  // Members keeps the order of arrival and both values of "b", where a std::map would sort them
  // and hold one. A repeated key is an error only for a record's own fields.
  EXPECT_EQ(reread<Features>(R"({"b":["u",1],"accent":null,"B":["v",2],"b":["w",3]})"),
            R"({"accent":null,"b":{"url":"u","sizeInMb":1,"sha256":""},)"
            R"("B":{"url":"v","sizeInMb":2,"sha256":""},"b":{"url":"w","sizeInMb":3,"sha256":""}})");
  // A good value under the same key later on doesn't make up for a bad one.
  EXPECT_EQ(reread<Features>(R"({"b":1,"b":["u",1]})"),
            "invalid type: integer, expected struct Link for `b` at line 1 column 6");
}

// ---- Properties that come and go as free JSON

struct Drops {
  AnyText memory;
  std::string reason;

  void fields(Fields& f) {
    // Stands before the first field, so even "[null]", one value of two, is a whole Drops.
    f.array_may_end_here();
    // Read under either name and written under the first. Both names in one object count as a
    // duplicate, which is why the text with "Reason" and "reason" is refused below.
    f.defaulted("processMemoryMb", memory).alias("processMemoryMB");
    f.defaulted("reason", reason).alias("Reason");
  }
};

TEST(JsonTest, TurnsFreeJsonIntoRecordsAndBack) {
  const auto normal = [](std::string_view text) {
    // The inner read is dereferenced unchecked, so each text given to this has to be valid JSON.
    // "refused" means that the record didn't accept it.
    const auto drops = from_any<Drops>(*read<Any>(text));
    return drops ? write(to_any(*drops)) : "refused";
  };
  EXPECT_EQ(normal(R"({"processMemoryMB":512,"Reason":"r","x":1})"),
            R"({"processMemoryMb":"512","reason":"r"})");
  EXPECT_EQ(normal("[null]"), R"({"processMemoryMb":"","reason":""})");
  // Values that aren't strings are kept as their JSON text, which has passed through Any by then:
  // its keys are sorted, and 2.50 has become 2.5.
  EXPECT_EQ(normal(R"({"processMemoryMb":{"b":1,"a":[2.50,true]}})"),
            R"({"processMemoryMb":"{\"a\":[2.5,true],\"b\":1}","reason":""})");
  EXPECT_EQ(normal(R"({"Reason":"r","reason":"r"})"), "refused");
  EXPECT_EQ(normal(R"({"reason":1})"), "refused");
  // Any holds one value for each key, the last, so the wrong 1 is gone before the record is read.
  // Read directly from this text, the record would fail on it.
  EXPECT_EQ(normal(R"({"reason":1,"reason":"last"})"), R"({"processMemoryMb":"","reason":"last"})");
}

// ---- Types of their own form, and what the log may not show

// Goes over the wire as a number; what this version doesn't know is Unknown.
enum class Voice { Low, High, Unknown };

// Used for the debug text alone, as the two functions below take over reading and writing.
EnumNames json_names(Voice) {
  static constexpr EnumName names[] = {
      {Voice::Low, "Low"}, {Voice::High, "High"}, {Voice::Unknown, "Unknown"}};
  return names;
}
void read_json(const Value& in, Voice& voice) {
  const auto number = in.integer<std::int16_t>();
  // The cast relies on Low being 0 and High 1, so the order of the enumerators is part of the wire
  // format. A 7 becomes Unknown and is written back as 2.
  voice = number == 0 || number == 1 ? static_cast<Voice>(number) : Voice::Unknown;
}
void write_json(Writer& out, Voice voice) {
  out.integer(static_cast<int>(voice));
}

struct Session {
  std::filesystem::path folder;
  times::Instant ends;
  Voice voice = Voice::Unknown;
  // Written as the bare value that it holds, with nothing to tell which alternative that is.
  std::variant<bool, std::int32_t, std::optional<Link>> value;
  std::string token;
  std::string mail;
  std::vector<std::string> said;
  std::optional<std::string> link;

  void fields(Fields& f) {
    f.required("folder", folder);
    f.required("ends", ends);
    f.required("voice", voice);
    f.required("value", value);
    // What follows required() or optional() here changes the debug text alone; write() still gives
    // the full value, as the second half of the test shows.
    f.required("token", token).secret();
    f.required("mail", mail).shown_as("***");
    f.required("said", said).shown_as_length();
    f.optional("link", link).shown_without_query();
  }
};

TEST(JsonTest, KeepsSecretsOutOfDebugTexts) {
  // The Link becomes the optional alternative of the variant, hence "Some(...)" in the debug text,
  // and its size is the default 7.
  const Session session{"/tmp", {0, 0},  Voice::High,   Link{"u"},
                        "T1",   "a@b.c", {"hello", ""}, "https://h/f?sig=T2"};
  EXPECT_EQ(debug(session),
            "Session { folder: \"/tmp\", ends: 1970-01-01T00:00:00Z, voice: High, "
            "value: Some(Link { url: \"u\", size_in_mb: 7, sha256: \"\" }), token: \"***REDACTED***\", "
            "mail: ***, said: [<5 bytes>, <0 bytes>], link: Some(\"https://h/f\") }");
  EXPECT_EQ(write(session),
            R"({"folder":"/tmp","ends":"1970-01-01T00:00:00Z","voice":1,)"
            R"("value":{"url":"u","sizeInMb":7,"sha256":""},"token":"T1","mail":"a@b.c","said":["hello",""],)"
            R"("link":"https://h/f?sig=T2"})");
}

TEST(JsonTest, LetsTypesRefuseValues) {
  EXPECT_EQ(reread<Voice>("7"), "2");
  EXPECT_EQ(reread<Switch>("\"ON\""), "\"on\"");
  // The offset is taken off and the result written in UTC: 03:04:05 at +02:00 is 01:04:05Z.
  EXPECT_EQ(reread<times::Instant>("\"2024-01-02T03:04:05+02:00\""), "\"2024-01-02T01:04:05Z\"");
  // The message names the position and what was expected, but doesn't repeat the refused text,
  // which could be a secret.
  EXPECT_EQ(reread<std::vector<times::Instant>>("[\n\"secret\"]"),
            "not an RFC 3339 date and time at line 2 column 1");

  EXPECT_EQ(try_write(std::filesystem::path("/a")), "\"/a\"");
  // Unlike a string, whose bad bytes become U+FFFD, a path is refused: with a byte replaced it
  // would name another file.
  EXPECT_EQ(try_write(std::filesystem::path("/\xFF")).error().text, "path contains invalid UTF-8 characters");
}

}  // namespace
}  // namespace talvo_sdk::json
