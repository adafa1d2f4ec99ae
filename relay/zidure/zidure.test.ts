/*
 * Runs a relay inside the test process and drives its public side as its users would, through
 * signed calls, holding the answers against exact statuses, error words and records. Most tests
 * start in publicSide, which gives back the relay, its clock and some signed-up users; those that
 * need other network addresses or no profile build on relayAlone directly. Time passes only where
 * a test moves the clock, so day-bound signatures, tokens and expiry times can be checked exactly.
 * Some tests also reach past the calls into the store, the files on disk or the staff's commands,
 * to set up what calls would make slowly or to see what calls don't show.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { x25519Pair } from "#crypto/primitives/primitives.ts";
import { findNonce } from "#crypto/primitives/proof-of-work.ts";
import { EchoPublicCrypto as echo } from "#crypto/zidure/public-statements.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost, WaveCard } from "#records/zidure/public-post.ts";
import { hours, minutes } from "#test/clock.ts";
import { relayAlone } from "#test/relay.ts";
import { PublicUser, rewritten, ticketOf } from "#test/zidure/public-user.ts";
import type { Relay } from "../relay.ts";
import type { Limits } from "../server/limits.ts";
import { zidureStaff } from "./staff.ts";

/**
 * One small picture serves throughout: it is uploaded as it stands, compared byte for byte with
 * what is served, and padded with zeros to reach the size limit. Changing it changes what those
 * tests measure.
 */
const png = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII=",
  "base64",
);

/**
 * Gives one user for each handle, in the same order. An empty handle stands for somebody who has
 * signed up but has no profile, which is how the tests get readers, repliers and strangers.
 */
async function publicSide<Names extends string>(limits: Partial<Limits>, ...handles: Names[]) {
  const { clock, device, relay } = await relayAlone(limits);
  const users: PublicUser[] = [];
  for (const handle of handles) {
    // The user gets a function and not a time, so that after the clock is moved the same user
    // signs and asks for tokens with the new day.
    const user = new PublicUser(await device().signUp(), () => clock.now());
    if (handle) expect(await user.create(handle)).toMatchObject({ status: 201 });
    users.push(user);
  }
  // The cast promises three users whatever number of handles was passed, which spares the tests a
  // check on each one. A test that takes more users out of the array than it gave handles gets
  // undefined, and the compiler won't say so.
  return { clock, relay, users: users as [PublicUser, PublicUser, PublicUser] };
}

/** All that the public side has on disk. */
async function kept({ zidure }: Relay): Promise<string> {
  // With a write-ahead log, SQLite keeps recent commits in the second file until they are carried
  // over, so a search in the database file alone could miss them. Read as latin1, each byte
  // becomes exactly one character, which lets a test look for raw bytes as well as for text.
  const files = ["zidure.db", "zidure.db-wal"].map((name) => readFile(join(zidure.folder, name), "latin1"));
  return (await Promise.all(files)).join();
}

/**
 * Matches an answer by its status and its body and leaves the rest of it, such as the headers,
 * open. The body is compared as a whole, so an answer with further fields beside the error doesn't
 * match.
 */
const refused = (status: number, error: string) => expect.objectContaining({ status, body: { error } });

test("a profile is that of its key, and its name nobody else's", async () => {
  const { users } = await publicSide({}, "ana", "", "");
  const [ana, bob] = users;
  // Bob has no profile himself, and asks without a token for this one: looking at a profile needs
  // neither. The lookup by key further down must give the very same record as this one by id.
  const { body } = await bob.call(`GET /api/echo/${ana.id}`);
  const record = PublicEcho.fromJson(body);
  expect(record).toMatchObject({ kind: "voice", review: "open", dm: false, pav: "paw:0" });
  expect(echo.boxKeyIsVoices(record)).toBe(true);
  expect((await bob.call(`GET /api/echo/voice-of/${ana.pub}`)).body).toEqual(body);
  expect((await bob.call("GET /api/echo/handle/ana")).body).toEqual({
    available: false,
    reason: "taken",
    suggestions: ["ana_", "ana1", "ana_1"],
  });

  // Two rules share one answer. Bob is refused because the name belongs to Ana, while Ana is
  // refused under a name that is still free, because her key already has a profile.
  expect(await bob.create("ana")).toEqual(refused(409, "taken"));
  expect(await ana.create("ana2")).toEqual(refused(409, "taken"));
  expect(await bob.create("velmura_")).toEqual(refused(400, "reserved"));
  // The second argument replaces single fields of what is sent. Somebody else's id, a title of
  // nothing but a space, and a handle other than the one create was called with are each turned
  // down with an error of their own.
  expect(await bob.create("bob", { id: ana.id })).toEqual(refused(400, "bad_id"));
  expect(await bob.create("bob", { title: " " })).toEqual(refused(400, "bad_title"));
  expect(await bob.create("bob", { handle: "bert" })).toEqual(refused(403, "forbidden"));
  // A handle may be called like a call.
  expect((await bob.create("posts")).status).toBe(201);
  // The last part of this path is also the last part of the call that lists a profile's posts. It
  // has to be read as a handle here, and lead to Bob.
  expect((await ana.call("GET /api/echo/voice/posts")).body.voice.id).toBe(bob.id);
});

