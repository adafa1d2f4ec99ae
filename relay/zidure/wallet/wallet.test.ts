/*
 * Tests the wallet's calls against a relay, and how an amount is split into coins. plainWallet
 * opens a wallet, tops it up and gives the tests helpers to ask the relay and to make coins,
 * including ones that no honest device would make. The balances expected further down in a test
 * depend on all the withdrawals and deposits before them.
 */
import { expect, test } from "vitest";
import { RsaBssaBlinding, readRsaKey } from "#crypto/discovery/blind-rsa.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { changeFor, newCoin } from "#records/zidure/velm.ts";
import { relayAlone } from "#test/relay.ts";
import { openWallet, topUpCode } from "#test/zidure/velm.ts";

/** Somebody who does nothing but speak to the relay, and has this many Velm there. */
async function plainWallet(velm: number) {
  const { device, relay } = await relayAlone();
  await openWallet(relay);
  const wallet = b64u(randomBytes(32));
  // Gives a refusal as one string, such as "409 spent", and anything else as its body, so a test
  // can compare either directly.
  const ask = async (name: string, more = {}, id = wallet) => {
    const { body, status } = await device().call(`POST /api/echo_velm/${name}`, { wallet: id, ...more });
    return body.error ? `${status} ${body.error}` : body;
  };
  const { keys } = (await device().call("GET /api/echo_velm/info")).body;
  // The key is chosen by worth alone, and the text needn't agree with it. The relay signs without
  // seeing the text, so a mismatch can only come to light at the deposit.
  const blind = (worth: number, text = newCoin(worth)) => {
    const key = readRsaKey(keys[`d${worth}`]);
    if (!key) throw new Error("there is no such key");
    const { blindedB64, ctx } = RsaBssaBlinding.blind(key, text);
    return {
      asked: { d: worth, b: blindedB64 },
      coin: (signature: string) => ({ m: b64u(text), s: b64u(ctx.finalize(signature) ?? utf8("")) }),
    };
  };
  /** Withdraws a coin with any text. */
  const coin = async (worth: number, text?: Uint8Array) => {
    const { asked, coin } = blind(worth, text);
    return coin((await ask("withdraw", { blinded: [asked] })).sigs[0]);
  };
  const code = await topUpCode(relay, velm);
  expect(await ask("topup", { token: code })).toEqual({ balance: velm });
  return { ask, blind, code, coin, device, keys, relay };
}

test("a coin counts once, however it is written, and only for what its key is worth", async () => {
  const { ask, coin, keys } = await plainWallet(10);
  expect(Object.keys(keys)).toHaveLength(12);
  const first = await coin(2);
  const second = await coin(2);
  // Padding and a blank change how the coin is written but not the bytes it decodes to, and the
  // digest of those bytes is what marks it as spent.
  const rewritten = { m: `${first.m}=`, s: ` ${first.s}==` };
  // The first coin is accepted before its copy is refused, and that has to be undone with the
  // rest. The next line shows it: 10 - 2 - 2 + 2 = 8.
  expect(await ask("deposit", { coins: [first, rewritten] })).toBe("409 spent");
  expect(await ask("deposit", { coins: [first] })).toEqual({ balance: 8 });
  for (const coins of [[first], [rewritten], [second, first]])
    expect(await ask("deposit", { coins })).toBe("409 spent");

  // Each of these gets a real signature by the key for 1 Velm, so what must fail is the text: it
  // names another worth or isn't a proper coin.
  const forged = [
    newCoin(5000),
    utf8(`velmura-velm-coin-v1:01:${"0".repeat(64)}`),
    utf8("1"),
    randomBytes(40),
  ];
  for (const text of forged)
    expect(await ask("deposit", { coins: [second, await coin(1, text)] })).toBe("400 bad_coin");
  // The four forged coins cost 1 Velm each, so 8 - 4 = 4, and the second coin adds 2. It was sent
  // along with every forged one and is still unspent.
  expect(await ask("deposit", { coins: [second] })).toEqual({ balance: 6 });
});

