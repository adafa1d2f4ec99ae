/*
 * Measures whether the media in a member's backup slow down the opening of its archive. A small
 * HTTP server plays the storage: it lists one backup and serves ranges of it from memory. The
 * phone joins an organization whose rules point to that server, and holds the key pair for the
 * backups. Before each opening, time swaps what the server holds, so openings can't overlap.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { randomBytes, x25519Pair } from "#crypto/primitives/primitives.ts";
import { newMembership } from "#features/orgs/records/membership.ts";
import { backupWith, bea, dirKey, ownStorage } from "#test/orgs.ts";
import { newPhone } from "../phone.ts";
import { median, report } from "../report.ts";

const name = "velmura-backup-20260105093000.velmura";
const gigabyte = 1_000_000_000;

/** An archive of 100,000 messages with 1 GB of media against the same without. The goal is 1.5. */
export async function benchArchive(relay: string): Promise<void> {
  const phone = await newPhone(relay);
  const { orgs } = phone.app;
  // Shared by the server and time: each request reads what was set last.
  let [served, size]: [Uint8Array, number] = [new Uint8Array(), 0];
  const server = createServer(({ headers }, response) => {
    const [, from, to] = /bytes=(\d+)-(\d+)/.exec(headers.range ?? "") ?? [];
    // The end of an HTTP range is included but that of subarray isn't, hence the 1: bytes=0-99
    // gives subarray(0, 100), which is 100 bytes.
    if (from && to) response.writeHead(206).end(served.subarray(Number(from), Number(to) + 1));
    else {
      // Repeats whatever prefix was asked for, so the one backup is found under any.
      const key = `${new URLSearchParams(response.req.url?.split("?")[1]).get("prefix")}${name}`;
      response.end(`<List><Contents><Key>${key}</Key><Size>${size}</Size></Contents></List>`);
    }
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const endpoint = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const target = ownStorage({ endpoint, bucket: "backups", access: "a", secret: "s" });
  const joined = { id: "acme", name: "Acme", sector: "media", role: "admin", dirKey };
  await orgs.keep({ ...newMembership(joined, Date.now()), rules: { ...target, archive: true } });
  const pair = x25519Pair(randomBytes(32));
  orgs.duties.backupPair = pair;

  const rows = Array.from({ length: 100_000 }, (_, index) => ({
    id: `m${index}`,
    w: `w${index}`,
    mine: true,
    sts: index,
    text: `Line ${index}`,
  }));
  // 1,000 entries of 1,000,000 bytes make 1 GB, but only on paper. The server has no such bytes,
  // so opening is measured without loading any media.
  const media = rows.slice(0, 1000).map(({ id }) => ({ c: "c", id, len: gigabyte / 1000 }));
  const bare = await backupWith(JSON.stringify({ messages: { c: rows } }));
  const full = await backupWith(JSON.stringify({ messages: { c: rows }, media }));
  async function time(backup: Uint8Array, files: number): Promise<number> {
    served = backup;
    // The listing has to count the media too, though only the backup itself is in memory.
    size = backup.length + files;
    const begin = performance.now();
    const { archive, error } = await orgs.archives.openArchive(bea("bea", pair));
    const took = performance.now() - begin;
    // An opening counts only if all 100,000 messages are there; a quick but partial one must not
    // pass.
    if (archive?.chats[0]?.count !== rows.length) throw new Error(error ?? "the archive isn't whole");
    await archive.close();
    return took;
  }

  const rounds = [];
  for (let round = 0; round < 7; round++)
    rounds.push({ without: await time(bare, 0), with: await time(full, gigabyte) });
  report(
    "opening a member's archive",
    ["with 1 GB of media", median(rounds.map((round) => round.with))],
    ["without", median(rounds.map((round) => round.without))],
  );
  server.close();
  await phone.stop();
}
