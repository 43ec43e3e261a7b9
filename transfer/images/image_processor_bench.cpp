// A photo of 12 megapixels on its side, made a picture of 1 megapixel and 200 kB, beside libjpeg's
// own decoding and encoding of the photo. Peak: the most memory taken, in MB.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <random>

#include <jpeglib.h>

#include "runtime/log/sinks.h"
#include "runtime/text/files.h"
#include "testing/pictures.h"
#include "testing/temp_dir.h"
#include "transfer/images/image_processor.h"

namespace {

using namespace testing_support;

const std::string& photo() {
  static const std::string file = [] {
    Pixels pixels = samplePixels(4000, 3000);
    std::minstd_rand random;
    for (auto& byte : pixels.rgba) byte = std::clamp<int>(byte + random() % 24 - 12, 0, 255);
    return makeJpeg(pixels, {.quality = 92, .segment = exifSegment(true, {{274, 3, {6}}})});
  }();
  return file;
}

class Peak {
 public:
  Peak() {
    std::ofstream("/proc/self/clear_refs") << 5;  // forgets the peak so far
    before_ = read("VmRSS:");
  }
  void report(benchmark::State& state) const {
    state.counters["peak"] = (read("VmHWM:") - before_) / 1024;
  }

 private:
  static double read(const std::string& key) {
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;) {
      if (word == key) return status >> word, std::stod(word);
    }
    return 0;
  }
  double before_;
};

void process(benchmark::State& state) {
  yul::log::useNoSink();
  const TempDir dir;
  const std::string path = dir / "photo";
  yul::string::writeFile(path, photo(), 0600);
  kmx::img::ImageProcessor processor(dir.path());
  const yul::os::File source(path, O_RDONLY), target(dir / "small", O_RDWR | O_CREAT, 0600);
  const Peak peak;
  for (auto _ : state) {
    kmx::img::ImageProcessor::Picture picture;
    if (processor.process(path, source, {1200, 900, 200'000, {80, 65, 50, 35}}, target, picture)) {
      std::abort();
    }
  }
  peak.report(state);
}
BENCHMARK(process)->Unit(benchmark::kMillisecond);

std::vector<JSAMPLE> decoded(const std::string& file) {
  jpeg_decompress_struct info;
  jpeg_error_mgr errors;
  info.err = jpeg_std_error(&errors);
  jpeg_create_decompress(&info);
  jpeg_mem_src(&info, reinterpret_cast<const JOCTET*>(file.data()), file.size());
  jpeg_read_header(&info, TRUE);
  jpeg_start_decompress(&info);
  std::vector<JSAMPLE> pixels(std::size_t{3} * info.output_width * info.output_height);
  while (info.output_scanline < info.output_height) {
    JSAMPROW row = &pixels[std::size_t{3} * info.output_width * info.output_scanline];
    jpeg_read_scanlines(&info, &row, 1);
  }
  jpeg_finish_decompress(&info);
  jpeg_destroy_decompress(&info);
  return pixels;
}

void libjpegDecode(benchmark::State& state) {
  photo();
  const Peak peak;
  for (auto _ : state) benchmark::DoNotOptimize(decoded(photo()));
  peak.report(state);
}
BENCHMARK(libjpegDecode)->Unit(benchmark::kMillisecond);

void libjpegEncode(benchmark::State& state) {
  std::vector<JSAMPLE> pixels = decoded(photo());
  const Peak peak;
  for (auto _ : state) {
    jpeg_compress_struct info;
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    JOCTET* out = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&info, &out, &size);
    info.image_width = 4000;
    info.image_height = 3000;
    info.input_components = 3;
    info.in_color_space = JCS_RGB;
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, 80, TRUE);
    jpeg_start_compress(&info, TRUE);
    while (info.next_scanline < info.image_height) {
      JSAMPROW row = &pixels[std::size_t{12000} * info.next_scanline];
      jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    std::free(out);
  }
  peak.report(state);
}
BENCHMARK(libjpegEncode)->Unit(benchmark::kMillisecond);

}  // namespace
