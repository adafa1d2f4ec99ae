import { expect, test } from "vitest";
import { tabs } from "#core/tabs.ts";
import { person } from "#test/history.ts";
import { phones } from "#test/phone.ts";

test("whoever is in the shop when the relay closes it is led back to the chats", async () => {
  const [{ app, clock }] = await phones(1, { registered: true });
  const { home, connection, navigation } = app;
  home.shopOn = true;
  home.show(tabs.shop);
  expect([home.tabPages, navigation.homeTab]).toEqual([[0, 1, 2, 3, 4], 5]);
  connection.disconnect();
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
  conversations.create(person("c1"));
  expect([home.paneConversation, home.drafts.size]).toEqual([undefined, 0]);
});
