/*
 * Offers slow work over the link of this thread: sealing, opening and digesting files, stretching
 * PINs and solving challenges. Jobs that write a file go through `intoFile`, so their target
 * appears only once it is whole. Long loops look at the signal between pieces, which is where a
 * job can be called off.
 */
import { setImmediate as turn } from "node:timers/promises";
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import { decodeMediaKey, encodeMediaKey, openMedia, plainDigest, sealMedia } from "../../crypto/media-v2.ts";
import { argon2id, stretchPin } from "../../crypto/pin-stretch.ts";
import { findNonce } from "../../crypto/proof-of-work.ts";
import { type Jobs, type OpenFile, PlatformError } from "../platform.ts";
import { NodeFiles, NodeOpenFile } from "./files.ts";
import { insideThread } from "./thread.ts";

const { data, link } = insideThread<{ folder: string }>();
const files = new NodeFiles(data.folder);

const jobs: Jobs = {
  // The key comes back only after the sealed file is in place.
  sealFile: ({ plain, sealed, signal }) =>
    intoFile(plain, sealed, async (from, to) => encodeMediaKey(await sealMedia(from, to, signal))),

  openFile: ({ sealed, plain, key, signal }) =>
    intoFile(sealed, plain, (from, to) => openMedia(from, to, mediaKey(key), signal)),

  async digestFile({ path, key, signal }) {
    const file = await files.open(path, "read");
    try {
      if (key !== undefined) return await plainDigest(file, mediaKey(key), signal);
      const sum = sha256.create();
      // A file of 2.5 MiB takes three reads, the last one shorter. An empty file takes none and
      // gives the digest of no bytes.
      for (let at = 0; at < file.size; at += 1 << 20) {
        signal?.throwIfAborted();
        sum.update(await file.read(at, 1 << 20));
      }
      return bytesToHex(sum.digest());
    } finally {
      await file.close();
    }
  },

  stretchPin: ({ pin, salt, iterations }) => stretchPin(pin, salt, iterations),
  argon2id: async (job) => argon2id(job),

  async solvePowChallenge({ challenge, bits, signal }) {
    const atOnce = 20_000;
    for (let first = 0; ; first += atOnce) {
      signal?.throwIfAborted();
      const nonce = findNonce(challenge, bits, first, atOnce);
      // Compared with `undefined`, since 0 is a valid nonce. Counting starts at 0, so nonce 20,004
      // from the second batch means 20,005 tries.
      if (nonce !== undefined) return { nonce: String(nonce), tries: nonce + 1 };
      // Lets in the signal, and other jobs.
      await turn();
    }
  },
};
link.offer("jobs", jobs);

async function intoFile<T>(
  source: string,
  target: string,
  work: (from: OpenFile, to: OpenFile) => Promise<T>,
) {
  const from = await files.open(source, "read");
  try {
    // The new file is empty, hence size 0. `replace` closes it, so only the source is closed here.
    return await files.replace(target, (file) => work(from, new NodeOpenFile(file, 0)));
  } finally {
    await from.close();
  }
}

function mediaKey(text: string) {
  const key = decodeMediaKey(text);
  if (!key) throw new PlatformError("failed", "not the key of a file that was sealed in chunks");
  return key;
}
