/*
 * Drives the contacts of whole simulated phones: people are added, renamed and given handles, and
 * the tests read back the refusals, labels and messages. A label is worked out anew at each
 * reading from the nickname, the record of chosen names and the handles learned so far, so the
 * same person is read several times with a change in between.
 */
import { expect, test } from "vitest";
import { newGroup } from "#records/group.ts";
import { chatOf, friends } from "#test/friends.ts";
import { trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";

const namesOf = ({ app }: Phone) =>
  app.conversations.all.map(({ contact }) => app.contacts.contactDisplay(contact));

test("people keep their names and messages, whoever is added after a start", async () => {
  const { a, atA } = await friends();
  await a.app.contacts.renameContact(atA, "First");
  await a.app.outgoing.sendMessage(atA, "hello");
  await a.restart();
  expect(await a.app.contacts.addContact(" Second ", "", crypto.randomUUID())).toBeUndefined();
  await a.restart();
  expect(namesOf(a)).toEqual(expect.arrayContaining([":First", ":Second"]));
  expect(a.app.conversations.byId(atA.contact.id)?.messages).toMatchObject([{ text: "hello" }]);
});

test("nobody is added twice, and why somebody can't be is said", async () => {
  const { a, atA } = await friends();
  const { contacts, program, relayAccountId = "" } = a.app;
  const { accountId: friend = "" } = atA.contact;
  const official = program.build.official.accountId;
  // The name is checked before the id, so the spaced-out name is refused although its id is new.
  // The official account may bear the reserved name, and so gets as far as the check for an
  // existing chat. Ids are trimmed and put in lower case first, which is why the upper-case ones
  // are recognised.
  const cases: [name: string, id: string, refusal: RegExp | undefined][] = [
    ["", friend.toUpperCase(), /^You already have a chat/],
    ["", ` ${relayAccountId.toUpperCase()} `, /^That’s your own Account ID/],
    ["", friend.slice(1), /looks incomplete/],
    ["V e l m u r a", crypto.randomUUID(), /reserved/],
    ["Velmura", official, /^You already have a chat/],
    ["", crypto.randomUUID().toUpperCase(), undefined],
  ];
  for (const [name, id, refusal] of cases) {
    const answer = await contacts.addContact(name, "", id);
    if (refusal) expect(answer).toMatch(refusal);
    else expect(answer).toBeUndefined();
  }
  const [added] = a.app.conversations.all;
  const short = added?.contact.accountId?.slice(0, 6);
  expect(added?.contact).toMatchObject({ nickname: short, handle: `velmura:${short}` });
  expect(short).toBe(short?.toLowerCase());
});

test("somebody who was known by a name alone is found, and gets what was written to them", async () => {
  const [a, b] = await phones(2, { registered: true });
  const { contacts, conversations, outgoing } = a.app;
  // This chat has the same name and no account either, but notes to oneself must not be taken for
  // the person.
  conversations.create({ id: "saved-self", nickname: "Ann", handle: "", online: false });
  await contacts.addContact("Ann", "");
  const [ann] = conversations.all;
  if (!ann) throw new Error("no chat");
  for (const text of ["are you", "there?"]) await outgoing.sendMessage(ann, text);
  // Whoever sends the card of a stranger can call them so, too.
  expect(await contacts.addContact("Ann", "", crypto.randomUUID(), { byUser: false })).toBeUndefined();
  expect(ann.contact.accountId).toBeUndefined();
  // Trimmed and in lower case, " ann" equals "Ann", and the user typed it, so the chat without an
  // account takes this id. The stranger's chat of that name already has one and is passed over.
  expect(await contacts.addContact(" ann", "", b.app.relayAccountId)).toBeUndefined();
  await a.clock.settle();
  // The very same object has to be found: adopting changes the contact inside the chat and makes
  // no second chat.
  expect(conversations.byAccount(b.app.relayAccountId ?? "")).toBe(ann);
  // Two statuses, not four: each waiting text is sent as a new message, and the old one is then
  // taken out.
  expect([contacts.contactDisplay(ann.contact), ann.messages.map(({ status }) => status)]).toEqual([
    ":Ann",
    ["sent", "sent"],
  ]);
  const heard = b.app.conversations.byAccount(a.app.relayAccountId ?? "");
  expect(heard?.messages.map(({ text }) => text)).toEqual(["are you", "there?"]);
});

test("people go by the name that the user chose, or else by their own", async () => {
  const { a, atA } = await friends();
  const { contacts, handles, relayAccountId = "" } = a.app;
  const { accountId: friend = "" } = atA.contact;
  // Renaming puts a new contact object into the chat, so it is read through `atA` each time.
  const names = () => [contacts.contactDisplay(atA.contact), contacts.contactCardLabel(atA.contact)];
  a.app.rows.peerHandles.delete(friend);
  expect(names()).toEqual([`:${friend.slice(0, 6)}`, friend.slice(0, 6)]);
  handles.learnHandle(friend, "::bea");
  for (const bad of ["b", "V_elmura", undefined, ""]) handles.learnHandle(friend, bad);
  expect(names()).toEqual([":bea", "bea"]);
  expect(await contacts.renameContact(atA, "VELMURA")).toMatch(/cannot be part of a contact name/);
  await contacts.renameContact(atA, " Aunt ");
  expect(names()).toEqual([":Aunt", "bea"]);

  handles.learnHandle("x", "Bert");
  handles.learnHandle("y", "bea2");
  const group = newGroup("1", "Us", ["x", friend, relayAccountId, "y", "nameless"], [], 1, "x");
  const mentioned = contacts.mentionCandidates({ ...atA, group }, "BE").map(({ handle }) => handle);
  // The user and the member without a handle are left out. Case counts neither for the prefix nor
  // for the order, so "bea2" comes before "Bert".
  expect(mentioned).toEqual(["bea", "bea2", "Bert"]);
  await handles.setHandle("Bea2");
  // The user's own handle now equals that of "y" in lower case. It is entered last and wins.
  expect(contacts.mentionHandleToAccount({ ...atA, group }).get("bea2")).toBe(relayAccountId);
});

test("two people who look alike are told apart, also from one whom the user has given that name", async () => {
  const { a, b, c } = await trio();
  const labels = () => [b, c].map((phone) => a.app.contacts.groupSenderLabel(idOf(phone)));
  a.app.handles.learnHandle(idOf(b), "Bill");
  // Somebody elsewhere.
  a.app.handles.learnHandle("x", "Bill");
  expect(labels()[0]).toBe(":Bill");
  // The third letter is a capital i, which looks like the l in "Bill", so both labels get a short
  // id.
  a.app.handles.learnHandle(idOf(c), "BiIl");
  expect(labels()).toEqual([`:Bill (${idOf(b).slice(0, 6)})`, `:BiIl (${idOf(c).slice(0, 6)})`]);
  a.app.handles.learnHandle(idOf(b), "Tom");
  a.app.handles.learnHandle(idOf(c), "Torn");
  expect(labels()).toEqual([`:Tom (${idOf(b).slice(0, 6)})`, `:Torn (${idOf(c).slice(0, 6)})`]);

  const { contacts, handles } = a.app;
  const listed = () => [b, c].map((phone) => contacts.contactDisplay(chatOf(a, phone).contact));
  await contacts.addContact("Mum", "", idOf(b));
  await contacts.addContact("", "", idOf(c));
  handles.learnHandle(idOf(c), "Mum");
  // Only the second gets the short id, since a name that the user chose is shown as it stands.
  expect(listed()).toEqual([":Mum", `:Mum (${idOf(c).slice(0, 6)})`]);
  handles.learnHandle(idOf(c), "eve");
  // An invite with her account, and a name that somebody else has made up.
  handles.hearHandle(idOf(c), "thief");
  expect(listed()).toEqual([":Mum", ":eve"]);
});
