#pragma once

#include "protocol/chats/file_transfer.h"
#include "transfer/files/transferrable_file.h"

// What the fields of a FileTransferBlob mean, beyond their names.
namespace kmx::core::detail {

using Blob = yul::yul_im::FileTransferBlob;

// In the blobId of an Error.
struct ErrorCode {
  YUL_IM_VALUES(std::int32_t, Expired = 1, Interrupted = 2, FileTransferDisabled = 3,
                FailedWritingToFile = 4, FileNotFound = 5);
};

// A fileData of one byte, in the messages on a picture and its large form.
struct Indicator {
  YUL_IM_VALUES(std::int32_t, NoLarger = 1, LargerOffered = 2, RequestLarge = 3, LargeAccepted = 4,
                LargeDeclined = 5);
};

// In a description, before the URI of the large picture.
inline constexpr std::string_view zeroWidthSpace = "\xE2\x80\x8B";

// A blob that has come, and how.
struct Received {
  TransferKey key() const { return {from, static_cast<std::uint32_t>(blob.fileId)}; }

  const Blob& blob;
  const yul::pin::Pin& from;
  bool isProtected;
};

struct BlobFields {
  std::uint64_t fileSize = 0;
  std::uint32_t blobId = 0;
  std::optional<std::string> fileName = {};
  std::optional<std::string> fileDescription = {};
  std::unique_ptr<yul::yul_im::FileSlice> fileSlice = {};
  std::optional<std::uint32_t> messageId = {};
};
Blob makeBlob(Blob::Type::type type, std::string contentType, std::uint32_t fileId,
              BlobFields more = {});

Blob makeChunk(const TransferrableFile& file, std::uint16_t sequence, std::uint16_t count,
               std::string bytes);
inline std::uint16_t sequenceOf(const Blob& chunk) { return std::uint32_t(chunk.blobId) >> 16; }
inline std::uint16_t chunkCountOf(const Blob& chunk) { return chunk.blobId & 0xFFFF; }

void setIndicator(Blob& blob, Indicator::type indicator);
std::optional<Indicator::type> indicatorOf(const Blob& blob);
std::string indicatorText(const Blob& blob);  // for the log

}  // namespace kmx::core::detail