test("a post travels to those who follow, search or are named, and stays one when it is sent again", async () => {
  const { users } = await publicSide({}, "ana", "bob", "");
  const [ana, bob, eve] = users;
  const { id: picture } = (await ana.upload(ana.id, png)).body;
  // The accent is a separate character after the e here, while the path below asks for the tag
  // with é as one character, %C3%A9. Both have to meet, so tags can't be compared as they were
  // typed. Upper case in the text against lower case in the tags must not matter either.
  const words = { body: "Hi @bob #News #Cafe\u0301", tags: ["news", "cafe\u0301"], at: ["bob"] };
  const draft = { id: echo.newId(), ...words, media: [picture] };
  const first = await ana.post(ana.id, draft);
  expect(first.status).toBe(201);
  // The draft carries its own id, so sending it again is recognised as the same post: the second
  // answer repeats the first one, body and all, and the thread further down still starts with this
  // post.
  expect(await ana.post(ana.id, draft)).toMatchObject({ status: 201, body: first.body });
  expect(EchoPost.fromJson(first.body)).toMatchObject({ voice: { handle: "ana" }, media: [picture] });

  const [found] = await eve.thread(ana.id);
  expect(found).toMatchObject({ id: draft.id, body: draft.body });
  // The feed, two tags and a search each have to give the one post exactly once. The search has
  // its second word in capitals and finds it nevertheless. The path is passed as the message, so a
  // failure tells which of the four it was.
  for (const path of ["feed?form=clip", "frequency/news", "frequency/caf%C3%A9", "search?q=hi%20NEWS"]) {
    const { posts } = (await eve.call(`GET /api/echo/${path}`)).body;
    expect(
      posts.map((card: unknown) => WaveCard.fromJson(card).echo.handle),
      path,
    ).toEqual(["ana"]);
  }
  expect((await eve.call("GET /api/echo/search?q=an")).body.echoes).toMatchObject([{ handle: "ana" }]);
  // Nobody is listed before they have posted.
  expect((await eve.call("GET /api/echo/search?q=bob")).body.echoes).toEqual([]);
  expect((await eve.call("GET /api/echo/directory")).body.echoes).toMatchObject([{ handle: "ana" }]);
  // What is typed is searched for as words and not as an expression. The post has "hi" but no "x",
  // so an OR that worked as an operator would find it. A lone quotation mark would be a syntax
  // error in a full-text query. An answer without any posts field counts as empty here.
  for (const expression of ["hi%20OR%20x", "-hi%20x", "body:x", "%22"])
    expect((await eve.call(`GET /api/echo/search?q=${expression}`)).body.posts ?? []).toEqual([]);

  const media = await eve.call(`GET /api/echo/${ana.id}/media/${picture}`);
  expect(media.headers.get("content-type")).toBe("image/png");
  // Without this header a browser may guess another type from the bytes of an uploaded file and
  // treat it as something else than a picture.
  expect(media.headers.get("x-content-type-options")).toBe("nosniff");
  expect(Buffer.from(media.body)).toEqual(png);

  // Eve has no profile and can still reply under Ana's. Her reply is live at once, since no review
  // is switched on, and has no voice field, because there is no profile to name.
  const reply = await eve.post(ana.id, { body: "Yes", parent: draft.id });
  expect(reply.body).toMatchObject({ parent: draft.id, status: "live" });
  expect(reply.body).not.toHaveProperty("voice");
  const quote = { kind: "resound", echo: ana.id, id: draft.id };
  expect((await bob.post(bob.id, { ref: quote })).body.ref_post.echo.handle).toBe("ana");
  // Each of Bob's two calls makes a new post, unlike the draft sent twice above, so it is the
  // reference to the same post that makes the second a duplicate. The count of resounds stays at
  // 1.
  expect(await bob.post(bob.id, { ref: quote })).toEqual(refused(409, "duplicate"));
  expect((await eve.thread(ana.id))[0]).toMatchObject({ reverbs: 1, resounds: 1 });

  expect(await bob.notices()).toMatchObject([{ kind: "mention", card: { id: draft.id } }]);
  // Removing a post also takes back the notice to whoever was named in it, its picture and its
  // place in the search. The post itself stays in the thread without words, still with its count
  // of replies, so that Eve's reply keeps its parent.
  expect((await ana.moderate(ana.id, "remove", draft.id)).status).toBe(200);
  expect(await bob.notices()).toEqual([]);
  expect((await eve.thread(ana.id))[0]).toMatchObject({ removed: true, body: "", media: [], reverbs: 1 });
  expect((await eve.call(`GET /api/echo/${ana.id}/media/${picture}`)).status).toBe(404);
  expect((await eve.call("GET /api/echo/search?q=hi")).body.posts).toEqual([]);

  // The feed of short posts takes none that only says nothing of its form.
  expect((await ana.post(ana.id, { body: "a".repeat(501) })).body.form).toBe("chapter");
});

test("nothing gets in that isn't signed as a whole, by the right key, under the right token", async () => {
  const { clock, users } = await publicSide({}, "ana", "bob", "");
  const [ana, bob, eve] = users;
  // Takes the token as it is and puts it in the header by hand, so that tokens can be tried which
  // a user wouldn't send.
  const read = (token: string) =>
    eve.call(`GET /api/echo/${ana.id}/posts`, undefined, { "x-velmura-attune": token });
  const token = await eve.attune(ana.id);
  expect((await read(token)).status).toBe(200);
  // The text is word for word that of a token for reading Ana's posts today, but it was signed as
  // a hype ticket. It has to be refused below, so the text alone doesn't make a token: the kind it
  // was signed for counts too.
  const [hype = ""] = await eve.mint("hype", [`velmura-echo-attune-v1:${ana.id}:${eve.day}`]);
  const lastWeek = await eve.attune(ana.id, echo.utcDay(clock.now() - hours(7 * 24)));
  // In order: no token, one without the right shape, one for another profile, one for a day a week
  // ago, and the one signed as a ticket. All get the same answer, which doesn't tell what was
  // wrong with them.
  for (const other of ["", "x.y", await eve.attune(bob.id), lastWeek, hype])
    expect(await read(other)).toEqual(refused(401, "bad_token"));

  const post = { id: echo.newId(), body: "B" };
  // The signature is made over the id and the body alone. The title and the tag are added to what
  // is sent afterwards, so they aren't covered by it, and the whole post is refused and not just
  // those two fields.
  const sig = ana.sign(echo.postMessage({ echo: ana.id, ...post }));
  const weak = { ...post, pn: ana.pub, sig, title: "T", og: "tag" };
  expect(await ana.in(ana.id, "POST /posts", weak)).toEqual(refused(403, "forbidden"));
  expect(await eve.post(ana.id, { body: "Mine" })).toEqual(refused(403, "forbidden"));
  // The tags that are sent have to be those in the text: "#a1" with the tag "a2" doesn't fit,
  // although the signature does.
  expect(await ana.post(ana.id, { body: "#a1", tags: ["a2"] })).toEqual(refused(400, "bad_body"));
  expect(await ana.post(ana.id, { body: "B", og: "" })).toEqual(refused(400, "untagged"));
  // Eve may upload a picture under Ana's profile, but that doesn't make it Ana's: a post of Ana's
  // can't take it.
  const { id } = (await eve.upload(ana.id, png)).body;
  expect(await ana.post(ana.id, { media: [id] })).toEqual(refused(400, "bad_media"));
  expect(await ana.upload(ana.id, Buffer.from("<html><script>"))).toEqual(refused(400, "bad_image"));
  // One byte more than 2 MiB, which is 2,097,152. Without its first byte it has just the size that
  // is still taken, but no longer begins as a picture, and so is refused for its content. The
  // whole one begins properly and is refused for its size. Together they pin the limit to the
  // byte.
  const large = Buffer.concat([png, Buffer.alloc(2_097_153 - png.length)]);
  expect(await ana.upload(ana.id, large.subarray(1))).toEqual(refused(400, "bad_image"));
  expect(await ana.upload(ana.id, large)).toEqual(refused(413, "too_big"));
  // Ana can read her own thread, and it is empty: none of the refused calls has left a post
  // behind.
  expect(await ana.thread(ana.id)).toEqual([]);
});

