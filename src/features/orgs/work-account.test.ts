/*
 * Takes work accounts through their whole life on simulated phones: founding and joining an
 * organisation, signed rules, backups and restore codes, new words, removal and the lease. Many
 * tests begin with acme, where Ada founds the organisation, lets a portal page in and the others
 * join with codes from that page. What the portal asks for reaches an admin by directory.refresh,
 * and answerAct then signs or declines it, so a refresh has to come between the two. Trouble is
 * made on purpose: answers of the relay are withheld or replaced, the wire is cut, and phones are
 * killed halfway.
 */
import { expect, test } from "vitest";
import { JsonObject } from "#core/json-object.ts";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { orgLabels, orgSeal } from "#crypto/organisations/organisation-seal.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { historyNames } from "#storage/history/names.ts";
import { startedWith, wireToAnotherRelay } from "#test/another-relay.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { say } from "#test/friends.ts";
import { groupChat, makeGroup } from "#test/groups.ts";
import { linkedTo } from "#test/linked.ts";
import { armLock } from "#test/media.ts";
import { PortalVisit } from "#test/org-member.ts";
import { putUnderRules } from "#test/orgs.ts";
import { type Phone, type PhoneOptions, phones } from "#test/phone.ts";
import { bucket, bucketKey } from "#test/servers/bucket.ts";
import { type OrgRequest, orgRequests } from "./membership/requests.ts";
import type { OrgPending } from "./records/pending.ts";

const day = hours(24);

/** Sets a work account up beside the user's own, as the account menu does. */
async function startWork(phone: Phone, pending: Omit<OrgPending, "slot">): Promise<void> {
  // The slot is known only once the account is being started, so the callback adds it to what is
  // pending. From here on phone.app is the work account, until something switches to another.
  await phone.app.accounts.startOrgAccount((slot) => ({ slot, ...pending }));
  await phone.register();
}

async function joinWith(phone: Phone, code: string): Promise<void> {
  // The code is typed as people type it, with a space in front, in small letters and with spaces
  // for the dashes, and lookup has to find it all the same. The join itself gets the code as the
  // page gave it.
  const found = await phone.app.orgs.joining.lookup(` ${code.toLowerCase().replaceAll("-", " ")}`);
  if ("error" in found) throw new Error(found.error);
  await startWork(phone, { mode: "join", code, info: found.info });
}

/** Opens a page of the portal, and lets it in from the admin's device. */
async function portalOf({ app, program }: Phone): Promise<PortalVisit> {
  // The second argument is where the page says it comes from. With the relay's own address the
  // lookup accepts it; a test below passes another one and is refused. portalApprove gives
  // undefined when the page is in, and an error text otherwise.
  const page = await new PortalVisit(program.build.relay, program.build.relay).open();
  const found = await app.orgs.admin.portalLookup(page.code.toLowerCase());
  if ("error" in found) throw new Error(found.error);
  expect(await app.orgs.admin.portalApprove(found.ask)).toBeUndefined();
  return page;
}

/** An admin has made one for a member of theirs. */
async function withRestoreCode() {
  const { ada, members } = await acme();
  const [bea] = members as [Phone];
  // Ada's list has to hear of Bea first, or personFor has nobody to give. The code is made here
  // but not used, so that a test can choose on which device and under what trouble it is entered.
  await ada.app.orgs.directory.refresh();
  const person = ada.app.orgs.directory.personFor(bea.app.orgs.myMark64 ?? "");
  const made = person && (await ada.app.orgs.admin.makeRestoreCode(person));
  if (!made || "error" in made) throw new Error("there is no code");
  return { ada, bea, made };
}

/** An organisation whose first admin is Ada. */
async function acme(
  others: 0 | 1 | 2 = 1,
  options: PhoneOptions = {},
): Promise<{ ada: Phone; page: PortalVisit; members: Phone[] }> {
  // phones has a type for fixed counts, and the cast stands in for whichever of 1 to 3 it is. With
  // `others` at 2, three phones are registered: Ada and two members.
  const all = await phones((others + 1) as 3, { ...options, registered: true });
  const [ada, ...members] = all as [Phone, ...Phone[]];
  await startWork(ada, { mode: "create", name: "Acme", sector: "media" });
  const page = await portalOf(ada);
  // One after another, each with a code of their own. All of them are called Bea, so with two
  // members the lists below show "Bea member" twice. Ada's own list isn't refreshed after this,
  // which is left to the tests that read it.
  for (const member of members) await joinWith(member, await page.joinCode("member", "Bea"));
  return { ada, page, members };
}

/**
 * The whole way of a rule: the portal proposes it, the refresh brings the request to the admin's
 * device, and the answer signs it. It takes the first request in the list, so no older one may be
 * waiting. Other devices don't know the rule until they refresh.
 */
async function signRules({ app, clock }: Phone, page: PortalVisit, rules: object): Promise<void> {
  await page.propose({ ...rules });
  await app.orgs.directory.refresh();
  const [act] = app.orgs.directory.acts;
  if (!act) throw new Error("the portal asks for nothing");
  expect(await app.orgs.admin.answerAct(act, true)).toBeUndefined();
  await clock.settle();
}

/**
 * Signs the removal on the admin's side alone. The removed phone hears of it with its own next
 * refresh, and tests use that gap to prepare what should go wrong there.
 */
async function removeFrom(admin: Phone, page: PortalVisit, { app }: Phone): Promise<void> {
  await page.call("POST /api/portal/removals", { member: app.orgs.myMark64 ?? "" });
  await admin.app.orgs.directory.refresh();
  const [act] = admin.app.orgs.directory.acts;
  if (!act) throw new Error("the portal asks for nothing");
  expect(await admin.app.orgs.admin.answerAct(act, true)).toBeUndefined();
}

/**
 * Sorted, so that the order in which the directory lists people doesn't matter to a test.
 */
const namesIn = ({ app }: Phone) =>
  app.orgs.directory.people.map(({ label, role }) => `${label} ${role}`).sort();

test("a work account stands beside the user's own, and lives by rules that its organisation has signed", async () => {
  const { ada, page, members } = await acme();
  const [bea] = members as [Phone];
  await ada.app.orgs.directory.refresh();
  expect(namesIn(ada)).toEqual(["Admin admin", "Bea member"]);
  // The slot with the empty name is the user's own account, which has no organisation. The work
  // account has a slot of its own beside it.
  expect(bea.program.accountSlots.entries).toMatchObject([
    { slot: "", orgName: undefined },
    { slot: bea.app.slot, orgName: "Acme", accountId: bea.app.relayAccountId },
  ]);
  expect(bea.app.home.tabPages).not.toContain(2);
  expect(bea.app.zidure.access.publicGate).toBe("Zidure is on your own account");

  await signRules(ada, page, { disappear_s: 86_400, forward_out: false });
  await bea.app.orgs.directory.refresh();
  // Cut off and started again, Bea's device can know the rules only from what it has stored.
  bea.wire.cut();
  await bea.restart();
  const { orgs } = bea.app;
  // With a limit of 86,400 seconds, 0 (messages stay) and 604,800 both come down to 86,400, and
  // the shorter 3,600 is left alone.
  expect([0, 3600, 604_800].map((timer) => orgs.capTimer(timer))).toEqual([86_400, 3600, 86_400]);
  const colleague = ada.app.relayAccountId;
  // Everybody in the list has to belong to the organisation: one outsider is enough for a no, and
  // so is somebody whose account isn't known.
  expect(orgs.forwardAllowed([colleague, bea.app.relayAccountId])).toBe(true);
  expect(orgs.forwardAllowed([colleague, "somebody-else"])).toBe(false);
  expect(orgs.forwardAllowed([undefined])).toBe(false);

  // Back on the user's own account none of it holds: a timer of 0 stays 0.
  await bea.app.accounts.switchToAccount("");
  expect([bea.app.orgs.isWorkAccount, bea.app.orgs.capTimer(0)]).toEqual([false, 0]);
});

