/*
 * Seals generated bytes into an in-memory file and checks the result from two sides: with the
 * module's own functions, and with Node's ciphers, which take the layout apart so that a change
 * made alike to sealing and opening still fails. Damaged files must be refused by the length check
 * or by GCM. Keys and nonces are random, so the tests compare lengths, round trips and recomputed
 * hashes, not fixed ciphertext. The rest covers the key's two written forms and blobs in one
 * piece.
 */
import { createDecipheriv, createHash } from "node:crypto";
import { describe, expect, test } from "vitest";
import { toBase64, utf8 } from "../primitives/encoding.ts";
import { openMedia, sealMedia, toParts } from "./media.ts";
import {
  decodeMediaKey,
  encodeMediaKey,
  type MediaV2Key,
  mediaKeyFromWire,
  mediaKeyToWire,
  rowKeyOfDescriptor,
} from "./media-key.ts";
import { mediaRootOf, openedChunks, openMediaChunk, sealMediaFile } from "./media-v2.ts";

/**
 * Written out instead of imported, so a changed chunk size makes the expected lengths below fail.
 */
const chunk = 1_048_576;

class Memory {
  constructor(public bytes = new Uint8Array()) {}
  get size(): number {
    return this.bytes.length;
  }
  async read(from: number, length: number): Promise<Uint8Array> {
    return this.bytes.subarray(from, from + length);
  }
  async write(from: number, data: Uint8Array): Promise<void> {
    // The larger of both lengths lets a write append, and also overwrite the middle without
    // cutting off the rest, as the swapped chunks below need.
    const longer = new Uint8Array(Math.max(this.size, from + data.length));
    longer.set(this.bytes);
    longer.set(data, from);
    this.bytes = longer;
  }
}

/**
 * Stored modulo 256, the pattern repeats every 256 bytes, so full chunks all hold the same plain
 * bytes. Only nonce and additional data tell them apart.
 */
const someBytes = (size: number) => new Uint8Array(size).map((_, index) => index * 31);

async function sealed(size: number) {
  const plain = new Memory(someBytes(size));
  const file = new Memory();
  return { plain, file, key: await sealMediaFile(plain, file) };
}

describe("a file sealed in chunks", () => {
  // Size, chunk count, sealed length. One byte past a full chunk costs a second tag: chunk + 1 + 2
  // * 16 = chunk + 33.
  test.each([
    [1, 1, 17],
    [chunk, 1, chunk + 16],
    [chunk + 1, 2, chunk + 33],
    [6 * chunk + 5, 7, 6 * chunk + 5 + 7 * 16],
  ])("of %i bytes opens again", async (size, n, length) => {
    const { plain, file, key } = await sealed(size);
    expect([key.n, key.size, file.size]).toEqual([n, size, length]);
    expect(Buffer.compare(await openMedia(file.bytes, encodeMediaKey(key)), plain.bytes)).toBe(0);
    expect(await mediaRootOf(file, key)).toEqual(key.root);
    const last = file.bytes.subarray((n - 1) * (chunk + 16));
    expect((await openMediaChunk(key, n - 1, last)).length).toBe(size - (n - 1) * chunk);
  });

  test("has the layout that other devices read", async () => {
    const { plain, file, key } = await sealed(chunk + 1);
    const open = (index: number, last: number, bytes: Uint8Array) => {
      // Index and count take four bytes each, the highest first, hence the three zeros before
      // these small numbers.
      const cipher = createDecipheriv("aes-256-gcm", key.key, Buffer.from([...key.np, 0, 0, 0, index]));
      cipher.setAAD(Buffer.from([...utf8("vlm-media-v2"), 0, 0, 0, index, 0, 0, 0, 2, last]));
      cipher.setAuthTag(bytes.subarray(-16));
      return Buffer.concat([cipher.update(bytes.subarray(0, -16)), cipher.final()]);
    };
    const chunks = [file.bytes.subarray(0, chunk + 16), file.bytes.subarray(chunk + 16)] as const;
    const opened = Buffer.concat([open(0, 0, chunks[0]), open(1, 1, chunks[1])]);
    expect(opened.compare(plain.bytes)).toBe(0);
    const hash = (bytes: Uint8Array) => createHash("sha256").update(bytes).digest();
    // The root hashes the joined digests of the sealed chunks, tags included, and not the file
    // itself.
    expect(Buffer.compare(hash(Buffer.concat(chunks.map(hash))), key.root)).toBe(0);
  });

  test("doesn't open with its chunks in another order, cut short or longer", async () => {
    const { file, key } = await sealed(3 * chunk);
    const first = file.bytes.slice(0, chunk + 16);
    const second = file.bytes.slice(chunk + 16, 2 * (chunk + 16));
    const swapped = new Memory(file.bytes.slice());
    await swapped.write(0, second);
    await swapped.write(chunk + 16, first);
    await expect(openMedia(swapped.bytes, encodeMediaKey(key))).rejects.toThrow();
    expect(await mediaRootOf(swapped, key)).not.toEqual(key.root);
    const short = new Memory(file.bytes.slice(0, 2 * (chunk + 16)));
    // This key adds up, so the length check passes. GCM refuses the first chunk, which was bound
    // to a count of 3, not 2.
    await expect(openMedia(short.bytes, encodeMediaKey({ ...key, n: 2, size: 2 * chunk }))).rejects.toThrow();
    await expect(openMedia(file.bytes.slice(1), encodeMediaKey(key))).rejects.toThrow("object length");
    await expect(sealMediaFile(new Memory(), new Memory())).rejects.toThrow("empty item");
  });

  test("leaves no work behind when it is broken off", async () => {
    const { file, key } = await sealed(8 * chunk);
    let reading = 0;
    const slow = {
      size: file.size,
      async read(from: number, length: number) {
        reading++;
        await new Promise(setImmediate);
        reading--;
        // Chunk 0 is read, chunk 1 fails. The count went down before this, so a failed read isn't
        // taken for one still running.
        if (from > 0) throw new Error("unreadable");
        return file.read(from, length);
      },
    };
    await expect(async () => {
      for await (const _ of openedChunks(slow, key));
    }).rejects.toThrow("unreadable");
    expect(reading).toBe(0);
  });
});