test("one token gives one like, and one ticket one hype", async () => {
  const { clock, users } = await publicSide({}, "ana", "", "");
  const [ana, eve] = users;
  const one = (await ana.post(ana.id, { body: "One" })).body.id;
  const other = (await ana.post(ana.id, { body: "Other" })).body.id;
  const like = async (method: string, vote: string) =>
    (await eve.in(ana.id, `${method} /posts/${one}/amplify`, { vote })).body.amp;
  // Eve sends four votes with three different marks. The number of likes is 1 after each of them,
  // so it isn't the mark, which she can choose freely, that makes a like count.
  const likes = [];
  for (const vote of ["a", "b", "c", "a"]) likes.push(await like("POST", vote));
  expect(likes).toEqual([1, 1, 1, 1]);
  // Taking the like back brings the number to 0, and liking again brings it to 1: a like that was
  // withdrawn doesn't use up the right to give one.
  expect([await like("DELETE", "a"), await like("POST", "a")]).toEqual([0, 1]);

  // Keys cost nothing, and what their photos take stays taken.
  const show = async (user: PublicUser) => {
    // The key and the signature are those of the given user, but the call goes out through Eve
    // either way. The second photo therefore comes with a valid signature by a new key and is
    // refused on account of Eve's token.
    const sig = user.sign(echo.pnPhotoMessage(ana.id, png));
    return await eve.in(ana.id, "POST /me/photo", { pn: user.pub, b64: png.toString("base64url"), sig });
  };
  expect((await show(eve)).status).toBe(200);
  expect(await show(eve.withNewWords())).toEqual(refused(401, "bad_token"));

  const texts = ["A", "B", "C"].map(
    (nonce) => `velmura-echo-hype-v1:${echo.isoWeek(clock.now())}:${nonce.repeat(22)}`,
  );
  const [ticket = ""] = await eve.mint("hype", texts);
  // The three tickets above have used up what Eve gets in this week, so asking for the same texts
  // once more fails as well. Only the first of the three is used from here on.
  await expect(eve.mint("hype", texts)).rejects.toThrow("429");
  const hype = (post: string, token: string) =>
    eve.call(`POST /api/echo/${ana.id}/posts/${post}/hype`, ticketOf(token));
  expect((await hype(one, ticket)).body).toEqual({ hype: 1 });
  // The same ticket in another form, on the same post, is answered like a repeated call and the
  // number stays at 1. On another post it is spent. If the two forms counted as two tickets, the
  // number here would be 2 and the next call would go through.
  expect((await hype(one, rewritten(ticket))).body).toEqual({ hype: 1 });
  expect(await hype(other, rewritten(ticket))).toEqual(refused(409, "spent"));
  expect(await hype(other, await eve.attune(ana.id))).toEqual(refused(401, "bad_token"));
  const { posts } = (await eve.call("GET /api/echo/feed?form=clip")).body;
  // The post with a like and a hype comes first, although the other one was written after it, so
  // the feed isn't simply ordered by time.
  expect(posts.map(({ id }: { id: string }) => id)).toEqual([one, other]);
});

test("nobody gets more tickets than there are for a week by asking for several in one text", async () => {
  const { device } = await relayAlone();
  const eve = await device().signUp();
  const sign = (blinded: string[]) => eve.call("POST /api/echo_hype/sign", { blinded });
  // Five pieces of 256 bytes, filled with 0 to 4. Joined by commas they make an array with a
  // single entry, which a count of entries would take for one request. The five asked for properly
  // afterwards have to meet the limit.
  const five = Array.from({ length: 5 }, (_, index) => Buffer.alloc(256, index).toString("base64url"));
  await sign([five.join()]);
  expect((await sign(five)).status).toBe(429);
});

test("the feed goes on below its last rank, until all of it was given", async () => {
  // Sixty posts within the same hour and from one line are more than this test wants to be held up
  // by, so both limits are raised to 100.
  const { users } = await publicSide({ publicPostsPerHour: 100, publicPostsPerLine: 100 }, "ana");
  const [ana] = users;
  for (let post = 0; post < 60; post++) expect((await ana.post(ana.id, { body: "Tide" })).status).toBe(201);
  const page = async (cursor = "") => (await ana.call(`GET /api/echo/feed?form=clip${cursor}`)).body;
  const first = await page();
  const second = await page(`&cursor=${first.next}`);
  // Sixty posts make a page of 50 and one of 10, and the null says that there is no third. The
  // posts all have the same text, so the number of different ids below is what shows that none was
  // given on both pages.
  expect([first.posts.length, second.posts.length, second.next]).toEqual([50, 10, null]);
  expect(new Set([...first.posts, ...second.posts].map(({ id }: { id: string }) => id)).size).toBe(60);
});

test("however long posts are, everybody can fetch those of the next pages, and moderators what waits", async () => {
  const { users } = await publicSide({}, "ana", "eve");
  const [ana, eve] = users;
  // As long as a post can be: letters with as many accents as there is room for.
  const body = `#tide ${`a${"\u0301".repeat(9)}`.repeat(19_990)}`;
  const posts = 8;
  for (let post = 0; post < posts; post++)
    expect((await eve.post(eve.id, { body, form: "chapter", tags: ["tide"] })).status).toBe(201);
  // Every list in this test is fetched through here, so the size holds for each page. A post has
  // 199,906 characters: 6 for the tag and 19,990 times 10. Eight of them make 1,599,248, more than
  // the 1,500,000 allowed, so no list can pass by giving all of them at once.
  const fetched = async (path: string) => {
    const { body } = await ana.call(`GET /api/echo/${path}`);
    expect(JSON.stringify(body).length).toBeLessThan(1_500_000);
    return body;
  };
  // Each path ends in a query or in a question mark, so that the cursor can be appended with an
  // ampersand. An empty cursor asks for the first page.
  for (const path of ["feed?form=chapter", "frequency/tide?", "voice/eve?"]) {
    const ids = new Set();
    let next = "";
    do {
      const page = await fetched(`${path}&cursor=${next}`);
      for (const { id } of page.posts) ids.add(id);
      next = page.next;
    } while (next);
    // A set, so a post that came on two pages counts once, and one that was left out between two
    // pages is missed.
    expect(ids.size).toBe(posts);
  }

  const { id: parent } = (await ana.post(ana.id, { body: "Top" })).body;
  await ana.moderate(ana.id, "review", "all");
  for (let post = 0; post < posts; post++) await eve.post(ana.id, { body, parent, tags: ["tide"] });
  // The day is part of what is signed. One signature does for all rounds below because the clock
  // isn't moved meanwhile.
  const sig = ana.sign(echo.pendingMessage(ana.id, ana.day));
  const decided = new Set();
  // This list has no cursor: what is decided makes room for what still waits. Each round must
  // therefore bring at least one post, and the check for an empty answer also keeps the loop from
  // running on for ever.
  while (decided.size < posts) {
    const waiting = (await fetched(`${ana.id}/pending?by=${ana.pub}&day=${ana.day}&sig=${sig}`)).posts;
    expect(waiting).not.toEqual([]);
    for (const { id } of waiting) {
      decided.add(id);
      await ana.moderate(ana.id, "reject", id);
    }
  }
});

