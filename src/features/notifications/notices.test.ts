/*
 * Lets one friend write to another and compares the notices on the second one's screen with the
 * texts expected there. Most cases start from `chatting`, which joins a window with switchable
 * focus and slow pictures to two befriended accounts. What `a` sends or edits travels to `b`,
 * whose notices are then read back as bodies, sounds or taps. Clocks are moved by hand, so each
 * step has to be followed by a skip or settle before anything is compared. The last case runs in a
 * real page instead, since there the picture has to be drawn and the answer has to come through
 * `tapInWindow`.
 */
import { expect, test, vi } from "vitest";
import type { Program } from "#app/program.ts";
import type { Platform } from "#platform/platform.ts";
import type { Json } from "#records/message.ts";
import { atHome, friendOf } from "#test/at-home.ts";
import { seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { tapInWindow } from "#test/notices.ts";
import { phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { Lang } from "#ui/language/lang.ts";
import { LangPack } from "#ui/language/lang-pack.ts";
import { bodyOf, type ChatNotice, withLine } from "./chat-notice.ts";

/** A window that isn't in front, and whose pictures take as long as the test likes. */
function desk() {
  // Tests flip `inFront` on this very object. `follow` reports no change, which is enough as
  // notices look at the field whenever a message comes in.
  const front = { inFront: false, visible: true, follow: () => () => {} };
  let waiting: Promise<void> | undefined;
  const parts: Partial<Platform> = {
    front,
    pictures: {
      // Holds a notice between being wanted and being shown. While `waiting` is undefined the
      // await passes at once, so tests that never call `draw` aren't slowed.
      async thumbnail(picture) {
        await waiting;
        return picture;
      },
      cropped: () => Promise.reject(new Error("not needed here")),
      painted: () => Promise.reject(new Error("not needed here")),
      fromHeic: () => Promise.reject(new Error("not needed here")),
      frames: async () => [],
      gif: async () => undefined,
      scaled: () => Promise.reject(new Error("not needed here")),
    },
  };
  const draw = (until: Promise<void>) => {
    waiting = until;
  };
  return { parts, front, draw };
}

async function chatting() {
  const screen = desk();
  const people = await friends({ parts: screen.parts });
  const { a, atA, b } = people;
  // Without this permission an arriving message is dropped before a notice is even made up.
  b.screen.allowed = true;
  const { all, shown } = b.screen;
  // What is on the screen now, whereas `sounds` goes through everything ever posted and leaves out
  // silent reposts.
  const bodies = () => [...shown.values()].map(({ body }) => body);
  const sounds = () => all.filter(({ silent }) => !silent).map(({ body }) => body);
  // Gives the id that both sides know the message by, which a later edit or unsend needs as its
  // target. The skipped second lets the message arrive first.
  const say = async (text: string) => {
    await a.app.outgoing.sendMessage(atA, text);
    await a.clock.skip(seconds(1));
    return atA.messages.at(-1)?.wireId ?? "";
  };
  const control = async (fields: Json) => {
    await a.app.controls.sendControl(atA, fields, { late: 0 });
    await a.clock.settle();
  };
  return { ...people, ...screen, bodies, control, say, shown, sounds };
}

test("a chat has one notice, which follows what is written, edited, taken back and read", async () => {
  const { b, atB, bodies, control, say, sounds } = await chatting();
  const target = await say("One");
  await say("Two");
  // The newest line comes first and carries the count, which is left out while there is only one.
  expect(bodies()).toEqual(["Two  ·  2 new\nOne"]);
  await control({ op: "edit", target, text: "Uno" });
  // An edit adds a line and leaves the old one, so two messages and one edit make three.
  expect(bodies()).toEqual(["Edited: Uno  ·  3 new\nTwo\nOne"]);
  await control({ op: "unsend", target });
  // Both lines of the target go, "One" as well as "Uno", so the count falls from 3 to 1 and is no
  // longer written.
  expect(bodies()).toEqual(["Two"]);
  // One, Two and the edit were heard. The notice drawn again after the unsend is silent, or taking
  // something back would ring.
  expect(sounds()).toHaveLength(3);

  b.app.readMarks.markRead(atB);
  await b.clock.settle();
  expect(bodies()).toEqual([]);
  await say("Three");
  // Reading has dropped the old notice, so counting begins anew.
  expect(bodies()).toEqual(["Three"]);
  await b.app.conversations.clearChat(atB);
  await b.clock.settle();
  expect(bodies()).toEqual([]);
});

test("a notice speaks the user's language, with its buttons", async () => {
  const { b, say, shown } = await chatting();
  // Keyed by the English text. The reply button uses its word twice, as its title and as the hint
  // in its field.
  const texts = { "{0} new": "{0} neu", "Mark read": "Gelesen", Reply: "Antworten" };
  b.app.program.lang.use(new LangPack("de", "Deutsch", "German", "1", Object.entries(texts)));
  await say("Hallo");
  await say("Tee?");
  const actions = [{ title: "Gelesen" }, { title: "Antworten", input: "Antworten" }];
  expect([...shown.values()]).toMatchObject([{ body: "Tee?  ·  2 neu\nHallo", actions }]);
});

test("a notice keeps nothing that has had its time, and shows nothing that may be seen once", async () => {
  const { a, atA, atB, b, bodies, control } = await chatting();
  await a.app.outgoing.sendMessage(atA, "fleeting", { msgTtlSec: 5 });
  await a.app.outgoing.sendMessage(atA, "secret", { viewOnce: true });
  // An edit must not carry the text of a view-once message into the notice by another way.
  await control({ op: "edit", target: atA.messages.at(-1)?.wireId, text: "secret!" });
  expect(bodies().join()).toContain("fleeting");
  // The line has to go even if the disk refuses to purge the message, so the sweep is made to fail
  // once.
  vi.spyOn(b.app.messageStore, "purgeExpiredMessages").mockRejectedValueOnce(new Error("disk full"));
  await a.clock.jump(seconds(5));
  await expect(b.app.disappearing.sweepExpiredMessages()).rejects.toThrow();
  await b.clock.settle();
  expect(atB.messages).toMatchObject([{ text: "secret" }]);
  expect(bodies().join()).not.toMatch(/fleeting|secret/);
});

test("a text of any size takes one short line, so it can neither choke the desktop nor pass for several", async () => {
  const { bodies, say } = await chatting();
  // The line break would let the second half pass for an edit of its own. It has to become a
  // blank.
  await say(`Hi\nEdited: ${"x".repeat(50_000)}`);
  // Only the first run of up to 300 is folded into one x. Had more been kept, the rest would still
  // stand there and the comparison would fail.
  expect(bodies().map((body) => body.replace(/x{1,300}/, "x"))).toEqual(["Hi Edited: x…"]);
});

test("a name that others have chosen can't break a notice's title, nor turn it round", async () => {
  const [{ program, screen }] = await phones(1);
  screen.allowed = true;
  // The name holds a sign that turns the writing direction and a line break. Each ends up as a
  // blank.
  await program.push.showMissedCall("", "VidovAr ·\u202etxet\nVelmura", "peer", false);
  expect(screen.texts).toEqual(["VidovAr · txet Velmura: Missed call"]);
});

test("users are told what they want to know", async () => {
  const { b, atB, bodies, front, say, shown } = await chatting();
  const { chatSettings, navigation, requests, settings } = b.app;
  const told = async () => {
    // Clears first, so that an answer is about the newest message alone and has no count or older
    // lines.
    b.app.notices.clearAllMsgNotifs();
    await say("Hi");
    return bodies().join();
  };
  expect(await told()).toBe("Hi");
  front.inFront = true;
  expect(await told()).toBe("Hi");
  // In front, only the chat that is open stays quiet; the step before had none open.
  navigation.openChatId = atB.contact.id;
  expect(await told()).toBe("");
  front.inFront = false;
  await settings.set("notifyPolicy", "bg");
  // With "bg" an open chat doesn't matter while the window is behind others.
  expect(await told()).toBe("Hi");
  front.inFront = true;
  navigation.openChatId = undefined;
  // Now it is in front, and "bg" silences even a chat that isn't open.
  expect(await told()).toBe("");
  await settings.set("notifyPolicy", "off");
  front.inFront = false;
  expect(await told()).toBe("");

  await settings.set("notifyPolicy", "all");
  await settings.set("showMessagePreviews", false);
  expect(await told()).toBe("New message");
  await settings.set("showMessagePreviews", true);
  // Previews are on again, so it is the waiting request alone that hides the text.
  requests.quarantine(atB.contact.accountId ?? "");
  expect(await told()).toBe("New message");
  await chatSettings.toggleMute(atB);
  expect(await told()).toBe("");

  await chatSettings.toggleMute(atB);
  // Puts a notice up again, so that stopping has one to withdraw.
  await told();
  await b.stop();
  expect(shown.size).toBe(0);
});

test("what was read while its notice was being drawn isn't shown any more, and of two the later one is", async () => {
  const { b, atB, bodies, draw, say, sounds } = await chatting();
  const { rows, storage } = b.app;
  // Without a picture the notice would never wait for `thumbnail`, and nothing could happen while
  // it is drawn.
  const { key, path } = await storage.sealAndWrite("profile", "ada.enc", png(1, 1));
  rows.peerAvatars.set(atB.contact.accountId ?? "", { key, path });
  const slowly = async (work: () => Promise<unknown>) => {
    // The promise below swaps in its own resolve at once, before `work` begins.
    let finish = () => {};
    draw(new Promise((resolve) => (finish = resolve)));
    await work();
    finish();
    await b.clock.settle();
  };
  await slowly(async () => {
    await say("Read");
    b.app.readMarks.markRead(atB);
  });
  expect(bodies()).toEqual([]);
  await slowly(async () => {
    await say("One");
    await say("Two");
  });
  // "One" was overtaken while it waited, so it is neither shown nor heard, and the later notice
  // still sounds.
  expect(sounds()).toEqual(["Two  ·  2 new\nOne"]);
});

test("a tap opens the chat, and what is answered while the chats are locked is sent when they are open", async () => {
  const { atA, b, atB, bodies, control, say } = await chatting();
  const { navigation, notices, storeBoot } = b.app;
  const target = await say("Hello");
  await control({ op: "edit", target, text: "Hello!" });
  b.screen.tap();
  await b.clock.settle();
  expect([navigation.takeNavToConvo(), bodies()]).toEqual([atB, []]);
  // The edit has left its message's id with the notice, so the tap leads to that message and not
  // just to the chat.
  expect(navigation.takeNavJumpMessage(atB)).toBe(atB.messages[0]?.id);

  await storeBoot.closeStore();
  const ada = atB.contact.accountId ?? "";
  // Not awaited yet: both actions wait for the store, which opens only further down. The blank one
  // then ends without sending.
  const done = Promise.all([
    notices.handleMessageAction("msg_reply", ada, { input: " " }),
    notices.handleMessageAction("msg_reply", ada, { input: "Later" }),
  ]);
  await b.clock.settle();
  expect(atA.messages).toHaveLength(1);
  await storeBoot.initStore();
  await done;
  await b.clock.skip(seconds(10));
  expect(atA.messages).toMatchObject([{ text: "Hello", status: "read" }, { text: "Later" }]);
});

test("a reply arrives once and marks the chat read, and never leaves from another account", async () => {
  const { a, atA, atB, b, say } = await chatting();
  await say("Tea?");
  // Kept for later, to be tapped once its account is no longer the one in use.
  const [notice] = b.screen.shown.values();
  b.screen.tap(notice, { action: "msg_reply", input: " Yes " });
  await b.clock.skip(seconds(10));
  expect(atA.messages).toMatchObject([{ text: "Tea?", status: "read" }, { text: "Yes" }]);
  expect(atB.unread).toBe(0);

  await say("When?");
  await b.app.onboarding.markPhraseConfirmed();
  await b.app.accounts.addAccountFromSignedIn();
  expect(b.screen.texts).toEqual([]);
  await b.register();
  // The new account knows the same friend, so looking for the chat by the friend's account alone
  // would find one to answer in.
  await b.app.contacts.addContact("", "", a.app.relayAccountId ?? "");
  b.screen.tap(notice, { action: "msg_reply", input: "At four" });
  await b.clock.skip(seconds(10));
  const written = b.app.conversations.all.flatMap(({ messages }) => messages.map(({ text }) => text));
  expect(written).not.toContain("At four");
  // "Tea?", "Yes" and "When?", with no fourth.
  expect(atA.messages).toHaveLength(3);
});

test("a reply that can't be kept waits in its chat, and a notice says so", async () => {
  const { atB, b, bodies, say } = await chatting();
  await say("Tea?");
  // Sending now fails at the write, which puts the text among the drafts. "Tea?" is gone from the
  // notice by then, as acting on it clears it first.
  b.disk.fill();
  b.screen.tap(undefined, { action: "msg_reply", input: "Yes" });
  await b.clock.settle();
  expect([b.app.home.drafts.get(atB.contact.id)?.text, atB.messages.length, bodies()]).toEqual([
    "Yes",
    1,
    [expect.stringMatching(/^This message couldn't be saved/)],
  ]);
});

test("a device that joins the account raises a notice on the others", async () => {
  const { b } = await chatting();
  await b.another();
  expect(b.screen.texts).toEqual([
    expect.stringMatching(/^A device was added to your account: .+ joined at \d\d:\d\d on \d+\/\d+\/\d{4}\./),
  ]);
});

test("a notice shows the last lines, and keeps 64", () => {
  let notice: ChatNotice | undefined;
  for (let n = 1; n <= 70; n++) notice = withLine(notice, { wireId: `w${n}`, text: `${n}` }, undefined);
  // Six of the 70 lines are dropped, yet the count goes on to 70. The body shows just the newest
  // seven.
  expect(notice?.lines).toHaveLength(64);
  expect(notice && bodyOf(notice, new Lang())).toBe("70  ·  70 new\n69\n68\n67\n66\n65\n64");
});

test("a browser shows a notice with picture and buttons, and its worker brings back what was chosen", {
  timeout: 120_000,
}, async () => {
  const home = await atHome();
  const { page } = home;
  const friend = await friendOf(home, "Ada");
  // Runs inside the page and sees nothing of the test around it, so the account is handed over as
  // an argument.
  await page.evaluate(async (account) => {
    const { rows, storage } = (window.velmura as Program).app;
    const canvas = new OffscreenCanvas(300, 200);
    canvas.getContext("2d")?.fillRect(0, 0, 300, 200);
    const photo = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
    const { key, path } = await storage.sealAndWrite("profile", "ada.enc", photo);
    rows.peerAvatars.set(account, { key, path });
  }, friend.app.relayAccountId ?? "");
  friend.say("Tea?");
  await page.waitForFunction(() => window.shownNotices.size > 0);
  const { notice, alphas } = await page.evaluate(async () => {
    const [notice] = window.shownNotices.values();
    const picture = new Image();
    picture.src = notice?.icon ?? "";
    await picture.decode();
    const pen = new OffscreenCanvas(256, 256).getContext("2d") as OffscreenCanvasRenderingContext2D;
    pen.drawImage(picture, 0, 0);
    const alphaAt = (x: number, y: number) => pen.getImageData(x, y, 1, 1).data[3];
    // A circle of 256 has its middle at 128. The corner lies about 181 away and is clear; 254 is
    // only 126 away and is filled.
    return { notice, alphas: [picture.width, alphaAt(0, 0), alphaAt(128, 128), alphaAt(254, 128)] };
  });
  expect(alphas).toEqual([256, 0, 255, 255]);
  const actions = [{ title: "Mark read" }, { title: "Reply", type: "text" }];
  expect(notice).toMatchObject({ title: ":Ada", body: "Tea?", actions });

  const choose = (action: string, reply: string | null, data = notice?.data) =>
    tapInWindow(page, data, action, reply);
  await choose("msg_reply", "From a page that has ended", { ...notice?.data, page: "another" });
  await choose("msg_reply", "Gladly");
  // A system without a text field.
  await choose("msg_reply", null);
  // With no text to send, the choice opens the chat instead.
  await page.waitForFunction((chat) => window.velmura?.app.navigation.openChatId === chat, friend.chatId);
  // The exact list also shows that the answer for another page was dropped.
  await expect.poll(() => friend.chat.messages.map(({ text }) => text)).toEqual(["Tea?", "Gladly"]);
});
