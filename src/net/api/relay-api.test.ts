import { expect, test } from "vitest";
import { type Phone, phones } from "../../../test/phone.ts";
import { toBase64 } from "../../crypto/encoding.ts";
import { VelmuraIdentity } from "../../crypto/identity.ts";
import { loginMessageV2 } from "./account-calls.ts";

/** What went wrong, as the caller sees it. */
const errorOf = (call: Promise<unknown>) =>
  call.then(
    () => undefined,
    (error) => error,
  );

async function signIn({ app }: Phone, identity: VelmuraIdentity, answer = {}) {
  const { challenge, nonce } = await app.relay.loginChallenge(toBase64(identity.identityPub));
  const signature = toBase64(identity.sign(loginMessageV2(challenge, nonce)));
  return app.relay.loginVerify(challenge, signature, answer);
}

test("an identity registers after the work that is asked for, and then it can only sign in", async () => {
  const [phone] = await phones(1);
  const { app, relay } = phone;
  const identity = VelmuraIdentity.generate();
  const bundle = identity.buildRegistrationBundle();
  relay.test.limits.workBits = 4;
  relay.test.answer("/api/pow", 503, {}, { times: 1 });
  const { accountId, token } = await app.relay.register(bundle);
  const asked = phone.log.flatMap(
    (line) => /\[http\] \w+ +.*"p":"(\S+?)","s":(\d+)/.exec(line)?.slice(1).join(" ") ?? [],
  );
  expect(asked.slice(-4)).toEqual(["/api/pow 503", "/api/register 428", "/api/pow 200", "/api/register 201"]);

  expect(await errorOf(app.relay.register(bundle))).toMatchObject({ message: "identity already registered" });
  expect(await signIn(phone, identity)).toMatchObject({ accountId, share: undefined });

  await expect(app.relay.me()).rejects.toThrow("unauthorized");
  await app.secureStore.token.save(token);
  expect(await app.relay.me()).toBe(accountId);
});
