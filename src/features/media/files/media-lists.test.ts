/*
 * Checks that the media list of a chat merges stored and loaded messages without doubles, and
 * prefers the loaded objects.
 */
import { expect, test } from "vitest";
import { newMessage } from "#records/message.ts";
import { phoneWith } from "#test/one-chat.ts";

const photo = (id: string, ts: number) =>
  newMessage(id, false, "", ts, { mediaKind: "image", mediaPath: id });

test("a viewer gets each picture once, as the object that the chat has, and none that is being deleted", async () => {
  const old = Array.from({ length: 100 }, (_, index) => photo(`in${index}`, index));
  const [{ app }, chat] = await phoneWith(old);
  const deleted = chat.messages.at(-1);
  const loaded = chat.messages.at(-2);
  if (deleted) await app.messages.deleteForMe(chat, deleted);
  app.conversations.place(chat, photo("unkept", 200));
  const listed = await app.media.lists.loadConversationMedia(chat);
  // Of in0 to in99 the last was deleted, so in98 is followed by the unkept picture, whose time of
  // 200 sorts it to the end.
  expect(listed.map(({ id }) => id)).toEqual([...old.slice(0, -1).map(({ id }) => id), "unkept"]);
  expect(listed.at(-2)).toBe(loaded);
});
