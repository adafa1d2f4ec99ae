/*
 * Runs a relay with a clock that the tests move, and lets several OrgMember devices and admin
 * pages talk to it as real clients would. Most tests start from acme, add people by codes from the
 * page, and then check both the answers and what the directory shows afterwards. Order matters
 * within a test: codes get used up, people leave and the clock only moves on, so a step relies on
 * those before it. Refusals are compared by their error code, which tells apart cases that share a
 * status.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { orgSeal } from "#crypto/organisations/organisation-seal.ts";
import { orgStatements as text } from "#crypto/organisations/organisation-statements.ts";
import { b64u, toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes, x25519Pair } from "#crypto/primitives/primitives.ts";
import { hours, minutes } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { OrgMember, PortalVisit } from "#test/org-member.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { relayAlone, startRelay } from "#test/relay.ts";
import { orgStaff } from "./staff.ts";

/** An organisation with an admin, a member, and a page that the admin has let in. */
async function acme() {
  // Members take their time from the relay's clock, not the system's, so the day that they sign
  // stays in step when a test jumps ahead.
  const { clock, relay } = await relayAlone();
  const somebody = () => new OrgMember(relay.url, () => clock.now());
  const ada = somebody();
  const bea = somebody();
  expect((await ada.create()).status).toBe(201);
  const page = await ada.portal();
  await clock.jump(minutes(1));
  expect(await bea.join(await page.joinCode())).toMatchObject({ status: 200, body: { role: "member" } });
  return { ada, bea, page, clock, relay, somebody };
}

/**
 * Matches a reply by its error code alone and leaves its status and other fields open.
 */
const refused = (error: string) => expect.objectContaining({ body: expect.objectContaining({ error }) });

test("members see who is there, and admins also keys, requests and who left", async () => {
  const { ada, bea, page } = await acme();
  const escrow = orgSeal.sealX(randomBytes(32), x25519Pair().pub, "velmura-org-escrow-v1");
  const bytes = Buffer.from(escrow, "base64url");
  // The same escrow sent twice is refused the second time, so even an identical repeat doesn't
  // count as a success here.
  const keep = () => bea.inOrg("escrow", text.escrowMessage(bea.caller, bytes), { escrow });
  expect((await keep()).status).toBe(200);
  expect(await keep()).toEqual(refused("exists"));
  // The page only asks for the removal. Bea is still a member below, until Ada signs it herself.
  await page.call("POST /api/portal/removals", { member: bea.mark });

  // Bea's own view has no acts although one about her is waiting, and tells her that an escrow
  // exists without handing it out.
  const seen = (await bea.directory()).body;
  expect(seen).toMatchObject({ left: [], acts: [], me: { escrowed: true } });
  expect(seen.org.preset).toMatchObject({ backup: "velmura_cloud", lease_days: 14 });
  expect(JSON.stringify(seen)).not.toContain(escrow);
  const { body } = await ada.directory();
  // Labels are sealed for the directory, so the test opens them with the directory key before it
  // compares names.
  const labels = body.members.map((one: { label: string }) =>
    orgSeal.open(ada.directoryKey, ada.org, "label", one.label),
  );
  expect(labels).toEqual(["Admin", "Bea"]);
  expect(body.members[1]).toMatchObject({ m: bea.mark, escrow, escrowed: true, wrapped: false });
  expect(body.acts).toMatchObject([{ kind: "offboard", body: JSON.stringify({ member: bea.mark }) }]);

  // Removing Bea and answering the request are two calls. The request outlives the removal, and
  // answering it a second time finds nothing.
  expect((await ada.offboard(bea.mark)).status).toBe(200);
  expect((await ada.answer(body.acts[0].id)).status).toBe(200);
  expect(await ada.answer(body.acts[0].id)).toEqual(refused("no_act"));
  expect(await bea.directory()).toEqual(refused("offboarded"));
  // Without an archive, nothing is left of who they were.
  expect((await ada.directory()).body).toMatchObject({ left: [], acts: [], members: [{ m: ada.mark }] });
});

