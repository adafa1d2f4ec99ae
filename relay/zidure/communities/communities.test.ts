/*
 * Drives a relay as several people at once and checks what each of them can read and change in a
 * community: joining, keys, bans, open listing, reports, and answers that stay short enough.
 * community() gives a Conductor and others who don't belong yet; a test founds the community
 * itself, and letIn brings others in. Each member keeps an epoch and keys of their own, so after
 * somebody else's rekey they have to read() before they post or decide with the new key. Where a
 * test needs very many rows, it writes them straight into the relay's store. One test runs the
 * relay as a program of its own, to kill it.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { communityStatements as statements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto as echo } from "#crypto/zidure/public-statements.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { hours } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { PlainDevice, type Reply } from "#test/plain/plain-device.ts";
import { relayAlone } from "#test/relay.ts";
import { startRelayProgram } from "#test/relay-program.ts";
import { samplePath } from "#test/samples.ts";
import { CommunityMember } from "#test/zidure/community-member.ts";
import { PublicUser } from "#test/zidure/public-user.ts";
import type { Relay } from "../../relay.ts";
import type { Limits } from "../../server/limits.ts";
import { zidureStaff } from "../staff.ts";

/**
 * The body has to be just this error. Where a refusal says more, such as the present epoch, tests
 * compare with toMatchObject instead.
 */
const refused = (status: number, error: string) => expect.objectContaining({ status, body: { error } });

type One = CommunityMember;
/**
 * Lets tests take up to six others by name without checks. The type doesn't know how many were
 * made: with community(2), a third name would be undefined.
 */
type Six = [One, One, One, One, One, One];

/** A community with its Conductor, and others who know where it is. */
async function community(others: number, limits: Partial<Limits> = {}) {
  const { clock, device, relay } = await relayAlone(limits);
  const id = echo.newId();
  const people: CommunityMember[] = [];
  // One more than the others asked for, since the first is the Conductor: community(2) signs up
  // three. They share an id, under which nothing is founded yet.
  for (let made = 0; made <= others; made++) {
    // Users read the relay's clock, so the days that they sign stay right when a test moves it.
    const user = new PublicUser(await device().signUp(), () => clock.now());
    people.push(new CommunityMember(user, id));
  }
  const [conductor, ...rest] = people as [CommunityMember, ...CommunityMember[]];
  return { clock, relay, id, conductor, rest: rest as Six };
}

/**
 * Takes members through asking, approval and a first read. Without that read they wouldn't have
 * the key that they need to post. The Conductor has to be at the present epoch, or the approval is
 * refused as stale.
 */
async function letIn(conductor: CommunityMember, ...members: CommunityMember[]): Promise<void> {
  const invite = await conductor.link();
  for (const member of members) {
    expect((await member.join({ invite })).body).toEqual({ state: "requested" });
    expect(await conductor.decide("approve", member)).toMatchObject({ status: 200 });
    await member.read();
  }
}

test("an Exclusive community is joined by its link, and its members alone read it", async () => {
  const { conductor, id, relay, rest } = await community(2);
  const [ana, eve] = rest;
  expect(await conductor.found("gardeners")).toMatchObject({
    status: 201,
    body: { id, key_epoch: 0, rekey: false },
  });
  // Founding it once more is answered like the first time, so a founder whose answer was lost can
  // simply repeat the call.
  expect((await conductor.found("gardeners")).status).toBe(201);
  // Knowing the id isn't enough, the link has to come with the request.
  expect(await ana.join()).toEqual(refused(403, "invite_required"));
  const invite = await conductor.link();
  expect((await ana.user.call(`GET /api/echo/invite/${invite}`)).body).toMatchObject({
    id,
    handle: "gardeners",
  });
  expect((await ana.join({ invite, note: "Hi" })).body).toEqual({ state: "requested" });
  // A request alone gives neither keys nor posts, which is what makes the approval matter.
  expect((await ana.read()).body).toMatchObject({ me: { state: "requested" }, keys: [], posts: [] });
  expect((await conductor.list("requests")).body.items).toMatchObject([
    { member: ana.mark, note: "Hi", state: "requested" },
  ]);
  expect((await conductor.decide("approve", ana)).status).toBe(200);

  const { id: file } = (await conductor.upload(Buffer.from("sealed picture"))).body;
  const post = await conductor.post("Sow now", { media: [file] });
  expect(post.status).toBe(201);
  expect(await ana.words()).toEqual(["Sow now"]);
  expect((await ana.post("I did", { parent: post.body.id })).status).toBe(201);
  expect(await conductor.words()).toEqual(["Sow now", "I did"]);
  expect(Buffer.from((await ana.user.call(`GET /api/echo/${id}/media/${file}`)).body).toString()).toBe(
    "sealed picture",
  );

  expect(await eve.read()).toEqual(refused(403, "not_member"));
  expect(await eve.post("Me too", { epoch: 0 })).toMatchObject({
    status: 403,
    body: { error: "not_member" },
  });
  expect(await eve.user.in(id, "GET /open")).toEqual(refused(403, "not_open"));
  for (const path of ["", "/posts", "/followers"])
    expect((await eve.user.in(id, `GET ${path}`)).status).toBe(404);
  expect((await eve.user.call("GET /api/echo/directory")).body.echoes).toEqual([]);
  expect((await eve.user.call("GET /api/echo/search?q=gardeners")).body.echoes).toEqual([]);
  // The one thing that does show: the handle counts as taken, though directory and search don't
  // list it.
  expect((await eve.user.call("GET /api/echo/handle/gardeners")).body.available).toBe(false);

  // SQLite may hold the latest writes in the -wal file alone, so both are searched. Neither the
  // words, nor the link, nor an account may stand there in plain. The accounts come from the
  // relay's own store, which is another one.
  const files = ["zidure.db", "zidure.db-wal"].map((name) => readFileSync(join(relay.zidure.folder, name)));
  const accounts = relay.store.all<{ account: string }>("SELECT account FROM tokens");
  for (const secret of ["Sow now", invite, ...accounts.map(({ account }) => account)])
    expect(
      files.some((file) => file.includes(secret)),
      secret,
    ).toBe(false);
});

