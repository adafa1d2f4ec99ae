import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { pqPrekey } from "#crypto/identity/pq-prekeys.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { mlKem1024 } from "#crypto/primitives/post-quantum.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { Envelope } from "#crypto/sessions/envelope.ts";
import { initiate, respond } from "#crypto/sessions/session-start.ts";

// The work that `session.ts` measures. It runs in Node.js and, bundled, in a page.

export const text = utf8("See you at eight?");

/** A message that follows one of the same sender goes on in its chain; an answer takes a ratchet step. */
export type Kind = "chain" | "step";

/** Gives a function that writes and opens so many messages, and tells the milliseconds for one. */
export async function messageTimer(): Promise<(kind: Kind, count: number) => number> {
  await loadSodium();
  let [from, to] = await runningSession();
  const send = (kind: Kind) => {
    if (kind === "step") [from, to] = [to, from];
    to.decrypt(Envelope.read(from.encrypt(text)));
  };
  // From the first answer on, each header carries an ML-KEM key and a ciphertext.
  send("step");
  return (kind, count) => timeEach(count, () => send(kind));
}

/** A page's clock is too coarse for a single message. */
export function timeEach(count: number, work: () => void): number {
  const started = performance.now();
  for (let done = 0; done < count; done++) work();
  return (performance.now() - started) / count;
}

async function runningSession() {
  const alice = VelmuraIdentity.generate();
  const bob = VelmuraIdentity.generate();
  const pair = await pqPrekey.keyPair(bob);
  const pq = pair && { ek: pair.ek, kem: mlKem1024 };
  const started = await initiate(alice, { identity: bob.identityPub, signed: bob.signedPreKeyPub(), pq }, 0);
  const { session } = await respond(bob, Envelope.read(started.encrypt(text)));
  return [started, session] as const;
}
