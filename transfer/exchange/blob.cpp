#include "transfer/exchange/blob.h"

#include "runtime/text/printed.h"

namespace kmx::core::detail {

Blob makeBlob(Blob::Type::type type, std::string contentType, std::uint32_t fileId,
              BlobFields more) {
  return Blob(std::move(contentType), static_cast<std::int32_t>(more.fileSize),
              static_cast<std::int32_t>(fileId), static_cast<std::int32_t>(more.blobId), type,
              std::move(more.fileName), {}, {}, std::move(more.fileDescription),
              std::move(more.fileSlice), {}, {}, more.messageId, {});
}

Blob makeChunk(const TransferrableFile& file, std::uint16_t sequence, std::uint16_t count,
               std::string bytes) {
  const auto length = static_cast<std::int32_t>(bytes.size());
  return makeBlob(
      Blob::Type::Chunk, file.contentType, file.fileId,
      {.blobId = std::uint32_t{sequence} << 16 | count,
       .fileSlice = std::make_unique<yul::yul_im::FileSlice>(std::move(bytes), 0, length)});
}

void setIndicator(Blob& blob, Indicator::type indicator) {
  blob.fileData.emplace(1, static_cast<char>(indicator));
}

std::optional<Indicator::type> indicatorOf(const Blob& blob) {
  if (!blob.fileData || blob.fileData->size() != 1) return std::nullopt;
  return Indicator::type(static_cast<unsigned char>(blob.fileData->front()));
}

std::string indicatorText(const Blob& blob) {
  const auto indicator = indicatorOf(blob);
  return indicator ? yul::string::printed("indicator=", *indicator) : "no indicator";
}

}  // namespace kmx::core::detail