test("after a ban two of the staff make one new key, which the banned don't get and everybody else does", async () => {
  const { conductor, rest } = await community(4);
  const [co, ana, bob, late] = rest;
  await conductor.found("gardeners");
  await letIn(conductor, co, ana, bob);
  expect((await conductor.decide("appoint", co)).status).toBe(200);
  expect((await conductor.decide("remove", bob)).status).toBe(200);
  // Three are left: the Conductor, co and ana. The ban by itself only asks for a new key, and the
  // epoch stays 0 until somebody of the staff makes one.
  for (const staff of [conductor, co])
    expect((await staff.read()).body.community).toMatchObject({ rekey: true, key_epoch: 0, members: 3 });
  const both = await Promise.all([conductor.rekey(), co.rekey()]);
  // Sorted, since either of the two may win. The other gets 409, so there is one key for epoch 1
  // and not two.
  expect(both.map(({ status }) => status).sort()).toEqual([200, 409]);

  // Somebody is approved by a device that doesn't know of the new key yet.
  await late.join({ invite: await conductor.link() });
  // Sets the device back to the old epoch, as if it had not read since the rekey.
  co.epoch = 0;
  expect(await co.decide("approve", late)).toEqual(refused(409, "stale_epoch"));
  // Kept from before late is approved. A key made for this list would leave late without one, so
  // the rekey below has to be refused although the Conductor's epoch is right by then.
  const listed = (await conductor.list("members")).body.items;
  await co.read();
  expect((await co.decide("approve", late)).status).toBe(200);
  await conductor.read();
  expect(await conductor.rekey({ members: listed })).toEqual(refused(409, "stale_epoch"));

  expect(await conductor.post("Old key", { epoch: 0 })).toMatchObject({ status: 409 });
  const { body } = await conductor.post("Without Bob");
  for (const member of [co, ana, late]) expect(await member.words()).toEqual(["Without Bob"]);
  expect(await bob.read()).toEqual(refused(403, "removed"));
  expect(await bob.join({ invite: await conductor.link() })).toEqual(refused(403, "removed"));
  // Bob is handed the sealed post itself and still can't open it. So it is the missing key that
  // shuts him out, not just the relay's refusal.
  expect(bob.open(body)).toBeUndefined();
});

test("strangers read what was posted while a community was open, and only while it is", async () => {
  const { conductor, id, rest } = await community(2);
  const [ana, eve] = rest;
  await conductor.found("gardeners");
  await letIn(conductor, ana);
  await conductor.post("Before");
  // Opening asks for a new key, because the old one also opens what was posted among members.
  expect((await conductor.settings({ listing: "open" })).body).toMatchObject({
    listing: "open",
    rekey: true,
  });
  await conductor.rekey({ isOpen: true });
  await conductor.read();
  const { body: post } = await conductor.post("For all");
  const look = async () => (await eve.user.in(id, "GET /open")).body;
  const { keys, posts } = await look();
  // The open answer brings the keys along. Eve takes them over as they are, since she is no member
  // to whom one could be sealed.
  for (const { epoch, key } of keys) eve.keys.set(epoch, Buffer.from(key, "base64url"));
  // "Before" is missing: it was posted under epoch 0, whose key strangers don't get.
  expect(posts.map((one: typeof post) => eve.open(one))).toEqual(["For all"]);
  const feed = async (query = "") => (await eve.user.call(`GET /api/echo/open_feed?form=clip${query}`)).body;
  expect(await feed()).toMatchObject({
    items: [{ community: id, id: post.id }],
    keys: [{ community: id, epoch: 1 }],
  });
  // The same feed under a topic that this community doesn't have, to show that the filter works on
  // it.
  expect((await feed("&topics=tech")).items).toEqual([]);
  expect((await feed("&pool=wide")).items).toHaveLength(1);
  for (const path of ["directory", "search?q=garden"]) {
    const { echoes } = (await eve.user.call(`GET /api/echo/${path}`)).body;
    expect(echoes, path).toMatchObject([{ id, members: 2 }]);
    expect(PublicEcho.fromJson(echoes[0])).toMatchObject({ kind: "community", handle: "gardeners" });
  }

  // An @handle may show it on its own page for as long as anybody may read it.
  await eve.user.create("eve");
  // The post is shown by reference: its body is empty, and the community comes with it so that a
  // reader knows where to look.
  const ref = { kind: "resound", echo: id, id: post.id };
  const { ref_post } = (await eve.user.post(eve.user.id, { ref })).body;
  expect(ref_post).toMatchObject({ body: "", echo: { kind: "community", handle: "gardeners" } });

  await conductor.settings({ listing: "hidden" });
  expect(await eve.user.in(id, "GET /open")).toEqual(refused(403, "not_open"));
  expect((await feed()).items).toEqual([]);
  // Eve's own post stays, only what it refers to is gone once the community is hidden.
  expect((await eve.user.thread(eve.user.id))[0]).not.toHaveProperty("ref_post");
  // Also a member at the present epoch is refused, since the key of epoch 1 was given to
  // strangers. Only after the next rekey may anybody post.
  expect(await ana.post("Strangers have this key", { epoch: 1 })).toMatchObject({ status: 409 });
  await conductor.rekey();
  await conductor.read();
  await conductor.post("Among us");
  // Members keep the keys of all three epochs, so closing takes nothing from them.
  expect(await ana.words()).toEqual(["Before", "For all", "Among us"]);
});