test("what a wallet has is withdrawn once, and the same request costs nothing again", async () => {
  const { ask, blind, relay } = await plainWallet(5);
  // Both requests want all 5 Velm but differ in their blinded text, so the second can't pass as a
  // repeat of the first.
  const [one, other] = [blind(5), blind(5)].map(({ asked }) => ({ blinded: [asked] }));
  const answers = await Promise.all([ask("withdraw", one), ask("withdraw", other)]);
  expect(answers).toEqual([{ balance: 0, sigs: [expect.any(String)] }, "402 funds"]);
  // The digest of payer and request is already in issued, so nothing is paid, and signing again
  // gives the same signatures.
  expect(await ask("withdraw", one)).toEqual(answers[0]);
  // The payer is part of that digest. From another wallet the same request is a new one and has to
  // be paid for, with nothing there.
  expect(await ask("withdraw", one, b64u(randomBytes(32)))).toBe("402 funds");

  await ask("topup", { token: await topUpCode(relay, 3) });
  // All or nothing: the second can't be signed.
  const half = { blinded: [blind(1).asked, { d: 1, b: "x" }] };
  // By the time the second signature fails, 2 Velm have been taken and the first coin signed. The
  // transaction takes all that back, hence the 3 at the end.
  expect(await ask("withdraw", half)).toBe("400 bad_request");
  // There is no key for any of these. The pattern leaves open whether the amount or the field is
  // what gets refused.
  for (const d of [3, 0, -1])
    expect(await ask("withdraw", { blinded: [{ d, b: "x" }] })).toMatch(/^400 bad_/);
  expect(await ask("balance")).toEqual({ balance: 3 });
});

test("what costs nothing neither fills the relay nor keeps it busy", async () => {
  const { ask, blind, relay } = await plainWallet(5);
  expect(await ask("deposit", { coins: [] }, b64u(randomBytes(32)))).toEqual({ balance: 0 });
  // The one row is that of plainWallet. Depositing nothing into an unknown wallet makes none.
  expect(relay.zidure.store.get("SELECT count(*) AS n FROM wallets")).toEqual({ n: 1 });
  relay.test.limits.coinsPerMinute = 2;
  const request = { blinded: [blind(5).asked] };
  for (const answer of [{ balance: 0 }, { balance: 0 }])
    expect(await ask("withdraw", request)).toMatchObject(answer);
  // Each coin asked for counts towards the limit before the relay looks whether the request was
  // paid, so the third try is refused though it would cost nothing.
  expect(await ask("withdraw", request)).toBe("429 rate_limited");
});

test("a code is for the first wallet that uses it, and a closed wallet says so", async () => {
  const { ask, code, device, relay } = await plainWallet(5);
  // The wallet that used the code may send it again, as it must when an answer got lost, and stays
  // at 5.
  expect(await ask("topup", { token: code })).toEqual({ balance: 5 });
  expect(await ask("topup", { token: code }, b64u(randomBytes(32)))).toBe("409 used");
  expect(await ask("topup", { token: `${code}x` })).toBe("400 bad_topup");
  expect(await ask("balance", {}, "short")).toBe("400 bad_request");
  // 0 is below the least amount, 1.5 isn't all digits, and 1e9 has ten digits where topUp takes up
  // to nine.
  for (const amount of [0, 1.5, 1e9]) expect(await topUpCode(relay, amount)).toMatch(/^A code is for/);
  // Without rows in openings the wallet counts as closed, and info then gives no keys either.
  relay.zidure.store.run("DELETE FROM openings");
  expect(await ask("balance")).toBe("404 wallet_closed");
  expect((await device().call("GET /api/echo_velm/info")).body).toEqual({
    keys: {},
    valves: { paid: false, wallet: false },
  });
});

// The largest coins come first, and one can be used twice, as for 4. 8888 is the sum of one coin
// of each of the twelve denominations. Zero, negative and infinite amounts give no coins, and must
// not loop for ever.
test.each([
  [2750, [2000, 500, 200, 50]],
  [8, [5, 2, 1]],
  [4, [2, 2]],
  [8888, [5000, 2000, 1000, 500, 200, 100, 50, 20, 10, 5, 2, 1]],
  [0, []],
  [-5, []],
  [Number.POSITIVE_INFINITY, []],
])("%d Velm are paid with %j", (amount, coins) => {
  expect(changeFor(amount)).toEqual(coins);
});
