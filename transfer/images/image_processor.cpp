#include "transfer/images/image_processor.h"

#include "runtime/unbuilt.h"

namespace kmx::img {

ImageProcessor::ImageProcessor(const std::string& directory)
    : temporaryFile_(directory + "/temp") {}

ImageProcessor::~ImageProcessor() = default;

std::optional<ImageInfo> ImageProcessor::identify(const std::string&) {
  yul::unbuilt("kmx::img::ImageProcessor::identify");
}

bool ImageProcessor::isSupported(const std::string&) {
  yul::unbuilt("kmx::img::ImageProcessor::isSupported");
}

ImageProcessor::Result::type ImageProcessor::process(const std::string&,
                                                     const yul::os::BasicDescriptor&,
                                                     const PictureRules&,
                                                     const yul::os::BasicDescriptor&, Picture&) {
  yul::unbuilt("kmx::img::ImageProcessor::process");
}

ImageProcessor::Result::type ImageProcessor::readAndProcess(const std::string&,
                                                            const yul::os::BasicDescriptor&,
                                                            const PictureRules&, std::string&,
                                                            Picture&) {
  yul::unbuilt("kmx::img::ImageProcessor::readAndProcess");
}

std::ostream& operator<<(std::ostream&, const ImageInfo&) { yul::unbuilt("kmx::img::operator<<"); }

}  // namespace kmx::img
