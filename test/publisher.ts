import { execFile } from "node:child_process";
import { cp, readdir, readFile, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { gzipSync } from "node:zlib";
import { Header, type HeaderData } from "tar";
import { type Build, build } from "#build";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import { PublishedFolder } from "../scripts/publisher/published-folder.ts";
import { publishPackage } from "../scripts/publisher/release.ts";
import { emptyFolder } from "./folder.ts";
import { publisher } from "./languages.ts";
import type { TestRelay } from "./relay-switches.ts";

/** For a build that trusts what the tests publish. */
export const publisherKey = toBase64(publisher.pub);

export function publishedAt(relay: TestRelay): PublishedFolder {
  return new PublishedFolder(relay.published.folder, publisher);
}

/** Publishes any bytes as a release. */
export function release(to: PublishedFolder, origin: string, number: number, archive: Uint8Array) {
  const notes = [`Build ${number} · Calmer`, "Starts sooner"];
  return publishPackage(to, archive, notes, { build: { ...build, number }, origin });
}

/** With any other, the installer would ask a registry. */
const installedLock = join(programFolder, "package-lock.json");

export type Entry = HeaderData & { text?: string };

/** A package that needs the same modules as this program, with entries that no publisher's script would let in. */
export async function packageOf(...entries: Entry[]): Promise<Uint8Array> {
  const lock = await readFile(installedLock, "utf8");
  const usual: Entry[] = [
    { path: "package.json", text: "{}" },
    { path: "package-lock.json", text: lock },
  ];
  const blocks = [...usual, ...entries].flatMap(({ text = "", ...facts }) => {
    const body = Buffer.from(text);
    const head = Buffer.alloc(512);
    new Header({ type: "File", mode: 0o644, size: body.length, ...facts }).encode(head);
    return [head, body, Buffer.alloc(-body.length & 511)];
  });
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(1024)]));
}

/** A copy of the built program, as if it had been built with other settings. Building it anew would take a minute. */
export async function builtWith(settings: Pick<Build, "number" | "publisherKey">): Promise<string> {
  const folder = await emptyFolder();
  for (const part of ["package.json", "dist/node", "dist/page"])
    await cp(join(programFolder, part), join(folder, part), { recursive: true });
  await cp(installedLock, join(folder, "package-lock.json"));
  await symlink(join(programFolder, "node_modules"), join(folder, "node_modules"), "junction");
  for (const name of await readdir(join(folder, "dist/node"), { recursive: true })) {
    const path = join(folder, "dist/node", name);
    const code = name.endsWith(".js") ? await readFile(path, "utf8") : "";
    if (!code.includes(build.publisherKey)) continue;
    const changed = code
      .replace(build.publisherKey, settings.publisherKey)
      .replace(new RegExp(String.raw`(number\W+)${build.number}\b`), `$1${settings.number}`)
      .replace(/(builtAt\W+)20/, "$121");
    await writeFile(path, changed);
  }
  return folder;
}

/** `npm run publish` of the program in that folder. Gives what it prints, and fails when it does. */
export async function runPublish(program: string, keyFile: string, ...args: string[]): Promise<string> {
  const command = [join(program, "dist/node/publish.js"), ...args];
  const env = { ...process.env, VELMURA_PUBLISHER_KEY: keyFile };
  return (await promisify(execFile)(process.execPath, command, { env })).stdout.trim();
}
