/*
 * Tests the sync session and the sealed transport without a network. Line is a transport in
 * memory: hear puts a frame in, and sent collects what goes out. The session tests feed it
 * scripted frames and check the counts or the error that run ends with. The last test seals frames
 * with one SealedTransport and plays them, intact or tampered with, to another.
 */
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { PlatformError } from "#platform/platform.ts";
import { hours } from "#test/clock.ts";
import { digestOf } from "#test/media.ts";
import { type Phone, phones } from "#test/phone.ts";
import { SealedTransport, syncKeys } from "./sealed-transport.ts";
import { SyncSession } from "./sync-session.ts";
import type { Frame, SyncTransport } from "./transport.ts";

/** A transport whose other end is the test. */
class Line implements SyncTransport {
  readonly sent: Frame[] = [];
  readonly frames: ReadableStream<Frame>;
  /**
   * Replaced in the constructor, as is #end: the stream calls start at once, so both work as soon
   * as the line exists.
   */
  hear = (_: Frame) => {};
  #end = () => {};

  constructor() {
    this.frames = new ReadableStream({
      start: (incoming) => {
        // Frames queue up until someone reads, so a test can put in a whole conversation before
        // the session runs.
        this.hear = (frame) => incoming.enqueue(frame);
        this.#end = () => incoming.close();
      },
    });
  }

  async sendText(text: string): Promise<void> {
    this.sent.push(text);
  }

  async sendBytes(bytes: Uint8Array): Promise<void> {
    this.sent.push(bytes);
  }

  async close(): Promise<void> {
    this.#end();
    // Closing a stream twice throws, so a second close or cut must find nothing left to do.
    this.#end = () => {};
  }

  cut(): void {
    void this.close();
  }
}

const manifest = utf8("{}");
const start = (k: string, len: number) => JSON.stringify({ t: "blob", k, len });
const end = (k: string, bytes: Uint8Array) => JSON.stringify({ t: "end", k, sha: digestOf(bytes) });
const whole = [start("man", 2), manifest, end("man", manifest)];
const nothing = [start("delta", 0), end("delta", new Uint8Array())];

/**
 * The wrong lengths are one off the 2 bytes that come: 3 is noticed at the end, 1 as soon as the
 * bytes arrive. The huge manifest is one byte over 2^28 and is refused by its header alone.
 */
const cases: [what: string, frames: Frame[], outcome: unknown][] = [
  ["nothing to give", [...whole, ...nothing, '{"t":"done","n":0}'], { newHere: 0, newThere: 0 }],
  [
    "a count that is none",
    [...whole, ...nothing, "[1]", '{"t":"new"}', '{"t":"done","n":"5"}'],
    { newHere: 0, newThere: 0 },
  ],
  ["a flipped byte", [start("man", 2), utf8("{]"), end("man", manifest)], "a blob arrived damaged"],
  ["too little", [start("man", 3), manifest, end("man", manifest)], "a blob arrived short"],
  ["too much", [start("man", 1), manifest], "more bytes than announced"],
  ["bytes alone", [manifest], "bytes outside a blob"],
  ["two at once", [start("man", 2), start("delta", 1)], "two blobs at once"],
  ["an end alone", [end("man", manifest)], "an end without its blob"],
  ["the same twice", [...whole, ...whole], "a blob sent twice"],
  ["a length that is none", ['{"t":"blob","k":"man","len":-1}'], "a bad blob header"],
  ["a huge manifest", [start("man", 268_435_457)], "the manifest is too large"],
  [
    "a file that is damaged",
    [...whole, start("delta", 2), utf8("ab"), end("delta", manifest)],
    "a blob arrived damaged",
  ],
  [
    "a file for which there is no room",
    [...whole, start("delta", 2), utf8("ab"), end("delta", utf8("ab"))],
    "no room on this device",
  ],
  ["a refusal", ['{"t":"err","why":"import"}'], "the other device stopped: import"],
];