describe("the key of a file in chunks", () => {
  const key: MediaV2Key = {
    key: new Uint8Array(32).fill(0xff),
    np: new Uint8Array(8).fill(0xfe),
    n: 2,
    size: chunk + 1,
    root: new Uint8Array(32).fill(0xfb),
  };

  test("is a text that adds up", () => {
    const text = encodeMediaKey(key);
    // 32 bytes of 0xff make 42 full groups of six bits and four bits over, which padded to 111100
    // give the 8.
    expect(text).toBe(`v2:${"_".repeat(42)}8:_v7-_v7-_v4:2:1048577:${"-_v7".repeat(10)}-_s`);
    expect(decodeMediaKey(text)).toEqual(key);
    // With n and size both 0 the chunk count still matches, so it is the lower bound on size that
    // refuses that key.
    for (const wrong of [
      text.replace("v2:", "v3:"),
      text.replace(":2:", ":1:"),
      encodeMediaKey({ ...key, np: new Uint8Array(7) }),
      encodeMediaKey({ ...key, n: 0, size: 0 }),
      `${text}:`,
      toBase64(key.key),
    ]) {
      expect(decodeMediaKey(wrong), wrong).toBeUndefined();
    }
  });

  test("travels in a message's body", () => {
    const wire = mediaKeyToWire(key);
    expect(JSON.stringify(wire)).toMatch(/^{"v":2,"key":"\/{42}8=","np":"_v7-_v7-_v4","n":2,"size":1048577,/);
    expect(mediaKeyFromWire(wire)).toEqual(key);
    expect(rowKeyOfDescriptor({ ...wire, kind: "video" })).toBe(encodeMediaKey(key));
    // A descriptor that doesn't add up falls back to its plain key member. Infinity even passes
    // the count comparison, being equal on both sides, and stops at the safe integer check.
    for (const wrong of [{ v: 1 }, { size: 0 }, { n: Infinity, size: Infinity }, { root: 5 }]) {
      expect(rowKeyOfDescriptor({ ...wire, ...wrong })).toBe(wire.key);
    }
    expect(rowKeyOfDescriptor({ key: 5 })).toBeUndefined();
  });
});

test("a blob in one piece opens under its key, and can be sealed anew in chunks", async () => {
  const { blob, keyB64 } = await sealMedia(utf8("a picture"));
  expect(blob.length).toBe(12 + 9 + 16);
  expect(await openMedia(blob, keyB64)).toEqual(utf8("a picture"));
  await expect(openMedia(blob, toBase64(new Uint8Array(32)))).rejects.toThrow();
  // 27 is one byte less than nonce and tag need. The empty blob below has exactly 28 and must
  // open.
  await expect(openMedia(blob.subarray(0, 27), keyB64)).rejects.toThrow("blob too short");
  await expect(sealMedia(utf8("short key"), toBase64(new Uint8Array(16)))).rejects.toThrow("key size");
  const empty = await sealMedia(new Uint8Array());
  expect(await openMedia(empty.blob, empty.keyB64)).toEqual(new Uint8Array());

  const parts = new Memory();
  const key = encodeMediaKey(await toParts(new Memory(blob.slice()), keyB64, parts));
  expect(await openMedia(parts.bytes, key)).toEqual(utf8("a picture"));
  // The key text alone decides this, before anything is read.
  await expect(toParts(parts, key, new Memory())).rejects.toThrow("already sealed in parts");
});
