/*
 * Follows profile pictures between whole simulated phones that share a test relay: sending,
 * replacing, withdrawing, retrying after failures, and agreement among several devices of one
 * user. The tests judge by three things: the bytes a phone shows for an account, the number of
 * files in its profile folder, and how often a line appears in its log. Time passes only where a
 * test skips the clock, so the length and place of each skip decide which transfers and retries
 * have happened by the next check.
 */
import { expect, test } from "vitest";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { type Phone, phones } from "#test/phone.ts";
import { bmp, jpegHeader, png } from "#test/pictures.ts";

/**
 * The two differ in size, so their bytes can't be mistaken for each other.
 */
const first = png(2, 2);
const second = png(3, 3);
const idOf = ({ app }: Phone) => app.relayAccountId ?? "";

/** The picture that a phone shows for an account. */
async function shown({ app }: Phone, account: string): Promise<Uint8Array | undefined> {
  // Goes through the app's own lookup and decryption, so a picture counts as shown only if its
  // file can be read with the key that was kept for it.
  const path = app.avatars.pathOf(account);
  const bytes = path && (await app.avatars.files.read(path));
  return bytes ? new Uint8Array(bytes) : undefined;
}

/**
 * Counts the user's own picture and those of others alike.
 */
async function filesOf({ app, platform }: Phone): Promise<number> {
  return (await platform.files.list(app.storage.dirFor("profile"))).length;
}

/**
 * The skip gives the picture time to go out. A test that needs something to happen during the
 * upload calls setMyAvatar itself.
 */
async function setPicture(phone: Phone, bytes: Uint8Array): Promise<void> {
  await phone.app.avatars.setMyAvatar(bytes);
  await phone.clock.skip(seconds(2));
}

test("a picture reaches a friend, replaces the last one on both disks, and isn't sent again after a start", async () => {
  const { a, b } = await friends();
  await setPicture(a, first);
  await setPicture(a, second);
  await a.restart();
  await b.restart();
  await a.clock.skip(seconds(5));
  expect([await shown(a, idOf(a)), await shown(b, idOf(a))]).toEqual([second, second]);
  // One file on each disk: the replaced picture was deleted on both sides.
  expect([await filesOf(a), await filesOf(b)]).toEqual([1, 1]);
  // One line for each of the two pictures. A third would mean that the restart sent one again.
  expect(a.log.filter((line) => line.includes("avatar_sent"))).toHaveLength(2);
});

test("pictures that were withdrawn while they couldn't be fetched never show, and one that wasn't comes after a start", async () => {
  const { a, b } = await friends();
  // Holds back what is meant for the friend, so that both pictures and the removal are waiting by
  // the time it is released.
  const release = a.relay.test.hold(idOf(b));
  await setPicture(a, first);
  await setPicture(a, second);
  await a.app.avatars.removeMyAvatar();
  await a.clock.skip(seconds(2));
  await release();
  await a.clock.skip(minutes(1));
  expect([await shown(b, idOf(a)), await filesOf(b)]).toEqual([undefined, 0]);

  // A single refusal makes the first fetch fail. The friend is then killed, so the wish for the
  // picture has to survive on disk to be met after the start.
  a.relay.test.answer("/api/b", 429, {}, { times: 1 });
  await setPicture(a, first);
  expect(await shown(b, idOf(a))).toBeUndefined();
  await b.kill();
  await b.start();
  await a.clock.skip(seconds(2));
  expect(await shown(b, idOf(a))).toEqual(first);
});

test("a friend has the picture of one device and the status line of another, and gets the picture once", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  const seen = async () => [await shown(b, idOf(a)), b.app.handles.statusOf(idOf(a))];
  // Counts how often the friend stored a picture, which shows needless repeats that the final
  // state would hide.
  const got = () => b.log.filter((line) => line.includes("peer_avatar_set")).length;
  await setPicture(a, first);
  await a.clock.skip(minutes(1));
  await tablet.app.handles.setMyStatus("at sea");
  for (const device of [a, tablet]) await device.restart();
  await a.clock.skip(minutes(1));
  // Still 1 after both devices restarted: neither the tablet's status line nor the restarts made
  // the friend take the picture again.
  expect([await seen(), got()]).toEqual([[first, "at sea"], 1]);

  await setPicture(tablet, second);
  await a.clock.skip(minutes(1));
  await a.app.handles.setMyStatus("");
  for (const device of [a, tablet]) await device.restart();
  await a.clock.skip(minutes(1));
  expect([await seen(), got()]).toEqual([[second, undefined], 2]);

  await tablet.app.flashes.audience.setFlashAudience({ on: false, mode: "everyone", picks: [] });
  await a.clock.skip(minutes(1));
  await a.app.handles.setMyStatus("ashore");
  await a.clock.skip(minutes(1));
  // After the tablet's audience is switched off, the friend no longer has the picture, though the
  // status line from the other device still arrives. The count stays at 2, since a withdrawal
  // stores no picture.
  expect([await seen(), got()]).toEqual([[undefined, "ashore"], 2]);
});

