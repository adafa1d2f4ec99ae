import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { type AddressInfo, connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Relay } from "#relay/relay.ts";
import { type ShownRow, shownPosts } from "#relay/zidure/shown.ts";
import { newPhone } from "../phone.ts";

const profiles = Array.from({ length: 10 }, (_, n) => `echo-0000000000${n}`);
/** Five years of each. */
const posts = 5000;
/** What follows somebody looks every three minutes. */
const rounds = 20;
/** For each profile, of how many posts the counts change between two rounds, and in how many rounds there is a new one. */
const viewed = 10;
const posted = 5;

/**
 * What the first hour of a window fetches that follows ten profiles, against what is new in it: posts, and counts, which each reader
 * changes. Twice that and one more megabyte are fine.
 */
export async function benchFollowing(): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), "velmura-following-"));
  const relay = await Relay.start({ port: 0, folder, limits: { callsPerMinute: 1e9 } });
  const { store } = relay.zidure;
  store.whole(() => {
    for (const [n, id] of profiles.entries()) {
      store.run(
        `INSERT INTO echoes (id, kind, handle, title, blurb, conductor, created)
          VALUES (?, 'voice', ?, ?, '', ?, 0)`,
        id,
        `user${n}`,
        `User ${n}`,
        `key${n}`,
      );
      for (let post = 0; post < posts; post++) write(relay, id, Date.now() - (posts - post) * 1000);
    }
  });
  const line = await counted(relay.url);
  const { app, stop } = await newPhone(line.url);
  const { access, follows, posts: fetched, refreshes } = app.zidure;
  await access.acceptEchoConsent();
  for (const id of profiles) {
    const echo = await access.echoApi.show(id);
    const refusal = echo && (await follows.attunePublic(echo));
    if (!echo || refusal) throw new Error(refusal ?? "there is no profile");
  }
  // As after a start, which brings nothing along.
  for (const id of profiles) fetched.forget(id);
  const before = line.bytes();
  let fresh = 0;
  for (let round = 0; round < rounds; round++) {
    store.whole(() => {
      for (const id of profiles) {
        if (round % (rounds / posted) === 0) fresh += write(relay, id, Date.now());
        const seen = store.all<object>(
          `UPDATE posts SET views = views + 1 WHERE n IN (SELECT n FROM posts WHERE echo = ? ORDER BY created DESC LIMIT ?)
            RETURNING id, amp, views, reverbs, resounds, hype`,
          id,
          viewed,
        );
        fresh += JSON.stringify(seen).length;
      }
    });
    await refreshes.refreshAttunedPublic({ force: true });
  }
  const megabytes = (bytes: number) => `${(bytes / 1e6).toFixed(1)} MB`;
  const came = line.bytes() - before;
  const goal = megabytes(2 * fresh + 1e6);
  console.log(
    `an hour of following ${profiles.length} profiles: ${megabytes(came)}, where ${megabytes(fresh)} are new and ${goal} are fine`,
  );
  await stop();
  line.close();
  await relay.stop();
  await rm(folder, { recursive: true });
}

/** Gives how many bytes there are to fetch of it. */
function write({ zidure: { shown, store } }: Relay, echo: string, at: number): number {
  const body = `Some **words** with a #tag, ${"and what else there was to say of that day ".repeat(3)}`;
  const { lastId } = store.run(
    `INSERT INTO posts (echo, id, pn, sig, body, title, kind, form, media, tags, at, og, created, status)
      SELECT id, hex(randomblob(11)), conductor, '', ?, '', 'post', 'clip', '', 'tag', '', '', ?, 'live' FROM echoes WHERE id = ?`,
    body,
    at,
    echo,
  );
  const row = store.get<ShownRow>(`${shownPosts} WHERE p.n = ?`, lastId);
  return row ? JSON.stringify(shown.post(row)).length : 0;
}

/** A way to the relay on which everything is counted that comes from there. */
async function counted(to: string): Promise<{ url: string; bytes(): number; close(): void }> {
  let bytes = 0;
  const server = createServer((near) => {
    const far = connect(Number(new URL(to).port), "127.0.0.1");
    far.on("data", ({ length }) => {
      bytes += length;
    });
    for (const end of [near, far]) end.on("error", () => {});
    near.pipe(far).pipe(near);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  return { url: `http://127.0.0.1:${port}`, bytes: () => bytes, close: () => server.close() };
}
