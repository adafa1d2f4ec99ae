/*
 * Runs a table of chats through `subtitleOf` and compares the words as the language renders them.
 * One app serves the whole table, and each case overrides only the fields of a new conversation
 * that matter to it.
 */
import { expect, test } from "vitest";
import { type Conversation, newConversation } from "#records/conversation.ts";
import { newGroup } from "#records/group.ts";
import { phones } from "#test/phone.ts";
import { Lang } from "#ui/language/lang.ts";
import { subtitleOf } from "./subtitle.ts";

test("below its name a chat says who is in it, and who types", async () => {
  const [{ app }] = await phones(1);
  app.rows.peerHandles.set("a", "ann");
  app.conversations.create({ id: "c1", nickname: "Bea", handle: "", online: false, accountId: "b" });
  // The members differ in what is known of them: `a` has a stored handle, `b` a contact with a
  // nickname, and `c0ffee42` neither, so its id is cut to `c0ffee`.
  const group = newGroup("1", "Choir", ["a", "b", "c0ffee42", "d"], ["a"], 1, "a");
  const contact = { id: "g:1", nickname: "Choir", handle: "", online: false };
  const person = { ...contact, id: "c2", accountId: "a" };
  const cases: [Partial<Conversation>, string][] = [
    [{ group }, "4 members"],
    [{}, "0 members"],
    [{ group: { ...group, ended: true } }, "Group ended"],
    [{ group, typers: new Set(["c0ffee42"]) }, "c0ffee is typing…"],
    [{ group, typers: new Set(["a", "b", "d"]) }, ":ann, :Bea are typing…"],
    [{ contact: person, typing: true }, ""],
    [{ contact: { ...person, online: true } }, "Online"],
    [
      { contact: { ...person, online: true, accountId: app.program.build.official.accountId } },
      "Official Handle",
    ],
  ];
  // No subtitle at all is compared as an empty string, as for the single person who types.
  for (const [chat, expected] of cases)
    expect(new Lang().say(subtitleOf(app, newConversation(contact, 0, [], chat), new Lang()) ?? "")).toBe(
      expected,
    );
});
