/*
 * Checks how the `zidure` documents come through odd values, damage, files out of reach, the lock,
 * backups and a full disk. The tests drive the app of a test phone, and several reach around it
 * into the folder, where a document's file begins with its name and a dash. A file is swapped for
 * an unreadable one while the app is stopped or locked, because a start or an unlock is what reads
 * it. What was taken out of `a.app` before a restart belongs to the app that has ended, so results
 * are read from `a.app` anew.
 */
import { execFileSync } from "node:child_process";
import { constants } from "node:fs";
import { open, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { expect, test, vi } from "vitest";
import { b64u } from "#crypto/primitives/encoding.ts";
import { phones } from "#test/phone.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";

const patient = { timeout: 30_000 };
const card = { id: "p", echo: { id: "e" } };
const keyOf = (n: number) => new Uint8Array(32).fill(n);
/**
 * Of these keys only 1 is expected to survive a reading: "odd" is no number, and "short" isn't 32
 * bytes long.
 */
const community = {
  id: "c1",
  info: { id: "c1", title: 5 },
  keys: { 1: b64u(keyOf(1)), odd: "x", 2: "short" },
};

test("one odd value at the start of a document loses nothing behind it, over a save and a restart", async () => {
  const [a] = await phones(1, { registered: true });
  const { draftsDocument, publicDocument, v4, v4Document, wallet } = a.app.zidure;
  v4Document.take(
    {
      saved: "odd",
      communities: [{ id: "broken" }, community],
      wallet: "w1",
      loose: [null, { d: 5, m: "coin", s: "sig" }],
    },
    { replace: true },
  );
  const drafts = [{ id: 5 }, { id: "d1", title: 7 }, { id: "d2", text: "Kept" }];
  draftsDocument.take({ drafts }, { replace: true });
  publicDocument.take(
    {
      dir_at: "odd",
      pending: { e0: [{ id: 1 }], e1: [{ id: "p1", body: "Waits" }] },
      attuned: [{ id: "no handle" }, { id: "e1", handle: "ana", kind: "voice" }],
    },
    { replace: true },
  );
  v4.markSeen("e1", "p1");
  // `take` changes only what is in memory. `saved` marks each document as changed and waits for
  // its write; without it, the close would find nothing to write.
  await Promise.all([v4Document, publicDocument, draftsDocument].map((one) => one.saved()));

  await a.restart();
  const { zidure } = a.app;
  expect([...zidure.follows.attuned.keys()]).toEqual(["e1"]);
  expect(zidure.pending.pendingPublic.get("e1")).toMatchObject([{ id: "p1" }]);
  expect(zidure.drafts.all).toMatchObject([{ id: "d2", text: "Kept" }]);
  expect(zidure.wallet.id).toBe("w1");
  expect(zidure.wallet.loose).toEqual([{ d: 5, m: "coin", s: "sig" }]);
  expect(zidure.holdings.communities.value.get("c1")?.keys).toEqual(new Map([[1, keyOf(1)]]));
  expect(zidure.v4.isSeen("e1", "p1")).toBe(true);
  // This wallet is from before the restart. Closing its document put the empty value back into
  // each key, so the id is gone there while the new app has "w1".
  expect(wallet.id).toBeUndefined();
});

test("a document that can't be opened is set aside before anything is written", async () => {
  const [a] = await phones(1, { registered: true });
  const folder = a.app.storage.dirFor("zidure");
  a.app.zidure.v4.setTopics(["tech"]);
  await a.app.zidure.v4Document.saved();
  await a.stop();
  const [name = ""] = (await readdir(folder)).filter((one) => one.startsWith("v4-"));
  await writeFile(`${folder}/${name}`, "damaged");
  await a.start();
  a.app.zidure.v4.setTopics(["food"]);
  await a.app.zidure.v4Document.saved();
  // The name comes from the history and the document's name alone, so the new file takes the same
  // name as the damaged one, which had to be moved away first.
  expect((await readdir(folder)).filter((one) => one.startsWith("v4-"))).toEqual([name, `${name}.unread`]);
  await a.restart();
  expect(a.app.zidure.v4.topics).toEqual(["food"]);
});

test("a document that is out of reach for a moment isn't written over with an empty one", async () => {
  const [a] = await phones(1, { registered: true });
  const { storage, zidure } = a.app;
  const folder = storage.dirFor("zidure");
  zidure.v4Document.take({ wallet: "w1" }, { replace: true });
  await zidure.v4Document.saved();
  await a.app.appLock.close();
  const [name = ""] = (await readdir(folder)).filter((one) => one.startsWith("v4-"));
  await rename(`${folder}/${name}`, `${folder}/away`);
  // It leads to itself, so that nobody can say what is there.
  await symlink(name, `${folder}/${name}`);
  await a.app.appLock.unlock();
  // The reading has to meet the link before the file comes back, or it would simply find "w1" and
  // the test would show nothing.
  await a.clock.settle();
  await rename(`${folder}/away`, `${folder}/${name}`);
  // The document is unwritable now, so this change reaches no file. Had the failed reading counted
  // as an empty document, this write would have replaced the one with "w1".
  zidure.v4.toggleMuteHandle("loud");
  await a.clock.settle();
  await a.restart();
  expect(a.app.zidure.wallet.id).toBe("w1");
});

test.each(["v4", "inbox", "drafts"])(
  "what is backed up while document %s is out of reach can't take the place of earlier backups",
  async (which) => {
    const [a] = await phones(1, { registered: true });
    const { storage, zidure } = a.app;
    // Each document needs a file before the lock closes, since the test looks it up by name and
    // puts a link in its place.
    await Promise.all(
      [zidure.v4Document, zidure.inboxDocument, zidure.draftsDocument].map((one) => one.saved()),
    );
    await a.app.appLock.close();
    const folder = storage.dirFor("zidure");
    const [name = ""] = (await readdir(folder)).filter((one) => one.startsWith(`${which}-`));
    await rm(`${folder}/${name}`);
    await symlink(name, `${folder}/${name}`);
    await a.app.appLock.unlock();
    expect((await a.app.backups.archives.collectBackup(false)).hasRows).toBe(false);
  },
);

// Needs `mkfifo` and pipes in the file system, which Windows doesn't have.
test.runIf(process.platform !== "win32").each(["as it was", "damaged"])(
  "a first reading that the lock has overtaken changes nothing, whatever it finds: %s",
  async (found) => {
    const [a] = await phones(1, { registered: true });
    const { appLock, storage, zidure } = a.app;
    await zidure.v4Document.saved();
    const folder = storage.dirFor("zidure");
    const name = (await readdir(folder)).find((one) => one.startsWith("v4-"));
    const file = `${folder}/${name}`;
    const away = `${folder}/away`;
    await appLock.close();
    // The disk is slow: whoever reads a pipe waits until something was written into it.
    await rename(file, away);
    execFileSync("mkfifo", [file]);
    await appLock.unlock();
    // Opening a pipe for writing without blocking fails while nobody reads it. Success therefore
    // proves that the first reading has begun and hangs, which is why this is tried until it
    // works.
    const pipe = await vi.waitFor(() => open(file, constants.O_WRONLY | constants.O_NONBLOCK), patient);
    const before = found === "damaged" ? found : await readFile(away);
    await appLock.close();
    // The real file takes the pipe's name, so the second unlock reads it at once. The first
    // reading still hangs on the pipe, which `pipe` keeps within reach.
    await rename(away, file);
    await appLock.unlock();
    await vi.waitUntil(() => zidure.seenDocument.isOpen, patient);
    zidure.v4.toggleMuteHandle("loud");
    zidure.v4.markSeen("e1", "p1");
    await zidure.v4Document.saved();
    // Only now does the first reading get its bytes, after the second has opened the document and
    // changes were saved. The old bytes would bring back a state without "loud"; the damaged ones
    // would get the good file renamed to `.unread`. The changed `opening` stops both.
    await pipe.writeFile(before);
    await pipe.close();
    await a.clock.settle();
    const kept = () => [a.app.zidure.v4.mutedHandles.has("loud"), a.app.zidure.v4.isSeen("e1", "p1")];
    // First what is in memory, then, after the restart, what is on the disk: a late reading could
    // spoil either one.
    expect(kept()).toEqual([true, true]);
    await a.restart();
    expect(kept()).toEqual([true, true]);
  },
);

test("what a backup brings is added to what there is", async () => {
  const [a] = await phones(1, { registered: true });
  const { holdings, hype, v4, wallet } = a.app.zidure;
  const here = {
    profile: "private",
    wallet: "here",
    saved: [{ key: "e/1", card }],
    communities: [{ ...community, r: 2 }],
  };
  a.app.zidure.v4Document.take(here, { replace: true });
  // Without "focus", what was saved is gathered in a collection; without "tall", a choice of topics hides no new ones.
  expect(holdings.focus.value).toMatchObject([{ id: "saved", keys: ["e/1"] }]);
  // "e/1" is on both sides and must appear once. The key 2 that is here was too short to be read,
  // so the backup's key 2 fills a gap and replaces nothing.
  await v4.merge({
    profile: "public",
    topics: ["tech"],
    wallet: "there",
    saved: [
      { key: "e/1", card },
      { key: "e/2", card },
    ],
    focus: [{ id: "saved", name: "Other", keys: ["e/2"] }],
    communities: [{ ...community, r: 3, keys: { 2: b64u(keyOf(2)) } }],
    hype_w: "2026-W01",
    hype_n: 2,
  });
  expect([v4.profile, v4.topics.length, wallet.id]).toEqual(["private", 24, "here"]);
  expect(holdings.focus.value).toMatchObject([{ name: "Saved", keys: ["e/1", "e/2"] }]);
  const merged = holdings.communities.value.get("c1");
  // The higher `r` of the backup, 3 over 2, is taken, while the keys of both sides are joined.
  expect([merged?.r, [...(merged?.keys.keys() ?? [])]]).toEqual([3, [1, 2]]);
  expect([v4.topicsFiltered, hype.hypeLeft]).toEqual([false, 3]);
});

test("behind the lock nothing public is in memory or can be asked, and the unlock brings it back", async () => {
  const [a] = await publicPhones("ana");
  const { appLock, zidure } = a.app;
  const { id } = profileOf(a);
  const post = () => zidure.posting.postPublic(id, "Hello", { form: "clip" });
  expect(await post()).toBeUndefined();
  zidure.v4.markSeen("e1", "p1");
  // Not awaited, so that the request is still under way when the lock closes. It has to settle
  // without an error, and its answer must not put the post back into memory.
  const asked = zidure.posts.refreshOnePublic(id);
  await appLock.close();
  await asked;
  expect(zidure.keys.voice).toBeUndefined();
  expect([zidure.profile.myVoice, zidure.follows.attuned.size, zidure.posts.of(id)]).toEqual([
    undefined,
    0,
    [],
  ]);
  await expect(zidure.access.echoApi.show(id)).rejects.toMatchObject({ code: "aborted" });

  await appLock.unlock();
  await a.clock.settle();
  expect([zidure.profile.myVoice?.handle, zidure.v4.isSeen("e1", "p1")]).toEqual(["ana", true]);
  expect(await post()).toBeUndefined();
});

test("on a full disk, the user is told that what they choose isn't kept", async () => {
  const [a] = await publicPhones("");
  const { snacks, zidure } = a.app;
  a.disk.fill();
  zidure.v4.toggleMuteHandle("loud");
  // The write fails in the background, and whoever made the change learns nothing of it. The snack
  // is the only sign, so the test waits and looks there.
  await a.clock.settle();
  expect(snacks.shown?.message).toBe("The disk is full. Make some room and try again.");
});
