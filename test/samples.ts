import { readFileSync } from "node:fs";
import { join } from "node:path";
import { programFolder } from "#platform/node/threads/thread.ts";

/** Small files that a browser really shows and plays, and keys. `samples/make.js` makes them. */
export type Sample =
  /** 800 × 600. */
  | "photo.jpg"
  /** 1800 × 2400 once it is turned as its EXIF asks, which also says "Taken at home". */
  | "from-camera.jpg"
  /** 240 × 320. Its metadata says "Taken at home", and asks for a turn that it has had already. */
  | "photo.heic"
  /** One pixel, two frames. */
  | "blink.gif"
  /** 320 × 180 with sound: a red, a green, a blue and a grey second, of ten frames each. Its title is "Filmed at home". */
  | "clip.mp4"
  /** "clip.mp4", to be shown turned: 180 × 320. */
  | "upright.mp4"
  /** A tone of four seconds. */
  | "note.m4a"
  /** Twelve RSA keys, for a relay that signs coins in a test. */
  | "coin-keys.pem";

export function samplePath(name: Sample): string {
  return join(programFolder, "test/samples", name);
}

export function sample(name: Sample): Uint8Array {
  return new Uint8Array(readFileSync(samplePath(name)));
}

/** "clip.mp4", filled up to this size with a box that players skip. */
export function clipOfSize(size: number): Uint8Array {
  const clip = sample("clip.mp4");
  const bytes = Buffer.alloc(size);
  bytes.set(clip);
  bytes.writeUInt32BE(size - clip.length, clip.length);
  bytes.write("free", clip.length + 4);
  return new Uint8Array(bytes.buffer, bytes.byteOffset, size);
}
