/*
 * Opens links on simulated phones while the account is closed, locked, missing or replaced by the
 * quiet session, and checks who gets them in the end. A link is kept by the program, not by the
 * account, and is taken once the chats are open. The tests therefore close the store or sign out
 * first, hand over the link, and then bring an account back. Contacts, the notice shown and the
 * depth of the page stack tell whether it was taken.
 */
import { expect, test } from "vitest";
import { inviteUri, inviteWebUri } from "#features/people/invites/invite-link.ts";
import { seconds } from "#test/clock.ts";
import { idOf } from "#test/letters.ts";
import { phones } from "#test/phone.ts";
import { armQuietSwitch, switchOver } from "#test/quiet.ts";

const carol = "cccccccc-0000-4000-8000-000000000003";

test("of the invites that come while the chats are closed the last one is taken, once", async () => {
  const [phone, a, b] = await phones(3, { registered: true });
  const ann = { accountId: idOf(a), handle: "Ann12" };
  const bob = { accountId: idOf(b) };
  const { contacts, deepLinks, invites, snacks, storeBoot } = phone.app;
  await storeBoot.closeStore();
  // All three calls wait for the store. Ann's link is kept last and so replaces Bob's; the first
  // call to go on takes it, and the others find nothing left.
  const handled = [bob, ann, ann].map((invite) => deepLinks.handleUri(inviteUri(invite)));
  await phone.clock.settle();
  expect(snacks.shown).toBeUndefined();
  await storeBoot.initStore();
  await Promise.all(handled);
  expect([ann, bob].map(({ accountId }) => contacts.hasContact(accountId))).toEqual([true, false]);

  const told = async (link: string) => {
    await deepLinks.handleUri(link);
    return snacks.shown?.message;
  };
  // Ann's invite carries a handle, so the notice is a pair of text and filler. Bob's has none and
  // gets a plain sentence.
  expect(await told(inviteUri(ann))).toEqual(["You already have a chat with :{0}.", "Ann12"]);
  expect(await told(invites.myInviteUri() ?? "")).toContain("That's your own invite link");
  const added = "Added this contact — say hello";
  expect(await told(inviteWebUri(bob, "velmura.example"))).toBe(added);
  // Somebody's public profile is no invite.
  expect(await told(`velmura://post?h=carol&a=${carol}`)).toBe(added);
  // The notice was still Bob's, which by itself could hide a second contact added with the same
  // words. This rules that out.
  expect(contacts.hasContact(carol)).toBe(false);
});

test("an invite that the lock overtakes, while the relay is asked for it, is taken afterwards", async () => {
  const [phone, other] = await phones(2, { registered: true });
  const { contacts, deepLinks, storeBoot } = phone.app;
  // Holds the relay's answer until release is called, so that the store closes in the middle of
  // accepting. Releasing earlier would let the invite finish before the lock.
  const release = phone.relay.test.holdRequests(`/api/keys/${idOf(other)}`);
  const handled = deepLinks.handleUri(inviteUri({ accountId: idOf(other) }));
  await phone.clock.settle();
  await storeBoot.closeStore();
  release();
  await phone.clock.skip(seconds(10));
  await storeBoot.initStore();
  await handled;
  expect(contacts.hasContact(idOf(other))).toBe(true);
});

test("the link of a post opens it, and tells a newcomer what comes first", async () => {
  const link = `velmura://post?e=${"e".repeat(22)}&p=${"p".repeat(22)}`;
  // Registration applies to a whole call of phones, so the newcomer and the account holder need a
  // call each.
  const [{ app: newcomer }, { app }] = [...(await phones(1)), ...(await phones(1, { registered: true }))];
  await newcomer.deepLinks.handleUri(link);
  expect(newcomer.snacks.shown?.message).toBe("Set up Velmura first, then tap the link again.");
  await app.deepLinks.handleUri(link);
  expect(app.pages.depth).toBe(1);
});

test("what is opened at the account chooser waits for whoever signs in", async () => {
  const [phone, other] = await phones(2, { registered: true });
  const ann = { accountId: idOf(other) };
  const signInAfter = async (link: string) => {
    await phone.app.accounts.logOut();
    await phone.app.deepLinks.handleUri(link);
    expect(phone.app.snacks.shown).toBeUndefined();
    await phone.app.accounts.switchToAccount("");
    // The new application takes the kept link while it loads and waits for nobody, so the test has
    // to let that work finish.
    await phone.clock.settle();
    // Read again here, because signing in has replaced the application that the link was handed
    // to.
    return phone.app;
  };
  expect((await signInAfter(inviteUri(ann))).contacts.hasContact(ann.accountId)).toBe(true);
  expect((await signInAfter(`velmura://post?e=${"e".repeat(22)}&p=${"p".repeat(22)}`)).pages.depth).toBe(1);
  await phone.restart();
  // A link that was still kept after being taken would open its page once more at this start.
  expect(phone.app.pages.depth).toBe(0);
});

test("what is opened at the lock of one account goes to no other, whose id its inviter would learn", async () => {
  const [phone, other] = await phones(2, { registered: true });
  const first = phone.app.slot;
  await phone.app.accounts.addAccountFromSignedIn();
  await phone.register();
  const { slot } = phone.app;
  await phone.app.storeBoot.closeStore();
  // Not awaited: the store stays closed until the account is switched, so the test would hang
  // here.
  void phone.app.deepLinks.handleUri(inviteUri({ accountId: idOf(other) }));
  // Goes to the other account and then back. Even the account at whose lock the link was opened no
  // longer gets it.
  for (const next of [first, slot]) {
    await phone.app.accounts.switchFromSignedIn(next);
    await phone.clock.settle();
    expect([phone.app.slot, phone.app.contacts.hasContact(idOf(other))]).toEqual([next, false]);
  }
});

test("the quiet session doesn't get a link that waits for the real account", async () => {
  const [phone, other] = await phones(2, { registered: true });
  const ann = { accountId: idOf(other) };
  await armQuietSwitch(phone, []);
  await phone.app.storeBoot.closeStore();
  void phone.app.deepLinks.handleUri(inviteUri(ann));
  // The first switch leads into the quiet session, which leaves the link where it is kept. The
  // second leads back to the real account, which takes it while loading.
  await switchOver(phone);
  expect([phone.app.quiet.decoyActive, phone.app.contacts.hasContact(ann.accountId)]).toEqual([true, false]);
  await switchOver(phone);
  expect([phone.app.quiet.decoyActive, phone.app.contacts.hasContact(ann.accountId)]).toEqual([false, true]);
});

test("an invite leads a newcomer to an account first", async () => {
  const [{ app }] = await phones(1);
  // Nobody has registered this id, which doesn't matter: without an account the invite is only put
  // aside, before any contact is looked up or added.
  const ann = { accountId: carol, handle: "Ann12" };
  await app.deepLinks.handleUri(inviteUri(ann));
  expect(app.onboarding.pendingInvite).toMatchObject(ann);
});