test("however long the posts of open communities are, everybody can fetch the feed", async () => {
  const { conductor, rest } = await community(1);
  await conductor.found("gardeners", { listing: "open" });
  await conductor.rekey({ isOpen: true });
  await conductor.read();
  const { id } = (await conductor.post("Sow now")).body;
  // Eight times 290,000 characters are 2,320,000, more than the 2,000,000 bytes of text for which
  // an answer has room.
  for (let post = 0; post < 8; post++) expect((await conductor.post("x".repeat(290_000))).status).toBe(201);
  const { items, keys } = (await rest[0].user.call("GET /api/echo/open_feed?form=clip")).body;
  expect(keys).toHaveLength(1);
  // The long ones are newer, and don't take its place.
  expect(items.map((item: { id: string }) => item.id)).toContain(id);
  // The short post alone wouldn't do: some of the long ones have to fit beside it.
  expect(items.length).toBeGreaterThan(1);
  expect(JSON.stringify(items).length).toBeLessThan(2_500_000);
});

/** All that is kept of communities, to see whether a call has changed anything. */
function kept({ zidure: { store } }: Relay): string {
  // The names come from the database, so a new table whose name begins with "communit" is compared
  // without a change here.
  const tables = store.all<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE type = 'table' AND (name GLOB 'communit*' OR name IN ('echoes', 'posts', 'media'))",
  );
  return JSON.stringify(tables.map(({ name }) => store.all(`SELECT * FROM ${name}`)));
}

/**
 * A real picture, since the relay finds the type of an upload in its bytes.
 */
const jpeg = readFileSync(samplePath("photo.jpg"));

