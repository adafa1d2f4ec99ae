/*
 * Follows reactions as messages between test phones: out of an offline device, into a friend's
 * chat, a group and a second device, and on by forwarding. The checks compare the stored texts, so
 * they also catch duplicates and fields that should have been dropped.
 */
import { expect, test } from "vitest";
import { forwardAll } from "#features/sharing/forwarding/forward-all.ts";
import { minutes } from "#test/clock.ts";
import { chatOf, friends } from "#test/friends.ts";
import { groupChat, makeGroup, sendBody } from "#test/groups.ts";
import type { Phone } from "#test/phone.ts";
import { Place } from "#ui/over/place.ts";

const ref = { packId: "faces", templateId: "slow_clap", identity: "velmu" };
/**
 * The stored form of `ref`, with short keys. It is compared as a string, so the order of the keys
 * counts too.
 */
const text = '{"p":"faces","t":"slow_clap","i":"velmu"}';

const reactions = ({ messages }: { messages: readonly { mediaKind: string; text: string }[] }) =>
  messages.filter(({ mediaKind }) => mediaKind === "expression").map((one) => one.text);

test("a reaction reaches a friend, a group and the user's other device, also when it was written offline", async () => {
  const { a, b, atA } = await friends();
  const second = await a.another();
  const gid = await makeGroup(a, [b]);
  // Both reactions are written without a connection, and the restart comes before it returns, so
  // they can only leave from what was kept on the device.
  a.wire.cut();
  expect(await a.app.faces.expressions.sendExpression(atA, ref)).toBe(true);
  expect(await a.app.faces.expressions.sendExpression(groupChat(a, gid), ref)).toBe(true);
  await a.restart();
  a.wire.mend();
  await a.clock.skip(minutes(1));
  // The chat between the two is named by the other one: on the friend's phone it is the one with
  // `a`, elsewhere the one with `b`.
  const at = (phone: Phone) => [
    reactions(chatOf(phone, phone === b ? a : b)),
    reactions(groupChat(phone, gid)),
  ];
  expect([at(a), at(b)]).toEqual([
    [[text], [text]],
    [[text], [text]],
  ]);
  expect(reactions(groupChat(second, gid))).toEqual([text]);
  expect(chatOf(a, b).messages.find(({ mediaKind }) => mediaKind === "expression")?.status).not.toBe(
    "sending",
  );

  // It is passed on as it is, but never with somebody's own face.
  await sendBody(b, a, { mid: "own", mm: { p: "faces", t: "slow_clap", i: "self" } });
  const [first, own] = chatOf(a, b).messages.filter(({ mediaKind }) => mediaKind === "expression");
  const sources = [first, own].flatMap((message) =>
    message ? [{ conversation: chatOf(a, b), messages: [message] }] : [],
  );
  await forwardAll(new Place(a.app), [groupChat(a, gid)], sources);
  // The first text is the reaction sent above, the second its forwarded copy. Had the own face
  // been passed on, there would be three.
  expect(reactions(groupChat(a, gid))).toEqual([text, text]);
});

test("whoever is out of a group has no reaction that waits for ever, and a wrong reference is no message", async () => {
  const { a, b } = await friends();
  const gid = await makeGroup(a, [b]);
  const chat = groupChat(b, gid);
  await b.app.groups.admin.groupLeave(chat);
  expect(await b.app.faces.expressions.sendExpression(chat, ref)).toBe(false);
  expect(reactions(chat)).toEqual([]);

  // Each entry spoils one field of a valid reference. The undefined one leaves the field out, as
  // JSON drops it.
  const wrong = [{ p: "../x" }, { t: "A" }, { i: "" }, { i: 7 }, { p: "x".repeat(41) }, { i: undefined }];
  for (const fault of wrong)
    await sendBody(b, a, { mid: "w", mm: { p: "faces", t: "wave", i: "velmu", ...fault } });
  await sendBody(b, a, { mid: "x", mm: { p: "faces", t: "wave", i: "velmu", more: 1 }, ttl: 30 });
  const arrived = chatOf(a, b).messages.filter(({ mediaKind }) => mediaKind === "expression");
  // Only the valid one has arrived, without the unknown field `more`, and its `ttl` of 30 seconds
  // has become 30,000 milliseconds.
  expect(arrived.map((one) => [one.text, one.expiresAt - a.clock.now()])).toEqual([
    ['{"p":"faces","t":"wave","i":"velmu"}', 30_000],
  ]);
});
