/*
 * Checks the words exchanged with the user interface against one list while the program is
 * compiled. The literal operator searches the vocabulary for its argument and either yields it as
 * a string_view or stops the build, so a misspelt word can't reach a message. Nothing of the
 * search is left at run time, and the length of the list costs compile time alone.
 */
#pragma once

#include <string_view>

namespace kgx {

// The words of the groups engine's messages to and from the user interface: names of messages,
// members and lists, and some endings of file names. A word is written as "groupUri"_ui, which
// compiles only when it stands here.
inline constexpr std::string_view vocabulary = R"(
-thumb .jpeg .jpg .temp GroupsIcons after allDayEvent allowNonAdminToInvite alternateText
alternativeText assignedToContactUri assignedToMe assignedToString attemptsMax attemptsRemaining
avatar avatarTimestamp base64Code before calendarAppointmentUri canAssumeAdmin canDelete
canRequestAdminByPassword caption category chats completedByString completedByUri contactName
contactUri contentType conv conversationMessagesUri conversationUri cookie creatorUri customIcon
deleteCustomIcon deletePictureFromMessageAppInvoked description dir displayName displayed dueDate
elements enable end eventUpcomingUri events favorite filename generalDiscussion groupAdminRequest
groupCalendarDeleteAppointment groupCalendarEditAppointment groupCalendarNewAppointment
groupCalendarUri groupContactUri groupConversationClear groupConversationDelete
groupConversationOptionsEdit groupConversationStart groupConversationStartedTyping groupCount
groupDescription groupDetailsEdit groupInvitationResponse groupIsProtected groupLeave
groupListComment groupListCreateNewItem groupListDelete groupListDiscuss groupListItem
groupListItemCopy groupListItemDelete groupListItemMove groupListStartNew groupListUri
groupListUriDestination groupListUriSource groupMessageSend groupName groupPictureCaptionChange
groupPictureCommentAdd groupPictureFavoriteTagAdd groupPictureFavoriteTagRemove groupPictureShare
groupUniqueName groupUri groups groupsToRestoreRemaining groupsToRestoreTotal icon id
ignoreUpdatesForThisGroup incoming invitationId invitationJoinerPasswordFailure
invitationRejectedByInvitee invitationRejectedInviteeNotProtected inviteCount inviteGroupMember
inviteUrl invitee inviteeVanityPin inviterContactUri inviterDisplayName inviterPin inviterUri
invites isAccepted isAdmin isAutoPassphrase isCalendarUpdated isChatsUpdated isDeleted isFavourite
isForRestore isGroupUpdated isListCommentsUpdated isListUpdated isListsUpdated isOpen
isPasswordAccepted isPictureCommentsUpdated isPictureUpdated isPicturesUpdated isProtected
isSecurityAnswerAccepted isUnread isUpdated itemId itemName keepMessagesFor lastCommentContactUri
lastCommentText lastCommentTimestamp lastEditorUri lastUpdated latestChatId
latestGroupUpdateTimestamp latestItemId latestItemTimestamp latestMessage latestMessageId
latestTimestamp limit listAdd listAll listChange listChunk listElements listRemove listUri lists
localOnly localizedEmailInvitationMessage localizedEmailInvitationSubject
localizedGeneralDiscussionConversationName location makeHighPriority maxGroupMembersPerGroup
maxGroupsAllowed maxPictureShareSize memberCount members message messageId messageKey
moderatorAccessCode moderatorPhone name noLongerMember notes notifyGroupWhenITagAPictureAsFavorite
numMessages outOfCoverage parentUri participantAccessCode participantPhone passphrase password
pending personalMessage picture picturePath picturePathFullsize picturePathThumbnail pictureUri
pictures pin priority protectedMessageExpiryIsActive qrSecret qrcode quote recurrence
recurrenceEnd recurrenceId recurrenceInterval recurrenceIntervalWeeklyDays recurrenceRelativeDate
regId reminder removeDeletedItem requestListAdd requestListAll requestListChange
requestListElements requestListRemove responseType restore restoreStatusId saveChatHistory
savePictures securityAnswer securityQuestion securityResponse selfUri senderUri serviceReady
setAdministratorPassword shareMyStatusMessage sharePersonalMessage shareStatusId
shareStatusMessage sharedUrl showThisGroupsChatMessagesInTheMessageApp
showThisGroupsPicturesInTheMessageApp showTimeAs size sizeInKiloBytes source splat start state
status statusBusyIcon statusText statusUpdateType sticker stickerId stockIconDir subject system
systemType tempDir text thumbnails timestamp turnOffAllNotificationsForThisGroup type
unseenUpdates updateId updateType updates uri url value voiceNote x y
)";

// Being consteval, it has to be evaluated by the compiler wherever it is used. The view it returns
// points at the literal in the calling code, not into the vocabulary; literals live as long as the
// program, so the view may be kept.
consteval std::string_view operator""_ui(const char* text, std::size_t size) {
  const std::string_view word(text, size);
  // Blanks and line ends are the only separators, so a tab in the list would join the words beside
  // it. Dots and hyphens belong to a word: "-thumb" is found, but "thumb" is not.
  const auto isGap = [](char c) { return c == ' ' || c == '\n'; };
  // A hit inside a longer word doesn't end the search. "name" is met first at the end of
  // "filename", where it fails, and later on its own before "noLongerMember", where it passes.
  for (auto i = vocabulary.find(word); i != vocabulary.npos; i = vocabulary.find(word, i + 1)) {
    // The list must begin and end with a line end. "-thumb" stands at place 1 and finds its gap at
    // 0, and the last word, "y", finds one behind it, so neither index leaves the text for a
    // listed word. An empty word is found at place 0, where the access before the text is no
    // constant expression, so that doesn't compile either.
    if (isGap(vocabulary[i - 1]) && isGap(vocabulary[i + size])) return word;
  }
  // Isn't thrown at run time: a throw reached during constant evaluation makes the call
  // ill-formed, and the compiler rejects it.
  throw "not in the vocabulary";
}

}  // namespace kgx
