/*
 * Runs whole phones against a test relay and has one thing go wrong in each case, such as a lost
 * answer, a kill, the lock, a cut line or another SIM. A failure is staged before the call that is
 * to meet it, as staged answers go to requests that come later. What is checked is often the
 * relay's tables, the disk or the desktop's address book, not just what the app says. Work that
 * goes on in the background is polled for, or the phone's clock is moved on.
 */
import { existsSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { x25519Pair } from "#crypto/primitives/primitives.ts";
import { hours, minutes } from "#test/clock.ts";
import { DataServer } from "#test/data-server.ts";
import { Desktop } from "#test/desktop.ts";
import { giveBook, greetFirst, makeFindable } from "#test/discovery.ts";
import { friends } from "#test/friends.ts";
import { type Phone, phones } from "#test/phone.ts";

const [ann, bea] = ["+4915123456701", "+4915123456702"] as const;
/**
 * Counts lines, not occurrences, and an event whose name is part of a longer one counts for both.
 */
const logged = ({ log }: Phone, event: string) => log.filter((line) => line.includes(event)).length;

test("a hello isn't dropped by a lookup that read the book's numbers as another country's", async () => {
  const [a, b] = await phones(2, { registered: true });
  // Bea's number has no country code, so its reading hangs on the user's own number, which isn't
  // set yet. The one from abroad reads the same anywhere: a lookup of no numbers at all would not
  // mark the book as complete.
  await giveBook(a.app, { Bea: "0151 23456702", Abroad: "+919876543210" });
  await a.app.discovery.lookup.findPeopleIKnow();
  await Promise.all([makeFindable(a.app, ann), makeFindable(b.app, bea), giveBook(b.app, { Annie: ann })]);

  await greetFirst(b.app);
  // Had the first lookup's completeness carried over to the book as it is read now, the hello
  // would match no number and be dropped as not mutual.
  await expect.poll(() => logged(a, "knock_ok")).toBe(1);
});

test("wrong signatures are told as a failure, and nothing is published or cached", async () => {
  const [a] = await phones(1, { registered: true });
  const { findable, lookup } = a.app.discovery;
  await giveBook(a.app, { Bea: bea });
  // As unpadded base64 this is well formed: 342 characters carry 2052 bits, which are 256 bytes
  // and 4 bits over, and the final A leaves those at zero. Only the signature itself is wrong.
  a.relay.test.answer("/api/discovery/blind_sign", 200, { sigs: ["A".padStart(342, "B")] });

  expect(await findable.setDiscoveryNumbers([ann, undefined])).toMatch(/^Could not derive/);
  await expect(lookup.findPeopleIKnow()).rejects.toThrow("bad_signatures");
  // `hasBeacon` gives undefined when the relay doesn't answer, so false is the relay's own word
  // that there is none.
  expect([await findable.hasBeacon(), a.app.rows.discovery.has("tokens")]).toEqual([false, false]);
});

test("a hello outlasts an answer without beacons, and can't be replayed in another spelling", async () => {
  const [a, b] = await phones(2, { registered: true });
  await Promise.all([makeFindable(a.app, ann), makeFindable(b.app, bea)]);
  await Promise.all([giveBook(a.app, { Bea: bea }), giveBook(b.app, { Annie: ann })]);
  const { knocks, lookup } = a.app.discovery;
  // Puts Bea's token into the cache. Without it the hello would match no number and wait for a
  // lookup, and no beacons would be downloaded to judge it.
  await lookup.findPeopleIKnow();
  const [annie] = (await b.app.discovery.lookup.findPeopleIKnow()).people;
  // Staged after both lookups, so that the single empty answer goes to the download that judges
  // the hello.
  a.relay.test.answer("/api/discovery/beacons", 200, {}, { times: 1 });
  if (annie) await b.app.discovery.knocks.sayHelloTo(annie);
  await expect.poll(() => logged(a, "knock_check_fail")).toBe(1);
  // A hello leaves the held ones only after its verdict, and each lookup that succeeds has them
  // judged again.
  await lookup.findPeopleIKnow();
  await expect.poll(() => logged(a, "knock_ok")).toBe(1);

  const knock = /kn1\.[\w-]+/.exec(JSON.stringify(a.relay.test.received))?.[0];
  // Repeats are known by a digest of the text, and one more character gives another digest. So
  // this spelling has to fail at opening, before the digests are compared.
  await knocks.onKnock(`${knock}=`);
  // The length shows that a knock was found at all: "undefined=" would be logged as bad just the
  // same.
  expect([knock?.length, logged(a, "knock_bad")]).toEqual([expect.any(Number), 1]);
});

test("a save withdraws a beacon that this device doesn't know of", async () => {
  const [a] = await phones(1, { registered: true });
  await makeFindable(a.app, ann, bea);
  // The second device wants Bea's number in slot 0 and nothing in slot 1. Slot 1 is cleared first,
  // whatever this device believes is in it, since the relay refuses one number in both.
  await makeFindable((await a.another()).app, bea);
  expect(a.relay.store.all("SELECT slot FROM beacons")).toEqual([{ slot: 0 }]);
});

test("no number is signed behind the lock", async () => {
  const [a] = await phones(1, { registered: true });
  const { appLock, discovery } = a.app;
  await giveBook(a.app, { Bea: bea });
  await appLock.setAppPin("739184");
  await appLock.setAppLockEnabled(true);
  await appLock.lockNow();
  await expect(discovery.lookup.findPeopleIKnow()).rejects.toThrow("offline");
  // The refusal alone proves little: a lookup that finds the store closed only after the signing
  // fails with "offline" too.
  expect(a.relay.store.all("SELECT used FROM signing_budgets")).toEqual([]);
});

test("the file of contact cards goes also when turning it off was cut short", async () => {
  const { a, b } = await friends();
  await Promise.all([makeFindable(b.app, bea), giveBook(a.app, { Bea: bea })]);
  await a.app.discovery.links.setAddressBookOn(true);
  // Writes the setting and nothing else, which is how a kill halfway through turning it off would
  // leave things.
  await a.app.secureStore.abOn.save(false);
  await a.kill();
  await a.start();
  await expect.poll(() => existsSync(a.app.discovery.links.file)).toBe(false);
});

test("contacts that a broken line kept from being linked are linked once it is back", async () => {
  const { a, b } = await friends();
  await Promise.all([makeFindable(b.app, bea), giveBook(a.app, { Bea: bea })]);
  const { links } = a.app.discovery;
  // Just one request fails this way. After that it is the cut line that keeps the links from being
  // made.
  a.relay.test.answer("/api/discovery/beacons", 503, {}, { times: 1 });
  await links.setAddressBookOn(true);
  a.wire.cut();
  await a.clock.skip(minutes(1));
  expect([links.addressBookLinked, links.note]).toEqual([0, expect.stringMatching(/^Could not finish/)]);
  a.wire.mend();
  // Nothing is called here but the clock, so the links have to try again by themselves.
  await a.clock.skip(minutes(2));
  expect([links.addressBookLinked, links.note]).toEqual([1, undefined]);
});

test("cards that a slow address book still takes out don't turn off the links that are turned on meanwhile", async () => {
  const { a, b } = await friends();
  await makeFindable(b.app, bea);
  const server = new DataServer();
  server.add("Bea", bea);
  const desktop = await Desktop.start(a.folder, { session: server.services });
  onTestFinished(() => desktop.stop());
  const { services } = desktop.session;
  const { links } = a.app.discovery;
  const cards = () => server.own.flatMap((id) => [...(server.books.get(id)?.keys() ?? [])]).length;
  expect([await links.setAddressBookOn(true), cards()]).toEqual([undefined, 1]);

  const books = "org.gnome.evolution.dataserver.AddressBook";
  const { RemoveContacts: remove, ...others } = services[books] ?? {};
  // The delay is in real time, which skipping the phone's clock doesn't shorten.
  const slowly = (...given: [unknown[], string]) =>
    sleep(500).then(() => (typeof remove === "function" ? remove(...given) : undefined));
  services[books] = { ...others, RemoveContacts: slowly };
  // Neither is awaited before the other starts, so turning on is asked for while the cards are
  // still being taken out.
  const turns = [links.setAddressBookOn(false), links.setAddressBookOn(true)];
  expect(await Promise.all(turns)).toEqual([undefined, undefined]);
  await a.clock.skip(2000);
  expect([links.isOn, cards()]).toEqual([true, 1]);

  const working = { ...services };
  // Each service is replaced and not emptied in place, so `working` still holds the ones that
  // answer.
  for (const name of Object.keys(services)) services[name] = {};
  await a.app.accounts.deleteIdentity();
  Object.assign(services, working);
  expect(cards(), "nobody answered").toBe(1);
  // Each round moves the phone's clock on by a minute before it counts, so that a later attempt
  // can remove the card.
  await expect.poll(() => a.clock.skip(60_000).then(cards)).toBe(0);
});

test("a relay that refuses every join and says that it needs no number isn't asked in a loop", async () => {
  const [a] = await phones(1, { registered: true });
  await a.kill();
  for (let count = 0; count < 3; count++) a.relay.test.refuseNextJoin("verify_number");
  await a.start();
  await expect.poll(() => logged(a, "[in_verify] held")).toBe(2);
  // Gives a loop the time to show itself: one more hold would bring the count to 3.
  await a.clock.settle();
  expect([a.app.discovery.verify.verifyHeld, logged(a, "[in_verify] held")]).toEqual([true, 2]);
});

test("a late answer doesn't hold messaging again once a newer one has said that the number is verified", async () => {
  const [a] = await phones(1, { registered: true });
  const { test: staged } = a.relay;
  const { verify } = a.app.discovery;
  const path = "/api/in/verify/status";
  const ask = () => verify.refreshNumberVerify("poll", { force: true });
  const answerNext = (state: string) =>
    staged.answer(path, 200, { mode: "on", required: true, state }, { times: 1 });
  const release = staged.holdRequests(path);
  // Not awaited, as it can't settle before `release` is called.
  const late = ask();
  await a.clock.settle();
  // Later questions aren't held.
  staged.holdRequests(path)();
  answerNext("verified");
  await ask();
  // Staged once "verified" has been used up, so the question that was asked first gets its answer
  // last, and an outdated one.
  answerNext("none");
  release();
  await late;
  expect([verify.inVerifyState, verify.verifyHeld]).toEqual(["verified", false]);
});

test("a code whose answers get lost is given again, and runs out by the clock here", async () => {
  const numberRule = { number: "+911234567890", secret: "gateway", escrowPub: toBase64(x25519Pair().pub) };
  const [a] = await phones(1, { registered: true, relay: { numberRule }, clockLead: hours(6) });
  const { verify } = a.app.discovery;
  for (let count = 0; count < 3; count++) {
    // The reply is lost, not the request, so the relay may already have made a code that the phone
    // never saw.
    a.relay.test.withholdReply("/api/in/verify/start", 502);
    expect(await verify.startNumberVerify()).toContain("could not get a code");
  }
  // A failure comes as text, which `Object` wraps: `body` is then empty and the match below fails.
  const { body = "", expiresAt = 0 } = Object(await verify.startNumberVerify());
  expect(body).toMatch(/^VELMURA \w{12}$/);
  // With -1 digits the difference must be under 5, so 10 to 20 minutes pass. By the relay's clock,
  // 6 hours behind, it would be about 15 - 360 = -345.
  expect((expiresAt - a.app.clock.now()) / minutes(1)).toBeCloseTo(15, -1);
});

test("another SIM pauses a verified account", async () => {
  const numberRule = { number: "+911234567890", secret: "gateway", escrowPub: toBase64(x25519Pair().pub) };
  const sim = { present: true, operator: "40445", country: "" };
  const telephony = {
    simState: async () => sim,
    readSims: async () => ({ state: "read" as const, numbers: [] }),
  };
  const [a] = await phones(1, { registered: true, relay: { numberRule }, parts: { telephony } });
  const { connection, discovery, relay, relayAccountId = "" } = a.app;
  const refresh = async () => {
    const { verify } = discovery;
    await verify.refreshNumberVerify("poll", { force: true });
    return [verify.indiaWords, verify.inVerifyState, verify.verifyHeld, connection.channelJoined];
  };
  // Makes the account verified straight in the relay's table, without going through a code.
  a.relay.store.run(
    "INSERT INTO verified_numbers (account, sealed, paused) VALUES (?, '', 0)",
    relayAccountId,
  );
  await relay.tagDataRegion("in");
  expect(await refresh()).toEqual([true, "verified", false, true]);
  // `simState` hands out this same object, so the next reading finds the new operator. Nothing
  // else about the SIM changes, and no number is ever read from it.
  sim.operator = "40586";
  expect(await refresh()).toEqual([true, "paused", true, false]);
});