test("only the portal gets in, and only an admin's device signs", async () => {
  const { ada, page, members } = await acme();
  const [bea] = members as [Phone];
  // This page says it comes from elsewhere. Its code is a real one, so the refusal can't come from
  // a code that nobody knows, which is the next case.
  const other = await new PortalVisit(ada.program.build.relay, "https://evil.example").open();
  const { admin } = ada.app.orgs;
  expect(await admin.portalLookup(other.code)).toEqual({
    error: "That page is not the Velmura organisation portal. Do not approve it.",
  });
  expect(await admin.portalLookup("OOOOO-OOOOO")).toMatchObject({ error: /not on a portal page/ });
  // A page that is in although the answer gets lost isn't called left out.
  ada.relay.test.withholdReply(`/api/org/${ada.app.orgs.membership?.id}/portal`, 502);
  await portalOf(ada);
  // The page asks for the removal of the only admin. Bea can't sign it, being a member, and Ada
  // can't agree to it, as nobody would be left to run the organisation. A refused yes leaves the
  // request in the list, and it takes a no to clear it.
  await page.call("POST /api/portal/removals", { member: ada.app.orgs.myMark64 ?? "" });
  await ada.app.orgs.directory.refresh();
  const [act] = ada.app.orgs.directory.acts;
  if (!act) throw new Error("the portal asks for nothing");
  expect(await bea.app.orgs.admin.answerAct(act, true)).toBe("Only an admin can do that.");
  expect(await admin.answerAct(act, true)).toBe("An organisation needs at least one admin.");
  expect(ada.app.orgs.directory.acts).toHaveLength(1);
  expect(await admin.answerAct(act, false)).toBeUndefined();
  expect(ada.app.orgs.directory.acts).toEqual([]);
});

test("an admin knows what the organisation has from them alone, also without a connection", async () => {
  const { ada, members, page } = await acme(2);
  const [bea, cem] = members as [Phone, Phone];
  // The refresh comes first, as membership.only holds what the service last told this device.
  const onlyIn = async ({ app }: Phone) => {
    await app.orgs.directory.refresh();
    return app.orgs.membership?.only;
  };
  expect([await onlyIn(ada), await onlyIn(bea)]).toEqual([["run", "backups"], []]);
  // Cem goes back to his own account and from there sets up a second work account, this time as an
  // admin. His first membership stays, under the name Bea.
  await cem.app.accounts.switchToAccount("");
  await joinWith(cem, await page.joinCode("admin", "Cem"));
  // Ada's device hasn't heard of the new admin yet.
  expect(cem.app.orgs.directory.onlyWith(ada.app.orgs.myMark64)).toEqual(["backups"]);
  // Once her device has heard of Cem, nothing depends on Ada alone any more.
  expect(await onlyIn(ada)).toEqual([]);

  // The relay deletes the account but its answer is lost, and the deletion still has to count as
  // done. Cem's admin account is gone with it, so Ada is the only one again.
  cem.relay.test.withholdReply("/api/account", 502);
  expect(await cem.app.accounts.deleteAccountEverywhere()).toBeUndefined();
  expect(await onlyIn(ada)).toEqual(["run", "backups"]);
  // Without a connection and after a restart, the answer can come only from what was stored.
  ada.wire.cut();
  await ada.restart();
  expect(ada.app.orgs.membership?.only).toEqual(["run", "backups"]);
  ada.wire.mend();
  await ada.clock.skip(minutes(1));
  // Nobody is kept from it. Whoever has a code of hers to run it next finds no admin who is gone, and makes a new key to the backups.
  const code = await page.joinCode("admin", "Bea");
  // Ada may go although she is the last admin: the warning is a matter for the screen, and the
  // deletion itself doesn't refuse.
  expect(await ada.app.accounts.deleteAccountEverywhere()).toBeUndefined();
  await bea.app.orgs.directory.refresh();
  // The two who are left are Bea and Cem's first membership, which was also entered as Bea.
  expect(namesIn(bea)).toEqual(["Bea member", "Bea member"]);
  const found = await bea.app.orgs.joining.lookup(code);
  if ("error" in found) throw new Error(found.error);
  expect(await bea.app.orgs.joining.join(code, found.info)).toBeUndefined();
  // Bea runs the organisation alone now, and her device has a key pair for the backups although
  // nobody was there to hand her one.
  expect(await onlyIn(bea)).toEqual(["run"]);
  expect(bea.app.orgs.duties.backupPair).toBeDefined();
});

test("an admin's code makes a member an admin in the account that they have, also when its answer gets lost", async () => {
  const { ada, members, page } = await acme();
  const [bea] = members as [Phone];
  const code = await page.joinCode("admin", "Bea");
  // Looks the code up anew on each try, as somebody does who types it again.
  const enter = async () => {
    const { joining } = bea.app.orgs;
    const found = await joining.lookup(code);
    return "error" in found ? found.error : joining.join(code, found.info);
  };
  // The relay carries the join out and only its answer is lost. So the second try meets a code
  // that is already used, and must still succeed, because it was used by this same account. For
  // Ada, below, the same code is spent.
  bea.relay.test.withholdReply(`/api/org/${bea.app.orgs.membership?.id}/join`, 502);
  expect(await enter()).toMatch(/^Could not reach the relay/);
  expect(await enter()).toBeUndefined();
  await bea.clock.settle();
  // Ada goes first, since it is the refresh of an admin with the backup key that hands it to one
  // who has just come in. In the other order Bea's device would look before the key is there.
  for (const { app } of [ada, bea]) await app.orgs.directory.refresh();
  await bea.app.orgs.directory.refresh();
  expect([namesIn(ada), bea.app.orgs.admin.isAdmin]).toEqual([["Admin admin", "Bea admin"], true]);
  expect(bea.app.orgs.duties.backupPair).toBeDefined();
  expect(await ada.app.orgs.joining.lookup(code)).toEqual({
    error: expect.stringContaining("has been used"),
  });
});

test("an admin who signs their own removal is out at once, and no other is asked for it", async () => {
  const { ada, members, page } = await acme();
  const [bea] = members as [Phone];
  // As a second work account, so that Bea is in the organisation twice: as the member from acme
  // and as the admin who joins now.
  await bea.app.accounts.switchToAccount("");
  await joinWith(bea, await page.joinCode("admin", "Bea"));
  await page.call("POST /api/portal/removals", { member: ada.app.orgs.myMark64 ?? "" });
  // Both admins have the request in their lists before Ada signs it, so that Bea's has to go away
  // again.
  for (const { app } of [ada, bea]) await app.orgs.directory.refresh();
  const [act] = ada.app.orgs.directory.acts;
  if (!act) throw new Error("the portal asks for nothing");
  expect(await ada.app.orgs.admin.answerAct(act, true)).toBeUndefined();
  await ada.clock.settle();
  // Her device has wiped the work account by itself, and her own account is untouched.
  expect(ada.program.accountSlots.entries).toMatchObject([{ slot: "" }]);
  await bea.app.orgs.directory.refresh();
  expect([bea.app.orgs.directory.acts, namesIn(bea)]).toEqual([[], ["Bea admin", "Bea member"]]);
});

