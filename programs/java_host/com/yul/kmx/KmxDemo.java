package com.yul.kmx;

import static com.yul.kmx.Phone.CORE;
import static com.yul.kmx.Phone.GROUPS;

import com.yul.kmx.Phone.Answer;
import java.awt.image.BufferedImage;
import java.io.IOException;
import java.nio.file.Files;
import java.nio.file.Path;
import java.util.List;
import javax.imageio.ImageIO;

/** KmxDemo KMXSERVER DIR: two phones play a story. All that stands behind an arrow, a core said. */
public final class KmxDemo {
  private static final String CHAT = "kmxpim://conversation/with-bob";

  private final Path directory;
  private final Phone ann, bob;
  private String bobsChat;

  private KmxDemo(Path directory) {
    this.directory = directory;
    ann = new Phone("Ann", "2a000001", directory);
    bob = new Phone("Bob", "2b000002", directory);
  }

  public static void main(String[] args) throws Exception {
    System.exit(new KmxDemo(Path.of(args[1]).toAbsolutePath()).play(args[0]) ? 0 : 1);
  }

  private boolean play(String kmxserver) throws Exception {
    Process server =
        new ProcessBuilder(kmxserver, directory.toString(), ann.pin, bob.pin)
            .redirectError(ProcessBuilder.Redirect.INHERIT)
            .start();
    try {
      server.inputReader().lines().limit(2).forEach(homeIsReady -> {});
      register();
      becomeContacts();
      chat();
      sendPhoto();
      foundGroup();
      readChannel();
      surviveKill();
      ann.stop();
      bob.stop();
      return true;
    } catch (IllegalStateException e) {
      ann.printLog();
      bob.printLog();
      System.err.println("\nThe story ends here: " + e.getMessage());
      return false;
    } finally {
      ann.kill();
      bob.kill();
      server.destroy();
      server.waitFor();
    }
  }

  private void register() throws Exception {
    scene("Two new phones register");
    ann.start();
    bob.start();
    for (Phone phone : List.of(ann, bob)) {
      phone.sees("'qaidState'", "'Verified'");
      phone.say(CORE, "{'setupSkip':{}}");
      Answer state = phone.sees("'setupState'", "'Success'");
      phone.say(CORE, "{'profileChange':{'displayName':'%s'}}", phone.name);
      Answer user = phone.sees("'type':'user'", "'displayName':'" + phone.name + "'");
      show(phone, "set-up %s, as %s", state.get("state"), user.get("displayName"));
    }
  }

  private void becomeContacts() throws Exception {
    scene("Ann invites Bob by his PIN, and he accepts");
    ann.say(CORE, "{'contactInvitation':{'pin':'%s','greeting':'Hi!','categoryId':1}}", bob.pin);
    Answer invitation = bob.sees("listAdd", "'pendingContact'");
    show(bob, "an invitation: \"%s\"", invitation.get("greeting"));
    bob.say(CORE, "{'contactInvitationAccept':{'id':'%s','categoryId':1}}", invitation.get("id"));
    for (Phone phone : List.of(ann, bob)) {
      String uri = phone.sees("listAdd", "'type':'contact'").get("uri");
      phone.say(CORE, "{'requestListElements':{'type':'user','elements':[{'uri':'%s'}]}}", uri);
      Answer user = phone.sees("listChunk", "'type':'user'", "'" + uri + "'");
      show(phone, "a new contact: %s, PIN %s", user.get("displayName"), user.get("pin"));
    }
  }

  private void chat() throws Exception {
    scene("Ann writes, and Bob reads it");
    ann.say(CORE, "{'startChat':{'conversationUri':'%s','invitee':{'pin':'%s'}}}", CHAT, bob.pin);
    ann.say(CORE, "{'textMessage':{'to':['%s'],'text':'Lunch at noon?'}}", CHAT);
    Answer text = bob.sees("listAdd", "'type':'message'", "'type':'Text'");
    bobsChat = "kmxpim://conversation/" + text.get("conv");
    show(bob, "\"%s\"", text.get("message"));
    String delivered = ann.sees("'type':'message'", "'Delivered'").get("status");
    bob.say(
        CORE,
        "{'messageStatus':{'conversationUri':'%s','id':'%s','status':'Read'}}",
        bobsChat,
        text.last("id"));
    show(ann, "%s, then %s", delivered, ann.sees("'type':'message'", "'Read'").get("status"));
  }

  private void sendPhoto() throws Exception {
    Path photo = paint(directory.resolve("photo.jpg"));
    scene("Ann sends a photo of " + describe(photo));
    ann.say(CORE, "{'fileTransferSend':{'path':'%s','description':'','to':['%s']}}", photo, CHAT);
    String path = bob.sees("'picture'", "'Idle'", "'smallestPicturePath':'/").get("smallestPicturePath");
    show(bob, "a picture of %s", describe(Path.of(path)));
  }

