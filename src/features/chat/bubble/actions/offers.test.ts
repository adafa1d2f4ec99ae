/*
 * Checks what the chat offers for a message and what it tells about it: menu rows, swipe action,
 * reaction counts, times and receipt lists. Most of it works on records made by hand. The group
 * test instead runs several phones against each other and has to let the clock settle after each
 * change, before it looks at what they offer.
 */
import { expect, test } from "vitest";
import { type Message, noCopy, noForward, noSave } from "#records/message.ts";
import { reactionLabel } from "#records/reactions.ts";
import { groupChat, sayIn, trio } from "#test/groups.ts";
import { chat, heard, person } from "#test/history.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { Lang } from "#ui/language/lang.ts";
import { infoTime, stationsOf } from "./info/info-times.ts";
import { firstReceiptBucket, receiptBuckets } from "./info/receipt-roster.ts";
import { menuRowsFor } from "./menu/menu-rows.ts";
import { swipeActionOf } from "./what-applies.ts";

test("the menu and the swipe offer what applies to a message, and the menu nothing that is switched off", async () => {
  const [{ app }] = await phones(1);
  // Joins the row keys in menu order, a bar and the swipe action into one string, so that a single
  // comparison catches a missing row, an extra one and a wrong order.
  const offer = (more: Partial<Message>, contact = person("c")) => {
    const conversation = chat(contact);
    const message = heard("hi", app.clock.now(), more);
    const rows = menuRowsFor(app, { conversation, message, onReply() {} });
    return `${rows.map(({ key }) => key).join(" ")} | ${swipeActionOf(message, conversation)}`;
  };
  // With the status "sent" and times of 1, this is the one case in the table that is offered
  // Resend.
  const forgotten = { mine: true, status: "sent", ts: 1, sentAt: 1 } as const;
  // Each case changes a received "hi" in a few fields. Where the text stays, it serves as a
  // caption: the file that may not be saved still offers Copy for its "hi", while the file with an
  // empty text offers none. A message of the user's without a wire id loses "delete_peer" but
  // keeps "delete_both".
  const cases: [Partial<Message>, string][] = [
    [{}, "reply copy forward focus share pin ping info evidence delete_me | deleteForMe"],
    [{ perms: noCopy }, "reply forward focus pin ping info evidence delete_me | deleteForMe"],
    [{ perms: noForward }, "reply copy share pin ping info evidence delete_me | deleteForMe"],
    [{ viewOnce: true }, "reply ping info delete_me | deleteForMe"],
    [{ mediaKind: "pay" }, "reply focus pin ping info delete_me | deleteForMe"],
    [{ mediaKind: "callLog", mine: true, wireId: undefined }, "reply focus pin ping info delete_me | none"],
    [
      { mine: true },
      "reply copy edit forward focus share pin ping info delete_me delete_peer delete_both | edit",
    ],
    [
      { mine: true, wireId: undefined },
      "reply copy edit forward focus share pin ping info delete_me delete_both | edit",
    ],
    [
      { mine: true, mediaKind: "image", text: " " },
      "reply forward focus share pin ping info delete_me delete_peer delete_both | none",
    ],
    [
      { mediaKind: "image", mediaPath: "/a", text: "" },
      "reply copy forward focus share pin ping info evidence delete_me | deleteForMe",
    ],
    [
      { mediaKind: "file", mediaPath: "/a", text: "" },
      "reply forward focus share download pin ping info evidence delete_me | deleteForMe",
    ],
    [
      { mediaKind: "file", mediaPath: "/a", perms: noSave },
      "reply copy forward focus pin ping info evidence delete_me | deleteForMe",
    ],
    [{ mediaKind: "file", mediaPath: "/a", viewOnce: true }, "reply ping info delete_me | deleteForMe"],
    [
      forgotten,
      "resend reply copy edit forward focus share pin ping info delete_me delete_peer delete_both | edit",
    ],
  ];
  for (const [message, offered] of cases) expect(offer(message)).toBe(offered);
  // In a focus chat even the user's own message has no Edit, no info and no deletion beyond
  // "delete_me".
  expect(offer({ mine: true }, person("f:notes"))).toBe("reply copy forward share pin ping delete_me | none");
  const official = person("c", app.program.build.official.accountId);
  expect(offer({}, official)).not.toContain("evidence");
  expect(offer({ mine: true }, official)).not.toMatch(/delete_(peer|both)/);

  // The keys left out, such as "download" and "pin_all", give no row for this message anyway.
  for (const key of [
    "reply",
    "copy",
    "edit",
    "forward",
    "share",
    "pin",
    "ping",
    "focus",
    "info",
    "delete_me",
    "delete_peer",
    "delete_both",
  ])
    await app.settings.setMenuItem(key, false);
  // Resend has no switch, and the swipe doesn't follow the switches of the menu.
  expect(offer(forgotten)).toBe("resend | edit");
});