function sessionOver(transport: Line, { app, clock, platform }: Phone, take: () => Promise<number>) {
  const { files, jobs } = platform;
  return new SyncSession({
    transport,
    clock,
    files,
    jobs,
    take,
    signal: new AbortController().signal,
    newFile: () => app.storage.newScratchFile("in"),
    manifest: async () => [manifest],
    deltaFor: async () => undefined,
    onStage: () => {},
    onProgress: () => {},
    log: () => {},
  });
}

test("a history that takes hours to arrive comes in", async () => {
  const [phone] = await phones(1);
  const line = new Line();
  const running = sessionOver(line, phone, async () => 1).run();
  for (const frame of [...whole, start("delta", 2)]) line.hear(frame);
  // The 2 announced bytes come one by one with 1.5 hours before each, so a limit on the whole
  // session of less than 3 hours would fail here.
  for (const letter of ["a", "b"]) {
    await phone.clock.skip(hours(1.5));
    line.hear(utf8(letter));
  }
  for (const frame of [end("delta", utf8("ab")), '{"t":"done","n":0}']) line.hear(frame);
  expect(await running).toEqual({ newHere: 1, newThere: 0 });
});

test("whatever the other device says, the session ends, says why, and leaves no file", async () => {
  const [phone] = await phones(1);
  const { app, platform } = phone;
  for (const [what, frames, outcome] of cases) {
    const line = new Line();
    // Fails in every case that reaches it, so an empty or damaged delta must end without it. The
    // message holds a path, which the expected outcome does not repeat.
    const session = sessionOver(line, phone, async () => {
      throw new PlatformError("full", "the disk is full: /home/ann/velmura");
    });
    for (const frame of frames) line.hear(frame);
    const ended = await session.run().catch((error) => error.message);
    expect([what, ended]).toEqual([what, outcome]);
    // The cases share one phone, so a leftover file shows up in the case that left it.
    expect([what, await platform.files.list(app.storage.dirFor("tmp"))]).toEqual([what, []]);
  }
});

test("a sealed frame that was changed, repeated, swapped or made with other keys ends the transport", async () => {
  const keys = (listens: boolean) => syncKeys(new Uint8Array(32), utf8("sid"), "test", listens);
  const out = new Line();
  const sender = await SealedTransport.over(out, keys(true));
  for (const text of ["one", "two"]) await sender.sendText(text);
  await sender.sendBytes(randomBytes(3));
  // Waits for frames still being sealed: a send can return before its own frame is in out.sent.
  await sender.close();
  const [one, two, three] = out.sent as [Uint8Array, Uint8Array, Uint8Array];
  expect([one, two].map((frame) => [...frame.subarray(0, 12)])).toEqual([
    Array(12).fill(0),
    [...Array(11).fill(0), 1],
  ]);
  // Byte 20 lies behind the 12 bytes of the nonce, so the order check passes and it is the opening
  // that fails.
  const flipped = one.map((byte, at) => (at === 20 ? byte ^ 1 : byte));
  const wrong = "the other device is not this identity, or the code was wrong";
  const heard = async (listens: boolean, ...frames: Frame[]) => {
    const line = new Line();
    for (const frame of frames) line.hear(frame);
    // The queued frames can still be read after this. Without it, an intact series would wait
    // forever for the next one.
    await line.close();
    const texts: unknown[] = [];
    try {
      for await (const frame of (await SealedTransport.over(line, keys(listens))).frames)
        texts.push(typeof frame === "string" ? frame : frame.length);
    } catch (error) {
      texts.push((error as Error).message);
    }
    return texts;
  };
  expect(await heard(false, one, two, three)).toEqual(["one", "two", 3]);
  expect(await heard(false, flipped)).toEqual([wrong]);
  // The reader has the sender's own keys here, not the mirrored ones, so it opens with the key of
  // the other direction and even an intact frame fails.
  expect(await heard(true, one)).toEqual([wrong]);
  expect(await heard(false, one, one)).toEqual(["one", "a frame out of order"]);
  // Its nonce counts 1 where the reader expects 0.
  expect(await heard(false, two)).toEqual(["a frame out of order"]);
  // One byte less than the shortest frame: 12 + 1 + 16 = 29.
  expect(await heard(false, one.subarray(0, 28))).toEqual(["a bad frame"]);
  expect(await heard(false, "one")).toEqual(["a bad frame"]);
});
