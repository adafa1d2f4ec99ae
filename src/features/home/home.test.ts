/*
 * Checks what the home keeps and drops, with no browser: the tests act on the app objects of
 * simulated phones and read the state back. Settling the test clock lets pending work finish
 * before the next step relies on it.
 */
import { expect, test } from "vitest";
import { tabs } from "#core/tabs.ts";
import { friends } from "#test/friends.ts";
import { person } from "#test/history.ts";
import { phones } from "#test/phone.ts";

test("whoever is in the shop when the relay closes it is led back to the chats", async () => {
  const [{ app, clock }] = await phones(1, { registered: true });
  const { home, connection, navigation } = app;
  home.shopOn = true;
  home.show(tabs.shop);
  expect([home.tabPages, navigation.homeTab]).toEqual([[0, 1, 2, 3, 4], 5]);
  connection.disconnect();
  // On joining, the home takes over the relay's own word on the shop, which replaces the value set
  // by hand above.
  await connection.connectChannel();
  await clock.settle();
  expect([home.tabPages, navigation.homeTab]).toEqual([[0, 1, 2, 3], 0]);
});

test("a chat that begins again after it was deleted isn't open, and has no draft", async () => {
  const [{ app }] = await phones(1, { registered: true });
  const { conversations, home } = app;
  const chat = conversations.create(person("c1"));
  home.openPane(chat);
  home.drafts.set("c1", { text: "never mind" });
  await conversations.deleteConversation(chat);
  // The same id on purpose: pane and drafts are kept by id, so anything left over would turn up in
  // the new chat.
  conversations.create(person("c1"));
  expect([home.paneConversation, home.drafts.get("c1")]).toEqual([undefined, undefined]);
});

test("half-written texts are there again after a kill and a change of account, in their own one alone", async () => {
  const { a, atA } = await friends();
  const { id } = atA.contact;
  const armed = { viewOnce: false, msgTtlSec: 3600 };
  const answers = { id: "p1", tag: "abcd1", voice: undefined };
  const ticket = { title: "Lost", body: "All of it", category: "issue", attach: false };
  const written = () => {
    const { help, home, zidure } = a.app;
    return [home.drafts.get(id), zidure.front.unposted.of("reply/p0"), help.posts.unsentTicket];
  };
  // Taken before anything is written, as the measure of an account without texts.
  const nothing = written();
  a.app.home.drafts.set(id, { text: "half a", armed });
  a.app.zidure.front.unposted.write("reply/p0", { words: "half b", asVoice: true, answers });
  a.app.help.posts.keepTicket(ticket);
  // Unsaved writes would be lost in the kill, so they get time to reach the storage.
  await a.clock.settle();
  await a.kill();
  await a.start();
  await a.clock.settle();
  const all = [{ text: "half a", armed }, { words: "half b", asVoice: true, answers }, ticket];
  expect(written()).toEqual(all);

  const { slot } = a.app;
  await a.app.accounts.addAccountFromSignedIn();
  await a.register();
  expect(written()).toEqual(nothing);
  await a.app.accounts.switchFromSignedIn(slot);
  await a.clock.settle();
  expect(written()).toEqual(all);
  // Forgetting differs from switching: the texts are cleared, not just put out of sight.
  await a.app.onboarding.forgetAccount();
  expect(written()).toEqual(nothing);
});
