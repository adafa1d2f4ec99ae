import { existsSync } from "node:fs";
import { join } from "node:path";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { EchoPost } from "#records/zidure/public-post.ts";
import { besideRelay } from "../server/disk/store.ts";
import { harmless, quoted } from "../server/printed.ts";
import { iso } from "../server/times.ts";
import { takeDown } from "./communities/post-removal.ts";
import { type EchoRow, Shelf } from "./shelf.ts";
import { zidureFile, zidureSteps } from "./tables.ts";

/**
 * What whoever runs the relay sees and decides. It works on the file itself, also while the relay runs, so that no
 * request from outside can do any of it.
 */
export const zidureStaff = { isIn, list, removePost, giveMark, refuseMark };

interface Report {
  handle: string;
  kind: string;
  post: string | null;
  /** The key of whoever wrote it, and their @handle. */
  pn: string | null;
  voice: string | null;
  reason: string;
  note: string;
  at: number;
  title: string | null;
  body: string | null;
}

interface Request {
  echo: string;
  handle: string;
  kind: string;
  proof: string;
  at: number;
}

function isIn(folder: string): boolean {
  return existsSync(join(folder, zidureFile.name));
}

/** The open reports and requests, as lines for a terminal. */
async function list(folder: string): Promise<string[]> {
  return await onShelf(folder, ({ store }) => {
    const reports = store.all<Report>(
      `SELECT e.handle, e.kind, r.post, r.reason, r.note, r.at, p.title, p.pn, v.handle AS voice,
        iif(p.kind = 'sealed', r.revealed, p.body) AS body FROM reports r JOIN echoes e ON e.id = r.echo
        LEFT JOIN posts p ON p.echo = r.echo AND p.id = r.post
        LEFT JOIN echoes v ON v.conductor = p.pn AND v.kind = 'voice'
        WHERE p.status IS NULL OR p.status <> 'removed' ORDER BY r.id`,
    );
    const requests = store.all<Request>(
      `SELECT v.echo, e.handle, v.kind, v.proof, v.at FROM verifications v JOIN echoes e ON e.id = v.echo
        WHERE v.state = 'pending' ORDER BY v.at`,
    );
    store.run("UPDATE verifications SET shown = 1 WHERE state = 'pending'");
    return [
      `== ${reports.length} reports ==`,
      ...reports.flatMap((report) => [
        "",
        `${aboutOf(report)} · ${iso(report.at)}`,
        ...(report.post ? quoted(`${report.title ?? ""}\n${report.body ?? ""}`.trim()) : []),
        "  reported for:",
        ...quoted(`${report.reason}\n${report.note}`.trim()),
      ]),
      "",
      `== ${requests.length} requests for a mark ==`,
      ...requests.flatMap(({ at, echo, handle, kind, proof }) => [
        "",
        `Profile ${handle} · a ${kind} · ${iso(at)}`,
        `  has ${EchoPublicCrypto.verifyCode(echo)} to stand at:`,
        ...quoted(proof),
      ]),
    ].map(harmless);
  });
}

/** What a report is about, as "Post ana/x1 by @ben": anybody may answer in a profile. */
function aboutOf({ handle, kind, pn, post, voice }: Report): string {
  if (!post) return `${kind === "voice" ? "Profile" : "Community"} ${handle}`;
  const writer = voice ? `@${voice}` : pn && EchoPost.letters({ pn });
  return `Post ${handle}/${post}${writer ? ` by ${writer}` : ""}`;
}

/** `which` is a handle, a "/" and the post's id, as the list has them. */
async function removePost(folder: string, which: string): Promise<string> {
  const [handle = "", id = ""] = which.split("/");
  return await onShelf(folder, (shelf) => {
    const echo = shelf.echoNamed(handle);
    const post = echo && shelf.post(echo.id, id);
    if (!post || !["live", "pending", "held"].includes(post.status)) return "There is no such post.";
    if (post.kind === "sealed") takeDown(shelf, post);
    else shelf.withdraw(post);
    return "The post is removed.";
  });
}

async function giveMark(folder: string, handle: string): Promise<string> {
  return await decided(folder, handle, ({ store }, { id }) => {
    store.run(
      "UPDATE echoes SET verified = (SELECT kind FROM verifications WHERE echo = id) WHERE id = ?",
      id,
    );
    store.run("UPDATE verifications SET state = 'approved' WHERE echo = ?", id);
    return `${handle} is verified.`;
  });
}

async function refuseMark(folder: string, handle: string, note: string): Promise<string> {
  return await decided(folder, handle, ({ store }, { id }) => {
    store.run("UPDATE verifications SET state = 'declined', note = ? WHERE echo = ?", note, id);
    return `${handle} is told that it isn't verified.`;
  });
}

/**
 * Only what somebody has asked for can be decided, and only once it was listed: a profile that was deleted and made anew has
 * the same handle and the same code, and may ask for another mark.
 */
async function decided(
  folder: string,
  handle: string,
  decide: (shelf: Shelf, echo: EchoRow) => string,
): Promise<string> {
  return await onShelf(folder, (shelf) => {
    const echo = shelf.echoNamed(handle);
    const waiting = "SELECT shown FROM verifications WHERE echo = ? AND state = 'pending'";
    const request = echo && shelf.store.get<{ shown: number }>(waiting, echo.id);
    if (!request) return `${handle} has not asked for a mark.`;
    if (!request.shown) return `First look at what ${handle} asks for: --zidure shows it.`;
    return decide(shelf, echo);
  });
}

/** Does all of the work, or none of it. */
export function onShelf<T>(folder: string, work: (shelf: Shelf) => T): Promise<T> {
  return besideRelay(folder, zidureSteps, zidureFile, (store) => work(new Shelf(store)));
}
