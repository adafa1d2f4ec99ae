/*
 * Follows the trusted contacts row while pieces go out to two friends, to see that its number
 * counts pieces received and not pieces sent.
 */
import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { idOf } from "#test/letters.ts";
import { phones } from "#test/phone.ts";
import { recoveryRows } from "./recovery-rows.ts";

test("a friend counts as a way back only once the piece has arrived", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  const { contacts, conversations, recovery } = a.app;
  for (const friend of [b, c]) {
    await contacts.addContact("", "", idOf(friend));
    await friend.app.contacts.addContact("", "", idOf(a));
  }
  await a.clock.settle();
  const chats = [b, c].flatMap((friend) => conversations.byAccount(idOf(friend)) ?? []);
  // Both friends are stopped before the pieces are made, so none can arrive and the row must say
  // 0.
  await Promise.all([b.stop(), c.stop()]);
  expect(await recovery.pieces.setupTrustedContacts(chats, 2)).toBeUndefined();
  const row = recoveryRows.find((one) => "title" in one && one.title === "Trusted contacts");
  const subtitle = row && "subtitle" in row ? row.subtitle : undefined;
  // The subtitle is a template followed by its values; index 1 is the number of people holding a
  // piece.
  const holding = () => typeof subtitle === "function" && subtitle(a.app)[1];
  expect(holding()).toBe(0);
  await b.start();
  // Only one friend is back, so a minute later the number is 1, not 2.
  await a.clock.skip(minutes(1));
  expect(holding()).toBe(1);
});