test("a whole @handle is found first, however many names begin with it", async () => {
  const { relay, users } = await publicSide({}, "ana", "");
  const [, eve] = users;
  // Copies Ana's row, the only one so far, into 31 profiles from max_i10 to max_i40, each with one
  // post so that it is listed. This has to happen before Eve has her profile, as the statement
  // would multiply that one too.
  relay.zidure.store.run(
    `WITH RECURSIVE many (i) AS (SELECT 10 UNION ALL SELECT i + 1 FROM many WHERE i < 40)
      INSERT INTO echoes (id, kind, handle, title, blurb, conductor, created, posts)
        SELECT id || i, kind, 'max_i' || i, title, blurb, conductor || i, created, 1 FROM echoes, many`,
  );
  await eve.create("max_i");
  const first = async (typed: string) =>
    (await eve.call(`GET /api/echo/search?q=${typed}`)).body.echoes[0].handle;
  expect(await first("max_i"), "she hasn't posted").toBe("max_i10");
  await eve.post(eve.id, { body: "Here I am" });
  // The sign in front, the capitals and the space at the end must not keep the handle from being
  // recognised as a whole.
  for (const typed of ["max_i", "@Max_I%20"]) expect(await first(typed)).toBe("max_i");
});

test("however long replies and Vazads are, everybody can fetch them, and the short ones among them", async () => {
  const { users } = await publicSide({}, "ana", "eve");
  const [ana, eve] = users;
  const { id: parent } = (await ana.post(ana.id, { body: "Top" })).body;
  await ana.post(ana.id, { body: "Reply", parent });
  // Three bytes for each accent, and six for what JSON has to escape.
  const accents = `a${"\u20d7".repeat(9)}`.repeat(20_000);
  const escaped = "\u0001".repeat(20_000);
  // In JSON, a text of accents takes 560,000 bytes, 20,000 times 1 + 27, and an escaped one
  // 120,000. Eight and thirty of them make about 8 million, over three times of what the answer
  // may have.
  for (const body of [...Array(8).fill(accents), ...Array(30).fill(escaped)])
    expect((await eve.post(ana.id, { body, parent })).status).toBe(201);
  const posts = await ana.thread(ana.id);
  expect(Buffer.byteLength(JSON.stringify(posts))).toBeLessThan(2_500_000);
  // The short post and the short reply are older than all the long ones and still have to be
  // there, as does at least one of the escaped texts. Which long ones are missing is left open.
  expect(posts.map(({ body }) => body)).toEqual(expect.arrayContaining(["Top", "Reply", escaped]));

  // Its author has no other list of them.
  const chapters = Array.from({ length: 40 }, (_, at) => `${at} ${"\u0915".repeat(19_000)}`);
  // Each letter takes three bytes, so a chapter has about 57,000 and forty have 2.28 million. All
  // forty are expected back, while the thread also holds the long replies from above: Ana's own
  // posts go before those.
  for (const body of chapters) expect((await ana.post(ana.id, { body, form: "chapter" })).status).toBe(201);
  expect((await ana.thread(ana.id)).map(({ body }) => body)).toEqual(expect.arrayContaining(chapters));

  await ana.post(ana.id, { body: "Now", kind: "flash" });
  // Again about 4.5 million bytes, all of them newer than Ana's one word. That one has to be in
  // the answer all the same, as its last.
  for (let post = 0; post < 8; post++) await eve.post(eve.id, { body: accents, kind: "flash" });
  const { flashes } = (await ana.call(`GET /api/echo/flashes?voices=${ana.id},${eve.id}`)).body;
  expect(Buffer.byteLength(JSON.stringify(flashes))).toBeLessThan(2_500_000);
  expect(flashes.at(-1).body).toBe("Now");
});

test("a profile with very many words is gone at once, and they leave the index with the next sweep", async () => {
  const limits = { publicPostsPerHour: 100, publicPostsPerLine: 100, publicWritesPerMinute: 100 };
  const { clock, relay, users } = await publicSide(limits, "ana", "eve");
  const [ana, eve] = users;
  const word = (at: number) => `w${at.toString(36)}`;
  // The words are all different, w0, w1 and so on, so that each adds an entry of its own to the
  // index. Cut to 19,999 characters, a text still has over 4,000 of them, and fifteen posts have
  // over 60,000.
  const body = `tide ${Array.from({ length: 30_000 }, (_, at) => word(at)).join(" ")}`.slice(0, 19_999);
  await ana.post(ana.id, { body: "tide" });
  for (let post = 0; post < 15; post++) await eve.post(eve.id, { body, form: "chapter" });
  // More than a search gives, and newer than what it has to find.
  for (let post = 0; post < 50; post++) await eve.post(eve.id, { body: "tide" });
  const sig = eve.sign(echo.voiceDeleteMessage(eve.id, eve.day));
  expect((await eve.call(`POST /api/echo/${eve.id}/delete`, { day: eve.day, sig })).status).toBe(200);
  // Only Ana's post may be found, although Eve's words are still in the index at this moment, as
  // the next check shows. Were her 50 newer posts sorted out only after the search had taken its
  // share, Ana's would be crowded out.
  expect((await ana.call("GET /api/echo/search?q=tide")).body.posts).toHaveLength(1);
  const { store } = relay.zidure;
  expect(store.all("SELECT post FROM ended_words")).not.toEqual([]);
  await clock.skip(hours(1));
  // The sweep goes on by itself after the clock has moved, so the table is looked at repeatedly
  // until nothing is left to do.
  await expect.poll(() => store.all("SELECT post FROM ended_words")).toEqual([]);
  // Fails where the index has other words than the posts.
  store.run("INSERT INTO words (words, rank) VALUES ('integrity-check', 1)");
});