test("of two pictures that cross, a friend ends up with the one that the user's devices have", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  // Cut off, the first device keeps its picture to itself while the tablet sets a later one. Once
  // the wire is mended, the later one has to win on all three phones.
  a.wire.cut();
  await setPicture(a, first);
  await setPicture(tablet, second);
  a.wire.mend();
  await a.clock.skip(minutes(5));
  const all = [await shown(a, idOf(a)), await shown(tablet, idOf(a)), await shown(b, idOf(a))];
  expect(all).toEqual([second, second, second]);
});

test.each(["at once", "later"])(
  "a friend keeps the picture that followed a removal when the user's other device gets it %s",
  async (when) => {
    const { a, b } = await friends();
    const tablet = await a.another();
    await setPicture(a, first);
    await a.clock.skip(minutes(1));
    // The tablet sleeps through the removal and the new picture, and learns of both when it
    // starts. In the "later" case one request is refused as well, so that it gets the picture only
    // by a retry.
    await tablet.stop();
    await a.app.avatars.removeMyAvatar();
    await setPicture(a, second);
    if (when === "later") a.relay.test.answer("/api/b", 429, {}, { times: 1 });
    await tablet.start();
    await a.clock.skip(minutes(5));
    const all = [await shown(tablet, idOf(a)), await shown(b, idOf(a))];
    expect(all).toEqual([second, second]);
  },
);

test("a picture arrives although the status line changes while it is being uploaded", async () => {
  const { a, b } = await friends();
  // Not setPicture, whose two seconds would let the upload end before the status line changes.
  await a.app.avatars.setMyAvatar(first);
  await a.app.handles.setMyStatus("at sea");
  await a.clock.skip(seconds(5));
  expect([await shown(b, idOf(a)), b.app.handles.statusOf(idOf(a))]).toEqual([first, "at sea"]);
});

test("a picture reaches the user's other device also when it couldn't be uploaded at first", async () => {
  const [a] = await phones(1, { registered: true });
  const tablet = await a.another();
  await a.clock.skip(minutes(1));
  // The upload fails once. Two seconds later the tablet still has nothing; within the next six
  // minutes a retry brings the picture.
  a.relay.test.answer("/api/blobs", 500, {}, { times: 1 });
  await setPicture(a, first);
  expect(await shown(tablet, idOf(a))).toBeUndefined();
  await a.clock.skip(minutes(6));
  expect(await shown(tablet, idOf(a))).toEqual(first);
});

test("a picture that was removed without a connection leaves a friend after the next start", async () => {
  const { a, b } = await friends();
  await setPicture(a, first);
  a.wire.cut();
  await a.app.avatars.removeMyAvatar();
  // Killed before the wire is mended, so the removal can reach the friend only if it was stored
  // and is sent after the start.
  await a.kill();
  a.wire.mend();
  await a.start();
  await a.clock.skip(seconds(5));
  expect([await shown(b, idOf(a)), await filesOf(b)]).toEqual([undefined, 0]);
});

test("what is too large or no picture leaves the old one, and its sender is asked again only once", async () => {
  const { a, b } = await friends();
  await setPicture(a, first);
  // In turn: too many pixels, too many bytes (5 << 20 is 5 MiB), a format that isn't taken, and
  // bytes that are no picture.
  for (const bytes of [png(14_000, 14_000), jpegHeader(9, 9, 5 << 20), bmp(2, 2), new Uint8Array(99)]) {
    await setPicture(a, bytes);
    expect(await shown(b, idOf(a))).toEqual(first);
  }
  // One for the good picture, four for the bad ones, and one more because the friend asked again:
  // 6 in all.
  expect(a.log.filter((line) => line.includes("avatar_sent"))).toHaveLength(6);
  expect([await filesOf(b), b.app.rows.awaitedAvatars.all.size]).toEqual([1, 0]);
});

test("a stranger's picture is fetched only once there is a chat, and they get none until they are let in", async () => {
  const [a, b] = await phones(2, { registered: true });
  await setPicture(a, first);
  await setPicture(b, second);
  await a.app.contacts.addContact("", "", idOf(b));
  await a.clock.skip(seconds(5));
  // Only the friend's own picture: being added by a stranger fetches nothing.
  expect(await filesOf(b)).toBe(1);

  await say(a, b, "hello");
  await a.clock.skip(seconds(5));
  // The message has made a chat, so the stranger's picture is there. The stranger gets none in
  // return until the request is accepted.
  expect([await shown(b, idOf(a)), await shown(a, idOf(b))]).toEqual([first, undefined]);
  b.app.requests.acceptRequest(chatOf(b, a));
  await a.clock.skip(seconds(5));
  expect(await shown(a, idOf(b))).toEqual(second);
});