test("each call changes something only for those who may ask for it", async () => {
  const { clock, conductor, id, relay, rest } = await community(6);
  const [co, member, blocked, lapsed, stranger, other] = rest;
  await conductor.found("gardeners");
  await letIn(conductor, co, member, blocked, other);
  const code = inviteCode.newCode();
  await conductor.makeCodes(1, code);
  // A code brings somebody to "paid" rather than "requested", and they are let in by "admit"
  // rather than "approve".
  expect((await lapsed.join({ invite: code })).body).toEqual({ state: "paid" });
  expect((await conductor.decide("admit", lapsed)).status).toBe(200);
  expect((await lapsed.read()).body.me).toMatchObject({ plan: "code", lapsed: false });
  await conductor.decide("appoint", co);
  await conductor.moderate("mute", blocked.mark);
  const { id: post } = (await other.post("Here")).body;
  // Long enough for the plan of the code to run out. Its holder stays an active member, but gets
  // neither keys nor posts.
  await clock.jump(hours(48));
  expect((await lapsed.read()).body).toMatchObject({
    me: { state: "active", lapsed: true },
    keys: [],
    posts: [],
  });
  // This mute has no end, so the two days haven't lifted it, and blocked still plays their part
  // below.
  expect((await conductor.list("blocked")).body.items).toEqual([{ member: blocked.mark, until: null }]);

  const everybody = { stranger, member, blocked, lapsed, co, conductor };
  const writers = ["member", "co", "conductor"];
  const staff = ["co", "conductor"];
  const alone = ["conductor"];
  // Name, the roles that may, and the call. The order counts, since the rightful calls really
  // change things: other is banned before the unban, and member is appointed and then demoted, so
  // that the rows after it find a plain member again. Where the Conductor would ban co, blocked is
  // banned instead, as co is still needed on the staff.
  const calls: [string, string[], (who: CommunityMember) => Promise<Reply>][] = [
    ["post", writers, (who) => who.post("Words", { epoch: conductor.epoch })],
    ["upload", writers, (who) => who.upload(Buffer.from("file"))],
    ["pin", staff, (who) => who.pin(post)],
    ...["members", "requests", "banned", "blocked", "reports"].map(
      (kind) => [kind, staff, (who: CommunityMember) => who.list(kind)] as (typeof calls)[number],
    ),
    ["mute", staff, (who) => who.moderate("mute", other.mark, `${clock.now() + hours(24)}`)],
    ["unmute", staff, (who) => who.moderate("unmute", other.mark)],
    ["restore", staff, (who) => who.moderate("restore", post)],
    ["remove", staff, (who) => who.moderate("remove", post)],
    ["ban", staff, (who) => who.decide("remove", other)],
    ["unban", staff, (who) => who.decide("unban", other)],
    ["ban a co-Conductor", alone, (who) => who.decide("remove", who === conductor ? blocked : co)],
    ["mute the Conductor", [], (who) => who.moderate("mute", conductor.mark)],
    ["appoint", alone, (who) => who.decide("appoint", member)],
    ["demote", alone, (who) => who.decide("demote", member)],
    ["rekey", staff, async (who) => who.rekey({ members: (await conductor.list("members")).body.items })],
    ["settings", alone, (who) => who.settings({ title: "Mine" })],
    ["link", staff, (who) => who.invite("x".repeat(16))],
    ["codes", alone, (who) => who.makeCodes(0, "x")],
    ["icon", alone, (who) => who.picture("avatar", jpeg)],
    ["banner", alone, (who) => who.picture("banner", jpeg)],
  ];
  // Those who may not go first, while all is as the row before left it. Comparing the tables
  // catches a call that answers 403 after it has already written something.
  for (const [name, rightful, call] of calls) {
    const before = kept(relay);
    for (const [role, who] of Object.entries(everybody)) {
      if (rightful.includes(role)) continue;
      expect((await call(who)).status, `${name} by ${role}`).toBe(403);
      expect(kept(relay), `${name} by ${role}`).toBe(before);
    }
    // Asks only that it isn't 403. Of two who may, the second can well meet a conflict, for
    // instance when both make a new key.
    for (const [role, who] of Object.entries(everybody))
      if (rightful.includes(role)) expect((await call(who)).status, `${name} by ${role}`).not.toBe(403);
  }
  const shown = (await conductor.read()).body.community;
  // Both of the staff made the rekey call, yet the epoch went up by one. The pin is gone because
  // the pinned post was removed further down the list.
  expect(shown).toMatchObject({ title: "Mine", pins: [], key_epoch: 1 });
  const icon = await stranger.user.call(`GET /api/echo/${id}/banner?v=${shown.banner}`);
  expect(Buffer.from(icon.body)).toEqual(jpeg);

  // Nobody acts for another, nor with an old day, nor without a token.
  const forged = { member: member.mark, delete_posts: true, day: stranger.user.day };
  // A true signature by the wrong person: the stranger signs that the member leaves.
  const sig = stranger.sign(statements.leaveMessage(member.caller, true));
  expect(await stranger.user.in(id, "POST /leave", { ...forged, sig })).toEqual(refused(403, "forbidden"));
  // Here the member signs for themselves, so nothing but the day is wrong: 48 hours back is two
  // UTC days.
  const old = { ...member.caller, day: echo.utcDay(clock.now() - hours(48)) };
  const stale = { ...forged, day: old.day, sig: member.sign(statements.leaveMessage(old, true)) };
  expect(await member.user.in(id, "POST /leave", stale)).toEqual(refused(400, "stale"));
  // The same call without a token is refused for that before its old day is looked at.
  expect(await member.user.call(`POST /api/echo/${id}/leave`, stale)).toEqual(refused(401, "bad_token"));
});

