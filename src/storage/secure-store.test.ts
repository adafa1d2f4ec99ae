/*
 * Runs `SecureStore` over a key store that is a plain `Map`, so a test can look at the raw keys
 * and the log as well as at what the store answers. Each test builds its own `keyStore`, and
 * nothing passes from one test to the next. Several stores opened from one `keyStore` share its
 * values and its log, much like accounts on one machine. A read of everything can be held back to
 * play a slow disk, and one special text makes a write fail.
 */
import { expect, test } from "vitest";
import type { Fields, Secrets } from "#platform/platform.ts";
import { TestClock } from "#test/clock.ts";
import { SecureStore } from "./secure-store.ts";

/** A key store in memory, which can be slow and can fail. */
function keyStore(entries: Record<string, string> = {}) {
  const values = new Map(Object.entries(entries));
  let ready = Promise.resolve();
  const events: [string, string, Fields?][] = [];
  const secrets: Secrets = {
    async readAll() {
      // Copied before the wait, so a held read delivers what lay there when it was asked for, not
      // what was written meanwhile. The tests of late reads depend on this.
      const all = [...values];
      await ready;
      return all;
    },
    read: async (key) => values.get(key),
    write: async (key, value) => {
      // Just this text fails, so a test can refuse one write and let the others through.
      if (value === "too much") throw new Error("the disk is full");
      values.set(key, value);
    },
    remove: async (key) => void values.delete(key),
  };
  const clock = new TestClock();
  const platform = { clock, secrets, log: (...event: [string, string, Fields?]) => void events.push(event) };
  return {
    values,
    events,
    open: (slot = "") => new SecureStore(platform, "beta", slot),
    /** Reading all takes until what this gives is called. */
    hold: () => {
      let goOn = () => {};
      // The promise runs its callback at once, so `goOn` is already the real one when it is
      // returned. `readAll` looks at `ready` when it is called, so `hold` must come before
      // `primeCache`.
      ready = new Promise((resolve) => {
        goOn = resolve;
      });
      return goOn;
    },
  };
}

test("accounts and flavours lie beside each other, and none reaches the other's values", async () => {
  // The slots "s" and "s2" are chosen since one begins with the other, and the keys of the empty
  // slot share their beginning with those of both. Matching by a bare prefix would mix them up.
  const { values, open } = keyStore({
    "flv:beta:velmura.locale": "de",
    "flv:beta:g:accounts": "[]",
    "flv:beta:acct:s2:velmura.locale": "fr",
    "flv:other:velmura.locale": "it",
    "velmura.locale": "es",
  });
  const second = open("s");
  await second.locale.save("ta");
  expect(values.get("flv:beta:acct:s:velmura.locale")).toBe("ta");

  for (const [slot, locale] of Object.entries({ "": "de", s: "ta", s2: "fr", out: undefined })) {
    const store = open(slot);
    // Read twice, since the two ways differ: before priming a single key is asked for, afterwards
    // the answer comes from the map that was filled by sorting all keys. Both must agree.
    expect(await store.locale.read(), slot).toBe(locale);
    await store.primeCache();
    expect(await store.locale.read(), slot).toBe(locale);
    expect(await store.read("accounts"), slot).toBeUndefined();
  }
  await open().clear();
  await open("s2").clear();
  // Clearing the empty slot took its own locale alone, though the other "beta" keys begin alike.
  // The key of slot "s" comes last because it was added last.
  expect([...values.keys()]).toEqual([
    "flv:beta:g:accounts",
    "flv:other:velmura.locale",
    "velmura.locale",
    "flv:beta:acct:s:velmura.locale",
  ]);
});

test("what changes while the store is being read wins", async () => {
  const { open, hold } = keyStore({ "flv:beta:velmura.handle": "old", "flv:beta:velmura.locale": "de" });
  const store = open();
  const goOn = hold();
  const priming = store.primeCache();
  // Nothing is primed yet, so both changes go to the disk and are also noted as early ones, which
  // `read` looks at first. The removal is noted as `undefined`, not as a gap.
  await store.handle.save("new");
  await store.locale.remove();
  expect([await store.handle.read(), await store.locale.read()]).toEqual(["new", undefined]);
  // Now "old" and "de" arrive, and the early changes are laid over them. Without that step the
  // store would fall back to both.
  goOn();
  await priming;
  expect([await store.handle.read(), await store.locale.read()]).toEqual(["new", undefined]);
});

test("without the disk, changes last until the end and none is accepted that must not be lost", async () => {
  const { values, open, hold } = keyStore({
    "flv:beta:velmura.handle": "me",
    "flv:beta:velmura.locale": "de",
  });
  const store = open();
  const goOn = hold();
  const priming = store.primeCache();
  store.degradeToMemory();
  await store.locale.save("fr");
  // The handle is unknown for now: in memory-only mode `read` no longer asks the disk, and the
  // held read hasn't delivered yet.
  expect([await store.locale.read(), await store.handle.read()]).toEqual(["fr", undefined]);
  await expect(store.mnemonic.save("twelve words")).rejects.toMatchObject({ code: "not-available" });
  // Removing is refused like saving: a removal kept in memory would be undone by the next start.
  await expect(store.mnemonic.remove()).rejects.toMatchObject({ code: "not-available" });
  await expect(store.readOrCreateStoreBKey()).rejects.toMatchObject({ code: "not-available" });
  goOn();
  await priming;
  // The late read still fills in the handle, while the locale that was changed meanwhile keeps
  // "fr".
  expect([await store.locale.read(), await store.handle.read()]).toEqual(["fr", "me"]);
  expect(values.get("flv:beta:velmura.locale")).toBe("de");
});

