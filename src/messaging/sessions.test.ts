import { expect, test } from "vitest";
import { historyKey } from "../../test/history.ts";
import { type Phone, phones } from "../../test/phone.ts";
import { fromUtf8, utf8 } from "../crypto/encoding.ts";
import { Envelope } from "../crypto/envelope.ts";
import { VelmuraIdentity } from "../crypto/identity.ts";

/** Gives a phone an account of its own, and gives the account's id. */
async function register({ app }: Phone, identity = VelmuraIdentity.generate()): Promise<string> {
  const { accountId, token } = await app.relay.register(identity.buildRegistrationBundle());
  await app.secureStore.token.save(token);
  await app.messageStore.open(historyKey, app.clock.now());
  app.identity = identity;
  app.relayAccountId = accountId;
  return accountId;
}

async function pair() {
  const [a, b] = await phones(2);
  const ids = { a: await register(a), b: await register(b) };
  const write = async (from: "a" | "b", text: string) => {
    const [phone, to] = from === "a" ? [a, ids.b] : [b, ids.a];
    const envelope = await phone.app.sessions.ratchetEncrypt(to, utf8(text));
    if (envelope === undefined) throw new Error("no session");
    return envelope;
  };
  const read = async (by: "a" | "b", envelope: string) => {
    const [phone, from] = by === "a" ? [a, ids.b] : [b, ids.a];
    const { body, why } = await phone.app.sessions.ratchetDecrypt(from, envelope);
    return body ? fromUtf8(body) : why;
  };
  return { a, b, ids, write, read };
}

test("two accounts talk, also after a restart, and nothing is opened twice", async () => {
  const { b, ids, write, read } = await pair();
  const first = await write("a", "hello");
  expect(await read("b", first)).toBe("hello");
  expect(await read("a", await write("b", "yes?"))).toBe("yes?");
  const [second, third] = [await write("a", "1"), await write("a", "2")];
  expect([await read("b", third), await read("b", second)]).toEqual(["2", "1"]);

  const identity = b.app.identity;
  await b.restart();
  await b.app.messageStore.open(historyKey, 0);
  Object.assign(b.app, { identity, relayAccountId: ids.b });
  expect([await read("b", first), await read("b", third), await read("b", "hello")]).toEqual([
    "repeat",
    "repeat",
    "failed",
  ]);
  expect(await read("a", await write("b", "still here"))).toBe("still here");
  expect(Envelope.read(await write("a", "good")).type).toBe("msg");
});