test("each request counts only from whom it must come", async () => {
  const { ada, bea, clock, somebody } = await acme();
  // This person joins and is removed before the table runs, which gives the third kind of caller
  // beside a stranger and a plain member.
  const gone = somebody();
  await gone.join(await (await ada.portal()).joinCode());
  await ada.offboard(gone.mark);
  const eve = somebody();
  // Eve has not joined, but addresses her requests to Ada's organisation.
  eve.org = ada.org;
  const box = b64u(x25519Pair().pub);
  // What is asked for is often nonsense, such as the rules "{}" or the act "x". The expected
  // refusals are still about the caller, so standing is checked before content.
  const asks: Record<string, (by: OrgMember) => Promise<unknown>> = {
    codes: async (by) => (await by.restoreCode(ada.mark)).reply,
    offboard: (by) => by.offboard(ada.mark),
    policy: (by) => by.sign("{}"),
    act: (by) => by.answer("x"),
    wraps: (by) => by.inOrg("backup_wraps", text.bwrapMessage(by.caller, new Map()), { wraps: [] }),
    "backup key": (by) => by.inOrg("backup_key", text.bkeyMessage(by.org, by.mark, box), { pub: box }),
  };
  // Six requests by three callers make eighteen refusals; the name is passed along so that a
  // failure says which request it was.
  for (const [name, ask] of Object.entries(asks)) {
    expect(await ask(eve), name).toEqual(refused("not_member"));
    expect(await ask(gone), name).toEqual(refused("offboarded"));
    expect(await ask(bea), name).toEqual(refused("forbidden"));
  }
  // A member who names an admin, and one whose day is wrong.
  const asAda = { by: ada.mark, member: ada.mark };
  // The text names Ada as the one who asks, but Bea's key signs it, so it fails against Ada's
  // mark.
  const offboard = text.offMessage({ ...bea.caller, mark: ada.mark }, ada.mark);
  expect(await bea.inOrg("offboard", offboard, asAda)).toEqual(refused("bad_signature"));
  const at = (day: string) => ada.inOrg("directory", text.dirMessage({ ...ada.caller, day }), { day });
  // Cuts an ISO time down to its date. If the clock is on the 10th, a count of 1 gives the 11th.
  const dayFromNow = (count: number) => new Date(clock.now() + count * hours(24)).toISOString().slice(0, 10);
  // One day ahead still counts, which leaves room for clocks and time zones that differ; two days
  // either way do not.
  expect((await at(dayFromNow(1))).status).toBe(200);
  for (const day of [dayFromNow(-2), dayFromNow(2), "", "today"])
    expect(await at(day), day).toEqual(refused(day ? "stale" : "bad_request"));

  // Gone has left and Bea is a plain member, so Ada is the only admin and can't remove herself.
  expect(await ada.offboard(ada.mark)).toEqual(refused("last_admin"));
  // Somebody already removed is treated like a mark that was not there at all.
  expect(await ada.offboard(gone.mark)).toEqual(refused("not_member"));
  expect(await ada.offboard("nobody")).toEqual(refused("not_member"));
  eve.org = ada.org;
  // Eve asks for an id that is taken, while Ada's repeat below counts as her first request again.
  // The two members afterwards show that the repeat added nobody.
  expect(await eve.create()).toEqual(refused("taken"));
  expect((await ada.create()).status).toBe(201);
  expect((await ada.directory()).body.members).toHaveLength(2);
});

