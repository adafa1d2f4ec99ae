/*
 * Measures two things against a relay of its own in a temporary folder: how long the wallet takes
 * to withdraw coins, and how long the relay takes to accept a deposit. Withdrawals are compared
 * with the bare cryptography, which runs in this process without payment or network. Deposits are
 * compared with themselves, before and after the table of spent coins is filled. Both parts share
 * the relay and run one after the other, so neither disturbs the other's times.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { RsaBssaBlinding, readRsaKey } from "#crypto/discovery/blind-rsa.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { changeFor, newCoin } from "#records/zidure/velm.ts";
import { Relay } from "#relay/relay.ts";
import { Given } from "#relay/server/requests/given.ts";
import { openWallet, topUpCode } from "#test/zidure/velm.ts";
import { newPhone } from "../phone.ts";
import { median, report } from "../report.ts";

const price = 8888;
const rounds = 15;
const spentCoins = 1_000_000;

/** Withdrawing twelve coins against making them, and deposits among a million spent coins against the first. At most twice. */
export async function benchWallet(): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), "velmura-bench-"));
  const relay = await Relay.start({ port: 0, folder });
  await openWallet(relay);
  await benchWithdrawals(relay);
  await benchDeposits(relay);
  await relay.stop();
  // The folder goes only after the relay has stopped, since its store is in there.
  await rm(folder, { recursive: true });
}

async function benchWithdrawals(relay: Relay): Promise<void> {
  const { app, stop } = await newPhone(relay.url);
  const { wallet } = app.zidure;
  // The loop below runs from 0 to 15, which is 16 withdrawals, so the wallet needs 16 times 8888,
  // or 142,208.
  await wallet.redeemTopup(await topUpCode(relay, price * (rounds + 1)));
  const times = { withdrawn: [] as number[], made: [] as number[] };
  for (let round = 0; round <= rounds; round++) {
    // What the last round has left to write isn't this one's.
    await app.zidure.v4Document.saved();
    let started = performance.now();
    // The clock is read as soon as the coins are handed over. What the wallet does after the
    // callback isn't counted.
    const refusal = await wallet.coinsFor(price, async () =>
      times.withdrawn.push(performance.now() - started),
    );
    if (refusal) throw new Error(refusal);
    started = performance.now();
    // Each round names another payer, so no two rounds issue to the same one.
    makeCoins(relay, `${round}`);
    times.made.push(performance.now() - started);
  }
  const withdrawn = median(times.withdrawn);
  const made = median(times.made);
  report("a withdrawal of twelve coins", ["in all", withdrawn], ["blinded, signed and unblinded", made]);
  await stop();
}

/** As bare as it gets: nobody pays, and nothing travels. */
function makeCoins({ zidure: { coins } }: Relay, payer: string, amounts = changeFor(price)) {
  const keys = coins.published as Record<string, { n: string; e: number }>;
  const blinded = amounts.map((d) => {
    // Each amount has a key of its own, published under a name such as d1 for 1. Without one the
    // run ends here instead of timing less work.
    const key = readRsaKey(keys[`d${d}`] ?? {});
    const message = newCoin(d);
    if (!key) throw new Error("there is no such key");
    return { d, message, ...RsaBssaBlinding.blind(key, message) };
  });
  const body = new Given({ blinded: blinded.map(({ blindedB64, d }) => ({ d, b: blindedB64 })) });
  // The relay's own code signs, called directly. The empty function stands where a payment would
  // be taken.
  const signatures = coins.issue({ address: payer, body }, payer, () => {});
  // Signatures are matched to coins by position, so both lists must keep the order of the amounts.
  // Each coin needs the context from its own blinding to finish its signature.
  return blinded.map(({ ctx, message }, at) => ({
    m: b64u(message),
    s: b64u(ctx.finalize(signatures[at] ?? "") ?? utf8("")),
  }));
}

async function benchDeposits(relay: Relay): Promise<void> {
  const { store } = relay.zidure;
  const wallet = b64u(randomBytes(32));
  const time = async () => {
    const times: number[] = [];
    for (let round = 0; round < 200; round++) {
      const coins = makeCoins(relay, wallet, [1]);
      // Making the coin, and whatever the store still has to write, is over before the clock
      // starts.
      await store.onDisk();
      const started = performance.now();
      const answer = await fetch(`${relay.url}/api/echo_velm/deposit`, {
        method: "POST",
        body: JSON.stringify({ wallet, coins }),
      });
      if (!answer.ok) throw new Error(await answer.text());
      times.push(performance.now() - started);
    }
    return median(times);
  };
  // The first 200 deposits only warm things up, and their median is dropped. The next 200 are the
  // ones to compare with.
  await time();
  const first = await time();
  store.run(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)
      INSERT INTO spent_coins (digest) SELECT randomblob(32) FROM n`,
    spentCoins,
  );
  // A million new rows are a lot to write, and the deposits below shouldn't wait for them.
  await store.onDisk();
  report("a deposit", ["among 1,000,000 spent coins", await time()], ["among few", first]);
}