test("nothing is offered in a group that reaches nobody there any more", async () => {
  const { a, b, c, gid } = await trio();
  const text = await sayIn(b, gid, "one");
  // Both phones are asked about the same record of b's message, so a difference in the answers
  // comes from how each sees the group.
  const offered = (phone: Phone) => {
    const conversation = groupChat(phone, gid);
    const rows = menuRowsFor(phone.app, {
      conversation,
      message: { ...text, status: "sent", ts: 1 },
      onReply() {},
    });
    // Keeps resending, editing and deleting. Of these, only "delete_me" needs nobody else, so it
    // is the one that must survive.
    return rows.map(({ key }) => key).filter((key) => /resend|edit|delete/.test(key));
  };
  const all = ["resend", "edit", "delete_me", "delete_peer", "delete_both"];
  expect([b, c].map(offered)).toEqual([all, all]);
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(b));
  await a.clock.settle();
  // The removed b can reach nobody there, while c is still a member and keeps everything.
  expect([b, c].map(offered)).toEqual([["delete_me"], all]);
  await a.app.groups.admin.groupDissolve(groupChat(a, gid));
  await a.clock.settle();
  // Dissolving the group takes the same rows from c.
  expect([b, c].map(offered)).toEqual([["delete_me"], ["delete_me"]]);
});

test("the reactions of a group are counted in the order in which they came", () => {
  const reactionsBy = new Map(Object.entries({ a: "❤️", b: "👍", c: "❤️" }));
  // A Map keeps the order of insertion, so the heart from a comes first and the one from c raises
  // its count to 2. A count of one isn't written. The single reaction on the same message is
  // passed over in favour of the group's.
  expect(reactionLabel([heard("hi", 1, { reactionsBy, reaction: "😂" })])).toBe("❤️2 👍");
  // Of an album, whichever item each has reacted to.
  expect(reactionLabel([heard("a", 1), heard("b", 2, { reactionsBy })])).toBe("❤️2 👍");
});

test("the times of a message tell what is yet to come from what nobody noted", () => {
  // This computer's clock is an hour ahead of the relay's.
  const here = { fromShared: (time: number) => time + 3_600_000 };
  // Months count from 0, so 2 is March. The dates are built and read in local time, which keeps
  // the expected texts the same in any time zone.
  const told = (more: Partial<Message>) =>
    stationsOf(heard("hi", new Date(2024, 2, 5, 21, 7).getTime(), more), here).map(
      ([label, time]) => `${label}: ${infoTime(time, new Lang())}`,
    );
  // Without sentAt, "Sent" falls back to ts. A delivery time of 0 means that it happened but
  // nobody noted when, whereas the missing readAt means that it hasn't happened.
  expect(told({ mine: true, sentAt: undefined, deliveredAt: 0 })).toEqual([
    "Sent: Tue 5 Mar, 9:07 PM",
    "Delivered: Not recorded",
    "Read: Not yet",
  ]);
  // Only the time of disappearing goes through fromShared: 9:07 PM plus the hour gives 10:07 PM.
  expect(told({ expiresAt: new Date(2024, 2, 6, 21, 7).getTime() })).toContain(
    "Disappears: Wed 6 Mar, 10:07 PM",
  );
  // A negative expiresAt stands for a time that hasn't begun to run, so the line is there without
  // a date.
  expect(told({ mine: true, expiresAt: -1000 })).toContain("Disappears: Not yet");
  // For a received message ts is the time of arrival, and sentAt supplies the line above it.
  expect(told({ sentAt: new Date(2024, 2, 4, 0, 30).getTime() })).toEqual([
    "Sent: Mon 4 Mar, 12:30 AM",
    "Received: Tue 5 Mar, 9:07 PM",
    "Seen: Not yet",
  ]);
});

// In the first row b is in both sets and counts as seen only. In the second, x has seen the
// message but is no member, so x appears nowhere and "delivered" is the furthest. With no members
// at all the answer falls back to "pending".
test.each([
  ["abcd", "ab", "bc", { pending: ["d"], delivered: ["a"], seen: ["b", "c"] }, "seen"],
  ["ab", "b", "x", { pending: ["a"], delivered: ["b"], seen: [] }, "delivered"],
  ["", "", "", { pending: [], delivered: [], seen: [] }, "pending"],
])("of the members '%s', '%s' have got it and '%s' have seen it", (members, got, seen, roster, first) => {
  // Spreading a string gives its letters, so each letter is one member.
  const sorted = receiptBuckets([...members], new Set(got), new Set(seen));
  expect([sorted, firstReceiptBucket(sorted)]).toEqual([roster, first]);
});
