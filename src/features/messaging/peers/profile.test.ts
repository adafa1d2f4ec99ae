/*
 * Runs phones on a test clock and checks what one person's devices learn of another's profile,
 * protection and preview keys, and when. Changes are made on one phone, the clock moves on so that
 * the sending in the background can finish, and the other phone's state is read. Log lines show
 * how often something was sent, which the receiving state alone can't tell.
 */
import { expect, test } from "vitest";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";

test("friends know the status line, once for each time that it changes", async () => {
  const { a, b } = await friends();
  const id = a.app.relayAccountId;
  // `sendAvatarTo` logs this only once `sealFanOut` has succeeded, and the count runs on through
  // the whole test.
  const told = () => a.log.filter((line) => line.includes("[profile] avatar_sent")).length;
  for (const [status, known, times] of [
    [" at sea ", "at sea", 1],
    ["at sea", "at sea", 1],
    ["", undefined, 2],
  ] as const) {
    // In the second round the stamp kept for b already ends in `|at sea`, so nothing is sent and
    // the count stays 1. The empty status makes it end in `|`; b had a line before, so `#lines`
    // sends an empty `st` to withdraw it, and the count is 2.
    await a.app.handles.setMyStatus(status);
    await a.clock.skip(seconds(3));
    expect([b.app.handles.statusOf(id), told()]).toEqual([known, times]);
  }
  await a.app.handles.setMyStatus("home");
  await a.clock.skip(seconds(3));
  // `joined` goes through the friends again, but the stored stamp still matches, so the count
  // stays 3.
  await a.restart();
  await a.clock.skip(seconds(3));
  expect([b.app.handles.statusOf(id), told()]).toEqual(["home", 3]);
  // Friends may be many, and what they open previews with can wait for a message.
  expect(a.log.join("\n")).not.toContain("npk_sent");
});

test("a stranger learns nothing of the user until they are let in", async () => {
  const [a, b] = await phones(2, { registered: true });
  const { conversations, handles, protection, requests } = b.app;
  const known = () => {
    const { handles, protection } = a.app;
    const id = b.app.relayAccountId ?? "";
    return [handles.peerHandles.has(id), handles.statusOf(id), protection.isProtectedByPeer(id)];
  };
  await protection.setProtectAll(true);
  // The unsend goes out ahead of the message that it names, `w1`. Neither may make b tell
  // anything.
  for (const body of [{ ctl: { op: "unsend", target: "w1" } }, { mid: "w1", text: "taken back before" }])
    await a.app.outgoing.sealFanOut(b.app.relayAccountId ?? "", body);
  await a.app.contacts.addContact("", "", b.app.relayAccountId);
  const toB = a.app.conversations.byAccount(b.app.relayAccountId ?? "");
  if (toB) await a.app.outgoing.sendMessage(toB, "hello");
  await a.clock.settle();
  await handles.setMyStatus("at sea");
  await protection.setProtectAll(true);
  await a.clock.skip(seconds(10));
  // The gate stops `sendAvatarTo` before it notes a stamp, so the profile is still owed when the
  // request is accepted.
  expect(known()).toEqual([false, undefined, false]);
  const toA = conversations.byAccount(a.app.relayAccountId ?? "");
  if (toA) requests.acceptRequest(toA);
  await a.clock.settle();
  expect(known()).toEqual([true, "at sea", true]);
});

test("whoever was written to can open previews, also on a device that they get later", async () => {
  const { a, b, atA } = await friends();
  const opensAt = ({ app }: Phone) => app.sealing.previewKeysOf(a.app.relayAccountId ?? "") !== "";
  await a.app.outgoing.sendMessage(atA, "hello");
  await a.clock.settle();
  expect(opensAt(b)).toBe(true);
  const later = await b.another();
  await a.clock.skip(seconds(30));
  // `#previewKeySentTo` goes by account, not by device, so while b is in it, another message alone
  // doesn't send the key again.
  await a.app.outgoing.sendMessage(atA, "hello again");
  await a.clock.skip(seconds(30));
  expect(opensAt(later)).toBe(true);
});

test("whoever was off for a month learns what a friend has changed and taken back meanwhile", async () => {
  const { a, b, atA } = await friends();
  const id = a.app.relayAccountId ?? "";
  const known = async () => [
    (await storedAt(b, a)).some(({ text }) => text === "a secret"),
    b.app.avatars.peerAvatarPathFor(id) !== undefined,
    b.app.handles.statusOf(id),
    b.app.protection.isProtectedByPeer(id),
  ];
  await a.app.avatars.setMyAvatar(png(2, 2));
  await a.app.handles.setMyStatus("at sea");
  const secret = await say(a, b, "a secret");
  await a.clock.skip(minutes(1));
  expect(await known()).toEqual([true, true, "at sea", false]);
  await b.stop();
  await a.app.messages.unsend(atA, secret);
  // If b later asks with `profile_req`, the stamp is emptied first and no longer shows that b had
  // a picture. `#pictureRecord` then sends the removal only because `book.last` still knows of
  // one.
  await a.app.avatars.removeMyAvatar();
  await a.app.handles.setMyStatus("home");
  await a.app.protection.setProtectByHand(atA, true);
  await a.clock.skip(minutes(1));
  // By then, the relay has dropped what it had for that device.
  await a.clock.jump(hours(24 * 32));
  await a.clock.skip(hours(2));
  await b.start();
  await a.clock.skip(minutes(5));
  expect(await known()).toEqual([false, false, "home", true]);
});
