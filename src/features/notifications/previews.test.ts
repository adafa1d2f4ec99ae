/*
 * Drives phones whose clock, wire and screen the test controls, and checks what Bea's device tells
 * her while her window is closed. `known` prepares the phones, `write` sends her a text, and the
 * test then moves her clock and compares the notices. Expectations mostly poll, because a notice
 * can come some time after `write` returns. `screen.all` records what was shown one after the
 * other, while clearing `screen.shown` lets `screen.texts` start anew. What `Previews` remembers
 * as told decides whether a later look repeats something, so many tests fail one step and then
 * watch the next look.
 */
import { expect, test } from "vitest";
import { listenForWakes } from "#app/unattended.ts";
import { days, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";
import { armQuietSwitch, switchOver } from "#test/quiet.ts";
import { sendPicture } from "#test/send-media.ts";

/**
 * Title and body of the card that `showGenericNotification` makes for the kind "message". It names
 * nobody, so a test that expects exactly this also shows that no name got out.
 */
const newMessage = "New message: Open Velmura to read it";

/** Ada and Cleo have written to Bea before, so her device has their keys. */
async function known() {
  const { a: ada, b: bea } = await friends();
  const cleo = await ada.beside();
  await cleo.register();
  await cleo.app.contacts.addContact("", "", bea.app.relayAccountId ?? "");
  await bea.app.contacts.addContact("", "", cleo.app.relayAccountId ?? "");
  await bea.clock.settle();
  // `showResilient` gives false while notices aren't allowed, so without this the tests would see
  // no card.
  bea.screen.allowed = true;
  for (const [friend, name] of [
    [ada, "Ada"],
    [cleo, "Cleo"],
  ] as const) {
    await say(friend, bea, "Before");
    // This name becomes the title of her notices, so the tests can tell by it whose key fitted.
    await bea.app.contacts.renameContact(chatOf(bea, friend), name);
  }
  await bea.clock.skip(seconds(30));
  return { ada, bea, cleo };
}

/**
 * Doesn't wait for the sending itself, only until the receiver's clock has settled. Callers
 * therefore poll or move the clock before they judge the screen.
 */
async function write(from: Phone, to: Phone, text: string): Promise<void> {
  from.app.outgoing.sendMessage(chatOf(from, to), text);
  await to.clock.settle();
}

test("a closed Velmura tells who writes and what, and its window doesn't sound for that again", async () => {
  const { ada, bea } = await known();
  await bea.closeWindow();
  bea.screen.all.length = 0;
  await write(ada, bea, "are you coming?");
  await expect.poll(() => bea.screen.texts).toEqual([":Ada: are you coming?"]);
  // A look logs only counts, so the words of a message mustn't turn up here.
  expect(JSON.stringify(bea.log)).not.toContain("coming");

  await bea.restart();
  await bea.clock.skip(seconds(2));
  // The host's notice is the loud one. `#credit` kept a count of 1 for Ada, so whatever the window
  // shows for the same message has to be silent.
  expect(bea.screen.all.filter(({ silent }) => !silent)).toHaveLength(1);
  expect(chatOf(bea, ada).messages.at(-1)?.text).toBe("are you coming?");
});

test("a friend is told of by name from whichever of their devices they write", async () => {
  const { ada, bea } = await known();
  const other = await ada.another();
  await other.clock.skip(seconds(30));
  await say(other, bea, "I have a new computer");
  await bea.clock.skip(seconds(30));
  await bea.closeWindow();
  bea.screen.shown.clear();
  await write(ada, bea, "one");
  await write(other, bea, "two");
  await bea.clock.skip(seconds(11));
  // Either device's key leads to the same account, so the second text joins the first notice: the
  // newest text in front, and a count of 2.
  await expect.poll(() => bea.screen.texts.join()).toMatch(/^:Ada: two {2}· {2}2 new/);
});

test("what a host tells twice, as after a restart, doesn't silence what comes later", async () => {
  const { ada, bea } = await known();
  await bea.closeWindow();
  await write(ada, bea, "one");
  await bea.clock.skip(seconds(15));
  // Plays a host that begins anew while "one" still waits: a fresh `Previews` has told nothing yet
  // and tells of it again. The credit must stay at 1 all the same. If it grew to 2, the window
  // would take "two" for heard and stay silent.
  void listenForWakes(bea.platform, bea.program.build, AbortSignal.timeout(60_000));
  await bea.clock.skip(seconds(15));
  await bea.restart();
  await bea.clock.skip(seconds(2));
  await write(ada, bea, "two");
  await expect.poll(() => bea.screen.all.at(-1)).toMatchObject({ body: "two  ·  2 new\none", silent: false });
});

test("whoever wrote while the desktop could show nothing is told of later, and so is a message without a name", async () => {
  const { ada, bea } = await known();
  await bea.closeWindow();
  // Showing now fails, so `tell` leaves `#after` where it was and the next look finds the same
  // messages again.
  bea.screen.asleep = true;
  await write(ada, bea, "are you coming?");
  // No key opens a preview for this one, so it counts among `others` and gets the card without a
  // name.
  await sendPicture(ada, bea);
  await bea.clock.skip(seconds(15));
  bea.screen.asleep = false;
  await bea.clock.skip(minutes(1));
  await expect.poll(() => bea.screen.texts).toEqual([":Ada: are you coming?", newMessage]);
});

test("everybody is told of who wrote while the host couldn't hear, however much others did", async () => {
  const { ada, bea, cleo } = await known();
  await bea.closeWindow();
  bea.wire.cut();
  await write(cleo, bea, "are you coming?");
  // Seventy messages are more than the relay shows at a time, so one look has to go through
  // several pages and add up the counts across them.
  for (let count = 1; count <= 70; count++) ada.app.outgoing.sendMessage(chatOf(ada, bea), `${count}`);
  await bea.clock.settle();
  bea.wire.mend();
  await bea.clock.skip(minutes(1));
  // Cleo's message is the oldest and `writers` keeps the order of insertion, so her notice comes
  // first. Ada's 70 texts share one notice. The `s` flag lets the pattern run across the line
  // breaks in a body.
  await expect
    .poll(() => bea.screen.texts.join())
    .toMatch(/:Cleo: are you coming\?.*:Ada: 70 {2}· {2}70 new/s);
});

test("nothing is told of somebody muted, but of the friend who writes right after them", async () => {
  const { ada, bea, cleo } = await known();
  // The host knows of a mute only from the stored cards, so it is set, and given time, while the
  // window is still open.
  await bea.app.chatSettings.toggleMute(chatOf(bea, ada));
  await bea.clock.skip(seconds(2));
  await bea.closeWindow();
  bea.screen.shown.clear();
  await write(ada, bea, "muted");
  await bea.clock.skip(seconds(2));
  await write(cleo, bea, "hello");
  await bea.clock.skip(seconds(11));
  await expect.poll(() => bea.screen.texts).toEqual([":Cleo: hello"]);

  // `tell` logs this line only when nothing was left untold, also when all it found was muted. One
  // line more thus means that a look was completed.
  const looks = () => bea.log.filter((line) => line.includes("previews")).length;
  const before = looks();
  bea.wire.cut();
  await write(ada, bea, "muted");
  bea.wire.mend();
  await expect.poll(() => bea.clock.skip(seconds(1)).then(looks)).toBeGreaterThan(before);
  await write(cleo, bea, "right after the line came back");
  await bea.clock.skip(seconds(9.5));
  await write(cleo, bea, "and in the relay's pause");
  await bea.clock.skip(seconds(11));
  await expect.poll(() => bea.screen.texts.join()).toContain("and in the relay's pause");
});

test("a friend who writes right after the first message is told of by name, also when the relay can't be asked at once", async () => {
  const { ada, bea, cleo } = await known();
  await bea.closeWindow();
  bea.screen.all.length = 0;
  // A 503 counts as "not reached": the look ends with `isCut` still true, so `tell` gives false
  // and has to be called again. No nameless card may fill the gap.
  const failOnce = () => bea.relay.test.answer("/api/peek", 503, {}, { times: 1 });
  failOnce();
  await write(ada, bea, "one");
  await expect.poll(() => bea.clock.skip(seconds(1)).then(() => bea.screen.texts)).toEqual([":Ada: one"]);
  failOnce();
  await write(cleo, bea, "two");
  await bea.clock.skip(minutes(1));
  // The exact list shows that Ada's notice isn't repeated when Cleo's comes, and that no general
  // card came between them.
  await expect.poll(() => bea.screen.all.map(({ body }) => body)).toEqual(["one", "two"]);
});

test("a notice that can't be shown has the others neither sound again nor silences what it stands for", async () => {
  const { ada, bea, cleo } = await known();
  await bea.closeWindow();
  bea.screen.all.length = 0;
  // Cleo's notice fails, which holds `#after` back before both messages. Each later look gets
  // "one" again and skips it, since `#told` has its number for Ada.
  bea.screen.unfit = ":Cleo";
  await write(ada, bea, "one");
  await write(cleo, bea, "two");
  await bea.clock.skip(minutes(2));
  expect(bea.screen.all.map(({ body }) => body)).toEqual(["one"]);
  bea.screen.unfit = undefined;
  await bea.restart();
  await bea.clock.skip(seconds(2));
  // Only shown notices get into `#notices`, so Cleo has no credit and the window tells of "two"
  // aloud.
  const loud = bea.screen.all.filter(({ silent }) => !silent);
  expect(loud.map(({ body }) => body)).toEqual(["one", "two"]);
});

test("somebody blocked is silent, a request shows no words, a flagged text neither, and a picture is any new message", async () => {
  const { ada, bea, cleo } = await known();
  const stranger = await ada.beside();
  await stranger.register();
  await stranger.app.contacts.addContact("", "", bea.app.relayAccountId ?? "");
  await say(stranger, bea, "Do you know me?");
  await bea.app.blocks.setBlocked(cleo.app.relayAccountId ?? "", true);
  await bea.clock.skip(seconds(30));
  await bea.closeWindow();
  bea.screen.shown.clear();
  await write(cleo, bea, "blocked");
  await write(stranger, bea, "secret");
  await write(ada, bea, "you bastard");
  await bea.clock.skip(seconds(11));
  // A covered text takes away the words but not the name, unlike the picture below, which has
  // neither.
  await expect.poll(() => bea.screen.texts.join()).toContain(":Ada: New message");
  expect(bea.screen.texts.join()).not.toMatch(/Cleo|blocked|secret|bastard/);

  bea.screen.shown.clear();
  await sendPicture(ada, bea);
  await bea.clock.skip(seconds(11));
  await expect.poll(() => bea.screen.texts).toEqual([newMessage]);
});

test("what somebody wrote while they were blocked, and what goes again once they aren't, shows no words", async () => {
  const { bea, cleo } = await known();
  await bea.app.blocks.setBlocked(cleo.app.relayAccountId ?? "", true);
  await write(cleo, bea, "You can’t do this");
  await bea.clock.jump(days(40));
  await bea.clock.skip(minutes(1));
  // What Cleo's device sends again is held up until Bea's window is closed, so that the host has
  // to tell of it and not the window.
  cleo.wire.cut();
  await bea.app.blocks.setBlocked(cleo.app.relayAccountId ?? "", false);
  await bea.clock.skip(seconds(30));
  await bea.closeWindow();
  bea.screen.shown.clear();
  cleo.wire.mend();
  await bea.clock.skip(minutes(5));
  await expect.poll(() => bea.screen.texts).toEqual([newMessage]);
});

// Each row changes something before the window closes that must keep names off the screen. The
// general card has to come instead, and only once.
test.each<[string, (bea: Phone, ada: Phone) => Promise<unknown>]>([
  [
    "a lock is on",
    ({ app }) => app.appLock.setAppPin("830571").then(() => app.appLock.setAppLockEnabled(true)),
  ],
  ["the user doesn't want it", ({ app }) => app.settings.set("richPreviews", false)],
  [
    "the quiet session was open last",
    async (bea, ada) => {
      await armQuietSwitch(bea, [chatOf(bea, ada)]);
      await switchOver(bea);
    },
  ],
  [
    "the relay gives a preview another message than its own",
    async ({ relay }) => {
      const letter = relay.store.get<{ ciphertext: string }>(
        "SELECT ciphertext FROM letters WHERE ciphertext LIKE '%~%'",
      );
      // The seal in this answer has the right form but isn't the one that `pv` was bound to, so no
      // key opens it and the message falls to `others`. If the same answer comes again, its id 1
      // is no longer above `#after`, which is 1 by then, and it is dropped.
      const pv = letter?.ciphertext.split("~")[1] ?? "";
      relay.test.answer("/api/peek", 200, { messages: [{ id: "1", seal: "0".repeat(64), pv }] });
    },
  ],
])("no name is shown when %s, and the notice comes once", async (_, change) => {
  const { ada, bea } = await known();
  await change(bea, ada);
  await bea.closeWindow();
  bea.screen.shown.clear();
  await write(ada, bea, "are you coming?");
  await expect.poll(() => bea.screen.texts).toEqual([newMessage]);
  // Emptied so that a second card would be seen even if it had the same id and text.
  bea.screen.shown.clear();
  await bea.clock.skip(seconds(15));
  expect(bea.screen.texts).toEqual([]);
});