/** Ends the phone as it is about to send this. */
function killAt(phone: Phone, call: string): Promise<void> {
  // Replaces the service's ask. Other requests pass through, with the service as `this`; at the
  // one whose path ends in `call`, earlier work may settle and then the phone dies. The request is
  // never sent and its promise never ends, so the code that waits for it can't go on.
  const { service } = phone.app.orgs;
  const { ask } = service;
  return new Promise((killed) => {
    service.ask = async (request: OrgRequest) => {
      if (!request.path.endsWith(call)) return ask.call(service, request);
      await phone.clock.settle();
      killed(phone.kill());
      return new Promise(() => {});
    };
  });
}

test("a member comes back with a restore code, although the admin was killed while making the backup key", async () => {
  const [ada, bea, cem] = await phones(3, { registered: true });
  await ada.app.accounts.startOrgAccount((slot) => ({ slot, mode: "create", name: "Acme", sector: "ngo" }));
  // The trap is set before the account is made, since the key is made along with it. quickStart
  // isn't awaited, as it hangs for good once the phone is dead.
  const killed = killAt(ada, "/backup_wraps");
  void ada.app.onboarding.quickStart();
  await killed;
  await ada.start();
  // After the start the device has to notice the unfinished key and complete it without being told
  // to. The codes and backups below all rest on that.
  await ada.app.until(() => ada.app.orgs.duties.backupPair !== undefined);
  const page = await portalOf(ada);
  for (const phone of [bea, cem]) await joinWith(phone, await page.joinCode());
  expect([bea, cem].map(({ app }) => app.orgs.backupReadiness)).toEqual(["ready", "ready"]);
  await ada.app.orgs.directory.refresh();

  const mark = bea.app.orgs.myMark64 ?? "";
  const person = ada.app.orgs.directory.personFor(mark);
  if (!person) throw new Error("Bea isn't listed");
  const made = await ada.app.orgs.admin.makeRestoreCode(person);
  if ("error" in made) throw new Error(made.error);
  const key = bea.app.orgs.archiveKey;
  // Cem can look Bea's code up, as a lookup doesn't say for whom it is, but joining with it is
  // refused. That refusal mustn't use the code up, because Bea still needs it.
  const { joining } = cem.app.orgs;
  const found = await joining.lookup(made.code);
  if ("error" in found) throw new Error(found.error);
  expect(await joining.join(made.code, found.info)).toMatch(/^That restore code was made for another/);

  // A phone of Bea's with none of her accounts on it. The code waits as pending until her words
  // have brought the account back, and is then redeemed with it.
  const fresh = await bea.beside();
  const words = bea.app.onboarding.recoveryPhrase.join(" ");
  await fresh.app.accounts.startOrgAccount((slot) => ({
    slot,
    mode: "join",
    code: made.code,
    info: found.info,
  }));
  expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  fresh.app.onboarding.completeOnboarding();
  await fresh.clock.settle();
  expect(fresh.app.orgs.membership).toMatchObject({ name: "Acme", role: "member", escrowed: true });
  // It has to be the very key from before, not just some key: with another one the device would
  // call itself ready and yet not open her older backups.
  expect([fresh.app.orgs.archiveKey, fresh.app.orgs.backupReadiness]).toEqual([key, "ready"]);
  expect(await joining.lookup(made.code)).toEqual({ error: "That code is not valid, or has been used." });
});

test("a restore code whose answer gets lost works with the next try", async () => {
  const { bea, made } = await withRestoreCode();
  // Takes the stored backup key away, which the device notices after the restart: it is still a
  // member, but asks for a restore code.
  await bea.app.secureStore.org("org_ak").remove();
  await bea.restart();
  expect(bea.app.orgs.backupReadiness).toBe("restore");

  const enter = async () => {
    const { joining } = bea.app.orgs;
    const found = await joining.lookup(made.code);
    return "error" in found ? found.error : joining.join(made.code, found.info);
  };
  // With no status given, no answer comes at all, so the try ends only when its time is up. It
  // therefore runs unawaited while the clock goes on; awaiting it first would hang.
  bea.relay.test.withholdReply(`/api/org/${bea.app.orgs.membership?.id}/join`);
  const trying = enter();
  await bea.clock.skip(minutes(1));
  expect(await trying).toMatch(/^Could not reach the relay/);
  // Nothing of the first try is left in memory, so the second has to work from what is stored and
  // what the relay knows.
  await bea.restart();
  expect(await enter()).toBeUndefined();
  await bea.clock.settle();
  expect(bea.app.orgs.backupReadiness).toBe("ready");
  expect(await enter()).toBe("That code is not valid, or has been used.");
});

test("the only admin's computer breaks, and the words bring back her role, the keys and her chats", async () => {
  const { ada, members } = await acme();
  const [bea] = members as [Phone];
  const { app } = ada;
  // A chat and a backup of it, made before the computer breaks, so that there is something to
  // bring back.
  await app.contacts.addContact("Bea", "", bea.app.relayAccountId);
  await say(ada, bea, "The figures");
  expect(await app.backups.run.backupNow()).toBe(true);
  const words = app.onboarding.recoveryPhrase.join(" ");
  await ada.stop();

  const fresh = await ada.beside();
  // Neither the cloud nor the service can be asked at first, and she types a new name meanwhile.
  for (const region of ["eu", "in"])
    fresh.relay.test.answer(`/cloud/${region}/v1/profile_get`, 503, {}, { times: 1 });
  // The first question for the directory fails once, as do those for the profile in both regions
  // above. So the device has the words but knows neither her role nor her old name yet.
  fresh.relay.test.answer(`/api/org/${app.orgs.membership?.id}/directory`, 503, {}, { times: 1 });
  expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  await fresh.clock.settle();
  const { backups, handles, orgs } = fresh.app;
  // She chooses a name while the old one can't be read. When the later try brings the old one, it
  // must not replace what she has typed.
  await handles.setHandle("Ada_Two");
  // Long enough for the questions that failed to be asked again.
  await fresh.clock.skip(hours(1) + minutes(2));
  expect([orgs.membership, handles.myHandle]).toMatchObject([{ name: "Acme", role: "admin" }, "Ada_Two"]);
  const [place] = backups.places.backupPlaces;
  const from = place && (await backups.places.destinationOf(place));
  const [kept] = from ? await backups.restore.backupsIn(from) : [];
  if (!from || !kept) throw new Error("there is no backup");
  expect(await backups.restore.restoreFrom(from, kept)).toBe(1);
  fresh.app.onboarding.completeOnboarding();
  // Letting a page in and making a restore code show that more than the role is back: the device
  // can sign as an admin and has the key to the backups.
  const page = await portalOf(fresh);
  expect(await page.joinCode()).toBeDefined();
  const person = orgs.directory.personFor(bea.app.orgs.myMark64 ?? "");
  expect(person && (await orgs.admin.makeRestoreCode(person))).toMatchObject({ code: expect.any(String) });
});

