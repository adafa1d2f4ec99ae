/*
 * Seals a frame of 40 bytes and opens it with Node's own crypto, so the layout and the key
 * derivation are checked apart from the code that wrote them. The module's own functions then have
 * to agree, and to refuse a plain frame.
 */
import { createDecipheriv, pbkdf2Sync } from "node:crypto";
import { expect, test } from "vitest";
import { decryptFrame, deriveFrameKey, encryptFrame, looksEncrypted } from "./frame-cipher.ts";

const how = { secret: new Uint8Array(32).fill(7), salt: "salt" };

test.each([
  ["sound", "audio", 0x78, 1],
  ["a key frame", "video", 0x10, 10],
  ["another frame of video", "video", 0x11, 3],
] as const)(
  "%s travels in the written format, under a new nonce each time",
  async (_, kind, first, header) => {
    const key = await deriveFrameKey(how);
    // Each byte is its index, except the first. In video its lowest bit sets the header: 0x10
    // gives 10 bytes, 0x11 gives 3.
    const frame = Uint8Array.from({ length: 40 }, (_, at) => at || first);
    const sealed = await encryptFrame(key, kind, frame);

    const cipher = createDecipheriv(
      "aes-256-gcm",
      pbkdf2Sync(how.secret, how.salt, 1000, 32, "sha256"),
      sealed.subarray(-16, -4),
    );
    // Counted from the end: 4 bytes of mark, 12 of nonce, 16 of tag.
    cipher.setAAD(frame.subarray(0, header)).setAuthTag(sealed.subarray(-32, -16));
    expect(
      Uint8Array.of(
        ...sealed.subarray(0, header),
        ...cipher.update(sealed.subarray(header, -32)),
        ...cipher.final(),
      ),
    ).toEqual(frame);
    expect(await decryptFrame(key, kind, sealed)).toEqual(frame);
    expect(await encryptFrame(key, kind, frame)).not.toEqual(sealed);
    expect([sealed, frame].map(looksEncrypted)).toEqual([true, false]);
    await expect(decryptFrame(key, kind, frame)).rejects.toThrow();
  },
);
