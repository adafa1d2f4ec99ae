/*
 * Seals a text from one registered phone to another and checks that the receiver gets it together
 * with the sender's account id, while the sender can't open its own envelope.
 */
import { expect, test } from "vitest";
import { type Phone, phones } from "../../test/phone.ts";
import { VelmuraIdentity } from "../crypto/identity.ts";
import { pqAuth } from "../crypto/pq-auth.ts";
import { pqPrekey } from "../crypto/pq-prekeys.ts";

/** Gives a phone an account of its own, which publishes what others need to seal to it. */
async function register({ app }: Phone): Promise<string> {
  const identity = VelmuraIdentity.generate();
  const proof = await pqAuth.payload(identity, identity.signedPreKeyPub());
  const prekey = await pqPrekey.publishPayload(identity);
  const { accountId, token } = await app.relay.register(identity.buildRegistrationBundle(proof, prekey));
  await app.secureStore.token.save(token);
  await app.relay.putCaps();
  // Set by hand, as the account is made directly at the relay. Without both of them sealFor and
  // openSealed give nothing.
  app.identity = identity;
  app.relayAccountId = accountId;
  return accountId;
}

test("an envelope sealed for an account names its sender there, and opens nowhere else", async () => {
  const [a, b] = await phones(2);
  const ids = { a: await register(a), b: await register(b) };
  const sealed = await a.app.sealing.sealFor(ids.b, "hello");
  expect(sealed).toMatch(/^ss1\./);
  expect(await b.app.sealing.openSealed(sealed ?? "")).toEqual({ from: ids.a, inner: "hello" });
  // The same envelope again, now against the keys of the account that sealed it.
  expect(await a.app.sealing.openSealed(sealed ?? "")).toBe(undefined);
});
