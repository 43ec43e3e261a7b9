/*
 * Gives each list type one constant, spelled like its text, for code that sends or matches lists.
 * They are arrays of characters, so == between two of them compares addresses; compare through
 * std::string_view instead.
 */
#pragma once

// The names of the core's lists, as requests of the user interface and the messages to it bear
// them. They are compared as they stand. The channels and advertising name their own.
namespace kmx::kmxds::list {

// Converts to std::string_view without its terminator: the array has 10 characters, the view 9.
inline constexpr char callEvent[] = "callEvent";
// This is also the beginning of categoryContents, as sticker is of stickerPack; only a comparison
// of the whole text tells such types apart.
inline constexpr char category[] = "category";
inline constexpr char categoryContents[] = "categoryContents";
inline constexpr char conferenceInvitation[] = "conferenceInvitation";
inline constexpr char contact[] = "contact";
inline constexpr char conversation[] = "conversation";
inline constexpr char ephemeralMetaData[] = "ephemeralMetaData";
inline constexpr char feedLike[] = "feedLike";
inline constexpr char fileTransfer[] = "fileTransfer";
// The type under which MessageSender::sendGlobal sends changes.
inline constexpr char global[] = "global";
inline constexpr char localStickerPack[] = "localStickerPack";
inline constexpr char location[] = "location";
inline constexpr char message[] = "message";
inline constexpr char participant[] = "participant";
inline constexpr char partnerApp[] = "partnerApp";
inline constexpr char pendingContact[] = "pendingContact";
inline constexpr char picture[] = "picture";
inline constexpr char pinToUser[] = "pinToUser";
inline constexpr char platformDisabledUsers[] = "platformDisabledUsers";
inline constexpr char platformIgnoredUsers[] = "platformIgnoredUsers";
inline constexpr char profileBox[] = "profileBox";
inline constexpr char profileBoxItem[] = "profileBoxItem";
inline constexpr char recentUpdate[] = "recentUpdate";
// The namespace keeps this apart from the POSIX function and struct of the same name, so it is
// best used qualified, as list::stat.
inline constexpr char stat[] = "stat";
inline constexpr char status[] = "status";
inline constexpr char sticker[] = "sticker";
inline constexpr char stickerImage[] = "stickerImage";
inline constexpr char stickerPack[] = "stickerPack";
inline constexpr char systemMessage[] = "systemMessage";
inline constexpr char textMessageContext[] = "textMessageContext";
inline constexpr char tpa[] = "tpa";
inline constexpr char tpaDownloadInvitation[] = "tpaDownloadInvitation";
inline constexpr char typingUser[] = "typingUser";
inline constexpr char user[] = "user";
inline constexpr char userBlockedItem[] = "userBlockedItem";
inline constexpr char userKeyExchange[] = "userKeyExchange";

}  // namespace kmx::kmxds::list