test("whoever is muted or waits for review stays so with new words", async () => {
  const { clock, users } = await publicSide({}, "ana", "", "");
  const [ana, bob, eve] = users;
  const { id: top } = (await ana.post(ana.id, { body: "Top" })).body;
  expect(await bob.moderate(ana.id, "review", "all")).toEqual(refused(403, "forbidden"));
  await ana.moderate(ana.id, "review", "all");
  const { id, status } = (await bob.post(ana.id, { body: "Reply", parent: top })).body;
  expect(status).toBe("pending");
  expect(await eve.thread(ana.id)).toHaveLength(1);
  // A post that waits can't be replied to, not even by somebody who knows its id. Once it is
  // rejected, the same attempt gets 404, as if there were no such post.
  expect(await eve.post(ana.id, { body: "Reply", parent: id })).toEqual(refused(400, "bad_parent"));
  const sig = ana.sign(echo.pendingMessage(ana.id, ana.day));
  const queue = `GET /api/echo/${ana.id}/pending?by=${ana.pub}&day=${ana.day}&sig=${sig}`;
  expect((await ana.call(queue)).body.posts).toMatchObject([{ id }]);
  await ana.moderate(ana.id, "reject", id);
  expect(await eve.post(ana.id, { body: "Reply", parent: id })).toEqual(refused(404, "no_ref"));
  // Whoever wrote a rejected post still learns what became of it. One that its author takes back
  // while it waits, as below, leaves nothing, and asking for it gives 404.
  expect((await bob.in(ana.id, `GET /posts/${id}/status`)).body).toEqual({ status: "rejected" });
  const { id: regretted } = (await bob.post(ana.id, { body: "No", parent: top })).body;
  expect((await bob.moderate(ana.id, "remove", regretted)).status).toBe(200);
  expect((await bob.in(ana.id, `GET /posts/${regretted}/status`)).status).toBe(404);
  expect(await eve.thread(ana.id)).toHaveLength(1);

  await ana.moderate(ana.id, "appoint", eve.pub);
  expect((await eve.moderate(ana.id, "mute", bob.pub)).status).toBe(200);
  // What a moderator may do ends at the owner and at the choice of other moderators: Eve has just
  // muted Bob, but can neither mute Ana nor appoint anybody.
  expect(await eve.moderate(ana.id, "mute", ana.pub)).toEqual(refused(403, "forbidden"));
  expect(await eve.moderate(ana.id, "appoint", bob.pub)).toEqual(refused(403, "forbidden"));

  const moved = bob.withNewWords();
  // Old and new key sign the same text, so neither can be drawn in without agreeing, and the new
  // key signs a new box besides. The call goes out through Bob for any pair of keys: the
  // signatures decide, not who brings them.
  const succeed = (from: PublicUser, to: PublicUser) => {
    const text = echo.successionMessage(ana.id, from.pub, to.pub);
    const signatures = { sig_old: from.sign(text), sig_new: to.sign(text) };
    const box = echo.pubB64(x25519Pair());
    const boxed = { box, box_sig: to.sign(echo.voiceBoxMessage(ana.id, box)) };
    return bob.in(ana.id, "POST /succession", { old: from.pub, new: to.pub, ...signatures, ...boxed });
  };
  // Somebody who only writes here moves at once, and only once. Afterwards the new key is muted as
  // the old one was, and the old one can't be used any more. Being muted is checked on the new key
  // because it would otherwise end with new words.
  expect((await succeed(bob, moved)).status).toBe(200);
  expect((await succeed(bob, moved)).status).toBe(409);
  expect(await moved.post(ana.id, { body: "Me", parent: top })).toEqual(refused(403, "muted"));
  expect(await bob.post(ana.id, { body: "Me", parent: top })).toEqual(refused(403, "retired"));

  const heir = ana.withNewWords();
  // Here the profile itself is handed on, so it is accepted but not yet done: 202 and not 200.
  expect((await succeed(ana, heir)).status).toBe(202);
  // Any status that says "done" would lose the profile to whoever has new words twice in three days.
  expect(await succeed(heir, heir.withNewWords())).toEqual(refused(425, "moving"));
  const shown = async () => PublicEcho.fromJson((await eve.call(`GET /api/echo/${ana.id}`)).body);
  // One minute before the 72 hours are over the profile still belongs to the old key, and with the
  // last minute it passes to the new one. Nothing has to be called in between.
  await clock.jump(hours(72) - minutes(1));
  expect((await shown()).conductor).toBe(ana.pub);
  await clock.jump(minutes(1));
  const after = await shown();
  expect(echo.voiceKeyOf(after)).toBe(heir.pub);
  expect(echo.boxKeyIsVoices(after)).toBe(true);
  // Ana's old post is now shown under the key that the profile names, still with its handle, so
  // the thread doesn't fall apart into two writers.
  expect((await eve.thread(ana.id))[0]).toMatchObject({ pn: after.conductor, voice: { handle: "ana" } });
  expect((await succeed(heir, heir.withNewWords())).status).toBe(202);
});

test("newcomers wait until three of their posts are live, and what waits counts nowhere", async () => {
  const { users } = await publicSide({}, "ana", "", "");
  const [ana, bob, eve] = users;
  const { id: top } = (await ana.post(ana.id, { body: "Top" })).body;
  await ana.moderate(ana.id, "review", "new_voices");
  const statuses: unknown[] = [];
  for (const body of ["One", "Two", "Three", "Four"]) {
    const { id, status } = (await bob.post(ana.id, { body, parent: top })).body;
    statuses.push(status);
    const [first, ...replies] = await eve.thread(ana.id);
    // Both the count at the top post and the replies that Eve sees must be the number of live
    // ones. With the first three it is one less than were written, 0, 1 and 2, since the latest
    // still waits and is approved only afterwards. The fourth is live at once, and it is 4.
    expect([first?.reverbs, replies.length]).toEqual(
      Array(2).fill(statuses.length - Number(status !== "live")),
    );
    await ana.moderate(ana.id, "approve", id);
  }
  expect(statuses).toEqual(["pending", "pending", "pending", "live"]);
});

test("work is asked for after the token, and counts once", async () => {
  const { relay, users } = await publicSide({}, "", "", "");
  const [ana, eve] = users;
  // Set once everybody has signed up, and on the running relay, which takes up the new limit
  // without a restart.
  relay.limits.workBits = 4;
  const solve = async () => {
    const { bits, challenge, sig } = (await ana.call("GET /api/pow")).body;
    return { challenge, sig, nonce: `${findNonce(challenge, bits, 0, 1e6)}` };
  };
  expect(await ana.create("ana")).toEqual(refused(428, "pow"));
  expect((await ana.create("ana", { pow: await solve() })).status).toBe(201);
  const pow = await solve();
  const draft = { id: echo.newId(), body: "One", pow };
  // The wrong token is refused before the work is looked at, so the same piece of work is still
  // good for the next call. Had it been used up here, that call would fail. Once the post is in,
  // the work is spent.
  expect(await ana.post(ana.id, draft, "x.y")).toEqual(refused(401, "bad_token"));
  expect((await ana.post(ana.id, draft)).status).toBe(201);
  expect(await ana.post(ana.id, { body: "Two", pow })).toEqual(refused(428, "pow"));
  expect(await eve.call("GET /api/echo/search?q=one")).toEqual(refused(428, "pow"));
  // A GET has no body to put the work in, so it travels as JSON in a header.
  const proof = JSON.stringify(await solve());
  expect((await eve.call("GET /api/echo/search?q=one", undefined, { "x-velmura-pow": proof })).status).toBe(
    200,
  );
});