test("a code lets one person in, and a restore code nobody but its own", async () => {
  const { ada, bea, page, somebody } = await acme();
  const cem = somebody();
  const dan = somebody();
  const code = await page.joinCode("admin");
  // Both send the same code at once. Either may win, so the statuses are sorted before the
  // comparison.
  const both = await Promise.all([cem.join(code), dan.join(code)]);
  expect(both.map(({ status }) => status).sort()).toEqual([200, 404]);
  // Sorts out who won the race, since the steps below need the one inside and the one left out.
  const [inside, outside] = both[0]?.status === 200 ? [cem, dan] : [dan, cem];
  // The winner's repeat gets the role again instead of a refusal, in case the first answer was
  // lost.
  expect(await inside.joinAgain(code)).toMatchObject({ status: 200, body: { role: "admin" } });
  expect(await outside.join(code)).toEqual(refused("no_code"));
  // Bea is in already and this code would not raise her, so it is refused and stays unused.
  expect(await bea.join(await page.joinCode())).toEqual(refused("already"));

  // The restore code names Bea. An admin who is inside fails with it just as the outsider does,
  // and after Bea has used it nobody else can.
  const { code: back } = await ada.restoreCode(bea.mark);
  expect(await inside.join(back)).toEqual(refused("no_code"));
  expect(await outside.join(back)).toEqual(refused("no_code"));
  expect(await bea.join(back)).toMatchObject({ status: 200, body: { role: "member" } });
  expect(await outside.join(back)).toEqual(refused("no_code"));

  // Who was removed comes back by a new code alone, and not by one that they had made or used.
  const theirs = await (await inside.portal()).joinCode("admin");
  await ada.offboard(inside.mark);
  expect(await inside.joinAgain(code)).toEqual(refused("offboarded"));
  // The code made before the removal is gone, so the answer is that there is none, not that the
  // person was removed.
  expect(await inside.join(theirs)).toEqual(refused("no_code"));
  // The role comes from the new code: whoever was admin before returns as a plain member.
  expect(await inside.join(await page.joinCode())).toMatchObject({ status: 200, body: { role: "member" } });
});

test("rules hold once an admin has signed those that wait, and never again after that", async () => {
  const { ada, page } = await acme();
  // Expecting exactly one act also shows that the proposals answered earlier no longer wait.
  const proposed = async (rules = {}) => {
    expect((await page.propose(rules)).status).toBe(201);
    const { acts } = (await ada.directory()).body;
    expect(acts).toHaveLength(1);
    return acts[0];
  };
  const first = await proposed({ disappear_s: 60 });
  // The signed text must be the one that was proposed. One changed digit, 60 to 61, and no waiting
  // act fits it.
  expect(await ada.sign(first.body.replace("60", "61"))).toEqual(refused("no_act"));
  expect((await ada.sign(first.body)).status).toBe(200);
  // The answer may have got lost.
  expect((await ada.sign(first.body)).status).toBe(200);
  // Signing puts the rules in force, but the act goes on waiting until it is answered as well.
  expect((await ada.answer(first.id)).status).toBe(200);
  expect((await ada.directory()).body.org.policy).toMatchObject({ disappear_s: 60, backup: "none" });

  // Proposed without changes, so disappear_s is 0 again once this is signed.
  const second = await proposed();
  await ada.sign(second.body);
  await ada.answer(second.id);
  // This asks for the same 60 seconds as the first proposal, yet the text signed back then doesn't
  // fit it. An old signature can't bring old rules back, and the 0 of the second stays.
  await proposed({ disappear_s: 60 });
  expect(await ada.sign(first.body)).toEqual(refused("no_act"));
  expect((await ada.directory()).body.org.policy).toMatchObject({ disappear_s: 0 });
  // Refused when they are proposed, so no admin gets to sign them.
  for (const wrong of [{ lease_days: 0 }, { lease_days: 366 }, { backup: "ftp" }, { disappear_s: -1 }])
    expect(await page.propose(wrong)).toEqual(refused("bad_request"));
});

