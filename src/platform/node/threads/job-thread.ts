/*
 * Runs inside a worker thread and carries out the jobs offered over the bridge as "jobs", from
 * sealing and checking files to stretching PINs. Work on a file goes through `withFile`, which
 * keeps the source open until the work has settled; where a new file comes out of it, `intoFile`
 * adds the target by way of `files.replace`. Sealed files come in two forms, in parts or in one
 * piece, and the key tells which: `openedPieces` asks `decodeMediaKey` and picks the matching
 * reader, so that opening, digesting and checking needn't care.
 */
import { createHash } from "node:crypto";
import { setImmediate as turn } from "node:timers/promises";
import { argon2id, stretchPin } from "#crypto/identity/pin-stretch.ts";
import { toParts } from "#crypto/media/media.ts";
import { decodeMediaKey, encodeMediaKey } from "#crypto/media/media-key.ts";
import { mediaRootOf, openedChunks, sealMediaFile } from "#crypto/media/media-v2.ts";
import { sameBytes } from "#crypto/primitives/primitives.ts";
import { findNonce } from "#crypto/primitives/proof-of-work.ts";
import { verifiedPayload } from "#crypto/primitives/signed-pack.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { type Jobs, PlatformError } from "../../platform.ts";
import { NodeFiles } from "../files/files.ts";
import { NodeAes } from "../node-aes.ts";
import { openedPiece, piecesOf, sealPiece } from "./one-piece.ts";
import { insideThread } from "./thread.ts";
import { LastingFile, ThreadFile } from "./thread-file.ts";

const { data, bridge } = insideThread<{ folder: string }>();
const files = new NodeFiles(data.folder);

const native = {
  aes: (key: Uint8Array) => new NodeAes(key),
  digest: (bytes: Uint8Array) => createHash("sha256").update(bytes).digest(),
};

