#pragma once

#include "protocol/tle.h"

namespace yul::yul_im {

// A run of bytes of a file; at most 65518 fit into a FileTransferBlob.
struct FileSlice final : Structure<"FileSlice"> {
  std::string data;
  std::int32_t startIndex;
  std::int32_t length;

  FileSlice(std::string data, std::int32_t startIndex, std::int32_t length);
  FileSlice(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Every step of a file transfer; its type says which.
struct FileTransferBlob final : Coded<Message::FileTransferBlob> {
  struct Type {
    YUL_IM_VALUES(std::int32_t, Datagram = 0, Request = 1, RequestAccepted = 2, RequestDeclined = 3,
                  Chunk = 4, DatagramReceived = 5, Error = 6, RequestCancelled = 7, Cloud = 8);
  };

  std::string contentType;
  std::optional<std::string> fileName;
  std::optional<std::string> fileData;
  std::int32_t fileSize;
  std::int32_t fileId;
  std::optional<std::string> convId;
  std::int32_t blobId;
  Type::type type;
  std::optional<std::string> fileDescription;
  std::unique_ptr<FileSlice> fileSlice;
  std::optional<std::string> senderDisplayName;
  std::optional<std::string> cloudUrl;
  std::optional<std::int32_t> messageId;
  std::optional<bool> isOuterCircle;

  FileTransferBlob(std::string contentType, std::int32_t fileSize, std::int32_t fileId,
                   std::int32_t blobId, Type::type type, std::optional<std::string> fileName,
                   std::optional<std::string> fileData, std::optional<std::string> convId,
                   std::optional<std::string> fileDescription, std::unique_ptr<FileSlice> fileSlice,
                   std::optional<std::string> senderDisplayName,
                   std::optional<std::string> cloudUrl, std::optional<std::int32_t> messageId,
                   std::optional<bool> isOuterCircle);
  FileTransferBlob(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
