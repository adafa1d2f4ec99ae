import { createHash } from "node:crypto";
import { setImmediate as turn } from "node:timers/promises";
import { argon2id, stretchPin } from "#crypto/identity/pin-stretch.ts";
import { toParts } from "#crypto/media/media.ts";
import { decodeMediaKey, encodeMediaKey } from "#crypto/media/media-key.ts";
import { mediaRootOf, openedChunks, openMediaFile, sealMediaFile } from "#crypto/media/media-v2.ts";
import { findNonce } from "#crypto/primitives/proof-of-work.ts";
import { verifiedPayload } from "#crypto/primitives/signed-pack.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { type Jobs, PlatformError } from "../../platform.ts";
import { NodeFiles } from "../files/files.ts";
import { NodeAes } from "../node-aes.ts";
import { insideThread } from "./thread.ts";
import { LastingFile, ThreadFile } from "./thread-file.ts";

const { data, bridge } = insideThread<{ folder: string }>();
const files = new NodeFiles(data.folder);

const native = {
  aes: (key: Uint8Array) => new NodeAes(key),
  digest: (bytes: Uint8Array) => createHash("sha256").update(bytes).digest(),
};

const jobs: Jobs = {
  sealFile: ({ plain, sealed, signal }) =>
    intoFile(plain, sealed, async (from, to) =>
      encodeMediaKey(await sealMediaFile(from, to, { signal, ...native })),
    ),

  openFile: ({ sealed, plain, key, signal }) =>
    intoFile(sealed, plain, (from, to) => openMediaFile(from, to, mediaKey(key), { signal, ...native }), {
      fleeting: true,
    }),

  resealFile: ({ sealed, key, parts, signal }) =>
    intoFile(sealed, parts, async (from, to) =>
      encodeMediaKey(await toParts(from, key, to, { signal, ...native })),
    ),

  async joinTracks({ joined, pictures, signal, sound }) {
    // Only recordings need what reads and writes videos.
    const { joinTracks } = await import("./join-tracks.ts");
    const join = (from: ThreadFile, to: ThreadFile) =>
      withFile(sound, (heard) => joinTracks({ pictures: from, sound: heard, joined: to, signal }));
    await intoFile(pictures, joined, join, { fleeting: true });
  },

  digestFile: ({ path, key, signal }) =>
    withFile(path, async (file) => {
      const sum = createHash("sha256");
      const chunks =
        key === undefined ? pieces(file, signal) : openedChunks(file, mediaKey(key), { signal, ...native });
      for await (const chunk of chunks) sum.update(chunk);
      return sum.digest("hex");
    }),

  rootOfFile: ({ sealed, size, n, signal }) =>
    withFile(sealed, (file) => mediaRootOf(file, { size, n }, { signal, ...native })),

  async checkPack({ pack, publisher }) {
    await loadSodium();
    verifiedPayload(pack, publisher);
    return native.digest(pack).toString("hex");
  },

  stretchPin: ({ pin, salt, iterations }) => stretchPin(pin, salt, iterations),
  argon2id: async (job) => argon2id(job),

  async solvePowChallenge({ challenge, bits, signal }) {
    const atOnce = 20_000;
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

async function* pieces(file: ThreadFile, signal?: AbortSignal): AsyncGenerator<Uint8Array> {
  for (let at = 0; at < file.size; at += 1 << 20) {
    signal?.throwIfAborted();
    yield await file.read(at, 1 << 20);
  }
}

function mediaKey(text: string) {
  const key = decodeMediaKey(text);
  if (!key) throw new PlatformError("failed", "not the key of a file that was sealed in chunks");
  return key;
}