const jobs: Jobs = {
  // The caller gets back the key that opens the result: a new one in its encoded form for a file
  // in parts, or the one it gave for a file in one piece.
  sealFile: ({ plain, sealed, key, signal }) =>
    intoFile(plain, sealed, async (from, to) => {
      // Only files in one piece are sealed under a key that is given.
      if (key === undefined) return encodeMediaKey(await sealMediaFile(from, to, { signal, ...native }));
      await sealPiece(from, to, key, signal);
      return key;
    }),

  openFile: ({ sealed, plain, key, signal }) =>
    intoFile(
      sealed,
      plain,
      async (from, to) => {
        // Pieces are written as they are opened, before the end of a file in one piece has been
        // verified. A failure there rejects the work given to `files.replace`.
        let at = 0;
        for await (const piece of openedPieces(from, key, signal)) {
          await to.write(at, piece);
          at += piece.length;
        }
      },
      { fleeting: true },
    ),

  resealFile: ({ sealed, key, parts, signal }) =>
    intoFile(sealed, parts, async (from, to) =>
      encodeMediaKey(await toParts(from, key, to, { signal, ...native })),
    ),

  async joinTracks({ joined, pictures, signal, sound }) {
    // Loaded only now, since it brings along a library for videos, which no other job needs.
    const { joinTracks } = await import("./join-tracks.ts");
    // `intoFile` knows one source, so the sound is opened inside its work. All three files stay
    // open until the tracks are joined.
    const join = (from: ThreadFile, to: ThreadFile) =>
      withFile(sound, (heard) => joinTracks({ pictures: from, sound: heard, joined: to, signal }));
    await intoFile(pictures, joined, join, { fleeting: true });
  },

  digestFile: ({ path, key, signal }) =>
    withFile(path, async (file) => {
      const sum = createHash("sha256");
      // With a key the digest is that of the content, without one that of the bytes as they lie in
      // the file. A sealed file and its plain original thus give the same digest when the key is
      // passed for the first.
      const pieces = key === undefined ? piecesOf(file, signal) : openedPieces(file, key, signal);
      for await (const piece of pieces) sum.update(piece);
      return sum.digest("hex");
    }),

  sumPart: ({ path, from, length }) =>
    withFile(path, async (file) => {
      const sum = createHash("md5");
      // Covers the bytes from `from` up to, but without, `from + length`. The second argument is
      // the place of the signal, which this job doesn't have.
      for await (const piece of piecesOf(file, undefined, from, from + length)) sum.update(piece);
      return sum.digest("base64");
    }),

  checkFile: ({ sealed, key, signal }) =>
    withFile(sealed, async (file) => {
      // A file in parts has its root computed anew and compared with the one in the key. A file in
      // one piece has no root, so it is read to its end, where its tag is verified, and the
      // lengths of its pieces add up to the result.
      const inParts = decodeMediaKey(key);
      const root = inParts && (await mediaRootOf(file, inParts, { signal, ...native }));
      if (root && !sameBytes(root, inParts.root)) throw new PlatformError("damaged", "root mismatch");
      let size = 0;
      for await (const piece of openedPieces(file, key, signal)) {
        size += piece.length;
        // The root covers the sealed bytes, so one chunk proves that the key opens them.
        if (inParts) return inParts.size;
      }
      return size;
    }),

  async checkPack({ pack, keys }) {
    // Has to come before `verifiedPayload`, as the library is loaded asynchronously.
    await loadSodium();
    const bytes = typeof pack === "string" ? await files.read(pack) : pack;
    // Called for its check alone: it throws for a pack that doesn't verify, and the digest is then
    // never given.
    verifiedPayload(bytes, keys);
    return native.digest(bytes).toString("hex");
  },

  stretchPin: ({ pin, salt, iterations }) => stretchPin(pin, salt, iterations),
  argon2id: async (job) => argon2id(job),

  async solvePowChallenge({ challenge, bits, signal }) {
    const atOnce = 20_000;
    // Goes through the nonces in rounds of 20,000, without an upper end, so an abort is what ends
    // a search that finds nothing. Counting starts at 0: nonce 20,004 turns up in the second round
    // and is reported as 20,005 tries.
    for (let first = 0; ; first += atOnce) {
      signal?.throwIfAborted();
      const nonce = findNonce(challenge, bits, first, atOnce);
      if (nonce !== undefined) return { nonce: String(nonce), tries: nonce + 1 };
      // Yields, so that an abort and other jobs get their turn.
      await turn();
    }
  },
};
bridge.offer("jobs", jobs);

async function withFile<T>(path: string, work: (file: ThreadFile) => Promise<T>): Promise<T> {
  const file = await files.open(path, "read");
  try {
    // Awaited here, so that the file isn't closed under work that is still reading.
    return await work(new ThreadFile(file.file, file.size));
  } finally {
    await file.close();
  }
}

function intoFile<T>(
  source: string,
  target: string,
  work: (from: ThreadFile, to: ThreadFile) => Promise<T>,
  how = { fleeting: false },
): Promise<T> {
  return withFile(source, (from) =>
    files.replace(
      target,
      async (file) => {
        // Fleeting files skip the syncs. For the others `settled` has to come before the work
        // returns, since an error of the last background sync would otherwise be lost.
        if (how.fleeting) return work(from, new ThreadFile(file, 0));
        const lasting = new LastingFile(file, 0);
        const result = await work(from, lasting);
        await lasting.settled();
        return result;
      },
      how,
    ),
  );
}

/**
 * What a sealed file holds. Where it was sealed in one piece, only its end shows whether it is genuine: if this fails there, what was read
 * before has to be thrown away.
 */
async function* openedPieces(
  file: ThreadFile,
  key: string,
  signal?: AbortSignal,
): AsyncGenerator<Uint8Array> {
  const inParts = decodeMediaKey(key);
  try {
    yield* inParts ? openedChunks(file, inParts, { signal, ...native }) : openedPiece(file, key, signal);
  } catch (error) {
    // Errors of the platform keep their own code, and an abort must not look like damage. What
    // remains, such as a tag that doesn't fit, becomes "damaged".
    if (error instanceof PlatformError || signal?.aborted) throw error;
    throw new PlatformError("damaged", `the key doesn't open the file: ${error}`);
  }
}
