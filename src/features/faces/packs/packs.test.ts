/*
 * Runs the packs of a whole test phone against a relay that publishes them: fetching the index,
 * installing, updating, removing and starting again. Most cases begin with the "faces" pack
 * installed at version 1 and then change what is published or stored. After a restart the packs
 * are taken from phone.app anew, and what runs in the background is waited for before anything is
 * checked.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { sha256Hex } from "#features/updates/manifest-signature.ts";
import { publisher } from "#test/languages.ts";
import { signedPack } from "#test/pack.ts";
import { type Phone, phones } from "#test/phone.ts";
import { publisherKey } from "#test/publisher.ts";
import { publishReactions } from "#test/reaction-pack.ts";

async function phoneWithPack() {
  const [phone] = await phones(1, { registered: true, build: { publisherKey } });
  await publishReactions(phone.relay);
  // Only one pack is published at this point, so the first entry is "faces".
  const entry = (await phone.app.faces.packs.mmFetchIndex())[0];
  if (!entry) throw new Error("nothing is published");
  expect(await phone.app.faces.packs.mmGetPack(entry)).toBe("Faces");
  const folder = join(phone.relay.published.folder, "downloads/packs");
  return { phone, entry, folder };
}

/**
 * Counts the log lines so far that name the path of the packs. Only the difference between two
 * counts tells what was asked in between.
 */
const asked = ({ log }: Phone) => log.filter((line) => line.includes("/downloads/packs")).length;
const template = ({ app }: Phone) => app.faces.packs.mmPack("faces")?.templates[0]?.id;

test("a newer pack comes with the next start, unless the user has switched that off", async () => {
  const { phone } = await phoneWithPack();
  const { packs } = phone.app.faces;
  await publishReactions(phone.relay, 2);
  // The index fetched a moment ago is younger than ten minutes, so it is used again and the new
  // version isn't seen yet. A maxAge of 0 makes any age too old.
  await packs.mmFetchIndex();
  expect(packs.mmUpdatesAvailable).toBe(0);
  await packs.mmFetchIndex({ maxAge: 0 });
  expect(packs.mmUpdatesAvailable).toBe(1);

  await phone.app.settings.set("packsAutoUpdate", false);
  const before = asked(phone);
  await phone.restart();
  // Switched off, the restart asks for neither index nor pack, and version 1 stays.
  expect([asked(phone) - before, phone.app.faces.packs.mmInstalledVersion("faces")]).toEqual([0, 1]);
  await phone.app.settings.set("packsAutoUpdate", true);
  await phone.restart();
  await phone.app.until(() => phone.app.faces.packs.mmInstalledVersion("faces") === 2);
});

test("a pack that the user removes during an update of all stays away, whatever had come of it by then", async () => {
  const { phone } = await phoneWithPack();
  const { relay } = phone;
  await publishReactions(relay, 1, "moods");
  // The index kept from the setup lists only "faces", so it has to be fetched afresh to find
  // "moods".
  for (const entry of await phone.app.faces.packs.mmFetchIndex({ maxAge: 0 }))
    if (entry.id === "moods") await phone.app.faces.packs.mmGetPack(entry);
  const [first, second] = [await publishReactions(relay, 2), await publishReactions(relay, 2, "moods")].map(
    (file) => `/downloads/packs/${file}`,
  ) as [string, string];
  // Held before the restart, so that the update can't finish before the removals are under way.
  const release = relay.test.holdRequests(first);
  await phone.restart();
  const { packs } = phone.app.faces;
  // The removals must come after the download has begun, or this wouldn't test an update that is
  // cut short.
  await vi.waitUntil(() => relay.test.asked.has(first));
  // One is being downloaded, the other waits for its turn.
  for (const id of ["faces", "moods"]) await packs.removeStickerPack(id);
  release();
  await phone.clock.settle();
  // The first pack arrives, but mmGetPack finds it gone and doesn't install it. The second is no
  // longer installed, so it doesn't count as outdated and is never asked for.
  expect([packs.mmPacks, relay.test.asked.has(second)]).toEqual([[], false]);
});