test("an archive keeps who left, until the rules end it", async () => {
  const { ada, bea, page } = await acme();
  // Takes the rules all the way from proposal to answer, so they hold when it returns. It expects
  // no other act to be waiting, since it takes the first.
  const hold = async (rules: { archive: boolean }) => {
    await page.propose({ backup: "own", bt: "sealed", ...rules });
    const [act] = (await ada.directory()).body.acts;
    await ada.sign(act.body);
    await ada.answer(act.id);
  };
  await hold({ archive: true });
  await ada.offboard(bea.mark);
  // With an archive the entry of whoever left stays readable to admins; without one the list is
  // empty, as the first test shows.
  expect((await ada.directory()).body.left).toMatchObject([{ m: bea.mark, entry: expect.any(String) }]);
  // Ending the archive empties the list at once, but Bea is still told that she was removed, so
  // her mark is still known.
  await hold({ archive: false });
  expect((await ada.directory()).body.left).toEqual([]);
  expect(await bea.directory()).toEqual(refused("offboarded"));
});

test("the organisation's backup key is made once, and any admin can vouch for it", async () => {
  const { ada, page, somebody } = await acme();
  const cem = somebody();
  await cem.join(await page.joinCode("admin"));
  const publish = (by: OrgMember, pub: string) =>
    by.inOrg("backup_key", text.bkeyMessage(by.org, by.mark, pub), { pub });
  // Hands one wrapped key to one member. The signature covers the same pairs of mark and wrap that
  // the body lists.
  const wrap = (by: OrgMember, to: OrgMember, w: string) =>
    by.inOrg("backup_wraps", text.bwrapMessage(by.caller, new Map([[to.mark, w]])), {
      wraps: [{ m: to.mark, w }],
    });
  const key = b64u(x25519Pair().pub);
  expect((await publish(ada, key)).status).toBe(200);
  // A second admin can't replace the key by another, but may publish the same one, and backup_by
  // then names the admin who did so last.
  expect(await publish(cem, b64u(x25519Pair().pub))).toEqual(refused("exists"));
  expect((await publish(cem, key)).status).toBe(200);
  expect((await ada.directory()).body.org).toMatchObject({ backup_pub: key, backup_by: cem.mark });

  // The first wrap for a member stays, so a later one can't put another key in its place. Ada was
  // sent none and has no such field.
  await wrap(ada, cem, "first");
  await wrap(ada, cem, "second");
  expect((await cem.directory()).body.me.bwrap).toBe("first");
  expect((await ada.directory()).body.me).not.toHaveProperty("bwrap");
});

test("a page gets in for twelve hours, by the code that it shows, and leaves with its admin", async () => {
  const { ada, bea, clock, page, relay, somebody } = await acme();
  // This visit is opened but not approved. It may ask about its own state, and gets nothing about
  // people.
  const waiting = await new PortalVisit(relay.url, "https://evil.example").open();
  expect((await waiting.call("GET /api/portal")).body).toEqual({ waiting: true });
  expect(await waiting.call("GET /api/portal/people")).toEqual(refused("signed_out"));
  // Looking a code up takes no admin and no signature: Bea's plain device call gets the origin
  // that the page came from.
  const look = `GET /api/org/portal/pending/${waiting.code}`;
  expect((await bea.device.call(look)).body).toMatchObject({ origin: "https://evil.example" });
  // The admin signs the origin too. Signing work.example for a page opened from evil.example
  // fails, so an approval holds for one origin.
  const approve = (by: OrgMember, origin: string) =>
    by.inOrg("portal", text.portalMessage(by.org, waiting.code, origin, by.caller.day), {
      code: waiting.code,
      ...orgSeal.sealToPage(by.directoryKey, waiting.keys.pub, by.org, waiting.code),
    });
  expect(await approve(ada, "https://work.example")).toEqual(refused("bad_signature"));
  expect(await approve(bea, "https://evil.example")).toEqual(refused("forbidden"));
  // After ten minutes the code is gone for looking up and approving alike.
  await clock.jump(minutes(10));
  expect(await bea.device.call(look)).toEqual(refused("no_code"));
  expect(await approve(ada, "https://evil.example")).toEqual(refused("no_code"));

  const cem = somebody();
  await cem.join(await page.joinCode("admin"));
  // Cem's page works while he is an admin, and removing him ends its session without waiting for
  // the time to run out.
  const theirs = await cem.portal();
  expect((await theirs.call("GET /api/portal/people")).body.people).toHaveLength(3);
  await ada.offboard(cem.mark);
  expect(await theirs.call("GET /api/portal/people")).toEqual(refused("signed_out"));
  // Ada's page was let in before the jumps of one and ten minutes, so it is now past its twelve
  // hours.
  await clock.jump(hours(12));
  expect(await page.call("GET /api/portal")).toEqual(refused("signed_out"));
});

