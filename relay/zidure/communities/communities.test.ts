import { expect, test } from "vitest";
import { EchoPublicCrypto as echo } from "#crypto/zidure/public-statements.ts";
import { CommunityMember } from "#test/community-member.ts";
import { PublicUser } from "#test/public-user.ts";
import { relayAlone } from "#test/relay.ts";
import type { Limits } from "../../server/limits.ts";

const refused = (status: number, error: string) => expect.objectContaining({ status, body: { error } });

type Four = [CommunityMember, CommunityMember, CommunityMember, CommunityMember];

/** A community with its Conductor, and others who know where it is. */
async function community(others: number, limits: Partial<Limits> = {}) {
  const { clock, device, relay } = await relayAlone(limits);
  const id = echo.newId();
  const people: CommunityMember[] = [];
  for (let made = 0; made <= others; made++) {
    const user = new PublicUser(await device().signUp(), () => clock.now());
    people.push(new CommunityMember(user, id));
  }
  const [conductor, ...rest] = people as [CommunityMember, ...CommunityMember[]];
  return { clock, relay, id, conductor, rest: rest as Four };
}

async function letIn(conductor: CommunityMember, ...members: CommunityMember[]): Promise<void> {
  const invite = await conductor.link();
  for (const member of members) {
    expect((await member.join({ invite })).body).toEqual({ state: "requested" });
    expect(await conductor.decide("approve", member)).toMatchObject({ status: 200 });
    await member.read();
  }
}

test("an Exclusive community is joined by its link, and its members alone read it", async () => {
  const { conductor, id, rest } = await community(2);
  const [ana, eve] = rest;
  expect(await conductor.found("gardeners")).toMatchObject({
    status: 201,
    body: { id, key_epoch: 0, rekey: false },
  });
  expect((await conductor.found("gardeners")).status).toBe(201);
  expect(await ana.join()).toEqual(refused(403, "invite_required"));
  const invite = await conductor.link();
  expect((await ana.user.call(`GET /api/echo/invite/${invite}`)).body).toMatchObject({
    id,
    handle: "gardeners",
  });
  expect((await ana.join({ invite, note: "Hi" })).body).toEqual({ state: "requested" });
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
  expect((await eve.user.call("GET /api/echo/handle/gardeners")).body.available).toBe(false);
});

test("after a ban two of the staff make one new key, which the banned don't get and everybody else does", async () => {
  const { conductor, rest } = await community(4);
  const [co, ana, bob, late] = rest;
  await conductor.found("gardeners");
  await letIn(conductor, co, ana, bob);
  expect((await conductor.decide("appoint", co)).status).toBe(200);
  expect((await conductor.decide("remove", bob)).status).toBe(200);
  for (const staff of [conductor, co])
    expect((await staff.read()).body.community).toMatchObject({ rekey: true, key_epoch: 0, members: 3 });
  const both = await Promise.all([conductor.rekey(), co.rekey()]);
  expect(both.map(({ status }) => status).sort()).toEqual([200, 409]);

  // Somebody is approved by a device that doesn't know of the new key yet.
  await late.join({ invite: await conductor.link() });
  co.epoch = 0;
  expect(await co.decide("approve", late)).toEqual(refused(409, "stale_epoch"));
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
  expect(bob.open(body)).toBeUndefined();
});

test("strangers read what was posted while a community was open, and only while it is", async () => {
  const { conductor, id, rest } = await community(2);
  const [ana, eve] = rest;
  await conductor.found("gardeners");
  await letIn(conductor, ana);
  await conductor.post("Before");
  expect((await conductor.settings({ listing: "open" })).body).toMatchObject({
    listing: "open",
    rekey: true,
  });
  await conductor.rekey({ isOpen: true });
  await conductor.read();
  const { body: post } = await conductor.post("For all");
  const look = async () => (await eve.user.in(id, "GET /open")).body;
  const { keys, posts } = await look();
  for (const { epoch, key } of keys) eve.keys.set(epoch, Buffer.from(key, "base64url"));
  expect(posts.map((one: typeof post) => eve.open(one))).toEqual(["For all"]);
  const feed = async (query = "") => (await eve.user.call(`GET /api/echo/open_feed?form=clip${query}`)).body;
  expect(await feed()).toMatchObject({
    items: [{ community: id, id: post.id }],
    keys: [{ community: id, epoch: 1 }],
  });
  expect((await feed("&topics=tech")).items).toEqual([]);
  expect((await feed("&pool=wide")).items).toHaveLength(1);
  expect((await eve.user.call("GET /api/echo/directory")).body.echoes).toMatchObject([{ id, members: 2 }]);

  // An @handle may show it on its own page for as long as anybody may read it.
  await eve.user.create("eve");
  const ref = { kind: "resound", echo: id, id: post.id };
  const { ref_post } = (await eve.user.post(eve.user.id, { ref })).body;
  expect(ref_post).toMatchObject({ body: "", echo: { kind: "community", handle: "gardeners" } });

  await conductor.settings({ listing: "hidden" });
  expect(await eve.user.in(id, "GET /open")).toEqual(refused(403, "not_open"));
  expect((await feed()).items).toEqual([]);
  expect((await eve.user.thread(eve.user.id))[0]).not.toHaveProperty("ref_post");
  expect(await ana.post("Strangers have this key", { epoch: 1 })).toMatchObject({ status: 409 });
  await conductor.rekey();
  await conductor.read();
  await conductor.post("Among us");
  expect(await ana.words()).toEqual(["Before", "For all", "Among us"]);
});
