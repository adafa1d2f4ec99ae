/*
 * Lets one friend write to another and follows which lines are there to be read out.
 */
import { expect, test } from "vitest";
import { seconds } from "#test/clock.ts";
import { friends, say } from "#test/friends.ts";

test("what arrives in the chat in sight is read out with the words of its notice, and nothing of it behind the lock", async () => {
  const front = { inFront: true, visible: true, follow: () => () => {} };
  const { a, b, atB } = await friends({ parts: { front } });
  const { appLock, notices, navigation, settings } = b.app;
  const spoken = () => notices.spoken.map(({ text }) => text.replace(/^.*?: /, ""));
  await settings.set("notifyPolicy", "off");
  // Sent before a chat is set as open, so the list below must lack it.
  await say(a, b, "elsewhere");
  navigation.openChatId = atB.contact.id;
  await say(a, b, "Are you there?");
  await say(a, b, "w0rthless");
  expect(spoken()).toEqual(["Are you there?", "New message"]);
  await b.clock.skip(seconds(6));
  expect(spoken()).toEqual([]);
  await say(a, b, "a secret");
  // No time is skipped after the last message, so the lock has to empty the list, not age.
  appLock.close();
  expect(spoken()).toEqual([]);
});