test("leaving deletes the account, whose id the relay keeps nowhere beside the mark", async () => {
  const { ada, bea, relay } = await acme();
  const { account } = await bea.device.signUp();
  // Bea is removed first: somebody who has been removed can still sign to leave.
  await ada.offboard(bea.mark);
  const leave = (id: string) => bea.inOrg("leave", text.leaveMessage(bea.caller, id));
  // The account id is part of what is signed, so a leave for another id does not pass for her own
  // account.
  expect(await leave("another")).toEqual(refused("bad_signature"));
  expect((await leave(account.id)).status).toBe(200);
  expect(await leave(account.id)).toEqual(refused("account_gone"));
  // Recent writes may still be in SQLite's write-ahead log alone, so both files are searched.
  // Latin-1 turns each byte into one character, which lets a plain text search work on binary
  // data.
  const files = ["orgs.db", "orgs.db-wal"].map((name) => readFile(join(relay.orgs.folder, name), "latin1"));
  expect((await Promise.all(files)).join()).not.toContain(account.id);
});

test("the last admin's codes bring in the next one, and nobody after that but members who come back", async () => {
  const { ada, bea, page, somebody } = await acme();
  const next = await page.joinCode("admin");
  const kept = await page.joinCode("admin");
  const { code: back } = await ada.restoreCode(bea.mark);
  const { account } = await ada.device.signUp();
  // An admin may leave as the last one, although removing the last admin is refused.
  expect((await ada.inOrg("leave", text.leaveMessage(ada.caller, account.id))).status).toBe(200);
  const cem = somebody();
  expect(await cem.join(next)).toMatchObject({ status: 200, body: { role: "admin" } });
  // The second admin code was not used by anybody, but it is gone once Cem has come in. Bea's
  // restore code still works.
  expect(await ada.join(kept)).toEqual(refused("no_code"));
  expect((await bea.join(back)).status).toBe(200);
});

test("nobody deletes somebody's own account through an organisation that they have made for it", async () => {
  const { clock, relay, somebody } = await acme();
  const owner = new PlainDevice(relay.url, undefined, () => clock.now());
  const { account } = await owner.signUp();
  expect((await owner.call("PUT /api/pin", { pin: toBase64(randomBytes(32)) })).status).toBe(200);
  await clock.jump(hours(8 * 24));
  const boss = somebody();
  const thief = somebody();
  // Boss and thief have an organisation of their own, in which the owner has no part.
  await boss.create();
  await thief.join(await (await boss.portal()).joinCode());
  // The owner's program was open, and let this device in.
  thief.device.token = owner.token;
  // Devices erase their copy only after this answer, also where a paused organisation had its members wait before they could join.
  expect((await thief.inOrg("leave", text.leaveMessage(thief.caller, account.id))).status).toBe(200);
  // The leave was answered with 200, so only the owner's token still working shows that the
  // account was kept.
  expect((await owner.call("GET /api/me")).status).toBe(200);
});