test("a block and a ban hold for every mark that somebody has had", async () => {
  const { conductor, rest } = await community(3);
  const [ana, bob, eve] = rest;
  await conductor.found("gardeners");
  await letIn(conductor, ana, bob, eve);
  const first = ana.mark;
  const { id: post } = (await ana.post("By my first mark")).body;
  // Keeps the first mark and its keys while ana goes on with another, so the test can act as both.
  const asFirst = ana.copy();
  expect((await ana.remark()).status).toBe(200);
  expect(await asFirst.read()).toEqual(refused(403, "not_member"));
  // A changed mark asks for a new key, as a ban does.
  expect((await conductor.read()).body.community.rekey).toBe(true);
  await conductor.rekey();
  await conductor.read();
  await conductor.post("New key");
  expect(await ana.words()).toEqual(["By my first mark", "New key"]);

  // The staff knows of the post by its old mark.
  expect((await conductor.moderate("mute", first)).status).toBe(200);
  // The mute was given to the first mark, and ana posts with her second.
  expect(await ana.post("Me again")).toMatchObject({ status: 403, body: { error: "muted" } });
  expect((await ana.leave()).status).toBe(200);
  const invite = await conductor.link();
  // She has left and comes back under the first mark. Neither the leaving nor the new request
  // lifts the mute, as the next post shows.
  expect((await asFirst.join({ invite })).body).toEqual({ state: "requested" });
  await conductor.decide("approve", asFirst);
  await asFirst.read();
  expect(await asFirst.post("And again")).toMatchObject({ status: 403, body: { error: "muted" } });
  expect((await conductor.decide("remove", asFirst)).status).toBe(200);
  // The ban was spoken against the first mark alone, and the second is refused just the same.
  for (const mark of [asFirst, ana]) {
    expect(await mark.join({ invite })).toEqual(refused(403, "removed"));
    expect(await mark.read()).toEqual(refused(403, "removed"));
  }
  expect((await conductor.decide("unban", asFirst)).status).toBe(200);
  expect((await asFirst.join({ invite })).body).toEqual({ state: "requested" });

  const { id: file } = (await bob.upload(Buffer.from("file"))).body;
  // Bob was let in before the rekey above and needs the new key before he can post.
  await bob.read();
  expect((await bob.post("With a file", { media: [file] })).status).toBe(201);
  // With true his posts go as well. The words no longer have his, and the file that belonged to
  // his post isn't served either.
  expect((await bob.leave(true)).status).toBe(200);
  expect(await conductor.words()).toEqual(["By my first mark", "New key"]);
  expect((await bob.user.in(bob.community, `GET /media/${file}`)).status).toBe(404);
  expect((await eve.moderate("remove", post)).status).toBe(403);
  // The Conductor can neither leave nor take a new mark.
  expect((await conductor.leave()).status).toBe(403);
  expect((await conductor.remark()).status).toBe(403);
});

test("whoever reads on gets to each post, also where long ones that are pinned leave no room for the newest", async () => {
  const { conductor, id, relay } = await community(0);
  await conductor.found("gardeners", { listing: "open" });
  await conductor.rekey({ isOpen: true });
  await conductor.read();
  await conductor.post("Words");
  // Makes 50 newer copies of the one post. In SQLite, printf with %.400000c repeats the letter
  // 400,000 times, so the copies have 20,000,000 characters in all.
  relay.zidure.store.run(
    `WITH RECURSIVE many (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM many WHERE i < 50)
      INSERT INTO posts (echo, id, pn, kind, form, created, status, epoch, open, body, title, sig, fc, media, tags, at, og)
        SELECT echo, 'post ' || i, pn, kind, form, created + i, status, epoch, open, printf('%.400000c', 'x'), title, sig, fc,
            media, tags, at, og
          FROM many, posts`,
  );
  // Thirty of the copies, 12,000,000 characters, are pinned and want to come before the newest.
  const pins = Array.from({ length: 30 }, (_, at) => `post ${at + 1}`);
  expect((await conductor.pin(...pins)).status).toBe(200);
  // A set, since what is pinned may come again on a later page.
  const found = new Set<string>();
  let query = "";
  // The bound ends the test if next never becomes null. The count below then shows whether posts
  // were missed.
  for (let pages = 0; pages < 10; pages++) {
    const { next, posts } = (await conductor.user.in(id, `GET /open${query}`)).body;
    for (const post of posts) found.add(post.id);
    if (next === null) break;
    query = `?before=${next}`;
  }
  // The 50 copies and the post that they were made from.
  expect(found.size).toBe(51);
});

test("a key counts in one form alone: others get around a ban, and make the list of requests too long to be read", async () => {
  const { conductor, id, rest } = await community(2);
  const [eve, other] = rest;
  await conductor.found("gardeners");
  await letIn(conductor, eve);
  expect((await conductor.decide("remove", eve)).status).toBe(200);
  const invite = await conductor.link();
  // To a lenient base64 decoder these are all the same key, but as texts they differ. A ban that
  // is found by its text would miss them, and the first would fill the list with 900,000
  // characters.
  for (const mark of [eve.mark + "=".repeat(900_000), `${eve.mark}=`, ` ${eve.mark}`]) {
    const terms = { code: invite, note: "", plan: "" };
    // Signed over the odd spelling itself, so the signature fits what is sent and the form is what
    // gets refused.
    const sig = eve.sign(statements.joinMessage({ ...eve.caller, mark }, eve.box, terms));
    const asked = { member: mark, box: eve.box, invite, day: eve.user.day, sig };
    expect.soft(await other.user.in(id, "POST /join", asked)).toEqual(refused(403, "forbidden"));
  }
  expect(JSON.stringify((await conductor.list("requests")).body).length).toBeLessThan(1000);
});