test("a change counts once it is stored, and never after the account was closed", async () => {
  const { values, events, open } = keyStore({ "flv:beta:velmura.handle": "old" });
  const store = open();
  await store.primeCache();
  await expect(store.handle.save("too much")).rejects.toThrow("full");
  // The cache is changed after the disk has agreed, so a refused write leaves the former value.
  expect(await store.handle.read()).toBe("old");
  // The handle isn't among the followed settings, so the failure is the one event here.
  expect(events).toMatchObject([["error", "store_write", { k: "handle" }]]);

  store.close();
  await expect(store.handle.save("late")).rejects.toMatchObject({ code: "gone" });
  await expect(store.handle.remove()).rejects.toMatchObject({ code: "gone" });
  await expect(store.clear()).rejects.toMatchObject({ code: "gone" });
  expect(values.get("flv:beta:velmura.handle")).toBe("old");
});

test("the log tells of settings, but neither of secrets nor of people", async () => {
  const { events, open } = keyStore();
  const store = open();
  await store.calmMode.save(true);
  await store.chatSkin.save("s".repeat(40));
  // One character past the limit of 40, so the length takes the place of the text.
  await store.chatSkin.save("s".repeat(41));
  // Hidden although it is short, because it holds the ids of chats.
  await store.safetyMuted.save(new Set(["c1"]));
  await store.mnemonic.save("twelve words");
  await store.locale.remove();
  expect(events).toEqual([
    ["settings", "set", { k: "calm_mode", v: "1" }],
    ["settings", "set", { k: "chat_skin", v: "s".repeat(40) }],
    ["settings", "set", { k: "chat_skin", v: "(41 chars)" }],
    ["settings", "set", { k: "safety_muted", v: "(2 chars)" }],
    ["settings", "cleared", { k: "locale" }],
  ]);
});

test("stored texts are read as what they stand for", async () => {
  const { values, open } = keyStore();
  const store = open();
  // Raw texts are written past the encoders, so the decoders also meet what no `save` would leave.
  // Two kinds of "on by default" show here: `linkPreviews` is off at "0" alone, so an empty text
  // is on, while `safetyBlur`, once stored, is on at "1" alone, so "true" is off.
  const cases: [name: keyof SecureStore, stored: string | undefined, value: unknown][] = [
    ["calmMode", undefined, false],
    ["linkPreviews", undefined, true],
    ["linkPreviews", "", true],
    ["linkPreviews", "0", false],
    ["safetyBlur", undefined, true],
    ["safetyBlur", "true", false],
    ["scheduleReminderMin", "soon", 5],
    ["viewOnceRevealSec", "soon", 0],
    ["callsSeenAt", "soon", undefined],
    ["abOn", undefined, undefined],
    ["notifyPolicy", "loud", "all"],
    ["notifyPolicy", "bg", "bg"],
    ["doubleTapAction", "reply", "forward"],
    ["chatLine2", "timestamp", "message"],
    ["chatSwipe", undefined, new Set(["archive", "delete"])],
    ["chatSwipe", " delete", new Set(["delete"])],
    ["messageMenuOff", "pin,,ping,", new Set(["pin", "ping"])],
    ["quickActions", "none", new Set()],
    ["duressVisible", "c1\n\nc2", ["c1", "c2"]],
    ["discMyTokens", '["a",1,""]', ["a"]],
    ["discMyTokens", "{", []],
  ];
  for (const [name, stored, value] of cases) {
    // The cast gives all rows one type to call `read` and `remove` on; the values themselves are
    // of many types.
    const kept = store[name] as SecureStore["locale"];
    if (stored === undefined) await kept.remove();
    else await store.write(kept.name, stored);
    expect(await kept.read(), `${name} ${stored}`).toEqual(value);
  }

  await store.saveDataRegion("x", "eu");
  expect([await store.readDataRegion("x"), await store.readDataRegion("y")]).toEqual(["eu", undefined]);
  // Nothing stands before the bar, and the empty id must not match that.
  await store.write("velmura.data_region", "|eu");
  expect(await store.readDataRegion("")).toBeUndefined();

  await store.discNumber.save("+1");
  expect(await store.readDiscNumbers()).toEqual(["+1", undefined]);
  // Places in the pair are kept: the gap stays first, and `discNumber` then gives the second
  // number.
  await store.saveDiscNumbers([undefined, "+2"]);
  expect([await store.readDiscNumbers(), await store.discNumber.read()]).toEqual([[undefined, "+2"], "+2"]);

  // One digit short of 64, so it is no usable key and a new one is made. The next call must find
  // that same one on the disk.
  await store.write("velmura.store_b_key", "a".repeat(63));
  const key = await store.readOrCreateStoreBKey();
  expect(key).toMatch(/^[0-9a-f]{64}$/);
  expect(await store.readOrCreateStoreBKey()).toBe(key);
  expect(values.get("flv:beta:velmura.store_b_key")).toBe(key);
});