/** Moves to new words, and comes back with them on a new computer after the loss of this one. */
async function lostAfterNewWords(phone: Phone): Promise<Phone> {
  const pin = "246813";
  // The PIN is set first, as the move to new words asks for it.
  expect(await phone.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await phone.clock.jump(hours(73));
  await phone.app.devices.refreshDevices();
  const words = phone.app.newWords.newWordsForRotation();
  expect(await phone.app.newWords.requestRotation(words, pin)).toBeUndefined();
  // The new words don't hold at once. After this wait they have replaced the old ones, and only
  // then is the computer lost, so that the new words alone can bring the account back.
  await phone.clock.jump(hours(25));
  await phone.clock.skip(minutes(1));
  expect(phone.app.onboarding.recoveryPhrase).toEqual(words);
  await phone.stop();

  const fresh = await phone.beside();
  // Nobody is there to type the PIN on the new computer, so this answers when the restore asks for
  // it.
  fresh.app.accountPin.pinAsker = async () => ({ pin });
  expect(await fresh.app.recovery.restoreFromPhrase(words.join(" "))).toBeUndefined();
  fresh.app.onboarding.completeOnboarding();
  await fresh.clock.skip(minutes(1));
  return fresh;
}

test("the only admin has moved to new words, and they bring her back too once she says where she belongs", async () => {
  const { ada } = await acme(0);
  const fresh = await lostAfterNewWords(ada);
  const { joining } = fresh.app.orgs;
  // The words alone tell the name of the organisation, but don't make this device a member. That
  // takes comeBack, which stands for her saying that she belongs there.
  expect([fresh.app.orgs.name, fresh.app.orgs.membership]).toEqual(["Acme", undefined]);
  expect(await joining.comeBack()).toBeUndefined();
  await fresh.clock.settle();
  expect(fresh.app.orgs.membership).toMatchObject({ name: "Acme", role: "admin" });
  expect(fresh.app.orgs.backupReadiness).toBe("ready");
});

test("a restore code brings a member back also after a move to new words", async () => {
  const { bea, made } = await withRestoreCode();
  // Taken before the move, to compare with what the code brings back at the end.
  const key = bea.app.orgs.archiveKey;
  const { orgs } = (await lostAfterNewWords(bea)).app;
  const found = await orgs.joining.lookup(made.code);
  if ("error" in found) throw new Error(found.error);
  expect(await orgs.joining.join(made.code, found.info)).toBeUndefined();
  expect([orgs.membership?.name, orgs.archiveKey]).toEqual(["Acme", key]);
});

test("a member's new computer is a member too once the old one is gone, with its backups, the rules and a removal", async () => {
  const { ada, members } = await acme();
  const [bea] = members as [Phone];
  // Both are linked to Bea's account, and neither has joined by a code: what they know of the
  // organisation comes from her devices.
  const laptop = await bea.another();
  const tablet = await bea.another();
  await bea.clock.jump(4 * day);
  const key = bea.app.orgs.archiveKey;
  // The tablet is off while the phone is taken out and while the rules change, so it has to catch
  // up on both when it starts.
  await tablet.stop();
  // The phone was the device that joined. Without it the laptop has to be a member in its own
  // right, or the new rules would never reach it.
  expect(await laptop.app.devices.revokeDevice(bea.app.devices.deviceId ?? "")).toBeUndefined();
  await bea.stop();

  await laptop.clock.jump(7 * day);
  const page = await portalOf(ada);
  await signRules(ada, page, { disappear_s: 3600, backup: "velmura_cloud" });
  await tablet.start();
  await laptop.clock.skip(hours(1) + minutes(1));
  for (const { app } of [laptop, tablet])
    expect([app.orgs.disappearRule, app.orgs.backupReadiness, app.orgs.archiveKey]).toEqual([
      3600,
      "ready",
      key,
    ]);
  expect(await laptop.app.backups.run.backupNow()).toBe(true);
  // Names the member by the laptop's mark, and both devices must go: a removal is for the person
  // and not for one device.
  await removeFrom(ada, page, laptop);
  for (const { app } of [laptop, tablet]) {
    expect(await app.orgs.directory.refresh()).toMatch(/^This account was removed/);
    expect(app.orgs.membership?.state).toBe("offboarded");
  }
});

test("two devices of a member that begin to make backups at the same moment agree on their key", async () => {
  const [ada, bea] = await phones(2, { registered: true });
  await startWork(ada, { mode: "create", name: "Acme", sector: "ngo" });
  const page = await portalOf(ada);
  // Without backups at first, so that no key is made on joining and both devices still have none
  // when the rule changes.
  await signRules(ada, page, { backup: "none" });
  await joinWith(bea, await page.joinCode());
  const laptop = await bea.another();
  await signRules(ada, page, { backup: "velmura_cloud" });
  // Both hear of the new rule at the same time and could each make a key of their own. Then
  // neither could read what the other had saved, so one key has to win on both.
  await Promise.all([bea, laptop].map(({ app }) => app.orgs.directory.refresh()));
  await bea.clock.skip(minutes(1));
  expect(laptop.app.orgs.archiveKey).toBe(bea.app.orgs.archiveKey);
  expect([bea, laptop].map(({ app }) => app.orgs.backupReadiness)).toEqual(["ready", "ready"]);
});

test("a work account that came back by its words takes the restore code itself, and isn't there twice", async () => {
  const { bea, made } = await withRestoreCode();
  const words = bea.app.onboarding.recoveryPhrase.join(" ");
  const name = bea.app.handles.myHandle;
  await bea.stop();

  const fresh = await bea.beside();
  expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  fresh.app.onboarding.completeOnboarding();
  await fresh.clock.settle();
  // The words bring back the account, its name and its membership, but not the key to the backups.
  expect([fresh.app.handles.myHandle, fresh.app.orgs.backupReadiness]).toEqual([name, "restore"]);
  const found = await fresh.app.orgs.joining.lookup(made.code);
  if ("error" in found) throw new Error(found.error);
  const { code } = made;
  // Sets up what looks like another work account, and then gives the words of the one already
  // here. The code has to reach that one, and the slot begun for it must not stay: one entry is
  // left.
  await fresh.app.accounts.startOrgAccount((slot) => ({ slot, mode: "join", code, info: found.info }));
  expect(await fresh.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  expect(fresh.app.snacks.shown?.message).toMatch(/already, so it was opened/);
  await fresh.clock.settle();
  expect(fresh.app.orgs.backupReadiness).toBe("ready");
  expect(fresh.program.accountSlots.entries).toMatchObject([{ slot: "", orgName: "Acme" }]);
});

test("a new work account whose organisation didn't answer joins it after a minute, and is no private one meanwhile", async () => {
  const [ada, bea] = await phones(2, { registered: true });
  await startWork(ada, { mode: "create", name: "Acme", sector: "ngo" });
  const page = await portalOf(ada);
  // The account itself is registered, but the answer to its join is lost. It stays a work account
  // that isn't in yet.
  bea.relay.test.withholdReply(`/api/org/${ada.app.orgs.membership?.id}/join`, 502);
  await joinWith(bea, await page.joinCode());
  const { orgs } = bea.app;
  // In between there is no membership, but isWorkAccount already holds, so that it isn't taken for
  // a private account in that minute.
  expect([orgs.membership, orgs.isWorkAccount, orgs.joining.beginsFor]).toEqual([undefined, true, "Acme"]);
  await bea.clock.skip(minutes(1));
  expect([orgs.membership?.role, orgs.joining.beginsFor]).toEqual(["member", undefined]);
});

test("whoever joins with a wrong date is in once it is right, and new rules hold within the hour", async () => {
  const [ada, bea] = await phones(2, { registered: true });
  await startWork(ada, { mode: "create", name: "Acme", sector: "ngo" });
  const page = await portalOf(ada);
  const { id } = ada.app.orgs.membership ?? {};
  // The relay finds the date wrong once. That is told as finishError and the join isn't given up.
  bea.relay.test.answer(`/api/org/${id}/join`, 400, { error: "stale" }, { times: 1 });
  await joinWith(bea, await page.joinCode());
  expect([bea.app.orgs.name, bea.app.orgs.joining.finishError]).toEqual([
    undefined,
    expect.stringMatching(/date is off/),
  ]);
  // A connection that is lost and comes back, and a minute more, have to be enough: nobody types
  // the code again.
  bea.wire.cut();
  await bea.clock.skip(seconds(10));
  bea.wire.mend();
  await bea.clock.skip(minutes(1));
  expect([bea.app.orgs.name, bea.app.orgs.joining.finishError]).toEqual(["Acme", undefined]);

  await signRules(ada, page, { disappear_s: 3600 });
  // No refresh is asked for here, so the device has to look by itself within the hour.
  await bea.clock.skip(hours(1) + seconds(30));
  expect(bea.app.orgs.disappearRule).toBe(3600);
});

test("new rules hold within the hour also on a computer whose clock was hours ahead when it started", async () => {
  const { ada, members, page } = await acme();
  const [bea] = members as [Phone];
  // The device notes its last look with a date ten hours ahead. If the next were due an hour after
  // that date, it would come only after eleven hours, and the new rule would be missed in this
  // one.
  bea.clockLead = hours(10);
  expect(await bea.app.orgs.directory.refresh()).toBeUndefined();
  bea.clockLead = 0;
  await signRules(ada, page, { disappear_s: 3600 });
  await bea.clock.skip(hours(1) + seconds(30));
  expect(bea.app.orgs.disappearRule).toBe(3600);
});

test("a service that names a key of its own gets no admin to sign for it", async () => {
  const { ada } = await acme(0);
  const { directory, duties, service } = ada.app.orgs;
  const known = duties.backupPub;
  const box = ada.app.orgs.boxOf(ada.app.orgs.membership?.id ?? "");
  if (!known || !box) throw new Error("Ada has no keys");
  // A complete pair that the service has made itself: its public half is put into the directory,
  // and its seed is sealed to Ada's own box, so that it opens there without an error. Only the
  // comparison with the key she knew can tell it apart.
  const seed = randomBytes(32);
  const theirs = b64u(orgSeal.backupPair(seed).pub);
  const { ask } = service;
  const asked: string[] = [];
  service.ask = async (request: OrgRequest) => {
    // Notes the last part of every path, to show afterwards what the device has asked for.
    asked.push(request.path.split("/").at(-1) ?? "");
    const answer = await ask.call(service, request);
    if (!request.path.endsWith("/directory")) return answer;
    const org = { ...new JsonObject(answer.org).fields, backup_pub: theirs };
    const bwrap = orgSeal.sealX(seed, box.pub, orgLabels.backupKey);
    return { ...answer, org, me: { ...new JsonObject(answer.me).fields, bwrap } };
  };
  expect(await directory.refresh()).toBeUndefined();
  // The refresh works, but nothing is asked after the directory: no signature and no key for
  // others goes out. The device also takes on none of the offered key.
  expect([asked, duties.backupPub]).toEqual([["directory"], undefined]);
});

test("when the only one who had the backup key is taken out, the next admin makes another for everybody", async () => {
  const [ada, bea, cem] = await phones(3, { registered: true });
  await startWork(ada, { mode: "create", name: "Acme", sector: "ngo" });
  const page = await portalOf(ada);
  await joinWith(bea, await page.joinCode());
  await joinWith(cem, await page.joinCode("admin"));
  // Cem is the admin who should have got the backup key from Ada. In its place something is stored
  // for him that can't be opened.
  const mark = cem.app.orgs.myMark64 ?? "";
  const { service } = ada.app.orgs;
  const by = service.signerFor(ada.app.orgs.membership?.id ?? "");
  // What she hands over is no key.
  if (by) await service.ask(orgRequests.keyWraps(by, new Map([[mark, "AAAA"]])));

  const theirs = await portalOf(cem);
  await theirs.call("POST /api/portal/removals", { member: ada.app.orgs.myMark64 ?? "" });
  const { admin, directory, duties } = cem.app.orgs;
  await directory.refresh();
  // So Cem has no key pair, while Ada is still there to have one. Only her removal makes it right
  // to make another.
  expect(duties.backupPair).toBeUndefined();
  const [act] = directory.acts;
  if (!act) throw new Error("the portal asks for nothing");
  expect(await admin.answerAct(act, true)).toBeUndefined();
  await cem.clock.settle();
  // Bea's device has to hear of the new key too, as the restore code below is for her. Cem
  // refreshes once more after her, and then makes it.
  for (const { app } of [bea, cem]) await app.orgs.directory.refresh();
  await directory.refresh();
  const person = directory.personFor(bea.app.orgs.myMark64 ?? "");
  expect(person && (await admin.makeRestoreCode(person))).toMatchObject({ code: expect.any(String) });
});

test("an answer that comes while another is under way, or after what was asked is done, changes nothing", async () => {
  const { ada, page, members } = await acme();
  const [bea] = members as [Phone];
  const { admin, directory } = ada.app.orgs;
  const answered = "That request was already answered.";
  const asked = async () => {
    await directory.refresh();
    const [act] = directory.acts;
    if (!act) throw new Error("the portal asks for nothing");
    return act;
  };
  await page.propose({ disappear_s: 86_400 });
  const rules = await asked();
  // The relay turns down this one call, so the yes comes back with an error. It still counts as
  // the answer, and a no that follows can't overturn it.
  ada.relay.test.answer(`/api/org/${ada.app.orgs.membership?.id}/acts/${rules.id}`, 503, {}, { times: 1 });
  expect(await admin.answerAct(rules, true)).toBeDefined();
  expect(await admin.answerAct(rules, false)).toBe(answered);

  await page.call("POST /api/portal/removals", { member: bea.app.orgs.myMark64 ?? "" });
  const removal = await asked();
  // Both start in the same turn, before either has been sent. The first is the no, so it is the
  // one that holds, and Bea stays in the list.
  expect(await Promise.all([admin.answerAct(removal, false), admin.answerAct(removal, true)])).toEqual([
    undefined,
    answered,
  ]);
  await directory.refresh();
  expect(namesIn(ada)).toEqual(["Admin admin", "Bea member"]);
});

test("an answer to the portal that the relay has taken doesn't read as one that failed", async () => {
  const { ada, page, members } = await acme();
  const [bea] = members as [Phone];
  const { admin, directory } = ada.app.orgs;
  // The no comes first because the yes takes Bea out, after which there would be nobody to ask
  // about. The list has 2 people after the no and 1 after the yes.
  for (const yes of [false, true]) {
    await page.call("POST /api/portal/removals", { member: bea.app.orgs.myMark64 ?? "" });
    await directory.refresh();
    const [act] = directory.acts;
    if (!act) throw new Error("the portal asks for nothing");
    // The relay takes the answer, but its reply is lost. An error here would make the admin answer
    // again what is already done.
    ada.relay.test.withholdReply(`/api/org/${ada.app.orgs.membership?.id}/acts/${act.id}`, 502);
    expect(await admin.answerAct(act, yes)).toBeUndefined();
    expect([directory.acts, namesIn(ada).length]).toEqual([[], yes ? 1 : 2]);
  }
});

test("a removal that one admin has declined isn't carried out by another, whose list is from before", async () => {
  const [ada, bea, cem] = await phones(3, { registered: true });
  await startWork(ada, { mode: "create", name: "Acme", sector: "ngo" });
  const page = await portalOf(ada);
  await joinWith(bea, await page.joinCode());
  await joinWith(cem, await page.joinCode("admin", "Cem"));
  await page.call("POST /api/portal/removals", { member: bea.app.orgs.myMark64 ?? "" });
  // Both have the request now, and Cem doesn't refresh again before he answers it.
  for (const { app } of [ada, cem]) await app.orgs.directory.refresh();
  const { admin, directory } = cem.app.orgs;
  const [act] = directory.acts;
  if (!act) throw new Error("the portal asks for nothing");
  expect(await ada.app.orgs.admin.answerAct(act, false)).toBeUndefined();
  // The yes of the second admin comes too late, and Bea must still be listed at the end.
  expect(await admin.answerAct(act, true)).toBe("That request was already answered.");
  await cem.clock.settle();
  expect([directory.acts, namesIn(cem)]).toEqual([[], ["Admin admin", "Bea member", "Cem admin"]]);
});

test("nobody's own account becomes a work account, and a wipe takes along what it was to join", async () => {
  const { members, page } = await acme();
  const [bea] = members as [Phone];
  // From here on the words are those of Bea's own private account, not of the work account.
  await bea.app.accounts.switchToAccount("");
  const words = bea.app.onboarding.recoveryPhrase.join(" ");
  const code = await page.joinCode();
  const found = await bea.app.orgs.joining.lookup(code);
  if ("error" in found) throw new Error(found.error);
  const start = () =>
    bea.app.accounts.startOrgAccount((slot) => ({ slot, mode: "join", code, info: found.info }));
  await start();
  // The words lead to an account that is already on this phone as her own. It is opened, but the
  // organisation waiting for a work account doesn't get it.
  expect(await bea.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  bea.app.onboarding.completeOnboarding();
  await bea.clock.settle();
  const { isWorkAccount, joining } = bea.app.orgs;
  expect([isWorkAccount, joining.finishError]).toEqual([false, expect.stringMatching(/^This is your own/)]);
  // The reason has to outlast a restart, as she may not have seen it yet.
  await bea.restart();
  expect(bea.app.orgs.joining.finishError).toMatch(/^This is your own/);

  await start();
  await bea.app.accounts.deleteIdentity();
  // What was to be joined goes with the wiped account. Otherwise the next account set up on this
  // phone would join the organisation.
  expect(await bea.program.accountSlots.orgPending()).toBeUndefined();

  // On a computer that doesn't have it yet.
  const desk = await bea.beside();
  const join = (slot: string) => ({ slot, mode: "join", code, info: found.info });
  await desk.app.accounts.startOrgAccount(join);
  expect(await desk.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  desk.app.onboarding.completeOnboarding();
  await desk.clock.settle();
  expect(desk.app.orgs.isWorkAccount).toBe(false);
  expect(desk.app.orgs.joining.finishError).toMatch(/^This is your own/);

  // Whoever only tried to come back, and begins anew, is let in.
  const laptop = await bea.beside();
  await laptop.app.accounts.startOrgAccount(join);
  laptop.relay.test.answer("/api/login/challenge", 422, { error: "no" }, { times: 1 });
  // The login fails once, and the caller says that the account can't be a new one, so nothing is
  // restored. What she registers afterwards is a new account and not her own, and it may join.
  const how = { mayBeNew: async () => false };
  expect(await laptop.app.recovery.restoreFromPhrase(words, how)).toMatch(/^Nothing was restored/);
  await laptop.register();
  expect(laptop.app.orgs.isWorkAccount).toBe(true);
});

test("an organisation knows its members also after they have moved to other words, and on a device that never joined", async () => {
  const { ada, bea, made } = await withRestoreCode();
  const { app } = await bea.another();
  const { directory, joining } = app.orgs;
  const found = await joining.lookup(made.code);
  if (!app.identity || "error" in found) throw new Error("the code leads nowhere");
  // The device keeps the old identity as a former one before both get a new one. The organisation
  // knows its members by the old, and has to find them through that.
  await app.formerKeys.leave(app.identity, 1);
  for (const one of [ada.app, app]) one.identity = VelmuraIdentity.generate();

  expect(await joining.join(made.code, found.info)).toBeUndefined();
  for (const one of [ada.app.orgs.directory, directory]) expect(await one.refresh()).toBeUndefined();
  // Still two people: the new identities haven't been added as further members.
  expect(namesIn(ada)).toEqual(["Admin admin", "Bea member"]);
});

test("whoever is removed loses the work account alone, also when that was cut off", async () => {
  const { ada, page, members } = await acme(2);
  const [bea, cem] = members as [Phone, Phone];
  for (const phone of [bea, cem]) {
    await removeFrom(ada, page, phone);
  }
  const own = bea.program.accountSlots.entries[0];
  // Hearing of the removal is all it takes; nobody confirms the wipe on the removed device.
  await bea.app.orgs.directory.refresh();
  await bea.clock.settle();
  expect(bea.program.accountSlots.entries).toEqual([own]);
  expect(bea.program.accountSlots.showChooser).toBe(true);
  expect(bea.app.snacks.shown?.message).toEqual(["This work account was removed from {0}.", "Acme"]);

  // The relay has heard that they leave, and the device dies before the wipe.
  const { accounts } = cem.app;
  await new Promise<void>((killed) => {
    // Takes the place of the wipe: the phone dies exactly there, and the promise never ends. That
    // is why the refresh isn't awaited.
    accounts.deleteIdentity = () => {
      killed(cem.kill());
      return new Promise(() => {});
    };
    void cem.app.orgs.directory.refresh();
  });
  await cem.start();
  // After the start the device has to finish what it had begun, though the relay already counts it
  // as gone.
  await cem.clock.skip(minutes(1));
  expect(cem.program.accountSlots.entries).toMatchObject([{ slot: "" }]);
});

test("whoever is removed leaves their groups, and somebody else can run those", async () => {
  const { ada, page, members } = await acme(2);
  const [bea, cem] = members as [Phone, Phone];
  // Bea has made the group and runs it. Unless she hands it over as she goes, nobody could change
  // it any more.
  const gid = await makeGroup(bea, [cem, ada], "Ward");
  await removeFrom(ada, page, bea);
  await bea.app.orgs.directory.refresh();
  expect(bea.program.accountSlots.entries).toMatchObject([{ slot: "" }]);
  await cem.clock.settle();
  const cemsId = cem.app.relayAccountId;
  for (const phone of [ada, cem]) {
    const { admins, members: left } = groupChat(phone, gid).group;
    // Both phones have to agree on the same admin, or each would refuse what the other changes.
    expect([admins, left]).toEqual([[cemsId], [cemsId, ada.app.relayAccountId]]);
  }
});

test("an archive has each text of a week in which they disappear after a day, up to the member's removal", async () => {
  const { ada, page, members } = await acme();
  const [bea] = members as [Phone];
  const { dirKey, id = "" } = ada.app.orgs.membership ?? {};
  const storage = await bucket();
  const target = JSON.stringify({ endpoint: storage.url, bucket: "backups", ...bucketKey });
  // Where the backups go, with the key to the storage, sealed with the directory key so that
  // members can read it.
  const bt = dirKey && orgSeal.seal(dirKey, id, "backup", target);
  await signRules(ada, page, { backup: "own", bt, archive: true, disappear_s: 86_400 });
  await bea.app.orgs.directory.refresh();
  await bea.app.contacts.addContact("Ada", "", ada.app.relayAccountId);
  for (let days = 0; days < 6; days++) {
    await say(bea, ada, `Day ${days}`);
    // Three times eight hours make a day, and after each the device runs for half a minute. Texts
    // disappear after 86,400 seconds, so the early ones are gone from the chats long before the
    // end and must have reached the archive by then.
    for (let looks = 0; looks < 3; looks++) {
      await bea.clock.jump(hours(8));
      await bea.clock.skip(seconds(30));
    }
  }
  // Sent just before the removal, so that it gets into the archive only if the device saves once
  // more on its way out.
  await say(bea, ada, "The last word");
  await removeFrom(ada, await portalOf(ada), bea);
  await bea.app.orgs.directory.refresh();
  expect(bea.program.accountSlots.entries).toMatchObject([{ slot: "" }]);
  await ada.app.orgs.directory.refresh();
  const [left] = ada.app.orgs.directory.leftPeople;
  const { archive, error } = (left && (await ada.app.orgs.archives.openArchive(left))) ?? {};
  const texts = (await archive?.messages(ada.app.relayAccountId ?? ""))?.map(({ text }) => text);
  // The error is given as the message, so that a failure tells why the archive didn't open.
  expect(texts, error).toEqual([...Array.from({ length: 6 }, (_, days) => `Day ${days}`), "The last word"]);
});

test("a full disk doesn't keep a work account for somebody who was removed", async () => {
  const { ada, page, members } = await acme();
  const [bea] = members as [Phone];
  await removeFrom(ada, page, bea);
  const { files } = bea.platform;
  const { remove } = files;
  const history = historyNames(bea.app.slot).main;
  // The disk has room again only after the main history is deleted. So the wipe must get that far
  // without writing anything, or it would stop on a full disk and keep the account.
  files.remove = async (path) => {
    await remove.call(files, path);
    if (path.endsWith(history)) await bea.disk.free();
  };
  await bea.disk.fill();
  expect(await bea.app.orgs.directory.refresh()).toMatch(/^This account was removed/);
  expect(bea.program.accountSlots.entries).toMatchObject([{ slot: "" }]);
});

test("a device that is out of touch for longer than its lease wipes the work account, and a connected one never", async () => {
  const { ada, members } = await acme();
  const [bea] = members as [Phone];
  const slots = () => bea.program.accountSlots.entries.map(({ slot }) => slot);
  const work = bea.app.slot;
  // Fifteen days are more than the lease of 14, but the device is online and hears from its
  // organisation meanwhile, which starts the lease anew.
  for (let days = 0; days < 15; days++) await bea.clock.jump(day);
  expect(slots()).toEqual(["", work]);
  // The last time it heard from the organisation. The lease counts from here and not from when the
  // wire was cut.
  const { seen } = bea.app.orgs.membership ?? { seen: 0 };
  bea.wire.cut();
  await bea.clock.skip(hours(1));
  // An hour without a connection is no reason for a warning yet; after a day there is a date.
  expect(bea.app.orgs.ending.dueAt).toBeUndefined();
  await bea.clock.jump(day);
  await bea.clock.skip(minutes(1));
  expect(bea.app.orgs.ending.dueAt).toBe(seen + 14 * day);
  // Exactly to the end of the lease. Even then the account isn't wiped at once: the device must
  // first have been running for another hour without reaching anybody.
  await bea.clock.jump(seen + 14 * day - bea.clock.now());
  expect(await bea.app.orgs.ending.leaseCheck()).toBe(false);
  await bea.clock.skip(hours(1) + seconds(20));
  expect(slots()).toEqual([""]);

  // Ada's date is wrong, as after a long time without a battery. She is wiped by no mistake of that kind.
  const { id } = ada.app.orgs.membership ?? {};
  // This answer stays for good. The service is there but finds the date wrong, which is neither
  // news from it nor silence, and so 16 days of it wipe nothing.
  ada.relay.test.answer(`/api/org/${id}/directory`, 400, { error: "stale" });
  for (let days = 0; days < 16; days++) await ada.clock.jump(day);
  expect(await ada.app.orgs.directory.refresh()).toMatch(/date is off/);
  expect(ada.app.orgs.isWorkAccount).toBe(true);
});

test("a work account that is opened every few weeks outlives its lease on a train, as the computer was online meanwhile", async () => {
  const { members } = await acme();
  const [bea] = members as [Phone];
  const work = bea.app.slot;
  const onTrain = async () => {
    // Cut before the switch, so that the work account can't ask for anything once it is open.
    bea.wire.cut();
    await bea.app.accounts.switchToAccount(work);
    await bea.clock.skip(hours(1) + minutes(1));
    return bea.program.accountSlots.entries.map(({ slot }) => slot);
  };
  const atHome = async (jumps: number) => {
    bea.wire.mend();
    await bea.app.accounts.switchToAccount("");
    // Each jump is 21 days, longer than the lease. The work account is closed all the while, and
    // the user's own account is the one online.
    for (let jump = 0; jump < jumps; jump++) await bea.clock.jump(21 * day);
  };
  await atHome(1);
  expect(await onTrain()).toEqual(["", work]);
  // The lease has been given most of its length again, though the work account itself has heard
  // nothing.
  expect(bea.app.orgs.ending.dueAt).toBeGreaterThan(bea.clock.now() + 12 * day);
  // Whoever was removed could otherwise read on for ever like this.
  await atHome(4);
  // Four jumps are 84 days, and so much time online on the other account no longer helps.
  expect(await onTrain()).toEqual([""]);
});

test("a work account stays at the relay of its organisation, and goes along where that goes", async () => {
  const { members } = await acme(1, { build: { isRelayHere: false } });
  // Replaced in each round, as the phone is started anew with the other wire.
  let [bea] = members as [Phone];
  const account = bea.app.relayAccountId;
  for (const withFolder of [false, true]) {
    const elsewhere = await wireToAnotherRelay(bea, { withFolder });
    await bea.stop();
    bea = await startedWith(elsewhere, bea, withFolder ? 2 : 1);
    const { connection, orgs } = bea.app;
    const problem = await connection.goAlong();
    await bea.clock.skip(minutes(1));
    // 17 characters are just the words "Your organisation". The refusal has to begin with them,
    // and the rest of its text doesn't matter here. Without the folder the account stays where it
    // is; with it, it moves along.
    expect([problem?.slice(0, 17), connection.relayUrl === (await elsewhere.url())]).toEqual(
      withFolder ? [undefined, true] : ["Your organisation", false],
    );
    expect([connection.channelJoined, bea.app.relayAccountId]).toEqual([true, account]);
    expect(await orgs.directory.refresh()).toBeUndefined();
  }
});

test("a device that is back after its lease loses no work account to one answer that gets lost", async () => {
  const { ada } = await acme(0);
  const slots = () => ada.program.accountSlots.entries.map(({ slot }) => slot);
  const work = ada.app.slot;
  const directory = `/api/org/${ada.app.orgs.membership?.id}/directory`;
  await ada.app.orgs.directory.refresh();
  await ada.clock.settle();
  // The first question after the long break fails and the next one works. One lost answer must not
  // be taken as the organisation's silence.
  ada.relay.test.answer(directory, 503, {}, { times: 1 });
  await ada.clock.jump(15 * day);
  await ada.clock.skip(seconds(20));
  // closeTo with -5 allows a difference of less than 50,000, so `seen` has to be from just now and
  // not from before the jump.
  expect([slots(), ada.app.orgs.membership?.seen]).toEqual([["", work], expect.closeTo(ada.clock.now(), -5)]);

  // Thousands of people are a long answer on a slow line.
  const release = ada.relay.test.holdRequests(directory);
  const refreshed = ada.app.orgs.directory.refresh();
  await ada.clock.skip(seconds(25));
  release();
  expect(await refreshed).toBeUndefined();

  // Whoever keeps it from asking doesn't keep the account.
  ada.relay.test.answer(directory, 503);
  await ada.clock.jump(15 * day);
  await ada.clock.skip(hours(2));
  expect(slots()).toEqual([""]);
});

test("a work account outlives its lease where the network comes minutes after the computer was opened", async () => {
  const { ada } = await acme(0);
  const slots = () => ada.program.accountSlots.entries.map(({ slot }) => slot);
  const all = slots();
  await ada.stop();
  await ada.clock.jump(15 * day);
  ada.wire.cut();
  await ada.start();
  // The lease ran out while the computer was off. These 25 minutes and the 25 below make 50, less
  // than the hour it gets to reach somebody. The 14 hours in between, when it was closed, mustn't
  // be counted as time spent trying.
  await ada.clock.skip(minutes(25));
  expect(slots()).toEqual(all);
  // Closed for the night, and opened elsewhere.
  await ada.clock.jump(hours(14));
  await ada.clock.skip(minutes(25));
  expect(slots()).toEqual(all);
  ada.wire.mend();
  await ada.clock.skip(hours(2));
  expect([slots(), ada.app.orgs.isWorkAccount]).toEqual([all, true]);
});

test("a work account outlives its lease behind the lock, and is heard of before it is judged", async () => {
  const { members } = await acme();
  const [bea] = members as [Phone];
  const slots = () => bea.program.accountSlots.entries.map(({ slot }) => slot);
  const work = bea.app.slot;
  await armLock(bea);
  await bea.app.appLock.lockNow();
  // Behind the lock the account can't hear from its organisation. So the time there, even more
  // than an hour with a restart, must not lead to a wipe.
  await bea.clock.jump(15 * day);
  await bea.clock.skip(hours(1) + seconds(20));
  await bea.restart();
  await bea.clock.skip(hours(1) + seconds(20));
  expect([bea.app.appLock.locked, slots()]).toEqual([true, ["", work]]);
  await bea.app.appLock.unlock();
  // Twenty seconds after the unlocking it has asked and heard, which comes before any judgement on
  // the lease.
  await bea.clock.skip(seconds(20));
  expect([slots(), bea.app.orgs.membership?.seen]).toEqual([["", work], expect.closeTo(bea.clock.now(), -5)]);

  // The same once more without a connection: unlocked and unable to reach anybody for an hour, the
  // account is wiped.
  bea.wire.cut();
  await bea.app.appLock.lockNow();
  await bea.clock.jump(15 * day);
  await bea.app.appLock.unlock();
  await bea.clock.skip(hours(1) + seconds(20));
  expect(slots()).toEqual([""]);
});

test.each(["is still there", "was removed", "takes somebody’s place there"])(
  "a stolen device that %s gets no other into an organisation that it has made up",
  async (how) => {
    const { ada, page } = await acme(0);
    const own = await ada.beside();
    await own.register();
    // A third person, who really joins Ada's organisation. Their place there is what the last of
    // the three cases takes.
    const early = await own.beside();
    await early.register();
    await joinWith(early, await page.joinCode());
    await own.clock.jump(8 * day);
    const stolen = await own.another();
    // With the account's words, it joins the organisation of somebody who is in league with it.
    const code = await (await portalOf(ada)).joinCode();
    const found = await stolen.app.orgs.joining.lookup(code);
    if ("error" in found) throw new Error(found.error);
    expect(await stolen.app.orgs.joining.join(code, found.info)).toBeUndefined();
    await own.clock.skip(minutes(1));
    // The account's other device learns the name, but gets neither membership nor key from what
    // the stolen one did.
    expect([own.app.orgs.name, own.app.orgs.membership, own.app.orgs.archiveKey]).toEqual([
      "Acme",
      undefined,
      undefined,
    ]);
    if (how === "was removed")
      expect(await own.app.devices.revokeDevice(stolen.app.devices.deviceId ?? "")).toBeUndefined();
    // The keys by which the organisation knows `early`. In the last case the stolen device keeps
    // them as its own, so that its membership looks older than it is.
    const place = early.app.orgs.pairsFor(found.info.id);
    if (how.startsWith("takes") && place) await stolen.app.orgs.keepPairs(place);
    stolen.app.orgs.orgChanged();
    await stolen.clock.settle();

    // A device linked only now has never seen the account without the organisation, and must still
    // not be drawn in.
    const fresh = await own.another();
    await fresh.clock.skip(minutes(2));
    expect([fresh.app.orgs.name, fresh.app.orgs.membership]).toEqual(["Acme", undefined]);
    // It may also be theirs, and then they say so.
    expect(await fresh.app.orgs.joining.comeBack()).toBeUndefined();
    expect(fresh.app.orgs.membership).toMatchObject({ name: "Acme" });
  },
);

test("an organisation that a removed device has made up can be ended, and one that the account has joined can't", async () => {
  const [a] = await phones(1, { registered: true });
  const laptop = await linkedTo(a);
  const rules = { backup: "none", disappear_s: 1 };
  // It has no words, and so nothing that others would join by.
  const admission = b64u(randomBytes(200));
  // Written straight into the account's shared book from the laptop, without any organisation
  // behind it. The timer of 1 second shows whether the rules are followed.
  await laptop.app.book.decided("work", "", { name: "Trap", rules, peers: [], admission });
  await a.clock.settle();
  expect(await a.app.devices.revokeDevice(laptop.app.devices.deviceId ?? "")).toBeUndefined();
  const seen = ({ app: { orgs } }: Phone) => [orgs.name, orgs.capTimer(0), orgs.backupMode];
  // Taking the laptop out doesn't undo what it wrote: the rules still hold on the phone until
  // disown ends them, also across a restart.
  expect(seen(a)).toEqual(["Trap", 1, "none"]);
  await a.app.orgs.disown();
  await a.restart();
  expect(seen(a)).toEqual([undefined, 0, undefined]);

  const tablet = await linkedTo(a);
  await putUnderRules(a, { disappear_s: 60 });
  expect(tablet.app.orgs.capTimer(0)).toBe(60);
  // An organisation that the account has really joined can't be shaken off like that: both devices
  // keep the limit of 60.
  await tablet.app.orgs.disown();
  await a.clock.settle();
  expect([a, tablet].map(({ app }) => app.orgs.capTimer(0))).toEqual([60, 60]);
});