test("a picture goes with its chat, and comes back with a new one", async () => {
  const { a, b, atB } = await friends();
  await setPicture(a, first);
  await b.app.conversations.deleteConversation(atB);
  expect([await shown(b, idOf(a)), await filesOf(b)]).toEqual([undefined, 0]);
  await b.app.contacts.addContact("", "", idOf(a));
  await a.clock.skip(seconds(5));
  expect(await shown(b, idOf(a))).toEqual(first);
});

test("a friend's picture comes back also when the new chat was begun without a connection", async () => {
  const { a, b, atB } = await friends();
  await setPicture(a, first);
  await b.app.conversations.deleteConversation(atB);
  b.wire.cut();
  // The restart without a connection leaves the new chat to be begun offline, so the picture can
  // only come once the wire is mended.
  await b.restart();
  await b.app.contacts.addContact("", "", idOf(a));
  await a.clock.skip(seconds(5));
  b.wire.mend();
  await a.clock.skip(minutes(2));
  expect(await shown(b, idOf(a))).toEqual(first);
});

test("a friend's new device gets the picture that their first one has", async () => {
  const { a, b } = await friends();
  await setPicture(a, first);
  const laptop = await b.another();
  await b.app.devices.refreshDevices();
  await laptop.app.contacts.addContact("", "", idOf(a));
  await say(laptop, a, "hello");
  await a.clock.skip(minutes(1));
  expect(await shown(laptop, idOf(a))).toEqual(first);
});

test("many requests cost each device one upload at most, and none withdraws the picture that another has sent", async () => {
  const { a, b } = await friends();
  await setPicture(a, first);
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  await tablet.app.contacts.addContact("", "", idOf(b));
  await say(tablet, b, "hello");
  for (let count = 0; count < 5; count++)
    await b.app.controls.sendControl(idOf(a), { op: "profile_req" }, { late: 0 });
  await a.clock.skip(seconds(5));
  const sentBy = ({ log }: Phone) => log.filter((line) => line.includes("avatar_sent")).length;
  // The first device has sent twice, once when the picture was set and once for all five requests
  // together; the tablet has sent once.
  expect([sentBy(a), sentBy(tablet), await shown(b, idOf(a))]).toEqual([2, 1, first]);
});

test("a look is told once for each picture, and forgotten with the chat", async () => {
  const { a, b, atA, atB } = await friends();
  for (const picture of [first, second]) {
    await setPicture(a, picture);
    b.app.avatars.notifyAvatarViewed(atB);
    b.app.avatars.notifyAvatarViewed(atB);
    await a.clock.settle();
  }
  expect(a.log.filter((line) => line.includes("pfp_viewed_by"))).toHaveLength(2);
  // One entry for each friend who looked, with the time of the last look, however many pictures
  // they have seen.
  expect([...a.app.avatars.pfpViews]).toEqual([[idOf(b), a.clock.now()]]);
  await a.app.conversations.deleteConversation(atA);
  expect(a.app.avatars.pfpViews.size).toBe(0);
});

test("pictures that an earlier version kept in the clear are sealed, and those whose file is gone dropped", async () => {
  const [phone] = await phones(1, { registered: true });
  const { files } = phone.platform;
  const mine = `${files.documents}/me.jpg`;
  const theirs = `${files.documents}/ann.jpg`;
  await files.write(mine, first);
  await files.write(theirs, second);
  await phone.app.secureStore.selfAvatar.save(mine);
  // The old form: paths by account, without keys. Nothing was ever written at the path for "bo",
  // so that entry has to go.
  await phone.app.secureStore.write("velmura.peer_avatars", JSON.stringify({ ann: theirs, bo: "/gone.jpg" }));
  await phone.restart();
  await phone.clock.settle();
  // The first restart seals the plain files. The second shows that the new paths and keys were
  // stored and can be read from disk.
  await phone.restart();
  expect([await shown(phone, idOf(phone)), await shown(phone, "ann")]).toEqual([first, second]);
  const { avatars, storage } = phone.app;
  // Asked about the old plain paths: false means that the unencrypted files are gone.
  expect([await storage.hasSealed(mine), await storage.hasSealed(theirs)]).toEqual([false, false]);
  expect(avatars.peerAvatarPathFor("bo")).toBeUndefined();
});
