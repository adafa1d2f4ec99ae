/*
 * Checks that lossesWith leaves out posts that arrived but can't be confirmed.
 */
import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { groupChat, trio } from "#test/groups.ts";
import { lossesWith } from "./what-else-goes.tsx";

test("a post in a Varo, whose members confirm nothing, isn't said to be on its way for ever", async () => {
  const { a, b, c, gid } = await trio();
  // The echo has to be set on all three phones before the post, as lossesWith skips sent messages
  // only in such groups.
  for (const phone of [a, b, c]) groupChat(phone, gid).group.echo = { hd: "choir", k: "key", tp: [] };
  const varo = groupChat(a, gid);
  a.app.outgoing.sendMessage(varo, "We sing at eight");
  await a.clock.skip(minutes(1));
  expect(groupChat(b, gid).messages.at(-1)?.text).toBe("We sing at eight");
  expect(await lossesWith(a.app, [{ chat: varo.contact.id }])).toEqual([]);
});
