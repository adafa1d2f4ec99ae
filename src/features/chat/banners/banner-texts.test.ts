/*
 * Checks the archive line and the read-only reasons of a chat against app states from the test
 * helpers. The first test enters archive labels by hand; the second gives an account a new id, so
 * that a group joined under the old one can be told from a group never joined.
 */
import { expect, test } from "vitest";
import { newConversation } from "#records/conversation.ts";
import { newGroup } from "#records/group.ts";
import { minutes } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { phones } from "#test/phone.ts";
import { archivedBy, readOnlyNotice } from "./banner-texts.ts";

const groupOf = (members: string[], ended = false) =>
  newConversation({ id: "g:1", nickname: "Choir", handle: "", online: false }, 0, [], {
    group: newGroup("1", "Choir", members, [], 1, "a", { ended }),
  });

test("a group names each archive of its members once", async () => {
  const [{ app }] = await phones(1);
  for (const [member, organisation] of Object.entries({ a: "Zinc Ltd", b: "\u202eAcme", c: "Zinc Ltd" }))
    app.chatSettings.learnArchive(member, organisation);
  // The direction mark in b's label is dropped and the rest sorts as "Acme". The label that a and
  // c share appears once, and d, who has none, adds nothing.
  expect(archivedBy(app, groupOf(["a", "b", "c", "d"]))).toBe("Acme, Zinc Ltd");
  expect(archivedBy(app, groupOf(["d"]))).toBeUndefined();
});

test("only a member of a group that goes on may write there", async () => {
  const { a, b } = await friends();
  const { app } = a;
  const before = app.relayAccountId ?? "";
  // The relay loses the account, and begins another one.
  await app.relay.deleteAccount();
  await a.clock.skip(minutes(2));
  await app.relayAccount.beginAnew();
  await a.clock.settle();
  const me = app.relayAccountId ?? "";
  const friend = b.app.relayAccountId ?? "";
  // The second and third groups both lack the present id. What sets the third apart is that it
  // still lists the id from before the account was renewed.
  expect(
    [groupOf([me]), groupOf([friend]), groupOf([friend, before]), groupOf([friend], true)].map((chat) =>
      readOnlyNotice(app, chat),
    ),
  ).toEqual([
    undefined,
    "You are no longer a member of this group.",
    "This group is at the relay that you used before. Make it anew here.",
    "This group has ended — read-only history.",
  ]);
});