test("whatever is asked, the service answers, and a closed one says so", async () => {
  const { relay, users } = await publicSide({}, "ana", "", "");
  const [ana, eve] = users;
  const id = "x".repeat(22);
  // Queries with nothing to search for, far too long ones, and ones that look like full-text
  // syntax. Refusing them is fine and so is finding nothing; what counts is that none ends as a
  // failure of the server.
  for (const q of ["_", "\u0301", "a".repeat(5000), "NEAR(a b)", "a* ^b", "हिन्दी"])
    expect((await eve.call(`GET /api/echo/search?q=${encodeURIComponent(q)}`)).status).toBeLessThan(500);
  // Ids that don't exist, cursors that are no sensible number, and bodies whose fields are missing
  // or of the wrong type. The same loose measure holds: any status below 500.
  for (const route of [
    `GET /api/echo/${id}`,
    `GET /api/echo/${id}/avatar`,
    `GET /api/echo/${ana.id}/pn/x/photo`,
    `GET /api/echo/${ana.id}/media/x`,
    `GET /api/echo/${ana.id}/followers?cursor=-1e99`,
    "GET /api/echo/frequency/%23?cursor=1.1",
    "GET /api/echo/voice/%00?cursor=9.9",
    `POST /api/echo/${ana.id}/mod`,
    `POST /api/echo/${ana.id}/avatar`,
    `POST /api/echo/${ana.id}/profile`,
    `DELETE /api/echo/${ana.id}/posts/x/amplify`,
  ])
    expect(
      (await eve.call(route, route.startsWith("GET") ? undefined : { op: 1, b64: [], pav: {} })).status,
      route,
    ).toBeLessThan(500);
  for (const [path, body] of [
    ["posts", { id, media: "x" }],
    ["audio", {}],
    ["report", { reason: "x" }],
    ["follow", { vote: "1", as: {} }],
  ] as const)
    expect((await eve.in(ana.id, `POST /${path}`, body)).status, path).toBeLessThan(500);
  // Only somebody with a token may bring more than a small body, and not more than a file can need.
  const large = Buffer.alloc(4_000_000);
  expect(await eve.call(`POST /api/echo/${ana.id}/media`, large)).toEqual(refused(401, "bad_token"));
  expect(await eve.in(ana.id, "POST /media", large)).toMatchObject({
    status: 413,
    body: { error: "too_big" },
  });
  relay.zidure.open = false;
  expect(await eve.call(`GET /api/echo/${ana.id}`)).toEqual(refused(503, "echoes_closed"));
  // Neither a token nor work is sent, and two million bytes are. The answer is still that the
  // service is closed, so this is found out before the token is asked for.
  expect(await eve.call(`POST /api/echo/${ana.id}/media`, Buffer.alloc(2e6))).toEqual(
    refused(503, "echoes_closed"),
  );
});

test("followers are named only where both sides show their lists", async () => {
  const { users } = await publicSide({}, "ana", "bob", "eve");
  const [ana, bob, eve] = users;
  const follow = async (user: PublicUser, vote: string) => {
    const sig = user.sign(echo.followMessage(ana.id, user.id, user.day));
    const as = { voice: user.id, day: user.day, sig };
    return (await user.in(ana.id, "POST /follow", { vote, as })).status;
  };
  // Bob's second mark is that of new words.
  for (const [user, vote] of [
    [bob, "1"],
    [eve, "2"],
    [bob, "1"],
  ] as const)
    expect(await follow(user, vote)).toBe(200);
  const show = (user: PublicUser, isPublic: boolean) => {
    const sig = user.sign(echo.graphMessage(user.id, isPublic, user.day));
    return user.call(`POST /api/echo/${user.id}/graph`, { public: isPublic, day: user.day, sig });
  };
  expect((await show(eve, false)).status).toBe(200);
  const list = () => bob.call(`GET /api/echo/${ana.id}/followers`);
  // Three calls have made two followers, since Bob counts once. Eve has hidden her list, so she is
  // part of the total and of the others, but isn't named. The same setting closes the list of
  // those whom she follows.
  expect((await list()).body).toMatchObject({ total: 2, others: 1, voices: [{ handle: "bob" }], next: null });
  expect(await bob.call(`GET /api/echo/${eve.id}/following`)).toEqual(refused(403, "private"));
  const sig = bob.sign(echo.voiceDeleteMessage(bob.id, bob.day));
  expect((await bob.call(`POST /api/echo/${bob.id}/delete`, { day: bob.day, sig })).status).toBe(200);
  // With his profile Bob also leaves the followers, and the total falls from 2 to 1. The name is
  // free again at once, and his key may make a profile anew.
  expect((await list()).body).toMatchObject({ total: 1, others: 1, voices: [] });
  expect((await bob.create("bob")).status).toBe(201);
});

test("a Vazad loses its words after a day, and what no post took goes too", async () => {
  const { clock, relay, users } = await publicSide({}, "ana", "", "");
  const [ana, eve] = users;
  // Two uploads with different fates: no post takes the first one, while the second goes into the
  // Vazad. Both have to be gone in the end.
  const { id } = (await ana.upload(ana.id, png)).body;
  const { id: ofToday } = (await ana.upload(ana.id, png)).body;
  const { id: vazad } = (
    await ana.post(ana.id, { body: "Only for #today", kind: "flash", media: [ofToday], tags: ["today"] })
  ).body;
  const gone = (await ana.post(ana.id, { body: "A slip", kind: "flash" })).body.id;
  await ana.moderate(ana.id, "remove", gone);
  await eve.post(ana.id, { body: "Nice", parent: vazad });
  // A word that is also part of the path, the same id twice, and an unknown one must neither fail
  // nor make the Vazad appear twice.
  const live = async () =>
    (await eve.call(`GET /api/echo/flashes?voices=flashes,${ana.id},${ana.id},unknown`)).body;
  const stats = async () =>
    (await eve.call(`GET /api/echo/${ana.id}/flash_stats?ids=${vazad},${gone},unknown`)).body;
  const counts = { views: 0, amp: 0, replies: 1, status: "live" };
  expect((await live()).flashes).toMatchObject([
    { id: vazad, body: "Only for #today", media: [ofToday], voice: { handle: "ana" }, reverbs: 1 },
  ]);
  // The end is exactly 24 hours after the post, which can be compared to the millisecond because
  // the clock hasn't moved since. The removed one is still listed, marked as such, and the unknown
  // id is passed over.
  expect((await stats()).flashes).toEqual([
    { ...counts, id: vazad, expires: clock.now() + hours(24), removed: false },
    expect.objectContaining({ id: gone, removed: true }),
  ]);
  expect((await eve.call("GET /api/echo/feed?form=clip")).body.posts).toEqual([]);
  await clock.jump(hours(24));
  // After exactly 24 hours the words, the picture and the tags are gone. The empty place stays,
  // with its count, because Eve's reply hangs below it. The numbers stay available for its author
  // as well.
  expect(await eve.thread(ana.id)).toMatchObject([
    { id: vazad, body: "", media: [], tags: [], kind: "flash", reverbs: 1 },
    { body: "Nice" },
  ]);
  expect([await live(), (await stats()).flashes[0]]).toMatchObject([{ flashes: [] }, counts]);
  expect((await eve.call(`GET /api/echo/${ana.id}/media/${ofToday}`)).status).toBe(404);
  await clock.skip(hours(1));
  expect((await eve.call(`GET /api/echo/${ana.id}/media/${id}`)).status).toBe(404);
  // Not shown isn't enough: SQLite can leave the bytes of deleted rows in its files, so the files
  // themselves are searched.
  expect(await kept(relay)).not.toContain("Only for #today");
});

