/*
 * Checks `BridgeEnd` by joining two of its ends in one process and calling from one into the
 * other. In most tests the host offers an object, the page calls it through `remote`, and the
 * expectations look at what came back or at what the host's object saw. Frames go through `pack`
 * and `unpack`, so the wire format is tested along with the calls. Each test builds its own pair,
 * so no numbers, loans or opened objects carry over.
 */
import { expect, test, vi } from "vitest";
import { history } from "#test/history.ts";
import type { Jobs, Net, OpenFile, Tasks } from "../platform.ts";
import { PlatformError } from "../platform.ts";
import { BridgeEnd, type Frame } from "./bridge-end.ts";
import { pack, unpack } from "./wire.ts";

/** Two ends with a wire between them that takes its time. */
function pair() {
  // Both ends report to this one mock, so a count on it covers the two sides together.
  const failed = vi.fn();
  // The receiver is passed as a function because `page` is built before `host` exists; it is
  // looked up only when a frame arrives.
  const send = (to: () => BridgeEnd) => (frame: Frame) => {
    const bytes = pack(frame);
    // Packing happens at once but delivery a turn later, so a caller never gets its answer within
    // its own call. Immediates run in the order they were queued, which keeps frames in order.
    setImmediate(() => to().receive(unpack(bytes)));
  };
  const page: BridgeEnd = new BridgeEnd(
    send(() => host),
    failed,
  );
  const host: BridgeEnd = new BridgeEnd(
    send(() => page),
    failed,
  );
  return { page, host, failed };
}

test("answers, failures with their codes, and nothing that isn't listed", async () => {
  const { page, host } = pair();
  const files = {
    documents: "/d",
    // The type is compared on the host, where the bytes arrive: a subclass of `Uint8Array` would
    // give false here.
    append: async (path: string, data: Uint8Array) => [path, data, data.constructor === Uint8Array],
    remove: async () => {
      throw new PlatformError("missing", "no such file", 404);
    },
    secretly: async () => "never",
  };
  host.offer("files", files);
  const remote = page.remote<typeof files>("files", { documents: "/d" });
  expect(remote.documents).toBe("/d");
  expect(await remote.append("/a", new Uint8Array([1, 2]))).toEqual(["/a", new Uint8Array([1, 2]), true]);
  await expect(remote.remove()).rejects.toMatchObject({
    code: "missing",
    message: "no such file",
    status: 404,
  });

  // A stub has methods only for listed names, so these frames are written by hand. The first frame
  // that the end sends back settles the promise.
  const forged = (target: unknown, name: string) =>
    new Promise<Frame>((resolve) => {
      const stranger = new BridgeEnd(resolve, () => {});
      stranger.offer("files", files);
      stranger.receive(["call", 1, target as "files", name, [], []]);
    });
  // The first four reach an object that is offered but name no operation of it. The last three
  // name a target that was neither offered nor opened.
  for (const [target, name] of [
    ["files", "secretly"],
    ["files", "documents"],
    ["files", "constructor"],
    ["files", "__proto__"],
    ["secrets", "readAll"],
    ["toString", "call"],
    [7, "read"],
  ] as const) {
    expect((await forged(target, name))[0], `${target}.${name}`).toBe("failed");
  }
});

test("a page reaches each operation of the message store, and nothing else of it", async () => {
  const { store } = await history();
  const { page, host } = pair();
  host.offer("messageStore", store);
  const remote = page.remote<Record<string, (...args: unknown[]) => Promise<unknown>>>("messageStore");
  await remote.saveSession?.("ann|1", "{}");
  expect([await remote.loadSession?.("ann|1"), await remote.quickCheck?.()]).toEqual(["{}", "ok"]);
  // Each name must still give a function on the page: with `undefined`, `rejects` would have no
  // promise to look at.
  for (const name of ["databases", "#db", "constructor", "toString", "__proto__", "__defineGetter__", "none"])
    await expect(
      remote[name]?.("open", () => {}),
      name,
    ).rejects.toThrow(`no messageStore.${name}`);
});

test("functions are called back in order, for as long as they were lent", async () => {
  const { page, host, failed } = pair();
  let later: Parameters<Tasks["attend"]>[0] = async () => {};
  const task = (name: string) => ({ name, slot: "", at: 0 });
  host.offer("tasks", {
    attend: async (run: typeof later) => {
      later = run;
    },
  });
  const seen: string[] = [];
  await page.remote<Tasks>("tasks").attend(async ({ name }) => {
    if (name === "bad") throw new Error("a fault in the page");
    seen.push(name);
  });
  // Not awaited, so both calls are under way together and `seen` shows their order. They come
  // after `attend` has answered, so its loan must outlast the call.
  later(task("one"));
  await later(task("two"));
  expect(seen).toEqual(["one", "two"]);
  // The fault goes two ways: the host's caller gets the rejection, and the page, where the
  // function lives, reports it once.
  await expect(later(task("bad"))).rejects.toThrow("a fault in the page");
  expect(failed).toHaveBeenCalledOnce();
});

