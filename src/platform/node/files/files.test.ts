/*
 * Tests `NodeFiles` on real folders: replacing whole files, changing parts of them, and refusing
 * paths and links that lead out. The last test keeps secrets through the same files, and swaps
 * `files.write` for one that fails to see what remains after an error. Tests that need a folder
 * open an empty one of their own, so none depends on another.
 */
import { existsSync, readdirSync, symlinkSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { emptyFolder } from "#test/folder.ts";
import { machineKey } from "../secrets/machine-key.ts";
import { NodeSecrets } from "../secrets/secrets.ts";
import { keepNames, NodeFiles } from "./files.ts";

const bytes = (text: string) => new TextEncoder().encode(text);

/**
 * A folder is passed in only where the way to it matters, as with one reached through a link.
 */
async function openFiles(folder?: string) {
  const files = new NodeFiles(folder ?? (await emptyFolder()));
  await files.prepare();
  return files;
}

test("a file is replaced whole or not at all, and never by accident", async () => {
  const files = await openFiles();
  const path = `${files.documents}/a`;
  await files.write(path, bytes("old"));
  // An exclusive write ends in a hard link, which fails if the name is taken, where a rename would
  // replace the old file.
  await expect(files.write(path, bytes("new"), { exclusive: true })).rejects.toMatchObject({
    code: "exists",
  });
  // The error comes before the rename, so only the new file under `unfinished` holds "half", and
  // that is removed on the way out.
  const broken = files.replace(path, async (file) => {
    await file.writeFile("half");
    throw new Error("pulled the plug");
  });
  await expect(broken).rejects.toThrow("pulled the plug");
  expect(await files.read(path)).toEqual(bytes("old"));
  expect(await files.list(files.documents)).toMatchObject([{ name: "a", kind: "file", size: 3 }]);

  const left = `${files.root}/unfinished/left`;
  writeFileSync(left, "from a crash");
  // A second `prepare` stands for the next start: it empties `unfinished` but leaves the documents
  // alone.
  await files.prepare();
  expect(existsSync(left)).toBe(false);
});

// Syncing a folder in /proc is refused by Linux. `keepNames` passes over EINVAL and ENOTSUP, and
// any other error would fail the test.
test.runIf(process.platform === "linux")("a name counts as kept where no folder can be synced", () =>
  keepNames("/proc"),
);

test("parts of a file are read and written where they belong", async () => {
  const files = await openFiles();
  const path = `${files.documents}/a`;
  await files.append(path, bytes("one "));
  await files.append(path, bytes("two"));
  // "change" keeps what is there, whereas "write" would empty the file on opening.
  const file = await files.open(path, "change");
  await file.write(4, bytes("three"));
  // "three" at 4 turns "one two" into "one three", 9 bytes long. Reading from 2 therefore gives 7
  // bytes, not 100, since `read` stops at the end of the file.
  expect(await file.read(2, 100)).toEqual(bytes("e three"));
  await file.close();
  await files.rename(path, `${files.documents}/b`);
  // Nothing has this name after the rename, and removing what is missing is no error.
  await files.remove(path);
  expect(await files.stat(path)).toBeUndefined();
  await expect(files.read(path)).rejects.toMatchObject({ code: "missing" });
});

test("nothing outside the folder can be named", async () => {
  const files = await openFiles();
  // The third path begins with the same letters as the root, so the check must compare up to a
  // separator. A relative path is resolved against the working directory, not against the root.
  for (const path of ["/etc/passwd", `${files.root}/../other`, `${files.root}-other/a`, "relative", ""]) {
    await expect(files.read(path), path).rejects.toMatchObject({ code: "outside" });
    await expect(files.rename(files.support, path), path).rejects.toMatchObject({ code: "outside" });
  }
  // `remove` checks the folder around its target, and the one around the root lies outside.
  await expect(files.remove(files.root)).rejects.toMatchObject({ code: "outside" });
});

test("no symbolic link is followed out of the folder, which may itself be reached through one", async () => {
  const elsewhere = await emptyFolder();
  const home = await emptyFolder();
  symlinkSync(await emptyFolder(), `${home}/data`);
  // The root is a link itself. That works because both the root and the path are resolved before
  // they are compared.
  const files = await openFiles(`${home}/data`);
  const { documents } = files;
  writeFileSync(`${elsewhere}/private`, "not ours");
  const links = { folder: elsewhere, file: `${elsewhere}/private`, dangling: `${elsewhere}/new` };
  for (const [name, target] of Object.entries(links)) symlinkSync(target, `${documents}/${name}`);

  // "dangling" would create a file elsewhere if it were opened for writing. For
  // "folder/new/deeper" the check climbs from the missing end to "folder", which exists, and sees
  // there that it leads out.
  for (const name of ["file", "dangling", "folder/private", "folder/new/deeper"]) {
    const path = `${documents}/${name}`;
    const uses = [
      files.read(path),
      files.open(path, "write"),
      files.append(path, bytes("x")),
      files.makeFolder(path),
    ];
    const refused = { reason: { code: "outside" } };
    expect(await Promise.allSettled(uses), name).toMatchObject(uses.map(() => refused));
  }
  await expect(files.remove(`${documents}/folder/private`)).rejects.toMatchObject({ code: "outside" });

  // Whoever clears a folder gets rid of the links, and of nothing behind them.
  for (const { name } of await files.list(documents)) await files.remove(`${documents}/${name}`);
  // That "private" stands alone also shows that none of the refused calls created "new" behind a
  // link.
  expect([readdirSync(documents), readdirSync(elsewhere)]).toEqual([[], ["private"]]);
});

test("secrets are sealed on disk, and count once they are there", async () => {
  const files = await openFiles();
  const key = await machineKey(files, false);
  const secrets = await NodeSecrets.open(files, key);
  await Promise.all(Array.from({ length: 100 }, (_, index) => secrets.write(`k${index}`, "velmura words")));
  const removed = secrets.remove("k0");
  // Read before `removed` is awaited, so a change must be visible as soon as it is asked for.
  expect(await secrets.read("k0"), "reading sees what was changed before").toBeUndefined();
  await removed;
  const again = await NodeSecrets.open(files, await machineKey(files, false));
  // Opened anew from disk: 100 were written at once and k0 was removed, which leaves 99.
  expect((await again.readAll()).length).toBe(99);
  expect(await again.read("k99")).toBe("velmura words");
  const stored = readdirSync(files.support).map((name) => files.read(`${files.support}/${name}`));
  expect(Buffer.concat(await Promise.all(stored)).includes("velmura")).toBe(false);

  // Taken off the object without its `this`, which is right again once it is put back and called
  // as `files.write`.
  const { write } = files;
  files.write = async () => {
    throw new Error("the disk is full");
  };
  await expect(again.remove("k99")).rejects.toThrow("full");
  await expect(again.write("k98", "refused")).rejects.toThrow("full");
  files.write = write;
  // This write succeeds. Had the two failed changes stayed in memory, it could carry them to disk,
  // so both the open store and a fresh one are looked at.
  await again.remove("k97");
  for (const left of [again, await NodeSecrets.open(files, key)]) {
    expect(await left.read("k99"), "what failed doesn't count later").toBe("velmura words");
    expect([await left.read("k98"), await left.read("k97")]).toEqual(["velmura words", undefined]);
  }

  await expect(NodeSecrets.open(files, Buffer.alloc(32))).rejects.toThrow("can't be opened");
  await files.remove(`${files.support}/secrets.key`);
  // With `false`, a key was made in the empty folder above. With `true`, a missing one is an
  // error.
  await expect(machineKey(files, true), "a lost key is no reason to start anew").rejects.toThrow("gone");
});
