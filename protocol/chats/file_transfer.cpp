#include "protocol/chats/file_transfer.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

FileSlice::FileSlice(std::string data, std::int32_t startIndex, std::int32_t length)
    : data(std::move(data)), startIndex(startIndex), length(length) {}

void FileSlice::describe(FieldVisitor& field) {
  field(1, "data", data, Bytes);
  field(2, "startIndex", startIndex);
  field(3, "length", length);
}

FileTransferBlob::FileTransferBlob(
    std::string contentType, std::int32_t fileSize, std::int32_t fileId, std::int32_t blobId,
    Type::type type, std::optional<std::string> fileName, std::optional<std::string> fileData,
    std::optional<std::string> convId, std::optional<std::string> fileDescription,
    std::unique_ptr<FileSlice> fileSlice, std::optional<std::string> senderDisplayName,
    std::optional<std::string> cloudUrl, std::optional<std::int32_t> messageId,
    std::optional<bool> isOuterCircle)
    : contentType(std::move(contentType)),
      fileName(std::move(fileName)),
      fileData(std::move(fileData)),
      fileSize(fileSize),
      fileId(fileId),
      convId(std::move(convId)),
      blobId(blobId),
      type(type),
      fileDescription(std::move(fileDescription)),
      fileSlice(std::move(fileSlice)),
      senderDisplayName(std::move(senderDisplayName)),
      cloudUrl(std::move(cloudUrl)),
      messageId(messageId),
      isOuterCircle(isOuterCircle) {}

void FileTransferBlob::describe(FieldVisitor& field) {
  field(1, "contentType", contentType);
  field(2, "fileName", fileName);
  field(3, "fileData", fileData, Bytes);
  field(4, "fileSize", fileSize);
  field(5, "fileId", fileId);
  field(6, "convId", convId);
  field(8, "blobId", blobId);
  field(9, "type", type);
  field(10, "fileDescription", fileDescription);
  field(11, "fileSlice", fileSlice);
  field(14, "senderDisplayName", senderDisplayName);
  field(15, "cloudUrl", cloudUrl);
  field(16, "messageId", messageId);
  field(17, "isOuterCircle", isOuterCircle);
}

}  // namespace yul::yul_im
