/*
 * Starts a relay in this process on a folder of its own, fills one community straight through the
 * relay's store, and times what a phone then does with it. The phone's refreshCommunity is the
 * measured call throughout: first it makes and sends a new key, later it reads the posts twice.
 * The steps can't change places, because the posts are sealed with the key that the first refresh
 * leaves in the phone's membership. As the relay shares the process, withoutRelay takes the time
 * spent in its store off the phone's.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { b64u } from "#crypto/primitives/encoding.ts";
import { x25519Pair } from "#crypto/primitives/primitives.ts";
import { communitySeal } from "#crypto/zidure/community-seal.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { Relay } from "#relay/relay.ts";
import { newPhone } from "../phone.ts";
import { report } from "../report.ts";

/**
 * Counts the phone that creates the community, so 1,999 others are added to the roster.
 */
const members = 2000;
const posts = 500;

/**
 * A new key for a large community against sealing it for each member and nothing else, which it may take twice as long as; and
 * reading its posts again, which aren't opened a second time.
 */
export async function benchCommunities(): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), "velmura-communities-"));
  const relay = await Relay.start({ port: 0, folder });
  const { app, stop } = await newPhone(relay.url);
  await app.zidure.access.acceptEchoConsent();
  const { marks, memberships, reading, settings } = app.zidure.communities;
  const look = { title: "Large", blurb: "", rules: "", topics: ["food"], adult: false, prices: {} };
  const { error, id = "" } = await settings.createCommunity({ ...look, handle: "large", hidden: true });
  if (error) throw new Error(error);
  const { store } = relay.zidure;
  const { roster } = relay.zidure.communities;
  // Real public keys, as a key is sealed to each of them. The private halves are dropped, because
  // nobody opens these seals.
  const boxes = Array.from({ length: members - 1 }, () => x25519Pair().pub);
  store.whole(() => {
    for (const box of boxes)
      roster.add({
        community: id,
        mark: b64u(x25519Pair().pub),
        box: b64u(box),
        role: "member",
        state: "active",
        since: 0,
      });
    // Marks the community as due for a new key, which the next refresh by its creator makes.
    store.run("UPDATE communities SET rekey = 1 WHERE id = ?", id);
  });

  const key = communitySeal.newKey();
  // The baseline: one key sealed 1,999 times, with nothing stored or sent.
  const bare = await timed(async () => {
    for (const box of boxes) communitySeal.wrap(key, box);
  });
  const { longest, took } = await withoutRelay(store, () => reading.refreshCommunity(id, { anew: true }));
  report(`a new key for ${members} members`, ["made and sent", took], ["sealed for each", bare]);
  console.log(`the longest that anything else had to wait: ${longest.toFixed(0)} ms`);

  const membership = memberships.mine.get(id);
  const epoch = membership?.info.keyEpoch ?? 0;
  const current = membership?.keys.get(epoch);
  const mine = marks.keysOf(id);
  // Without the epoch's key and the phone's own mark no post could be sealed or signed, so a
  // refresh that made no key ends the run here.
  if (!membership || !current || !mine) throw new Error("there is no new key");
  store.whole(() => {
    for (let index = 0; index < posts; index++) {
      const post = EchoPublicCrypto.newId();
      const place = { community: id, post, epoch };
      const sealed = communitySeal.sealPost(current, place, { t: "words ".repeat(100) });
      // The signature covers the place and the sealed content, so both must be exactly what the
      // row below stores.
      const statement = communityStatements.sealedPostMessage(place, sealed, { parent: "", media: [] });
      store.run(
        `INSERT INTO posts (echo, id, pn, sig, body, title, kind, form, media, tags, at, og, created, status, epoch, fc, open)
        VALUES (@echo, @id, @pn, @sig, @body, '', 'sealed', 'clip', '', '', '', '', @created, 'live', @epoch, @fc, 0)`,
        {
          echo: id,
          id: post,
          pn: mine.mark64,
          sig: EchoPublicCrypto.sign(mine.mark, statement),
          body: sealed.sealed64,
          created: index,
          epoch,
          fc: b64u(sealed.fc),
        },
      );
    }
  });
  const first = await timed(() => reading.refreshCommunity(id, { anew: true }));
  const again = await timed(() => reading.refreshCommunity(id, { anew: true }));
  // Without this check, a refresh that opened nothing would pass for a very quick one.
  if (membership.posts.filter(({ text }) => text).length !== posts) throw new Error("not all posts are open");
  report(`reading ${posts} posts`, ["again", again], ["for the first time", first]);
  // The phone stops before the relay it talks to, and the folder goes last, since the relay works
  // in it.
  await stop();
  await relay.stop();
  await rm(folder, { recursive: true });
}

/** The relay works in this process too, and its time isn't the phone's. Gives also the longest time without a pause. */
async function withoutRelay(store: Relay["store"], work: () => Promise<unknown>) {
  const { whole } = store;
  let ofRelay = 0;
  // Every call of store.whole is timed while the work runs, also one that throws, thanks to the
  // finally.
  store.whole = (work) => {
    const begin = performance.now();
    try {
      return whole.call(store, work) as ReturnType<typeof work>;
    } finally {
      ofRelay += performance.now() - begin;
    }
  };
  let longest = 0;
  let isOver = false;
  const watch = async () => {
    while (!isOver) {
      const begin = performance.now();
      const before = ofRelay;
      await new Promise(setImmediate);
      // A turn of the event loop that took 80 ms, 50 of them in the relay's store, counts as 30.
      longest = Math.max(longest, performance.now() - begin - (ofRelay - before));
    }
  };
  const watching = watch();
  // The left side is awaited before ofRelay is read, so the sum is complete by then. The other way
  // round, it would subtract next to nothing.
  const took = (await timed(work)) - ofRelay;
  isOver = true;
  // Lets the last turn be counted before longest is given back.
  await watching;
  store.whole = whole;
  return { took, longest };
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const begin = performance.now();
  await work();
  return performance.now() - begin;
}
