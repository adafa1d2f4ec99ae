import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { pqPrekey } from "#crypto/identity/pq-prekeys.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { mlKem1024 } from "#crypto/primitives/post-quantum.ts";
import {
  aesGcmOpen,
  aesGcmSeal,
  hmacSha256,
  randomBytes,
  x25519Pair,
  x25519Shared,
} from "#crypto/primitives/primitives.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { Envelope } from "#crypto/sessions/envelope.ts";
import { initiate, respond } from "#crypto/sessions/session-start.ts";
import { compare } from "./report.ts";

const text = utf8("See you at eight?");

/** A short message from one device to another, against the bare operations in it. At most 4 times is fine. */
export async function benchSession(): Promise<void> {
  await loadSodium();
  let [from, to] = await runningSession();
  const write = () => to.decrypt(Envelope.read(from.encrypt(text)));
  const answer = () => {
    [from, to] = [to, from];
    write();
  };
  answer();
  compare("a message of a running session", 3_000, ["whole", write], ["bare", bareMessage]);
  compare("an answer to one", 300, ["whole", answer], ["bare", bareAnswer]);
}

async function runningSession() {
  const [alice, bob] = [VelmuraIdentity.generate(), VelmuraIdentity.generate()];
  const pair = await pqPrekey.keyPair(bob);
  const pq = pair && { ek: pair.ek, kem: mlKem1024 };
  const started = await initiate(alice, { identity: bob.identityPub, signed: bob.signedPreKeyPub(), pq }, 0);
  const { session } = await respond(bob, Envelope.read(started.encrypt(text)));
  return [started, session] as const;
}

const key = randomBytes(32);
const nonce = randomBytes(12);
const header = randomBytes(3_100);

/** Each side takes a step of the chain and derives the message's key: four HMACs. */
function bareMessage(): void {
  for (let step = 0; step < 8; step++) hmacSha256(key, text);
  aesGcmOpen(key, nonce, aesGcmSeal(key, nonce, text, header), header);
}

/** Its reader also takes a new ratchet key, and derives two chains from what it shares: six HMACs. */
function bareAnswer(): void {
  const own = x25519Pair();
  for (let chain = 0; chain < 2; chain++) x25519Shared(own.secret, key);
  for (let step = 0; step < 6; step++) hmacSha256(key, text);
  bareMessage();
}
