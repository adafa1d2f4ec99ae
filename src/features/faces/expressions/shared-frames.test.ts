/*
 * Checks when SharedFrames closes what it keeps, with pictures that only write their name into
 * `closed`. The first test takes holds and releases past limits of two entries and 1000 bytes. The
 * second goes through a drop and a failed decode, and empties the shared list before it starts.
 */
import { expect, test } from "vitest";
import { SharedFrames } from "./shared-frames.ts";

const closed: string[] = [];
/**
 * With the default side, one picture counts as 4 * 10 * 10 = 400 bytes.
 */
const decode =
  (name: string, side = 10) =>
  async () => [
    { width: side, height: side, close: () => closed.push(name) } as Partial<ImageBitmap> as ImageBitmap,
  ];
/**
 * Frames are closed in promise callbacks, and those run before the timer does.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

test("what is drawn is never closed, and of the rest the oldest goes, by number and by size", async () => {
  const shared = new SharedFrames({ count: 2, bytes: 1000 });
  const held = ["a", "b", "c"].map((name) => shared.hold(name, decode(name)));
  await settled();
  expect(closed).toEqual([]);
  const again = shared.hold("a", decode("another a"));
  expect(await again.frames).toBe(await held[0]?.frames);
  // Asking again put "a" behind "b" and "c", so "b" goes first. The second release of `again`
  // counts for nothing.
  for (const one of [...held, again, again]) one.release();
  await settled();
  expect(closed).toEqual(["b"]);
  // The third entry pushes out "c" by number. Once decoded it has 4 * 15 * 15 = 900 bytes, and
  // with the 400 of "a" that is over 1000.
  shared.hold("large", decode("large", 15)).frames;
  await settled();
  expect(closed).toEqual(["b", "c", "a"]);
});

test("what was dropped while it is drawn goes with its last holder, and a failure is tried again", async () => {
  closed.length = 0;
  const shared = new SharedFrames({ count: 2, bytes: 1000 });
  const held = shared.hold("1/wave", decode("old"));
  await held.frames;
  shared.drop("1/");
  const fresh = shared.hold("1/wave", decode("new"));
  expect(await fresh.frames).not.toBe(await held.frames);
  expect(closed).toEqual([]);
  held.release();
  await settled();
  expect(closed).toEqual(["old"]);

  const failing = shared.hold("2/wave", () => Promise.reject(new Error("damaged")));
  await expect(failing.frames).rejects.toThrow("damaged");
  await expect(shared.hold("2/wave", decode("2")).frames).resolves.toHaveLength(1);
});