  private void foundGroup() throws Exception {
    scene("Ann founds a group, Bob joins it and writes");
    ann.say(GROUPS, "{'groupCreateNew':{'name':'Hikers'}}");
    String group = ann.sees("listAdd", "'type':'group'").get("uri");
    ann.say(
        GROUPS,
        "{'groupMemberInvite':{'groupUri':'%s','invitee':'kmxpim://user/pin/%S'}}",
        group,
        bob.pin);
    String invitation = bob.sees("listAdd", "'type':'groupInvitation'").get("invitationId");
    bob.say(
        GROUPS,
        "{'groupInvitationResponse':{'invitationId':'%s','responseType':'Accept'}}",
        invitation);
    show(bob, "a member of \"%s\"", bob.sees("listAdd", "'type':'group'").get("name"));
    bob.say(
        GROUPS,
        "{'groupMessageSend':{'conversationMessagesUri':'%s','message':'Sunday, the ridge?'}}",
        bob.sees("listAdd", "'type':'groupConversation'").get("uri"));
    show(ann, "\"%s\"", ann.sees("listAdd", "'type':'groupMessage'", "ridge").get("message"));
  }

  private void readChannel() throws Exception {
    scene("Ann posts in a channel of her own; Bob finds it and subscribes");
    ann.say(
        CORE,
        "{'channelCreate':{'displayName':'Trails','chatEnabled':true,'commentsEnabled':true,"
            + "'showMap':false,'searchable':true,'isPrivate':false,'categoryId':'1',"
            + "'location':{'country':'CA'}}}");
    String channel = ann.sees("listAdd", "'type':'channel'", "'Created'").get("uri");
    ann.say(
        CORE,
        "{'requestListAdd':{'type':'pendingPost','elements':[{'channelUri':'%s','content':'%s'}]}}",
        channel,
        "The pass is free of snow.");
    ann.sees("listRemove", "'pendingPost'");
    bob.say(
        CORE,
        "{'requestListAdd':{'type':'channelSearchQuery','elements':[{'searchId':'s','query':'Trails'}]}}");
    bob.say(CORE, "{'requestSparseElements':{'type':'searchedChannel','id':'s'}}");
    Answer found = bob.sees("listAdd", "'type':'channel'");
    bob.say(CORE, "{'channelSubscribe':{'channelUri':'%s','reason':'search'}}", found.get("uri"));
    Answer post = bob.sees("'type':'channelPost'", "'content'");
    show(bob, "in \"%s\": \"%s\"", found.get("displayName"), post.get("content"));
  }

  private void surviveKill() throws Exception {
    scene("Bob's phone is killed; Ann writes on; he switches it on again");
    bob.kill();
    ann.say(CORE, "{'textMessage':{'to':['%s'],'text':'Still there?'}}", CHAT);
    String id = ann.sees("listAdd", "Still there?").last("id");
    show(ann, "%s", ann.sees("'id':'" + id + "'", "'Sent'").get("status"));
    bob.start();
    show(bob, "\"%s\"", bob.sees("listAdd", "Still there?").get("message"));
    bob.say(
        CORE, "{'requestListElements':{'type':'message','id':'%s','elements':[{'id':'1'}]}}", bobsChat);
    Answer messages = bob.sees("listChunk", "'type':'message'");
    bob.say(GROUPS, "{'requestListAll':{'type':'group'}}");
    Answer group = bob.sees("listChunk", "'type':'group'");
    bob.say(CORE, "{'requestListAll':{'type':'localChannel'}}");
    Answer channel = bob.sees("listChunk", "'type':'localChannel'");
    show(
        bob,
        "still has \"%s\", the group \"%s\", %s",
        messages.get("message"),
        group.get("name"),
        channel.get("uri"));
    show(ann, "%s", ann.sees("'id':'" + id + "'", "'Delivered'").get("status"));
  }

  private static Path paint(Path file) throws IOException {
    var picture = new BufferedImage(4000, 3000, BufferedImage.TYPE_INT_RGB);
    for (int y = 0; y < 3000; ++y) {
      for (int x = 0; x < 4000; ++x) picture.setRGB(x, y, x / 16 << 16 | y / 12 << 8 | (x ^ y) & 63);
    }
    ImageIO.write(picture, "jpg", file.toFile());
    return file;
  }

  private static String describe(Path file) throws IOException {
    BufferedImage picture = ImageIO.read(file.toFile());
    return "%d x %d pixels, %d kB"
        .formatted(picture.getWidth(), picture.getHeight(), Files.size(file) / 1000);
  }

  private static void scene(String text) {
    System.out.println(text);
  }

  private static void show(Phone phone, String format, Object... values) {
    System.out.println("    " + phone.name + " <- " + format.formatted(values));
  }
}
