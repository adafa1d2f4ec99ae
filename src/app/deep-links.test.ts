/*
 * Sends invite links through `deepLinks.handleUri` on test phones: while the chats are closed, for
 * a known contact, for the user's own invite, as a web address and before registering.
 */
import { expect, test } from "vitest";
import { phones } from "../../test/phone.ts";
import { inviteUri, inviteWebUri } from "../people/invite-link.ts";

test("of the invites that come while the chats are closed the last one is taken, once", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  const invites = [b, c].map(({ app }) => app.invites.myInvite() ?? { accountId: "" });
  const [ofB = "", ofC = ""] = invites.map(inviteUri);
  await a.app.storeBoot.closeStore();
  // These are awaited only after `initStore`. Of b, c, c only c becomes a contact.
  const handled = [ofB, ofC, ofC].map((link) => a.app.deepLinks.handleUri(link));
  await a.clock.settle();
  expect(a.app.snacks.shown).toBeUndefined();
  await a.app.storeBoot.initStore();
  await Promise.all(handled);
  const { contacts, deepLinks, invites: own, snacks } = a.app;
  expect([b, c].map(({ app }) => contacts.hasContact(app.relayAccountId ?? ""))).toEqual([false, true]);

  const told = async (link: string) => {
    await deepLinks.handleUri(link);
    // `message` may be one string or a list; both become one string, with the parts joined by `|`.
    return [snacks.shown?.message].flat().join("|");
  };
  const handle = (phone: typeof a) => phone.app.handles.myHandle;
  expect(await told(ofC)).toBe(`You already have a chat with :{0}.|${handle(c)}`);
  expect(await told(own.myInviteUri() ?? "")).toContain("That's your own invite link");
  // The invite of b gave way to that of c above, so b is still new here and gets added.
  expect(await told(inviteWebUri(invites[0] ?? { accountId: "" }, "velmura.example"))).toBe(
    `Added :{0} — say hello|${handle(b)}`,
  );
  // A link that comes before registering must still count afterwards.
  const newcomer = await a.beside();
  await newcomer.app.deepLinks.handleUri(ofB);
  await newcomer.register();
  expect(newcomer.app.contacts.hasContact(b.app.relayAccountId ?? "")).toBe(true);

  const before = snacks.shown;
  await deepLinks.handleUri(`velmura://post?h=somebody&a=${"1".repeat(32)}`);
  expect(snacks.shown).toBe(before);
});
