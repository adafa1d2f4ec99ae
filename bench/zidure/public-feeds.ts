/*
 * Fills a fresh relay with a thousand posts, then another with a million, and prints how long the
 * same reads take on both. The posts are written with SQL inside the relay's store, while the
 * reads go over HTTP as a stranger's would. Everything derived from the posts, such as hashtags,
 * words and ranks, has to be filled after them and before the first read.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Relay } from "#relay/relay.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { PublicUser } from "#test/zidure/public-user.ts";

const sizes = [1000, 1_000_000];
const asked = 100;
/**
 * Every post has "hello", but only one in a thousand has "w7", and one in fifty is a chapter. With
 * a million posts that makes 1,000 and 20,000.
 */
const calls = {
  feed: "feed?form=clip",
  hashtag: "frequency/news",
  "common word": "search?q=hello",
  "two words": "search?q=hello%20w7",
  chapters: "search?q=hello&form=chapter",
};

/** What strangers read of the public side, with a thousand posts and with a million. */
export async function benchPublicFeeds(): Promise<void> {
  for (const size of sizes) {
    const folder = await mkdtemp(join(tmpdir(), "velmura-feeds-"));
    // So high that the hundreds of calls in a row don't run into the limit.
    const relay = await Relay.start({ port: 0, folder, limits: { callsPerMinute: 1e9 } });
    await fill(relay, size);
    const times = [];
    for (const [name, path] of Object.entries(calls)) times.push(`${name} ${await ask(relay, path)}`);
    const { posts, took } = await readThread(relay);
    times.push(`a thread's newest ${posts} ${took}`);
    console.log(`public side with ${size} posts: ${times.join(", ")}`);
    await relay.stop();
    await rm(folder, { recursive: true });
  }
}

async function ask(relay: Relay, path: string): Promise<string> {
  const took: number[] = [];
  let cards = 0;
  for (let count = 0; count < asked; count++) {
    const begin = performance.now();
    const reply = await fetch(`${relay.url}/api/echo/${path}`);
    // Parsing the answer is part of the time. The number of cards is that of the last reply.
    cards = ((await reply.json()) as { posts: unknown[] }).posts.length;
    took.push(performance.now() - begin);
  }
  // Numbers need the comparison, as a plain sort would put 10 before 9. Of the hundred sorted
  // times, the one at index 50 is given.
  took.sort((one, other) => one - other);
  return `${took[asked / 2]?.toFixed(1)} ms (${cards} cards)`;
}

async function readThread(relay: Relay): Promise<{ posts: number; took: string }> {
  const reader = new PublicUser(await new PlainDevice(relay.url).signUp(), Date.now);
  // Read once without timing, so that the figure is for a reader who has been there before.
  await reader.thread("echo-00000000001");
  const begin = performance.now();
  const { length: posts } = await reader.thread("echo-00000000001");
  return { posts, took: `${(performance.now() - begin).toFixed(0)} ms` };
}

/** Writes them directly: sending a million would take a day. */
async function fill(relay: Relay, size: number): Promise<void> {
  const { shelf, store } = relay.zidure;
  // Gives the rows 1 to count, from which a single statement makes that many records.
  const numbers = (count: number) =>
    `WITH RECURSIVE numbers (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM numbers WHERE i < ${count})`;
  store.whole(() => {
    store.run(`${numbers(100)} INSERT INTO echoes (id, kind, handle, title, blurb, conductor, created)
      SELECT 'echo-0000000000' || i, 'voice', 'user' || i, 'User ' || i, '', 'key' || i, 0 FROM numbers`);
    const now = Date.now();
    // Post 205 goes to echo 6 and carries key6, that echo's conductor. The posts are a millisecond
    // apart, and the last one is from now.
    store.run(`${numbers(size)} INSERT INTO posts (echo, id, pn, sig, body, title, kind, form, media, tags, at, og,
        created, status, amp)
      SELECT 'echo-0000000000' || (1 + i % 100), 'post' || i, 'key' || (1 + i % 100), '',
        'hello w' || (i % 1000) || ' #news and some more words of post ' || i, '', 'post',
        iif(i % 50 = 0, 'chapter', 'clip'), '', 'news', '', '', ${now} - (${size} - i), 'live', i % 13 FROM numbers`);
    store.run("INSERT INTO hashtags (tag, at, post) SELECT 'news', created, n FROM posts");
    store.run("INSERT INTO words (rowid, title, body, form) SELECT n, title, body, form FROM posts");
    // A post with an amp of 7 gets log2(8) = 3 on top of its age's share, and one with 0 gets
    // nothing. The ".0" matters: SQLite would cut a division of whole numbers down to a whole
    // number.
    store.run("UPDATE posts SET rank = log2(1 + amp) + created / 604800000.0");
    shelf.rank(1);
  });
  // Waited for here, so that this work doesn't run into the timings.
  await store.onDisk();
}