test("a pack that isn't what was published is refused, and the installed one works on", async () => {
  const { entry, folder, phone } = await phoneWithPack();
  const good = await readFile(join(folder, entry.file));
  // One bit is flipped. Size and checksum are listed from the changed bytes, so the signature is
  // what refuses it.
  const forged = Buffer.from(good.with(10, (good[10] ?? 0) ^ 1));
  // Properly signed, but with another id than the entry that leads to it.
  const other = Buffer.from(signedPack({ id: "cats", name: "Cats" }, { "a.webp": "one" }, publisher));
  const facts = (pack: Buffer) => ({ bytes: pack.length, sha256: sha256Hex(pack) });
  // The index claims version 2 while the pack holds version 1. Without a check against the entry,
  // an old pack could pass as an update.
  const newer = { ...entry, version: 2 };
  for (const [listed, sent, problem] of [
    [{ ...newer, ...facts(forged) }, forged, "Signature check failed"],
    [{ ...newer, sha256: "0".repeat(64) }, good, "Faces does not match its published checksum — not kept"],
    [newer, Buffer.concat([good, Buffer.alloc(1)]), "Faces is larger than the index says — not kept"],
    [newer, good.subarray(1), `Faces arrived incomplete (${good.length - 1} of ${good.length} bytes)`],
    [newer, good, "another pack than the index says"],
    [{ ...newer, ...facts(other) }, other, "another pack than the index says"],
    [{ ...newer, file: "gone.vlmpack" }, good, "answered 404 for Faces"],
  ] as const) {
    // Each case overwrites the same published file. The last one lists a name that doesn't exist,
    // hence the 404.
    await writeFile(join(folder, entry.file), sent);
    await expect(phone.app.faces.packs.mmGetPack(listed)).rejects.toThrow(problem);
  }
  // Its v and packs would do for an empty index. What sets it apart is the padding of 1,048,576
  // characters.
  await writeFile(join(folder, "index.json"), JSON.stringify({ v: 1, packs: [], more: "x".repeat(1 << 20) }));
  const index = phone.app.faces.packs.mmFetchIndex({ maxAge: 0 });
  await expect(index).rejects.toThrow("The pack index could not be read");
  const picked = phone.app.faces.packs.installStickerPack(new Uint8Array(200));
  await expect(picked).rejects.toThrow("Not a Velmura sticker pack");
  // None of the refusals has touched the installed pack, neither in memory nor, as the restart
  // shows, on the disk.
  expect(template(phone)).toBe("slow_clap");
  await phone.restart();
  await phone.app.until(() => template(phone) === "slow_clap");
});

test("stickers are there again after a restart, at their own place, and go with their folder", async () => {
  const { phone } = await phoneWithPack();
  // The files are given as b before a, but loading sorts them by name.
  const cats = signedPack({ id: "cats", name: "Cats" }, { "b.webp": "two", "a.webp": "one" }, publisher);
  await phone.app.faces.packs.installStickerPack(cats);
  // As a backup from another computer has them, and one that would lead to the chats.
  const moved = { cats: { n: "Cats", files: ["/elsewhere/stickers/cats/a.webp"] }, "../media": { n: "x" } };
  // Only the name is taken from the stored list. The paths are built anew from the pack's own
  // folder, and an id counts only when finishInstalls reports it, so "../media" is never followed.
  await phone.app.secureStore.stickerPacks.save(JSON.stringify(moved));
  await phone.restart();
  const { packs } = phone.app.faces;
  await phone.app.until(() => packs.loaded);
  const folder = `${phone.app.storage.root}/stickers/cats`;
  expect([...packs.stickerPacks]).toEqual([
    ["cats", { name: "Cats", files: [`${folder}/a.webp`, `${folder}/b.webp`] }],
  ]);
  await packs.removeStickerPack("cats");
  await packs.removeStickerPack("faces");
  expect([packs.stickerPacks.size, packs.mmPacks, await phone.platform.files.stat(folder)]).toEqual([
    0,
    [],
    undefined,
  ]);
});
