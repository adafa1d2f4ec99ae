import { expect, test } from "vitest";
import { setAsideMark } from "#platform/platform.ts";
import { emptyFolder } from "#test/folder.ts";
import { hasServers } from "#test/servers/debian-servers.ts";
import { KeyRings } from "#test/servers/key-ring.ts";
import { NodeFiles } from "../files/files.ts";
import { machineKey } from "./machine-key.ts";
import { NodeSecrets } from "./secrets.ts";
import { keyRingVault } from "./vault.ts";

test.skipIf(!hasServers)(
  "a folder makes room once the key ring has no key to it, and not while that is closed or away",
  async () => {
    const rings = await KeyRings.start();
    const files = new NodeFiles(await emptyFolder());
    await files.prepare();
    const [chats, log] = [`${files.support}/chats.db`, `${files.documents}/velmura/diagnostics/log`];
    const open = async () => NodeSecrets.open(files, await machineKey(files, true));

    await rings.use("first");
    await (await open()).write("whose", "mine");
    await files.makeFolder(`${files.documents}/velmura/diagnostics`);
    for (const path of [chats, log]) await files.write(path, new Uint8Array());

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
    expect(await present()).toEqual([false, true, true]);
    await (await open()).write("whose", "new");

    await rings.use("first");
    expect(await (await open()).read("whose")).toBe("mine");
    expect(await present()).toEqual([true, true, false]);
    await rings.use("second");
    expect(await (await open()).read("whose")).toBe("new");
  },
);

test.skipIf(!hasServers)("the key ring has an entry for each account, and gives up one alone", async () => {
  const rings = await KeyRings.start();
  await rings.use("ring");
  await keyRingVault.put("a", "Ana’s");
  await keyRingVault.put("b", "Ben’s");
  await keyRingVault.put("a", "Ana’s new ones");
  expect([...(await keyRingVault.all())].sort()).toEqual(["Ana’s new ones", "Ben’s"]);
  await keyRingVault.remove("a");
  await keyRingVault.remove("a");
  expect(await keyRingVault.all()).toEqual(["Ben’s"]);
  await rings.use("ring", { isClosed: true });
  await expect(keyRingVault.remove("b")).rejects.toThrow();
  await expect(keyRingVault.all()).rejects.toThrow();
});