test("whoever runs the relay can pause an organisation, which wipes nobody, and take no new ones", async () => {
  const { ada, bea, page, relay, somebody } = await acme();
  const code = await page.joinCode();
  const { folder } = relay.orgs;
  // An id of 16 bytes is 128 bits, which takes 22 characters of unpadded base64 at six bits each.
  expect(await orgStaff.list(folder)).toContainEqual(
    expect.stringMatching(/^\S{22} · ngo .* 2 people · Acme$/),
  );
  await orgStaff.pause(folder, ada.org);
  // The refused join doesn't use the code up, since the same code works after the organisation is
  // resumed.
  for (const ask of [somebody().join(code), ada.offboard(bea.mark), page.propose()])
    expect(await ask).toEqual(refused("org_suspended"));
  // Reading goes on during the pause, so devices don't take it for a removal.
  expect((await bea.directory()).status).toBe(200);
  await orgStaff.resume(folder, ada.org);
  expect((await somebody().join(code)).status).toBe(200);

  const closed = await startRelay({ folder: await emptyFolder(), newOrgs: false });
  expect(await new OrgMember(closed.url, Date.now).create()).toEqual(refused("orgs_closed"));
});

test("organisations leave messages their room on the disk, and go on without any", async () => {
  const { ada, bea, page, relay, somebody } = await acme();
  const code = await page.joinCode();
  // No disk has this much to spare, so whatever asks for room is refused from here on. The code
  // above was made while there still was some.
  relay.limits.filesSpareBytes = Number.MAX_SAFE_INTEGER;
  const { reply } = await ada.restoreCode(bea.mark);
  for (const answer of [reply, await somebody().create(), await somebody().join(code)])
    expect(answer).toEqual(refused("no_room"));
  // The helper returns a code rather than a reply, so the refusal arrives as a thrown error.
  await expect(page.joinCode()).rejects.toThrow("no_room");
  // Reading the directory and removing somebody must work on a full disk too.
  expect((await bea.directory()).status).toBe(200);
  expect((await ada.offboard(bea.mark)).status).toBe(200);
});

test("odd input is refused, and takes nothing with it", async () => {
  const { ada, relay } = await acme();
  const { body: before } = await ada.directory();
  const { caller } = ada;
  // An id or mark with "=" at its end is refused for its spelling, even where the bytes would be
  // the same. The others send an object for a text, too many items or a path that is too long.
  const odd: [string, object][] = [
    ["", { id: "../x" }],
    ["", { id: `${ada.org}=` }],
    [`/${ada.org}/directory`, { mark: `${ada.mark}=`, day: caller.day }],
    [`/${ada.org}/directory`, { mark: { toString: 1 }, day: caller.day }],
    [`/${ada.org}/join`, { ...caller, hash: "' OR 1=1 --", sig: "x" }],
    [`/${ada.org}/backup_wraps`, { by: ada.mark, day: caller.day, wraps: Array(5000).fill({}) }],
    [`/${ada.org}/codes`, { by: ada.mark, day: caller.day, op: "make", codes: [{ h: "zz" }] }],
    [`/${"x".repeat(10_000)}/directory`, { ...caller }],
  ];
  for (const [path, body] of odd) {
    const { status } = await ada.device.call(`POST /api/org${path}`, { ...body });
    expect(status, path.slice(0, 40)).toBe(400);
  }
  // Blank, one character, 81 characters where 80 are allowed, and a space in front.
  for (const name of [" ", "A", "x".repeat(81), " Acme"]) expect((await ada.create(name)).status).toBe(400);
  expect((await ada.create("Acme", "crime")).status).toBe(400);
  // The whole directory is compared, so a request that was refused but still changed something
  // would show.
  expect((await ada.directory()).body).toEqual(before);

  // Nobody can try codes one after the other.
  const guess = () => ada.device.call(`GET /api/org/code/${orgSeal.codeHex(inviteCode.newCode())}`);
  // With two tries a minute, the third guess is stopped whatever the code is. Only the last answer
  // is checked.
  relay.limits.orgTriesPerMinute = 2;
  const tries = [await guess(), await guess(), await guess()].map(({ body }) => body.error);
  expect(tries.at(-1)).toBe("rate_limited");
});
