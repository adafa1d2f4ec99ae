/*
 * Tries the key ring against real servers, which is why the tests are skipped where those aren't
 * installed. The first test moves one folder between two rings and follows which files stay, are
 * set aside or come back. The second covers the vault, with its entries for single accounts. Steps
 * build on the state that the ones before them left.
 */
import { readdir } from "node:fs/promises";
import { expect, test } from "vitest";
import { setAsideMark } from "#platform/platform.ts";
import { emptyFolder } from "#test/folder.ts";
import { hasServers } from "#test/servers/debian-servers.ts";
import { KeyRings } from "#test/servers/key-ring.ts";
import { NodeFiles } from "../files/files.ts";
import { machineKey } from "./machine-key.ts";
import { NodeSecrets } from "./secrets.ts";
import { dropOld, keyName, namesSetAside } from "./set-aside.ts";
import { keyRingVault } from "./vault.ts";

test.skipIf(!hasServers)(
  "a folder makes room once the key ring has no key to it, and not while that is closed or away",
  async () => {
    const rings = await KeyRings.start();
    const files = new NodeFiles(await emptyFolder());
    await files.prepare();
    const account = `${files.documents}/velmura`;
    const chats = `${files.support}/chats.db`;
    const log = `${account}/diagnostics/log`;
    const plain = `${account}/tmp/plain`;
    // Asks for the key anew each time, as a start of the program does, so each call meets the ring
    // that is in use at that moment.
    const open = async () => NodeSecrets.open(files, await machineKey(files, true));

    await rings.use("first");
    await (await open()).write("whose", "mine");
    for (const folder of ["diagnostics", "tmp"]) await files.makeFolder(`${account}/${folder}`);
    for (const path of [chats, log, plain]) await files.write(path, new Uint8Array());

    // A closed ring and a missing one give different codes, and in both cases the chats stay where
    // they are: the key may yet come back.
    await rings.use("first", { isClosed: true });
    await expect(open()).rejects.toMatchObject({ code: "denied" });
    await rings.useNone();
    await expect(open()).rejects.toMatchObject({ code: "not-available" });
    expect(await files.stat(chats)).toBeDefined();

    // The system was set up anew, or the user has logged in to another desktop.
    await rings.use("second");
    expect(await (await open()).readAll()).toEqual([]);
    const mark = `${files.support}/${setAsideMark}`;
    const present = async () =>
      Promise.all([chats, log, mark].map(async (path) => !!(await files.stat(path))));
    // The chats have made room, the log has stayed, and the mark tells that something was set
    // aside.
    expect(await present()).toEqual([false, true, true]);
    await (await open()).write("whose", "new");
    const aside = await readdir(`${files.root}/set-aside`, { recursive: true });
    // What lay in `tmp` isn't kept, so only the chats are found among what was set aside.
    expect(aside.filter((path) => /chats|plain/.test(path))).toEqual([expect.stringContaining("chats")]);

    // With the first key back, its secrets and chats return and the mark goes.
    await rings.use("first");
    expect(await (await open()).read("whose")).toBe("mine");
    expect(await present()).toEqual([true, true, false]);

    // As a start on the other desktop leaves it that was killed while it made room.
    const name = Buffer.from(await files.read(`${files.support}/${keyName}`)).toString();
    await files.makeFolder(`${files.root}/set-aside/${name}/support`);
    // Only the chats are moved, while the secrets still lie in their old place. The next start has
    // to bring the two together again.
    await files.rename(chats, `${files.root}/set-aside/${name}/support/chats.db`);
    expect(await (await open()).read("whose")).toBe("mine");
    expect(await present()).toEqual([true, true, false]);

    // The second ring finds what was written under it, so each key has its own set aside.
    await rings.use("second");
    expect(await (await open()).read("whose")).toBe("new");
    const left = async (now: number) => {
      await dropOld(files, now);
      return (await namesSetAside(files)).length;
    };
    // What the first key left is kept for now and gone after 366 days, so the counts are 1 and
    // then 0.
    expect([await left(Date.now()), await left(Date.now() + 366 * 86_400_000)]).toEqual([1, 0]);
  },
);

test.skipIf(!hasServers)("the key ring has an entry for each account, and gives up one alone", async () => {
  const rings = await KeyRings.start();
  await rings.use("ring");
  await keyRingVault.put("a", "Ana’s");
  await keyRingVault.put("b", "Ben’s");
  // Takes the place of the first entry for "a" instead of adding a third.
  await keyRingVault.put("a", "Ana’s new ones");
  expect([...(await keyRingVault.all())].sort()).toEqual(["Ana’s new ones", "Ben’s"]);
  await keyRingVault.remove("a");
  // Removing an entry that is already gone is no error.
  await keyRingVault.remove("a");
  expect(await keyRingVault.all()).toEqual(["Ben’s"]);
  // A closed ring has to reject. An empty list would look as if there were no accounts.
  await rings.use("ring", { isClosed: true });
  await expect(keyRingVault.remove("b")).rejects.toThrow();
  await expect(keyRingVault.all()).rejects.toThrow();
});