test("enough reports take a post out of view, and show only words that are its author's", async () => {
  const { conductor, id, relay, rest } = await community(4);
  const [ana, bob, eve, last] = rest;
  await conductor.found("gardeners");
  await letIn(conductor, ana);
  const { id: file } = (await ana.upload(Buffer.from("file"))).body;
  // reveals is what shows whoever gets a report that the words are those of this post. The relay
  // has only the sealed ones.
  const { body: post, reveals } = await ana.post("Rude words", { media: [file] });
  const isServed = async () => (await eve.user.in(id, `GET /media/${file}`)).status === 200;
  const { reveals: others } = await ana.post("Other words");
  const report = (who: CommunityMember, more = {}) =>
    who.user.in(id, `POST /posts/${post.id}/report`, { reason: "abuse", ...more });
  await report(bob, reveals);
  await report(bob);
  // Eve sends what belongs to another post. Her report is taken, but no words are shown with it,
  // so nobody can put words into an author's mouth.
  await report(eve, { ...others, note: "Look" });
  expect(await conductor.words()).toHaveLength(2);
  // Three calls, two reports: Bob's second one didn't add a row, and it didn't take away the words
  // that his first had shown.
  expect((await conductor.list("reports")).body.items).toEqual([
    {
      post: post.id,
      pn: ana.mark,
      held: false,
      removed: false,
      reason: "abuse",
      note: "",
      revealed: "Rude words",
    },
    { post: post.id, pn: ana.mark, held: false, removed: false, reason: "abuse", note: "Look" },
  ]);
  expect(await isServed()).toBe(true);
  // A third stranger reports it. The post still has to be there afterwards, since strangers don't
  // count towards hiding it.
  await report(last);
  // One member counts once, whatever their tokens and marks, and neither do strangers nor those who were banned.
  const withNewToken = async (who: CommunityMember) => {
    // A fresh token for the same community, so that the reports can't be told to be one person's
    // by the token.
    const headers = { "x-velmura-attune": await who.user.attune(id) };
    return (await who.report(post.id, {}, headers)).status;
  };
  await letIn(conductor, bob, eve, last);
  await conductor.decide("remove", last);
  // Answered like any other, though it doesn't count: last was banned just before.
  expect(await withNewToken(last)).toBe(200);
  // Bob reports four times, with four tokens and under two marks, and counts once.
  for (let marks = 0; marks < 2; marks++) {
    expect(await withNewToken(bob)).toBe(200);
    expect(await withNewToken(bob)).toBe(200);
    await bob.remark();
  }
  expect(await withNewToken(eve)).toBe(200);
  expect(await conductor.words()).toHaveLength(2);
  // The third member after Bob and Eve, and with this report the post goes out of view. All those
  // before it were too few.
  expect(await withNewToken(conductor)).toBe(200);
  expect(await conductor.words()).toEqual(["Other words"]);
  // The file goes out of view together with the post that it belongs to.
  expect(await isServed()).toBe(false);
  expect((await conductor.moderate("restore", post.id)).status).toBe(200);
  expect((await conductor.list("reports")).body.items).toEqual([]);
  // The staff can't keep a report from whoever runs the relay.
  const told = (await zidureStaff.list(relay.zidure.folder)).join("\n");
  // The list of the community's staff is empty after the restore, but whoever runs the relay still
  // finds the report with the words that Bob revealed.
  expect(told).toContain(`Post gardeners/${post.id}`);
  expect(told).toContain("| Rude words");
  expect(told).not.toContain("Other words");
  // Nobody hides what the staff has decided to keep.
  for (const who of [bob, eve, conductor]) expect(await withNewToken(who)).toBe(200);
  // The same three as before, whose reports hid the post then. They are listed again, but the post
  // stays.
  expect((await conductor.list("reports")).body.items).toHaveLength(3);
  expect(await ana.words()).toEqual(["Rude words", "Other words"]);
  // Ana isn't on the staff, but the post is her own.
  expect((await ana.moderate("remove", post.id)).status).toBe(200);
  expect(await ana.words()).toEqual(["Other words"]);
  // count(revealed) leaves out NULL, so 0 means that no revealed words are kept once the post is
  // removed.
  expect(relay.zidure.store.get("SELECT count(revealed) AS n FROM reports")).toEqual({ n: 0 });

  // Whoever runs the relay can remove a post too, though not read it.
  const [other] = (await ana.read()).body.posts;
  // Pinned first, so that the removal has a pin to clear.
  await conductor.pin(other.id);
  expect(await zidureStaff.removePost(relay.zidure.folder, `gardeners/${other.id}`)).toBe(
    "The post is removed.",
  );
  expect((await ana.read()).body).toMatchObject({ posts: [], community: { pins: [] } });
});

test("a new mark brings nobody more posts than others have", async () => {
  const { conductor, rest } = await community(1, { publicPostsPerHour: 2 });
  const [ana] = rest;
  await conductor.found("gardeners");
  await letIn(conductor, ana);
  // The limit is two an hour, so the third post is refused. After the new mark the next one has to
  // be refused as well, or the count would hang on the mark.
  for (const status of [201, 201, 429]) expect((await ana.post("Words")).status).toBe(status);
  expect((await ana.remark()).status).toBe(200);
  expect((await ana.post("Words")).status).toBe(429);
});