test("a lent function may answer with what the other side opened before", async () => {
  const { page, host } = pair();
  const opened = { remoteAddress: "::1", read: async () => {}, write: async () => {}, close: async () => {} };
  host.offer("net", { connect: async () => opened });
  const seen = vi.fn();
  // The page answers with its stub, which travels as a number, and the host turns that back into
  // its own object. Hence identity is compared, not equality.
  host.offer("tasks", { attend: async (dial: () => Promise<unknown>) => seen((await dial()) === opened) });
  const connect = () => page.remote<Net>("net").connect({ address: "::1", port: 1 });
  await page.remote<{ attend(dial: typeof connect): Promise<void> }>("tasks").attend(connect);
  expect(seen).toHaveBeenCalledWith(true);
});

test("maps, sets and missing values arrive as they were", async () => {
  const { page, host } = pair();
  const read = vi.fn(async (...args: unknown[]) => args[2]);
  host.offer("secrets", { read, remove: async () => undefined });
  const secrets = page.remote<{ read: typeof read; remove(): Promise<unknown> }>("secrets");
  const ids = new Map<unknown, unknown>([
    ["2", new Set([1])],
    ["1", 2 ** 40],
    ["__proto__", 10n],
  ]);
  // `JSON.parse` makes `__proto__` an ordinary key of its own, whereas in an object literal it
  // would set the prototype.
  const foreign = JSON.parse('{ "__proto__": { "a": 1 }, "2": 0 }');
  expect(await secrets.read(undefined, foreign, ids, { limit: undefined })).toEqual(ids);
  expect(read).toHaveBeenCalledWith(undefined, foreign, ids, { limit: undefined });
  expect(await secrets.remove()).toBeUndefined();
});

test("what a call opens can be used until it is closed, and ends with the bridge", async () => {
  const { page, host } = pair();
  const closed: string[] = [];
  const open = async (path: string) => ({
    size: 3,
    read: async () => new Uint8Array(3),
    close: async () => void closed.push(path),
  });
  host.offer("files", { open });
  const files = page.remote<{ open(path: string): Promise<OpenFile> }>("files");
  const a = await files.open("a");
  const b = await files.open("b");
  expect([a.size, (await b.read(0, 3)).length]).toEqual([3, 3]);
  await a.close();
  await expect(a.read(0, 3)).rejects.toMatchObject({ code: "gone" });
  // Only `b` is still open here. `a` was forgotten when it was closed, so it must not appear twice
  // in `closed`.
  await host.finish();
  expect(closed).toEqual(["a", "b"]);
});

test("an end lets begun work come to its own end, and stops what can be stopped", async () => {
  const { page, host } = pair();
  const done: string[] = [];
  host.offer("jobs", {
    stretchPin: async () => {
      await new Promise((resolve) => setTimeout(resolve, 20));
      done.push("stretched");
    },
    sealFile: ({ signal }: { signal: AbortSignal }) =>
      new Promise((_, reject) => {
        signal.addEventListener("abort", () => {
          done.push("stopped");
          reject(signal.reason);
        });
      }),
  });
  const jobs = page.remote<Jobs>("jobs");
  const stop = new AbortController();
  const sealing = jobs.sealFile({ plain: "a", sealed: "b", signal: stop.signal });
  // Queued after the call's own frame, so the host has begun sealing before the abort reaches it.
  setImmediate(() => stop.abort());
  await expect(sealing).rejects.toMatchObject({ code: "aborted" });

  // Nobody aborts these signals on the page, so only `finish` can stop the sealing. `stretchPin`
  // takes no signal and has to run out its 20 ms.
  const left = [
    jobs.sealFile({ plain: "a", sealed: "b", signal: new AbortController().signal }),
    jobs.stretchPin({ pin: new Uint8Array(), salt: new Uint8Array(), iterations: 1 }),
  ];
  // Lets both calls reach the host first, since an end that has finished drops incoming frames.
  await new Promise(setImmediate);
  await host.finish();
  // The first "stopped" is from the sealing above, the second from `finish`, which then waited for
  // the stretching.
  expect(done).toEqual(["stopped", "stopped", "stretched"]);
  // The host sends nothing once it has ended, so the page's calls stay pending until its own end
  // rejects them.
  page.end();
  for (const call of left) await expect(call).rejects.toMatchObject({ code: "gone" });
});
