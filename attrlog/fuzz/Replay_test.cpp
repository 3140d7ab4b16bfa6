// Gives the saved inputs to the fuzzer's target, which ends the process if one of its checks fails.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>

extern "C" int LLVMFuzzerTestOneInput(uint8_t const* data, size_t size);

TEST(Fuzzer, SavedInputsDoNoHarm) {
  size_t inputs = 0;
  for (auto const& entry : std::filesystem::directory_iterator(SAVED_INPUTS)) {
    std::cout << entry.path().filename() << std::endl;
    std::ifstream file(entry.path(), std::ios::binary);
    std::vector<uint8_t> const input(std::istreambuf_iterator<char>(file), {});
    ASSERT_FALSE(input.empty());
    LLVMFuzzerTestOneInput(input.data(), input.size());
    ++inputs;
  }
  EXPECT_GT(inputs, 0u);
}
