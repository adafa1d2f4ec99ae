/*
 * Plays through, between test phones and a relay, how people find each other by number, greet,
 * open chats from links in contact cards and prove a number of their own. The usual path is that
 * one phone is made findable, another is given an address book, and a lookup brings the two
 * together before a hello is said. Later work of the app is reached by moving a phone's clock,
 * while `expect.poll` waits for what arrives in its own time. An action that succeeds answers
 * undefined, so that value in an expectation often means success.
 */
import { readFile } from "node:fs/promises";
import { expect, onTestFinished, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { x25519Pair } from "#crypto/primitives/primitives.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { DataServer } from "#test/data-server.ts";
import { Desktop } from "#test/desktop.ts";
import { giveBook, greetFirst, makeFindable } from "#test/discovery.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { type Phone, phones } from "#test/phone.ts";

const [ann, bea, cy] = ["+4915123456701", "+4915123456702", "+4915123456703"] as const;
/**
 * The name under which one phone keeps the other's account, or undefined as long as it has no
 * conversation with it.
 */
const nameOf = (at: Phone, of: Phone) =>
  at.app.conversations.byAccount(of.app.relayAccountId ?? "")?.contact.nickname;
const logged = ({ log }: Phone, event: string) => log.filter((line) => line.includes(event)).length;

test("a hello arrives only when both have each other's number, and its answer opens a chat", async () => {
  const [a, b, c] = await phones(3, { registered: true });
  // Whoever sets their clock by hand may be days off.
  b.clockLead = hours(72);
  for (const [{ app }, number] of [
    [a, ann],
    [b, bea],
    [c, cy],
  ] as const)
    await makeFindable(app, number);
  // Bea's number is written here without the country code, and must still match the `+49` form
  // under which she is findable.
  await giveBook(a.app, { "Bea Smith": "0151 23456702" });
  for (const { app } of [b, c]) await giveBook(app, { Annie: ann });

  // Both hellos go out without an error, so the one who greets isn't told that `a` lacks their
  // number. Only the log of `a` tells the two apart: Bea gets a name there, and Cy's hello is
  // counted as not mutual.
  expect([await greetFirst(c.app), await greetFirst(b.app)]).toEqual([undefined, undefined]);
  await expect.poll(() => [nameOf(a, b), logged(a, "knock_not_mutual")]).toEqual(["Bea Smith", 1]);
  expect([a.app.requests.isRequest(b.app.relayAccountId), nameOf(a, c)]).toEqual([true, undefined]);

  // The answer is what gives `b` the conversation: `b` then shows the name from its own book, and
  // the chat is no request there.
  await say(a, b, "Hello back");
  await expect.poll(() => nameOf(b, a)).toBe("Annie");
  expect(b.app.requests.isRequest(a.app.relayAccountId)).toBe(false);
  const kept = JSON.stringify([
    a.relay.test.received,
    a.relay.store.all("SELECT * FROM beacons"),
    a.log,
    b.log,
  ]);
  // `2345670` is common to all three numbers, which differ only in the last digit, so one pattern
  // finds any of them in what the relay received or stored and in both logs.
  expect(kept).not.toMatch(/2345670|Annie|Smith/);
});

test("a hello that comes before the address book is held, outlives a kill, and greets once", async () => {
  const [a, b] = await phones(2, { registered: true });
  await Promise.all([makeFindable(a.app, ann), makeFindable(b.app, bea), giveBook(b.app, { Annie: ann })]);
  a.relay.test.double(a.app.relayAccountId ?? "");
  await greetFirst(b.app);
  // `a` has no address book yet, so it can't tell whether the hello is mutual. The kill must come
  // after this line, or there would be no held hello for it to outlive.
  await expect.poll(() => logged(a, "knock_held")).toBeGreaterThan(0);
  await a.clock.settle();
  await a.kill();
  await a.start();

  await giveBook(a.app, { Bea: bea });
  await a.app.discovery.lookup.findPeopleIKnow();
  await expect.poll(() => nameOf(a, b)).toBe("Bea");
  await a.clock.settle();
  // Comparing the whole list makes a second copy of the greeting fail the test, not just a missing
  // one.
  expect((await storedAt(a, b)).map(({ text }) => text)).toEqual(["Hey I am on Velmura"]);
});

test("only hellos that the relay takes count against the week's three, also when they are said at once", async () => {
  const [a, b] = await phones(2, { registered: true });
  await Promise.all([makeFindable(a.app, ann), makeFindable(b.app, bea), giveBook(b.app, { Annie: ann })]);
  const { knocks, lookup } = b.app.discovery;
  // `before` runs between the lookup and the hello, so it can make the person who was found out of
  // date. The hellos are all started before the first is awaited, which is how they compete for
  // the same count.
  const greet = async (times: number, before?: () => Promise<void>) => {
    const [person] = (await lookup.findPeopleIKnow()).people;
    await before?.();
    return Promise.all(Array.from({ length: times }, () => person && knocks.sayHelloTo(person)));
  };
  // Making `a` findable anew after the lookup gets this hello refused. It must not count: of the
  // four that follow, three still go through and only the fourth meets the cap.
  expect(await greet(1, () => makeFindable(a.app, ann))).toEqual(["Look again, then try once more."]);
  expect(await greet(4)).toEqual([
    undefined,
    undefined,
    undefined,
    "Cap reached: 3 a week (People I know · say hello).",
  ]);
});

test("the first slot holds when the second is refused, and another device can turn it off", async () => {
  // Five phones take Bea's number first, so the relay refuses it to the sixth, while that phone's
  // other number is accepted.
  const [a, ...others] = await phones(6, { registered: true });
  if (!a) throw new Error("no phone");
  for (const { app } of others) await makeFindable(app, bea);
  expect(await a.app.discovery.findable.setDiscoveryNumbers([ann, bea])).toEqual([
    expect.stringContaining("as many"),
    bea,
  ]);
  await a.kill();
  await a.start();
  const { findable } = a.app.discovery;
  // The accepted slot has to be on disk already when the refusal is reported, since the phone is
  // killed right after it. One token is left, for the one number that holds.
  expect([findable.discoveryNumbers, (await findable.myTokens()).length]).toEqual([[ann, undefined], 1]);

  const elsewhere = (await a.another()).app.discovery.findable;
  // The entries are evaluated in order, so the first device asks only after the other one has
  // turned discovery off.
  expect([
    await elsewhere.hasBeacon(),
    await elsewhere.disableDiscovery(),
    await findable.hasBeacon(),
  ]).toEqual([true, undefined, false]);
});

test("a change that seemed to fail, since its answer got lost, makes nobody findable by another number than is shown", async () => {
  const [a, b] = await phones(2, { registered: true });
  const { findable } = a.app.discovery;
  await giveBook(b.app, { Ann: ann, Bea: bea });
  // The book of `b` has both numbers under different names, so the result tells by which of them
  // `a` can be found.
  const found = async () => (await b.app.discovery.lookup.findPeopleIKnow()).people.map(({ name }) => name);
  const changeInVain = async () => {
    // The change is reported as failed because its reply is withheld. Ten seconds then pass on the
    // clock before the numbers shown by `a` are compared with what `b` finds.
    a.relay.test.withholdReply("PUT /api/discovery/beacon", 502);
    expect(await findable.setDiscoveryNumbers([bea, undefined])).toBeDefined();
    await a.clock.skip(seconds(10));
  };
  await changeInVain();
  expect([findable.discoveryOwnNumbers, await found()]).toEqual([[], []]);
  await makeFindable(a.app, ann);
  await changeInVain();
  expect([findable.discoveryOwnNumbers, await found()]).toEqual([[ann], ["Ann"]]);
  // For turning off, a lost reply is no failure: the call succeeds and no number is shown any
  // more.
  a.relay.test.withholdReply("DELETE /api/discovery/beacon", 502);
  expect([await findable.disableDiscovery(), findable.discoveryOwnNumbers]).toEqual([undefined, []]);
});

test("a number that was turned off while the disk was full stays off after the next start", async () => {
  const [a] = await phones(1, { registered: true });
  await makeFindable(a.app, ann, bea);
  // Read from `a.app` at each call, so that the last expectation asks the app as it is after the
  // restart.
  const findable = () => a.app.discovery.findable;
  a.disk.fill();
  // The change that can't be saved must not reach the relay either, so both slots are still there.
  // Turning everything off goes through in spite of the full disk.
  expect(await findable().setDiscoveryNumbers([ann, undefined])).toMatch(/^The disk is full/);
  expect(a.relay.store.all("SELECT slot FROM beacons")).toHaveLength(2);
  expect(await findable().disableDiscovery()).toBeUndefined();
  a.disk.free();
  await a.restart();
  expect([findable().discoveryOwnNumbers, await findable().myTokens()]).toEqual([[], []]);
});

test("a lookup goes as far as the day's budget, signs no number twice, and leaves room for the own", async () => {
  const [a] = await phones(1, { registered: true, relay: { limits: { signaturesPerDay: 200 } } });
  // Counting from 100 to 349 gives each number three last digits, so all 250 are different and
  // equally long.
  const numbers = Array.from({ length: 250 }, (_, count) => [`No ${count}`, `+4915123457${100 + count}`]);
  await giveBook(a.app, Object.fromEntries(numbers));
  expect(await a.app.discovery.lookup.findPeopleIKnow()).toMatchObject({
    checked: 200,
    total: 250,
    isSpent: true,
  });
  // The lookup has spent its budget of 200, yet the phone's own number can still be made findable.
  await makeFindable(a.app, ann);

  await a.kill();
  // One day in milliseconds, after which there is a new budget. Only the 50 numbers left over from
  // 250 are signed then, though all 250 count as checked, so the first 200 were kept through the
  // kill.
  await a.clock.jump(86_400_000);
  await a.start();
  expect(await a.app.discovery.lookup.findPeopleIKnow()).toMatchObject({ checked: 250, isSpent: false });
  expect(a.relay.store.all("SELECT used FROM signing_budgets")).toEqual([{ used: 50 }]);
});

test("a link of the contact cards opens its chat only with the account's mark, and goes with a block", async () => {
  const { a, b } = await friends();
  await Promise.all([makeFindable(b.app, bea), giveBook(a.app, { Bea: bea, Cy: cy })]);
  const { links } = a.app.discovery;
  // One link for two people in the book: Cy was never made findable.
  expect([await links.setAddressBookOn(true), links.addressBookLinked]).toEqual([undefined, 1]);
  const link = /velmura:\S+/.exec(await readFile(links.file, "utf8"))?.[0] ?? "";

  // Everything from `m=` on is replaced, so the link differs from the real one only in its mark
  // and what follows it.
  await a.app.deepLinks.handleUri(link.replace(/m=.*/, "m=guessed"));
  expect(a.app.navigation.takeNavToConvo()).toBeUndefined();
  await a.app.deepLinks.handleUri(link);
  expect(a.app.navigation.takeNavToConvo()).toBe(chatOf(a, b));
  await a.app.accounts.logOut();
  // Opened while logged out, the link isn't lost: its chat opens once the account is back.
  await a.app.deepLinks.handleUri(link);
  await a.app.accounts.switchToAccount("");
  await a.clock.settle();
  expect(a.app.navigation.takeNavToConvo()).toBe(chatOf(a, b));

  const { calls, deepLinks, navigation, storeBoot } = a.app;
  const phaseAfter = async (wait: number) => {
    await storeBoot.closeStore();
    // Not awaited until the store is open again, so that the link arrives while it is closed and
    // the clock can move meanwhile.
    const handled = deepLinks.handleUri(link.replace("a=message", "a=voice"));
    await a.clock.skip(wait);
    await storeBoot.initStore();
    await handled;
    expect(navigation.takeNavToConvo()).toBe(chatOf(a, b));
    return calls.engine.phase;
  };
  // The chat opens after either wait, but the call is placed only after the shorter one, so nobody
  // is rung long after the click. The longer wait must come first, as the other leaves a call
  // running and the phase would no longer be idle.
  expect([await phaseAfter(seconds(61)), await phaseAfter(seconds(50))]).toEqual(["idle", "outgoing"]);
  await calls.engine.hangUp();

  await a.app.blocks.setBlocked(b.app.relayAccountId ?? "", true);
  await a.clock.skip(2000);
  await expect.poll(() => readFile(links.file, "utf8")).toBe("");
});

test("people of the system's address book are found, and links go into a book of their own, which leaves nothing behind", async () => {
  const { a, b } = await friends();
  await makeFindable(b.app, bea);
  const server = new DataServer();
  server.add("Cy", cy);
  const desktop = await Desktop.start(a.folder, { session: server.services });
  onTestFinished(() => desktop.stop());
  const links = () => a.app.discovery.links;
  // Cards in the app's own books only, so those of the system's address book never count here.
  const cards = () => server.own.flatMap((id) => [...(server.books.get(id)?.values() ?? [])]);
  const comesTo = (count: number) => {
    // Each try moves the clock on by two seconds before it counts, so that delayed writing gets
    // its turn.
    return expect
      .poll(() => a.clock.skip(seconds(2)).then(() => cards().length), { timeout: 5000 })
      .toBe(count);
  };

  expect([await links().setAddressBookOn(true), cards()]).toEqual([undefined, []]);
  server.add("Bea", bea);
  // Taken after Bea was added, and compared at the very end: the app may read this book but must
  // leave it as it was.
  const theirs = JSON.stringify([...(server.books.get("system-address-book") ?? [])]);
  await a.clock.skip(seconds(10));
  await a.app.discovery.lookup.findPeopleIKnow();
  await comesTo(1);
  // The flag `s` lets the pattern run across lines. The three links must come in this order,
  // message, voice and video, each under a property of its own.
  expect(cards()[0]).toMatch(/\nURL:velmura:.*a=message.*\r\nX-.*a=voice.*\r\nX-.*a=video/s);

  const { services } = desktop.session;
  // The services are changed in place below, so that the running session sees it. This copy holds
  // the working ones until they are put back.
  const working = { ...services };
  const books = "org.gnome.evolution.dataserver.AddressBook";
  services[books] = { ...services[books], GetContactList: () => Promise.reject(new Error("offline")) };
  await a.clock.skip(seconds(10));
  await a.app.discovery.lookup.findPeopleIKnow();
  await a.clock.skip(seconds(2));
  expect(cards().length, "a book that can't be read isn't empty").toBe(1);
  // Without any methods the services can't remove the card of the person who is now blocked. The
  // links must stay on, so that the removal is made up for when the services return.
  for (const name of Object.keys(services)) services[name] = {};
  await a.app.blocks.setBlocked(b.app.relayAccountId ?? "", true);
  await a.clock.skip(seconds(10));
  expect([links().isOn, cards().length], "a service that doesn't answer has removed nothing").toEqual([
    true,
    1,
  ]);
  // Meanwhile the links are in a file.
  await expect.poll(() => readFile(links().file, "utf8")).toBe("");
  Object.assign(services, working);
  await a.clock.skip(minutes(2));
  await comesTo(0);
  await a.app.blocks.setBlocked(b.app.relayAccountId ?? "", false);
  await a.app.discovery.lookup.findPeopleIKnow();
  await comesTo(1);

  const [own = ""] = server.own;
  // Here the book itself is gone, which is different from a service that doesn't answer: the links
  // turn themselves off and have to be turned on again.
  server.books.delete(own);
  await a.app.blocks.setBlocked(b.app.relayAccountId ?? "", true);
  await expect.poll(() => a.clock.skip(seconds(2)).then(() => links().isOn)).toBe(false);
  await a.app.blocks.setBlocked(b.app.relayAccountId ?? "", false);
  await links().setAddressBookOn(true);
  await comesTo(1);
  // Somebody put a card of their own into the app's book. Deleting the identity may remove only
  // the cards with links, so Mum has to stay.
  server.add("Mum", "+4915123456799", own);
  await a.app.accounts.deleteIdentity();
  await expect.poll(cards).toEqual([expect.stringContaining("FN:Mum")]);
  expect(JSON.stringify([...(server.books.get("system-address-book") ?? [])])).toBe(theirs);
});

test("an address book that can't be reached hides nobody who is in another one, and keeps its own people", async () => {
  const [a] = await phones(1, { registered: true });
  const server = new DataServer();
  server.books.set("work", new Map());
  server.add("Cy", cy, "work");
  const desktop = await Desktop.start(a.folder, { session: server.services });
  onTestFinished(() => desktop.stop());
  const { book } = a.app.discovery;
  // This first reading gets Cy into the kept book while `work` can still be opened.
  expect(await book.takeSystems()).toBeUndefined();

  const { services } = desktop.session;
  const books = "org.gnome.evolution.dataserver.AddressBook";
  const { Open: _, ...others } = services[books] ?? {};
  // Only the book at a path ending in `work` fails, the others open as usual.
  const open = (path: string) => (path.endsWith("work") ? Promise.reject(new Error("offline")) : undefined);
  services[books] = { ...others, Open: (_, path) => open(path) };
  server.add("Bea", bea);
  await a.restart();
  await a.clock.skip(seconds(10));
  const names = async () => [...((await a.app.discovery.book.read())?.values() ?? [])];
  // Bea is new and comes from the book that opens, while Cy is kept from the earlier reading. One
  // book out of reach doesn't make the whole outdated; that takes all of them failing, as below.
  expect([await names(), a.app.discovery.book.isOutdated]).toEqual([["Bea", "Cy"], false]);

  services[books] = { ...others, Open: () => Promise.reject(new Error("refused")) };
  await a.clock.skip(minutes(1));
  expect([await names(), a.app.discovery.book.isOutdated]).toEqual([["Bea", "Cy"], true]);
  services[books] = { ...others, Open: (_, path) => open(path) };
  expect(await a.app.discovery.book.takeSystems()).toBeUndefined();
  expect(a.app.discovery.book.isOutdated).toBe(false);
});

test("a relay that demands a number holds a text until its gateway hands in the code", async () => {
  const numberRule = { number: "+911234567890", secret: "gateway", escrowPub: toBase64(x25519Pair().pub) };
  const { a, b } = await friends({ relay: { numberRule } });
  await a.app.relay.tagDataRegion("in");
  await a.kill();
  await a.start();
  const { verify } = a.app.discovery;
  const waiting = await say(a, b, "Namaste");
  // The text isn't refused but waits as "sending", and goes out by itself once the number is
  // proved.
  expect([verify.verifyHeld, waiting.status]).toEqual([true, "sending"]);

  const code = await verify.startNumberVerify();
  // Plays the gateway, which passes on the text message with the code. If no code was given, the
  // text is empty.
  const handIn = async (secret: string) => {
    const body = JSON.stringify({ from: "+919876543210", text: typeof code === "object" ? code.body : "" });
    const headers = { authorization: `Bearer ${secret}` };
    return (await fetch(`${a.relay.url}/api/in/verify/sms`, { method: "POST", headers, body })).status;
  };
  // The calls run one after another. A wrong secret gets 401 and doesn't use up the code, the
  // right one gets 200, and the same code a second time gets 404.
  expect([await handIn("guess"), await handIn("gateway"), await handIn("gateway")]).toEqual([401, 200, 404]);
  await a.clock.skip(60_000);
  await expect.poll(async () => (await storedAt(b, a)).at(-1)?.text).toBe("Namaste");
  // The digits without the country code are looked for, so the number would be found in any column
  // that holds it in plain form.
  expect(JSON.stringify(a.relay.store.all("SELECT * FROM verified_numbers"))).not.toContain("9876543210");
});

test("a relay whose accounts all belong to India lets none in before its number is known", async () => {
  const gateway = { number: "+911234567890", secret: "gateway", escrowPub: toBase64(x25519Pair().pub) };
  // With `region` in the rule, the phone is held from the start, without having been tagged first
  // as in the test above.
  const [{ app, clock, relay }] = await phones(1, {
    registered: true,
    relay: { numberRule: { ...gateway, region: "in" } },
  });
  const { verify } = app.discovery;
  await expect.poll(() => [verify.verifyHeld, app.connection.channelJoined]).toEqual([true, false]);
  // The relay's region wins over the one that is asked for, and the answer says which one holds.
  expect(await app.relay.tagDataRegion("eu")).toBe("in");

  const code = await verify.startNumberVerify();
  const text = typeof code === "object" ? code.body : "";
  await fetch(`${relay.url}/api/in/verify/sms`, {
    method: "POST",
    headers: { authorization: "Bearer gateway" },
    body: JSON.stringify({ from: "+919876543210", text }),
  });
  await clock.skip(60_000);
  await expect.poll(() => app.connection.channelJoined).toBe(true);
  await expect.poll(() => app.backups.region.accountDataRegion).toBe("in");
});
