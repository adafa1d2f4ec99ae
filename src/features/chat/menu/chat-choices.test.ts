/*
 * Checks which lines a row and the header menu offer, and in which order. The labels are joined
 * into one string, so a line in the wrong place fails just like one that is missing. State is
 * changed through the app's own stores, and the lists are worked out again after each change.
 */
import { expect, test } from "vitest";
import { newConversation } from "#records/conversation.ts";
import { newGroup } from "#records/group.ts";
import { phones } from "#test/phone.ts";
import { menuEntries, rowChoices } from "./chat-choices.ts";

/**
 * The id alone settles the kind in these tests: "g:1" gets the lines of a group and "f:1" those of
 * a notebook. Without an accountId, any other id stands for a chat with nobody to block or mute.
 */
const chatWith = (id: string, accountId?: string) =>
  newConversation({ id, nickname: "Bea", handle: "", online: false, accountId }, 0, []);
const labels = (lines: { label: unknown }[]) => lines.map(({ label }) => label).join(" | ");

test("a row offers what fits the state of its chat", async () => {
  const [{ app }] = await phones(1);
  const chat = chatWith("c1", "bea");
  // A function, so that each call reads the state as it is by then.
  const offered = () => labels(rowChoices(app, chat));
  expect(offered()).toBe(
    "Star | Edit name | Add to circle | Mute notifications | Archive | Shared media | Export chat | Block | Delete chat",
  );

  chat.unread = 2;
  await app.chatSettings.toggleStar(chat);
  await app.chatSettings.toggleMute(chat);
  await app.chatSettings.setArchived("bea", true);
  expect(offered()).toBe(
    "Mark as read | Unstar | Edit name | Add to circle | Unmute notifications | Unarchive | Shared media | Export chat | Block | Delete chat",
  );

  // The chat is still archived, yet Unarchive goes, together with Shared media and Export chat.
  await app.blocks.setBlocked("bea", true);
  expect(offered()).toBe(
    "Mark as read | Unstar | Edit name | Add to circle | Unmute notifications | Blocked · options | Delete chat",
  );
  // This chat has no group record, so neither membership nor admin rights can be shown, and the
  // lines for leaving and following stay away.
  expect(labels(rowChoices(app, chatWith("g:1")))).toBe(
    "Group info | Star | Add to circle | Mute notifications | Delete chat",
  );
  expect(rowChoices(app, chatWith("f:1"))).toEqual([]);
});

test("the official chat can't be put away, but comes back from the archive", async () => {
  const [{ app }] = await phones(1);
  const { accountId } = app.program.build.official;
  const chat = chatWith("official", accountId);
  expect(labels(rowChoices(app, chat))).toBe("Star | Mute notifications | Shared media | Export chat");
  // Set directly, because the row itself offers no Archive for this chat.
  await app.chatSettings.setArchived(accountId, true);
  expect(labels(rowChoices(app, chat))).toBe(
    "Star | Mute notifications | Unarchive | Shared media | Export chat",
  );
});

test("the menu of a chat fits its kind", async () => {
  const [{ app }] = await phones(1, { registered: true });
  const me = app.relayAccountId ?? "";
  const groupLedBy = (admin: string) => ({
    ...chatWith("g:1"),
    group: newGroup("1", "Choir", [me, "bea"], [admin], 1, admin),
  });
  // Both groups below share the id "g:1" and so this timer, but its line shows only where the user
  // is the admin. 3600 seconds read as "1 hour".
  await app.disappearing.put("g:1", 3600);
  await app.protection.protectedByMe.put("cem", true);
  const always = "Add to circle | Search chat | Scroll To | Data";
  const ofGroups = "Clear chat | Group info | Mute notifications | Leave group | Delete conversation";
  for (const [chat, expected] of [
    [chatWith("c1", "bea"), `${always} | Disable Screen Shot | Online & last seen | Mute notifications`],
    [chatWith("c2", "cem"), `${always} | Enable Screen Shot | Online & last seen | Mute notifications`],
    [chatWith("c3"), always],
    [
      chatWith("official", app.program.build.official.accountId),
      "Search chat | Scroll To | Data | Mute notifications",
    ],
    [chatWith("f:1"), "Search Reruv | Scroll To | Data"],
    [groupLedBy("bea"), `${always} | ${ofGroups}`],
    [groupLedBy(me), `${always} | Disappearing: 1 hour | ${ofGroups}`],
  ] as const)
    expect(labels(menuEntries(app, chat))).toBe(expected);
});
