/*
 * Seals in-memory files and checks that they open to the same bytes, that rearranged or cut files
 * are refused, and that a key's text is accepted only when its parts agree. `Memory` stands in for
 * a file on either side, as source and as target.
 */
import { createHash } from "node:crypto";
import { describe, expect, test } from "vitest";
import { decodeMediaKey, encodeMediaKey, openMedia, plainDigest, sealMedia } from "./media-v2.ts";

const chunk = 1_048_576;

class Memory {
  constructor(public bytes = new Uint8Array()) {}
  get size(): number {
    return this.bytes.length;
  }
  async read(from: number, length: number): Promise<Uint8Array> {
    return this.bytes.subarray(from, from + length);
  }
  /**
   * Grows to the furthest byte written and keeps the rest: 5 bytes at 20 in a file of 10 give 25,
   * with zeros between. Nothing is awaited between the copy and the swap, so overlapping calls
   * can't lose each other's bytes.
   */
  async write(from: number, data: Uint8Array): Promise<void> {
    const longer = new Uint8Array(Math.max(this.size, from + data.length));
    longer.set(this.bytes);
    longer.set(data, from);
    this.bytes = longer;
  }
}

async function sealed(size: number) {
  // Values wrap at 256, so the pattern repeats every 256 bytes and all full chunks have the same
  // plain content.
  const plain = new Memory(new Uint8Array(size).map((_, index) => index * 31));
  const file = new Memory();
  return { plain, file, key: await sealMedia(plain, file) };
}

describe("a file sealed in chunks", () => {
  // Each chunk gains a 16-byte tag, so one byte more than a chunk makes two chunks and 33 bytes
  // over.
  test.each([
    [1, 1, 17],
    [chunk, 1, chunk + 16],
    [chunk + 1, 2, chunk + 33],
  ])("of %i bytes opens again", async (size, n, length) => {
    const { plain, file, key } = await sealed(size);
    expect([key.n, key.size, file.size]).toEqual([n, size, length]);
    const opened = new Memory();
    await openMedia(file, opened, decodeMediaKey(encodeMediaKey(key)) ?? key);
    expect(Buffer.compare(opened.bytes, plain.bytes)).toBe(0);
    expect(await plainDigest(file, key)).toBe(createHash("sha256").update(plain.bytes).digest("hex"));
  });

  test("doesn't open with its chunks in another order, cut short or longer", async () => {
    const { file, key } = await sealed(3 * chunk);
    const [first, second] = [file.bytes.slice(0, chunk + 16), file.bytes.slice(chunk + 16, 2 * (chunk + 16))];
    const swapped = new Memory(file.bytes.slice());
    await swapped.write(0, second);
    await swapped.write(chunk + 16, first);
    await expect(openMedia(swapped, new Memory(), key)).rejects.toThrow();
    const last = new Memory(file.bytes.slice(0, 2 * (chunk + 16)));
    // The count and size are lowered to fit the shorter file, so its length looks right and the
    // refusal has to come from the chunks themselves.
    await expect(openMedia(last, new Memory(), { ...key, n: 2, size: 2 * chunk })).rejects.toThrow();
    await expect(openMedia(new Memory(file.bytes.slice(1)), new Memory(), key)).rejects.toThrow(
      "object length",
    );
    await expect(sealMedia(new Memory(), new Memory())).rejects.toThrow("empty item");
  });

  test("has a key whose text adds up", () => {
    const key = {
      key: new Uint8Array(32),
      np: new Uint8Array(8),
      n: 2,
      size: chunk + 1,
      root: new Uint8Array(32),
    };
    const text = encodeMediaKey(key);
    expect(decodeMediaKey(text)).toEqual(key);
    // The size needs two chunks, so a count of one contradicts it.
    for (const wrong of [
      text.replace("v2:", "v3:"),
      text.replace(":2:", ":1:"),
      encodeMediaKey({ ...key, np: new Uint8Array(7) }),
      encodeMediaKey({ ...key, n: 0, size: 0 }),
      `${text}:`,
      Buffer.alloc(32).toString("base64"),
    ]) {
      expect(decodeMediaKey(wrong), wrong).toBeUndefined();
    }
  });
});
