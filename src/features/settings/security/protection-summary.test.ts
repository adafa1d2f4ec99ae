/*
 * Checks the summary line twice: from plain numbers in a table, and from the coverage that a
 * running app reports.
 */
import { expect, test } from "vitest";
import { friends } from "#test/friends.ts";
import { protectionSummary } from "./protection-summary.ts";

// The third row has 4 of 4 covered and still gets the count, because the line for all chats also
// needs the default to be on.
test.each([
  [0, 0, true, "New chats will be protected"],
  [0, 0, false, "Protect chats from the chat menu, or all at once here"],
  [4, 4, false, "On for 4 of 4 chats"],
  [0, 4, true, "Off — protect individual chats from the chat menu"],
])("%i of %i chats, by default %s: %s", (covered, chats, byDefault, line) => {
  expect(protectionSummary({ chats, covered }, byDefault)).toBe(line);
});

test("an unanswered request doesn't count as an unprotected chat, but one that was set by hand does", async () => {
  const { a, atA } = await friends();
  const { conversations, protection, requests } = a.app;
  const accountId = crypto.randomUUID();
  // This chat is quarantined as a request and left unprotected. Were it counted, the first summary
  // below could not say "all chats".
  conversations.create({ id: "stranger", nickname: "", handle: "", online: false, accountId });
  requests.quarantine(accountId);
  const summary = () => protectionSummary(protection.coverage(), true);

  await protection.setProtectAll(true);
  expect(summary()).toBe("On for all chats — new chats protected too");
  // The default stays on and the total stays 2, but the covered chats fall to 1, so the count
  // takes over.
  await protection.setProtectByHand(atA, false);
  // The other one is Velmura's own.
  expect(summary()).toBe("On for 1 of 2 chats");
});