test("Vazads that are over take no post's place, and go once their author can no longer look them up", async () => {
  const { clock, relay, users } = await publicSide({ publicPostsPerHour: 1000 }, "ana", "");
  const [ana, eve] = users;
  await ana.post(ana.id, { body: "To stay" });
  const flash = async (body: string) => (await ana.post(ana.id, { body, kind: "flash" })).body.id;
  const first = await flash("first");
  const { id: parent } = (await eve.post(ana.id, { body: "Nice", parent: first })).body;
  await ana.post(ana.id, { body: "Thanks", parent });
  const { store } = relay.zidure;
  // Reads the column names from the database, so the copy below goes on working when the table
  // gets another column. Left out are those in which the copies must differ. The array becomes a
  // list with commas when it is put into the statement.
  const columns = store
    .all<{ name: string }>(
      "SELECT name FROM pragma_table_info('posts') WHERE name NOT IN ('n', 'id', 'expires')",
    )
    .map(({ name }) => name);
  // Adds 299 copies of the one Vazad, with the numbers 1 to 299 as ids and ends that lie a
  // millisecond apart. Together with the first there are 300, which would take very long through
  // calls.
  store.run(
    `INSERT INTO posts (id, expires, ${columns}) WITH RECURSIVE count (i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM count LIMIT 299)
      SELECT i, expires + i, ${columns} FROM posts, count WHERE body = 'first'`,
  );
  await clock.skip(hours(26));
  const shown = async (query: string) =>
    (await eve.in(ana.id, `GET /posts?${query}`)).body.posts.map(({ body }: { body: string }) => body);
  // One post is asked for, and it is the one to stay, not one of the 300 that are over and newer.
  // The first Vazad keeps its empty place for the sake of the replies, while the copies, which
  // have none, don't show.
  expect(await shown("latest=1")).toEqual(["To stay", "", "Nice", "Thanks"]);
  // A value that is no proper number is treated as if it weren't there, which gives the whole
  // thread of four.
  for (const odd of ["-1", "1.5", "x"]) expect(await shown(`latest=${odd}&since=${odd}`)).toHaveLength(4);
  const counted = async () =>
    (await eve.call(`GET /api/echo/${ana.id}/flash_stats?ids=${first}`)).body.flashes;
  expect(await counted()).toMatchObject([{ replies: 1 }]);
  await flash("last");
  await clock.skip(hours(26));
  // After another 26 hours the first Vazad is gone altogether, and the replies below it have gone
  // with it, also Ana's own. The ordinary post is untouched by this.
  expect([await counted(), await shown("since=0")]).toEqual([[], ["To stay"]]);
});

test("whoever has a profile's posts gets only what has changed since", async () => {
  const { clock, relay, users } = await publicSide({}, "ana", "bob", "");
  const [ana, bob, eve] = users;
  const post = async (user: PublicUser, body: string, more = {}) =>
    (await user.post(user.id, { body, ...more })).body.id;
  const liked = await post(ana, "Liked");
  const gone = await post(ana, "Gone");
  const left = await post(ana, "Left");
  const quoted = await post(bob, "Quoted");
  const quoting = await post(ana, "Look", { ref: { kind: "quote", echo: bob.id, id: quoted } });
  let until = 0;
  // Each call starts from where the last one ended and remembers the new end. The order of the
  // calls therefore matters: whatever one of them has brought, the next doesn't bring again.
  const news = async () => {
    const { body } = await eve.in(ana.id, `GET /posts?since=${until}`);
    until = body.until;
    return body;
  };
  expect((await news()).posts).toHaveLength(4);
  // When nothing has happened the end stays where it was, so asking again and again costs next to
  // nothing.
  expect(await news()).toMatchObject({ posts: [], counts: [], since: until, until });
  await eve.in(ana.id, `POST /posts/${liked}/amplify`, { vote: "a" });
  await ana.moderate(ana.id, "remove", gone);
  await bob.moderate(bob.id, "remove", quoted);
  await clock.skip(minutes(1));
  const added = await post(ana, "New");
  // A like changes only numbers, so that post comes as counts without its text. Posts come whole
  // when their content has changed: the removed one, the new one, and the one with the quotation,
  // because Bob has removed what it quotes. The one that was left alone comes in neither list.
  const { counts, posts } = await news();
  expect(counts).toEqual([{ id: liked, amp: 1, views: 0, reverbs: 0, resounds: 0, hype: 0 }]);
  expect(posts).toMatchObject([
    { id: gone, removed: true, body: "" },
    { id: quoting },
    { id: added, body: "New" },
  ]);
  expect(posts[1]).not.toHaveProperty("ref_post");

  // Whoever wrote them shows another face there.
  relay.zidure.store.run("UPDATE echoes SET title = 'Anna' WHERE id = ?", ana.id);
  expect((await news()).posts).toContainEqual(
    expect.objectContaining({ id: left, voice: expect.objectContaining({ title: "Anna" }) }),
  );
  // More than there is to have without it.
  until = 1;
  expect((await eve.in(ana.id, `GET /posts?since=1&latest=1`)).body).toMatchObject({
    posts: [{ id: added }],
  });
});

test("the public side's file names no account, and no token", async () => {
  const { relay, users } = await publicSide({}, "ana", "", "");
  const [ana] = users;
  await ana.post(ana.id, { body: "Hello" });
  const bytes = await kept(relay);
  // First shows that the files really hold what was written. Without it, the search for accounts
  // and tokens below would also succeed with files that are empty or the wrong ones.
  expect(bytes).toContain("Hello");
  // Goes through every token that the relay's own store has. The digests are bytes and are turned
  // into latin1, the same way in which the files were read, as they could not be found otherwise.
  for (const { account, token } of relay.store.all<{ account: string; token: Uint8Array }>(
    "SELECT account, digest AS token FROM tokens",
  ))
    for (const secret of [account, Buffer.from(token).toString("latin1")])
      expect(bytes).not.toContain(secret);
});

