/*
 * Encrypts or decrypts the frames of the lanes that are handed to this worker. Orders from the
 * page set or clear one key, and each lane pipes its frames through a transform that looks at that
 * key anew for every frame. Results go back to the page as messages.
 */
import { decryptFrame, deriveFrameKey, encryptFrame, looksEncrypted } from "./frame-cipher.ts";
import type { FrameLane, FrameNews, FrameOrder } from "./frame-cryptors.ts";

type Frame = { data: ArrayBuffer };
type Transformer = { options: FrameLane; readable: ReadableStream<Frame>; writable: WritableStream<Frame> };

/**
 * Shared by all lanes, so a change takes effect without rebuilding their pipes.
 */
let key: CryptoKey | undefined;

function tell(news: FrameNews): void {
  self.postMessage(news);
}

self.onmessage = async ({ data: order }: MessageEvent<FrameOrder>) => {
  // A failed derivation leaves no key, and is answered with "unkeyed". The former key stays in use
  // until the new one is ready.
  key = order === "stop" ? undefined : await deriveFrameKey(order.key).catch(() => undefined);
  if (order !== "stop") tell(key ? "keyed" : "unkeyed");
};

self.addEventListener("rtctransform", (event) => {
  const { options, readable, writable } = (event as Event & { transformer: Transformer }).transformer;
  // The pipe breaks when its lane is withdrawn or its connection closed.
  readable
    .pipeThrough(cryptorFor(options))
    .pipeTo(writable)
    .catch(() => {});
});

function cryptorFor({ id, kind, work }: FrameLane): TransformStream<Frame, Frame> {
  const change = work === "encrypt" ? encryptFrame : decryptFrame;
  let wasOk: boolean | undefined;
  return new TransformStream({
    async transform(frame, onward) {
      const bytes = new Uint8Array(frame.data);
      if (!key || bytes.length === 0) {
        // The peer stops encrypting a moment later than this side, and a decoder would make loud noise of its frames.
        if (work === "encrypt" || !looksEncrypted(bytes)) onward.enqueue(frame);
        return;
      }
      const changed = await change(key, kind, bytes).catch(() => undefined);
      const ok = changed !== undefined;
      // Told for the first frame and then only when the outcome changes, not for each frame.
      if (ok !== wasOk) tell({ id, work, ok });
      wasOk = ok;
      // A frame that failed is dropped, so it isn't sent plain either.
      if (!changed) return;
      frame.data = changed.buffer;
      onward.enqueue(frame);
    },
  });
}