test("a post with very many replies doesn't take the place of the others", async () => {
  const { conductor, id, relay } = await community(0);
  await conductor.found("gardeners");
  const { body: welcome } = await conductor.post("Welcome, who are you?");
  await conductor.pin(welcome.id);
  const { body: news } = await conductor.post("News");
  await conductor.post("Good news", { parent: news.id });
  const { store } = relay.zidure;
  // Read from the table, so that the copies take over whatever columns it has. n, id and parent
  // are left out because each copy gets its own.
  const columns = store.all<{ name: string }>("SELECT name FROM pragma_table_info('posts')");
  const copied = columns.map(({ name }) => name).filter((name) => !["n", "id", "parent"].includes(name));
  store.run(
    `WITH RECURSIVE many (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM many WHERE i < 6000)
      INSERT INTO posts (id, parent, ${copied}) SELECT 'reply ' || i, posts.id, ${copied} FROM posts, many WHERE posts.id = ?`,
    welcome.id,
  );
  // The replies were written past the calls, so the number that the post shows has to be set by
  // hand.
  store.run("UPDATE posts SET reverbs = 6000 WHERE echo = ? AND id = ?", id, welcome.id);
  // Says nothing of order or of the replies that may be there too. Only these three mustn't be
  // crowded out.
  expect(await conductor.words()).toEqual(
    expect.arrayContaining(["Welcome, who are you?", "News", "Good news"]),
  );
});

test("very long posts take the place of no others, and are there for whoever reads on", async () => {
  const { clock, conductor, id } = await community(0);
  await conductor.found("gardeners", { listing: "open" });
  await conductor.rekey({ isOpen: true });
  await conductor.read();
  const { body: news } = await conductor.post("News");
  await conductor.post("Good news", { parent: news.id });
  const long: string[] = [];
  while (long.length < 21) {
    // Moves the clock, so that each post has a time of its own.
    await clock.skip(1);
    long.push((await conductor.post("x".repeat(299_000))).body.id);
  }
  expect(await conductor.words()).toEqual(expect.arrayContaining(["News", "Good news"]));

  // Those that are pinned come first, and leave no room for the newest.
  for (const pins of [[], long.slice(0, 14)]) {
    // First without pins, then with the 14 oldest of the long ones, which have 4,186,000
    // characters by themselves.
    await conductor.pin(...pins);
    const ids = new Set<string>();
    let before: number | undefined;
    // Undefined at first, which asks for the first page. null says that there is no next one.
    while (before !== null) {
      const { next, posts } = (await conductor.user.in(id, `GET /open${before ? `?before=${before}` : ""}`))
        .body;
      for (const { id } of posts) ids.add(id);
      // A page that leads to itself would keep this loop going for ever.
      expect(next).not.toBe(before);
      before = next;
    }
    // 21 long posts, "News" and "Good news".
    expect(ids.size).toBe(23);
  }
});

test("a code lets one person in, also when the relay is killed between two who have it", {
  timeout: 90_000,
}, async () => {
  const folder = await emptyFolder();
  let { url, relay } = await startRelayProgram(folder);
  // Reads the variable when the test ends, so it is the second program that is killed, as relay
  // has been set anew by then.
  onTestFinished(() => void relay.kill("SIGKILL"));
  const id = echo.newId();
  const devices = await Promise.all([0, 1, 2].map(() => new PlainDevice(url).signUp()));
  // The program runs by the real time, so these users do too.
  const people = devices.map((device) => new CommunityMember(new PublicUser(device, Date.now), id));
  const [conductor, ana, bob] = people as Six;
  await conductor.found("gardeners");
  const code = inviteCode.newCode();
  await conductor.makeCodes(30, code);
  // Each has a token already, so that both requests come at once.
  await Promise.all([ana.read(), bob.read()]);
  const both = [ana, bob].map(async (one) => ({ one, status: (await one.join({ invite: code })).status }));
  // The relay is killed as soon as one of them has an answer, while the other may still be under
  // way.
  const first = await Promise.race(both);
  relay.kill("SIGKILL");
  // The other request may fail with the connection. It only has to be over before the relay starts
  // again.
  await Promise.allSettled(both);
  ({ url, relay } = await startRelayProgram(folder));
  for (const device of devices) device.relay = url;
  const again = [await ana.join({ invite: code }), await bob.join({ invite: code })];
  // Neither is let in now: one is known already, for the other the code is used. Sorted, since
  // either may have been first.
  expect(again.map(({ body }) => body.error).sort()).toEqual(["code_used", "duplicate"]);
  const [isIn] = (await conductor.list("requests")).body.items;
  // Two cases in one line: if the first answer was a yes, that person has to be in, and if it was
  // a refusal, it has to be the other one.
  expect(isIn.member === first.one.mark, "whoever was told that they are in").toBe(first.status === 200);
});

