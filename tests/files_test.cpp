/*
 * Checks the helpers for files, paths and text, the deep copy of engine parameters and a few
 * process-wide settings. The file tests work in temporary folders, while paths and text are
 * compared with tables of literal inputs and results that pin down the edge cases. Outputs are
 * often filled beforehand with a word such as "kept", which shows whether a function appends,
 * replaces or leaves them alone on failure. The settings tests rely on the values in force at the
 * start of the process, so whatever changes those settings has to put them back.
 */
#include <cstdlib>
#include <filesystem>
#include <sstream>

#include <gtest/gtest.h>

#include "tests/test_support.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"
#include "zem/net/zemmodeldesc.h"

namespace zem {
namespace {

using Texts = std::vector<std::string>;

TEST(Files, DirectoriesAreMadeWithEveryFolderAbove) {
  const test::TempFolder folder;
  const std::string file = folder.Write("file", "x");
  const std::filesystem::path before = std::filesystem::current_path();
  // Relative paths need a known starting point. The working directory belongs to the whole
  // process, so it is put back further down.
  std::filesystem::current_path(folder.path());
  // Backslashes separate folders too, doubled and trailing slashes are accepted, and a folder that
  // exists already counts as success: "b/c" is asked for twice.
  for (const char* path : {"a", "b/c/", "d\\e/f", "./g//h", "b/c"}) {
    EXPECT_TRUE(CreateDir(path)) << path;
  }
  EXPECT_TRUE(CreateDir(folder.path() + "\\rooted\\deep"));
  // A file in the place of a folder, or above it, is a failure.
  EXPECT_FALSE(CreateDir("file"));
  EXPECT_FALSE(CreateDir("file/below"));
  EXPECT_FALSE(CreateDir(""));
  std::filesystem::current_path(before);
  for (const char* path : {"a", "b/c", "d/e/f", "g/h", "rooted/deep"}) {
    // "d\e/f" must have become three nested folders, not one with a backslash in its name.
    EXPECT_TRUE(std::filesystem::is_directory(folder.path() + "/" + path)) << path;
  }

  const test::LogLines log;
  EXPECT_EQ(ZEM_OK, ConfirmDir(folder.path() + "/new"));
  EXPECT_EQ(ZEM_FAILED, ConfirmDir(file));
  EXPECT_TRUE(log.Has("Create dir " + file + " failed"));
}

TEST(Files, FoldersAreNotFiles) {
  const test::TempFolder folder;
  const std::string file = folder.Write("data.bin", std::string(1000, 'x'));
  const test::LogLines log;
  EXPECT_TRUE(IsFileExist(folder.path() + "\\data.bin"));
  EXPECT_EQ(1000u, GetFileSize(file));
  // Success is silent; the messages checked below belong to the failures.
  EXPECT_TRUE(log.Lines().empty());

  std::string text = "kept";
  // An existing folder and a missing path must behave alike in all of these functions.
  for (const std::string& path : {folder.path(), folder.path() + "/missing"}) {
    EXPECT_FALSE(IsFileReadable(path));
    EXPECT_FALSE(IsFileExist(path));
    EXPECT_EQ(0u, GetFileSize(path));
    EXPECT_EQ(ZEM_SCRIPT_FAILED, LoadFileToString(path, text));
    EXPECT_TRUE(log.Has("the file:" + path + " is not exist!"));
    EXPECT_TRUE(log.Has("Open file(" + path + ") failed."));
    EXPECT_TRUE(log.Has("open the " + path + " file failed"));
  }
  // A failed load leaves the caller's text as it was.
  EXPECT_EQ("kept", text);

  std::string name = "kept";
  EXPECT_FALSE(FindFileInDir(folder.path(), "data*.txt", name));
  EXPECT_EQ("kept", name);
  // "*" may stand for nothing and "?" for exactly one character, so data*.b?n matches data.bin.
  EXPECT_TRUE(FindFileInDir(folder.path(), "data*.b?n", name));
  EXPECT_EQ("data.bin", name);
}

TEST(Files, SizesBeyondFourGigabytes) {
  const test::TempFolder folder;
  const std::string file = folder.Write("sparse", "");
  // This is 5 x 2^30 + 3 bytes. Cut to 32 bits it would read as 2^30 + 3, so a narrow type
  // anywhere on the way would show.
  constexpr uint64_t kSize = (5ull << 30) + 3;
  // Growing the file by its size avoids writing gigabytes of content.
  std::filesystem::resize_file(file, kSize);
  EXPECT_EQ(kSize, GetFileSize(file));
}

TEST(Files, PathsAreTakenApart) {
  struct Case {
    const char* path;
    const char* extension;
    const char* name;
    const char* without_extension;
    const char* folder;
  };
  // The extension is what follows the last dot of the whole path, even across a separator, as in
  // "dir.old\model". The name follows the last slash or backslash, but a path ending in one is
  // returned whole. A dot at the very start gives an extension, yet is not cut off.
  const Case cases[] = {
      {"a/b\\c.param.en2", "en2", "c.param.en2", "a/b\\c.param", "a/b"},
      {"file", "", "file", "file", ""},
      {".hidden", "hidden", ".hidden", ".hidden", ""},
      {"dir.old\\model", "old\\model", "model", "dir", "dir.old"},
      {"a/b/", "", "a/b/", "a/b/", "a/b"},
      {"end.", "", "end.", "end", ""},
      {"/top", "", "top", "/top", ""},
      {"", "", "", "", ""},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(c.extension, GetFileExtName(c.path)) << c.path;
    EXPECT_EQ(c.name, GetFileName(c.path)) << c.path;
    EXPECT_EQ(c.without_extension, FileNameWithoutExt(c.path)) << c.path;
    EXPECT_EQ(c.folder, GetFileCatalog(c.path)) << c.path;
  }
}

TEST(Files, TextIsReadByLines) {
  const test::TempFolder folder;
  struct Case {
    const char* content;
    const char* from_file;  // where the carriage return belongs to the line end
    const char* from_stream;
  };
  // Both readers end each line with a newline, even the last. From a file, "\r\n" becomes "\n",
  // but the "\r" after b has no newline behind it and stays. From a stream all of them stay.
  const Case cases[] = {
      {"", "", ""},
      {"a", "a\n", "a\n"},
      {"a\r\n\r\nb\r", "a\n\nb\r\n", "a\r\n\r\nb\r\n"},
  };
  for (const Case& c : cases) {
    // Loading appends to the text that is already there.
    std::string from_file = "before,";
    EXPECT_EQ(ZEM_OK, LoadFileToString(folder.Write("text", c.content), from_file));
    EXPECT_EQ(std::string("before,") + c.from_file, from_file);
    std::istringstream stream(c.content);
    std::string from_stream;
    EXPECT_EQ(ZEM_OK, Stream2String(stream, from_stream));
    EXPECT_EQ(c.from_stream, from_stream);
  }
}

TEST(Files, TextIsSplit) {
  struct Case {
    const char* text;
    const char* delimiters;
    Texts tokens;
  };
  // Each character of the delimiters separates, and empty tokens are dropped. The rows also show
  // that one "\r" and one "\n", the first of each, vanish from the text: "a\rb\r" gives "ab\r".
  // Without delimiters there are no tokens at all.
  const Case cases[] = {
      {"1,2,,3\r\n", ",", {"1", "2", "3"}},
      {", 1;2 ", " ,;", {"1", "2"}},
      {"a\rb\r", ",", {"ab\r"}},
      {"a\nb\n", ",", {"ab\n"}},
      {"text", "", {}},
      {"", ",", {}},
      {",,", ",", {}},
  };
  for (const Case& c : cases) {
    Texts tokens = {"kept"};
    SplitString(c.text, c.delimiters, tokens);
    EXPECT_EQ("kept", tokens[0]);
    EXPECT_EQ(c.tokens, Texts(tokens.begin() + 1, tokens.end())) << c.text;
  }
  // Unlike SplitString, this one keeps an empty part between delimiters, but not one after the
  // last delimiter.
  EXPECT_EQ((Texts{"0", "1", "", "3"}), SplitToVector("0,1,,3", ','));
  EXPECT_EQ((Texts{"0", "1"}), SplitToVector("0,1,", ','));
  EXPECT_EQ(Texts(), SplitToVector("", ','));
}

TEST(Files, DatesThatDoNotFitAreEmpty) {
  EXPECT_EQ(10u, GetDateString("%Y-%m-%d").size());
  // 2047 characters are the longest result; one more gives an empty string instead of a shortened
  // one.
  EXPECT_EQ(std::string(2047, 'x'), GetDateString(std::string(2047, 'x')));
  EXPECT_EQ("", GetDateString(std::string(2048, 'x')));
}

TEST(EngineParamCopy, OwnsAllThatItHolds) {
  // The null name checks that a gap in the array is copied as a gap.
  const char* inputs[] = {"in0", nullptr};
  const char* outputs[] = {"out"};
  ZEMBlobDimension_ dimensions[] = {{1, 3, 4, 5}, {6, 7, 8, 9}};
  int32_t extra[] = {11, 12, 13};
  ZEMModelDesc description;
  description.AddFileDesc(std::make_shared<ZEMModelFileDesc>());

  ZEMModelEngineParam_ source{};
  source.bin_file = "weights";
  source.input_blobs = inputs;
  source.input_count = 2;
  source.output_blobs = outputs;
  source.output_count = 1;
  source.input_dim = dimensions;
  // The mode matters for the extra block: it is copied here, while the D3D mode in the next test
  // leaves it out.
  source.running_mode = ZEMRUNNINGMODE_CUDA_FP16;
  source.model_desc = &description;
  source.extra_param = extra;
  source.disable_net_cache = true;
  source.remote_calc_tag = "tag";

  ZEMModelEngineParam_ copy{};
  EXPECT_EQ(ZEM_OK, CopyModelEngineParam(&copy, &source));
  EXPECT_EQ(nullptr, copy.param_file);
  // A different address with equal text shows that the copy has its own string.
  EXPECT_NE(source.bin_file, copy.bin_file);
  EXPECT_STREQ("weights", copy.bin_file);
  EXPECT_STREQ("in0", copy.input_blobs[0]);
  EXPECT_EQ(nullptr, copy.input_blobs[1]);
  EXPECT_STREQ("out", copy.output_blobs[0]);
  EXPECT_EQ(9, copy.input_dim[1].w);
  EXPECT_NE(source.model_desc, copy.model_desc);
  EXPECT_EQ(description.files, copy.model_desc->files);
  EXPECT_EQ(13, static_cast<int32_t*>(copy.extra_param)[2]);
  EXPECT_TRUE(copy.disable_net_cache);
  EXPECT_STREQ("tag", copy.remote_calc_tag);

  // What an engine has taken over is its own.
  std::free(std::exchange(copy.extra_param, nullptr));
  // The exchange leaves null behind, so that DestroyModelEngineParam does not release the same
  // object a second time.
  delete std::exchange(copy.model_desc, nullptr);
  EXPECT_EQ(ZEM_OK, DestroyModelEngineParam(&copy));
  EXPECT_EQ(nullptr, copy.bin_file);
  EXPECT_EQ(0, copy.input_count);

  // Nobody took this one over; a leak shows under the address sanitizer.
  EXPECT_EQ(ZEM_OK, CopyModelEngineParam(&copy, &source));
  EXPECT_EQ(ZEM_OK, DestroyModelEngineParam(&copy));
}

TEST(EngineParamCopy, MissingArraysStayMissing) {
  int32_t extra[] = {11, 12, 13};
  ZEMModelEngineParam_ source{};
  // The counts announce entries although the arrays are null, and one count is negative. Copying
  // must neither read from the arrays nor invent them.
  source.input_count = 2;
  source.output_count = -1;
  source.running_mode = ZEMRUNNINGMODE_D3D_FP32;
  source.extra_param = extra;
  ZEMModelEngineParam_ copy{};
  CopyModelEngineParam(&copy, &source);
  EXPECT_EQ(2, copy.input_count);
  EXPECT_EQ(nullptr, copy.input_blobs);
  EXPECT_EQ(nullptr, copy.output_blobs);
  EXPECT_EQ(nullptr, copy.input_dim);
  EXPECT_EQ(nullptr, copy.extra_param);
  // The count is still 2 here, so releasing has to cope with a null array as well.
  DestroyModelEngineParam(&copy);
}

TEST(PerfSettings, KeepWhatTheyGet) {
  // These are the starting values: dumps off and one measurement per request.
  EXPECT_EQ(0, IsEnablePerfDump());
  EXPECT_EQ(1, GetPerfCount());
  const test::TempFolder folder;
  const std::string dumps = folder.path() + "/dumps/today";
  // Setting the folder also creates it, together with the one above it.
  SetPerfDumpDir(dumps);
  EXPECT_TRUE(std::filesystem::is_directory(dumps));
  EXPECT_EQ(dumps, GetPerfDumpDir());

  const test::LogLines log;
  SetPerfDumpDir("");  // to the log again, which is no failure
  EXPECT_EQ("", GetPerfDumpDir());
  EXPECT_TRUE(log.Lines().empty());
}

TEST(ComplexModeSwitch, IsOnOnlyForOne) {
  EXPECT_FALSE(GetEnableDefaultComplexMode());
  SetEnableDefatulComplexMode(true);
  EXPECT_TRUE(GetEnableDefaultComplexMode());
  // The value is compared as text and not as a number: "01" is not "1", so the switch goes off.
  ZEMSetKVConfig("enable_default_complex_mode", "01");
  EXPECT_FALSE(GetEnableDefaultComplexMode());
  SetEnableDefatulComplexMode(false);
  EXPECT_FALSE(GetEnableDefaultComplexMode());
}

}  // namespace
}  // namespace zem