test("whoever runs the relay sees reports and requests, and decides while it runs", async () => {
  const { relay, users } = await publicSide({}, "ana", "", "");
  const [ana, eve] = users;
  const { id } = (await ana.post(ana.id, { body: "Buy\u001b[2J this" })).body;
  for (const reason of ["spam", "again"])
    expect((await eve.in(ana.id, `POST /posts/${id}/report`, { reason, note: "" })).status).toBe(200);
  // Eve has reported the same post twice, but it counts as one report. The reason that the list
  // shows is her first one, so the second must not turn up there.
  expect(await ana.notices()).toMatchObject([{ kind: "reported", n: 1, card: { id } }]);
  const { folder } = relay.zidure;
  // The staff's commands get just the folder, not the running relay, and work on what it keeps
  // there.
  const shown = (await zidureStaff.list(folder)).join("\n");
  expect(shown).toContain(`Post ana/${id} by @ana · `);
  // Only the list tells it from what she has written herself.
  const answer = (await eve.post(ana.id, { body: "Stolen boats", parent: id })).body.id;
  await eve.in(ana.id, `POST /posts/${answer}/report`, { reason: "illegal", note: "" });
  const letters = EchoPost.letters({ pn: eve.pub });
  expect((await zidureStaff.list(folder)).join("\n")).toContain(`Post ana/${answer} by ${letters} · `);
  // The post has an escape sequence in it that would clear a terminal. In the list it has to
  // appear as readable characters, so that a post can't change what is seen of the others.
  expect(shown).toContain("Buy\\u001b[2J this");
  expect(shown).not.toContain("again");
  expect(await zidureStaff.removePost(folder, `ana/${id}`)).toBe("The post is removed.");
  expect((await eve.thread(ana.id))[0]).toMatchObject({ id, removed: true, body: "" });

  // The call goes out as Ana's whoever signs, so with Eve as the user only the signature is
  // foreign, and that is enough for a refusal.
  const ask = async (user: PublicUser, proof = "https://ana.example/me") => {
    const sig = user.sign(echo.verifyAskMessage(ana.id, "person", proof, ana.day));
    return await ana.in(ana.id, "POST /verify", { kind: "person", proof, day: ana.day, sig });
  };
  const status = async () => {
    const sig = ana.sign(echo.verifyStatusMessage(ana.id, ana.day));
    return (await ana.call(`GET /api/echo/${ana.id}/verify?day=${ana.day}&sig=${sig}`)).body;
  };
  expect(await zidureStaff.giveMark(folder, "ana")).toBe("ana has not asked for a mark.");
  expect(await ask(eve)).toEqual(refused(403, "forbidden"));
  expect(await ask(ana, "http://ana.example/me")).toEqual(refused(400, "bad_request"));
  expect((await ask(ana)).body.request.state).toBe("pending");
  // The list has to show the code that belongs to this profile, since whoever decides compares it
  // with what is found at the address given as proof.
  expect((await zidureStaff.list(folder)).join("\n")).toContain(echo.verifyCode(ana.id));
  await zidureStaff.refuseMark(folder, "ana", "No code there");
  expect(await status()).toMatchObject({ request: { state: "declined", note: "No code there" } });
  // A refusal isn't final: Ana may ask again. The list is called once more before the mark is
  // given, because a mark needs a request that has been looked at.
  await ask(ana);
  await zidureStaff.list(folder);
  await zidureStaff.giveMark(folder, "ana");
  expect(await status()).toEqual({ verified: "person" });
  expect(await ask(ana)).toEqual(refused(409, "already"));
});

test("a mark is given for what was looked at, though its profile asks for another or is made anew", async () => {
  const { relay, users } = await publicSide({}, "eve");
  const [eve] = users;
  const { folder } = relay.zidure;
  const ask = async (kind: string) => {
    const proof = `https://eve.example/${kind}`;
    const sig = eve.sign(echo.verifyAskMessage(eve.id, kind, proof, eve.day));
    return (await eve.in(eve.id, "POST /verify", { kind, proof, day: eve.day, sig })).body.request;
  };
  await ask("person");
  await zidureStaff.list(folder);
  // While a request waits, a second one doesn't replace it: the answer is still the first, with
  // its proof. Otherwise the mark could go to something that nobody has looked at.
  expect(await ask("business")).toMatchObject({ proof: "https://eve.example/person" });
  expect((await zidureStaff.list(folder)).join("\n")).toContain("eve · a person");

  const sig = eve.sign(echo.voiceDeleteMessage(eve.id, eve.day));
  await eve.call(`POST /api/echo/${eve.id}/delete`, { day: eve.day, sig });
  await eve.create("eve");
  await ask("business");
  // The new profile has the same handle and the same key, but the list was last read before its
  // request was made. What was seen of the earlier profile doesn't count for this one, and the
  // mark is given only after another look.
  expect(await zidureStaff.giveMark(folder, "eve")).toContain("First look at");
  await zidureStaff.list(folder);
  expect(await zidureStaff.giveMark(folder, "eve")).toBe("eve is verified.");
});

test("a profile that others have filled for the day still takes what its owner and moderators say", async () => {
  const { users } = await publicSide({ publicPostsPerDay: 4 }, "ana", "", "");
  const [ana, bob, eve] = users;
  const { id: parent } = (await ana.post(ana.id, { body: "Hello" })).body;
  expect((await bob.post(ana.id, { body: "Hi", parent })).status).toBe(201);
  expect((await ana.moderate(ana.id, "appoint", bob.pub)).status).toBe(200);
  // Together with Bob's reply these are more than the four that a day allows, so the day is surely
  // full when the next one is tried. Bob wrote his before he was appointed.
  for (let replies = 0; replies < 4; replies++) await eve.post(ana.id, { body: "x", parent });
  expect(await eve.post(ana.id, { body: "x", parent })).toEqual(refused(429, "ceiling"));
  for (const user of [ana, bob])
    expect((await user.post(ana.id, { body: "Enough", parent })).status).toBe(201);
});

test("from one line or network comes so much in a day, under whatever keys, and the profile's owner goes on", async () => {
  const { clock, device } = await relayAlone({ publicPostsPerLine: 1, publicRequestsPerDay: 1 });
  // Built by hand and not with publicSide, because here each user needs an address, and several of
  // them share one.
  const user = async (address: string) => new PublicUser(await device(address).signUp(), () => clock.now());
  const ana = await user("192.0.2.1");
  const eve = await user("192.0.2.1");
  const other = await user("192.0.2.1");
  const friend = await user("192.0.2.2");
  // Somebody with an IPv6 connection has hundreds of lines.
  const lines = [1, 2, 3].map((line) => user(`2001:db8:1:${line}::1`));
  // The first one comes from another network. The three others share the first three groups of
  // their addresses and differ in the fourth, so each has a line of its own within one network.
  const [neighbour, ...others] = await Promise.all([user("2001:db8:2::1"), ...lines]);
  await ana.create("ana");
  // Opens the profile for messages, as a new one has dm set to false. The requests to the inbox
  // below depend on it.
  const look = { title: "Ana", blurb: "", box: echo.pubB64(x25519Pair()), pav: "paw:0", dm: true };
  await ana.call(`POST /api/echo/${ana.id}/profile`, {
    ...look,
    day: ana.day,
    sig: ana.sign(echo.voiceProfileMessage(ana.id, look, ana.day)),
    box_sig: ana.sign(echo.voiceBoxMessage(ana.id, look.box)),
  });
  // Three posts with a limit of one for each line: the owner isn't held to it, and what she writes
  // doesn't use up the share of the others on her line either, as Eve's first reply shows.
  for (const id of ["a".repeat(22), "b".repeat(22), "c".repeat(22)])
    expect(await ana.post(ana.id, { body: "mine", id })).toMatchObject({ status: 201 });
  const statuses = [];
  for (const one of [eve, other, friend, ...others, neighbour]) {
    const reply = await one.post(ana.id, { body: "theirs", parent: "a".repeat(22) });
    const request = await one.in(ana.id, "POST /inbox", { blob: "aaaa" });
    statuses.push([reply.status, request.status]);
  }
  // In the order of the loop: Eve passes, the other one on her line doesn't, and the friend on
  // another line does. Of the three lines in one network two pass and the third is refused, though
  // it has sent nothing before, so a network has a limit too. The neighbour's network is a
  // different one and passes.
  expect(statuses).toEqual([
    [201, 200],
    [429, 429],
    [201, 200],
    [201, 200],
    [201, 200],
    [429, 429],
    [201, 200],
  ]);
});