test("whatever is sent, nobody's keys or files are harmed", async () => {
  const { conductor, id, rest } = await community(2);
  const [ana, eve] = rest;
  await conductor.found("gardeners");
  await letIn(conductor, ana);
  const invite = await conductor.link();
  // Nothing can be sealed to a point of low order, so no new key could be made while it is a member's.
  for (const box of [b64u(new Uint8Array(32)), "x", eve.box.slice(1)])
    expect(await eve.join({ box, invite }), box).toMatchObject({ status: 400 });
  // In turn a path as an id, a path as a file, an epoch that doesn't exist, and a path as the post
  // that is answered.
  for (const more of [
    { id: "../../../../etc/passwd" },
    { media: ["../posts"] },
    { epoch: 99 },
    { parent: "../x" },
  ])
    expect((await ana.post("Words", more)).status).toBeGreaterThanOrEqual(400);
  expect((await ana.post("\u0001".repeat(20_000))).status).toBe(201);
  expect((await ana.post("x".repeat(700_000))).status).toBeGreaterThanOrEqual(400);
  const large = await ana.upload(Buffer.alloc(30_000_000));
  // The limit for a file lies between this size and the 20,000,000 bytes that are taken below.
  expect(large).toMatchObject({ status: 413, body: { error: "too_big" } });
  expect((await ana.upload(Buffer.alloc(20_000_000))).status).toBe(201);
  for (const path of [
    "join",
    "keys",
    "decide",
    "posts",
    "pin",
    "codes",
    "settings",
    "remark",
    "invite",
    "banner",
    "mod",
  ])
    for (const body of [{}, { id: 1, wraps: [null], pids: {}, member: [], epoch: -1, prices: 3, op: "make" }])
      expect((await eve.user.in(id, `POST /${path}`, body)).status, path).toBeLessThan(500);
  expect((await eve.user.in(id, "GET /staff/..%2Fmembers")).status).toBe(404);
  // Each new mark makes a key that is just being made useless, so nobody changes theirs all the time.
  expect((await ana.remark()).status).toBe(200);
  expect(await ana.remark()).toEqual(refused(401, "bad_token"));
});

test("a full list of requests lets its oldest go, so that nobody can close a community", async () => {
  const { clock, conductor, rest } = await community(3, { communityRequests: 2 });
  await conductor.found("gardeners");
  const invite = await conductor.link();
  for (const who of rest.slice(0, 3)) {
    expect((await who.join({ invite })).body).toEqual({ state: "requested" });
    // A second between them, so that it is clear which request is the oldest.
    await clock.skip(1000);
  }
  const waiting = (await conductor.list("requests")).body.items.map(
    ({ member }: { member: string }) => member,
  );
  // Three asked where two have room, so the first was let go.
  expect(waiting).toEqual(rest.slice(1, 3).map(({ mark }) => mark));
  // Whoever was let go may ask again, and the answer to them may have been lost.
  for (let times = 0; times < 2; times++)
    expect((await rest[0].join({ invite })).body).toEqual({ state: "requested" });
  // Asking twice takes one place, not two, and the list stays at its limit.
  expect((await conductor.list("requests")).body.items).toHaveLength(2);
});

test("nobody is kept from an @handle by a community that was founded under the id of their key", async () => {
  const { rest } = await community(2);
  const [bob, eve] = rest;
  const owner = bob.user;
  // Bob has the handle and then deletes it, after which the id of his key is free for somebody
  // else to found under.
  await owner.create("bob");
  const sig = owner.sign(echo.voiceDeleteMessage(owner.id, owner.day));
  await owner.call(`POST /api/echo/${owner.id}/delete`, { day: owner.day, sig });
  const squatter = new CommunityMember(eve.user, owner.id);
  expect((await squatter.found("nothing_here")).status).toBe(201);

  // The name is refused, since the community holds it, although its id is the one of Bob's key.
  expect(await owner.create("nothing_here")).toEqual(refused(409, "taken"));
  // With a name that is free, Bob gets his profile back under that id.
  expect(await owner.create("bob")).toMatchObject({ status: 201, body: { kind: "voice", handle: "bob" } });
  // In the first test a founder could repeat this call. Here the id is Bob's again, so the
  // repetition is refused.
  expect(await squatter.found("nothing_here")).toEqual(refused(409, "taken"));
});

test("a flood of long requests doesn't keep the staff from answering any, or from letting in who has paid", async () => {
  const { conductor, relay, rest } = await community(2);
  const [eve, ana] = rest;
  await conductor.found("gardeners");
  const invite = await conductor.link();
  await eve.join({ invite });
  await ana.join({ invite });
  const { store } = relay.zidure;
  // About 16,000 characters for each request. With a thousand of them that makes some 16,000,000,
  // far more than the answer below may have.
  const long = JSON.stringify(Array.from({ length: 16 }, () => "w".repeat(1000)));
  store.run("UPDATE community_members SET who = ? WHERE mark = ?", long, eve.mark);
  store.run("UPDATE community_members SET state = 'paid' WHERE mark = ?", ana.mark);
  // The number before the mark makes each copy somebody else.
  const copy = `INSERT INTO community_members (community, mark, box, role, state, since, note, who)
    SELECT community, ? || mark, box, role, state, since, note, who FROM community_members WHERE mark = ?`;
  for (let n = 0; n < 999; n++) store.run(copy, `${n}`, eve.mark);
  const { items } = (await conductor.list("requests")).body;
  expect(JSON.stringify(items).length).toBeLessThan(2_500_000);
  expect(items[0]).toMatchObject({ member: eve.mark });
  // Ana has paid and comes last, and is in the answer although the long requests before her would
  // fill it several times over.
  expect(items.at(-1)).toMatchObject({ member: ana.mark, state: "paid" });
});
