/*
 * Runs exports and imports between simulated phones, or feeds the importer hand-made text, then
 * checks the counts and the names shown. Who is blocked, quarantined or already known before a
 * call decides who is left out, so the order of the steps carries the expected figures.
 */
import { expect, test } from "vitest";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { phones } from "#test/phone.ts";
import { decodeContacts, encodeContacts } from "./contacts-portable.ts";

const [ann, bea, cy, dan] = ["a", "b", "c", "d"].map((digit) =>
  "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx".replaceAll("x", digit),
) as [string, string, string, string];

test("the file has neither blocked people nor strangers, and no short id comes back as a chosen name", async () => {
  const [{ app }, { app: other }] = await phones(2, { registered: true });
  await app.contacts.addContact("Ann", "", ann);
  // Without a label the nickname becomes the short id, such as "bbbbbb". It has to travel as an
  // empty name, or it would count as chosen and hide ":beatrice" below.
  for (const account of [bea, cy, dan]) await app.contacts.addContact("", "", account);
  await app.blocks.setBlocked(cy, true);
  app.requests.quarantine(dan);

  const text = fromUtf8(app.contactsFile.exportContactsToFile().bytes);
  expect(await other.contactsFile.importContactsFromText(text)).toEqual({ added: 2, skipped: 0 });
  other.handles.learnHandle(bea, "beatrice");
  const people = other.conversations.all.filter((chat) => other.contacts.isPickable(chat));
  expect(people.map(({ contact }) => other.contacts.contactDisplay(contact)).sort()).toEqual([
    ":Ann",
    ":beatrice",
  ]);
});

test("whoever is known, blocked, the user or no account at all is skipped, and a file that is cut off adds nobody", async () => {
  const [{ app }] = await phones(1, { registered: true });
  await app.contacts.addContact("Ann", "", ann);
  await app.blocks.setBlocked(cy, true);
  // The entry of spaces is dropped in decoding and counted nowhere. Of the other six, one bea is
  // added; the user, Ann in upper case, the second bea, cy and "../x" are the five skipped.
  const accounts = [app.relayAccountId ?? "", ann.toUpperCase(), bea, bea, cy, "../x", "  "];
  const text = encodeContacts(
    accounts.map((acct) => ({ name: "", handle: "Velmura_Beta", acct })),
    0,
  );

  // The last five characters only close the array and the object, so the entries themselves are
  // still whole in the text that must be refused.
  expect(await app.contactsFile.importContactsFromText(text.slice(0, -5))).toBeUndefined();
  expect(app.contacts.hasContact(bea)).toBe(false);
  expect(await app.contactsFile.importContactsFromText(text)).toEqual({ added: 1, skipped: 5 });
  expect(app.conversations.byAccount(bea)?.contact.handle, "a stranger can't pass for Velmura").toBe(
    "velmura:bbbbbb",
  );
});

test.each([
  '{"velmura_contacts":2,"contacts":[]}',
  '{"velmura_contacts":"1","contacts":[]}',
  '{"velmura_contacts":1}',
  "[]",
])("%s is no contacts file", (text) => expect(decodeContacts(text)).toBeUndefined());

test("people come with the :Handles by which the user knows them, and take over no chat of the same name", async () => {
  const [{ app }, phone] = await phones(2, { registered: true });
  await app.contacts.addContact("", "", ann);
  app.handles.learnHandle(ann, "Harbour");
  await app.contacts.addContact("Bea", "", bea);
  const text = fromUtf8(app.contactsFile.exportContactsToFile().bytes);

  const other = phone.app;
  await other.contacts.addContact("Bea", "");
  // What was known of somebody whose chat is gone is old.
  await other.contacts.addContact("", "", ann);
  other.handles.learnHandle(ann, "Seaside");
  const old = other.conversations.byAccount(ann);
  if (old) await other.conversations.deleteConversation(old);
  phone.disk.fill();
  expect(await other.contactsFile.importContactsFromText(text)).toEqual({
    added: 0,
    skipped: 0,
    problem: "The disk is full. Make some room and try again.",
  });
  phone.disk.free();
  // Both count as added, so the failed attempt has left no chat listed: a leftover would be
  // skipped as known.
  expect(await other.contactsFile.importContactsFromText(text)).toEqual({ added: 2, skipped: 0 });
  const shown = (account: string) => {
    const contact = other.conversations.byAccount(account)?.contact;
    return contact && other.contacts.contactDisplay(contact);
  };
  expect([shown(ann), shown(bea)]).toEqual([":Harbour", ":Bea"]);
  // The import adds with `byUser` false, so the chat that has only a name isn't given Bea's
  // account.
  expect(other.conversations.all.filter(({ contact }) => contact.nickname === "Bea")).toHaveLength(2);
});

test("a lock in the middle holds an import up, and leaves nobody out", async () => {
  const [{ app, clock }] = await phones(1, { registered: true });
  await app.appLock.setAppPin("830571");
  await app.appLock.setAppLockEnabled(true);
  const people = [ann, bea, cy, dan].map((acct) => ({ name: "", handle: "", acct }));
  const importing = app.contactsFile.importContactsFromText(encodeContacts(people, 0));
  await app.until(() => app.contacts.hasContact(bea));
  // A chat is listed before its write has ended, so the lock can make writes fail. Such an entry
  // waits for the unlock and is tried again, which is why the import is awaited only afterwards.
  await app.appLock.lockNow();
  await clock.settle();
  await app.appLock.unlock();
  expect(await importing).toEqual({ added: 4, skipped: 0 });
});
