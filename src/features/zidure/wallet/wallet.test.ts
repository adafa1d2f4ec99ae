/*
 * Checks that Velm are neither lost nor made when something goes wrong between a phone and the
 * relay: lost answers, kills, old backups, new keys, a full disk, purchases that break off. The
 * tests drive simulated phones with a clock that they move themselves. Many checks come down to
 * one sum: `velmOf` refreshes the wallet and adds its balance to its loose coins, which must equal
 * what was topped up less what was spent. A fault is set up before the call that it should hit.
 */
import { expect, test } from "vitest";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import type { Payment } from "#platform/platform.ts";
import type { Fields } from "#relay/server/requests/calls.ts";
import { Given } from "#relay/server/requests/given.ts";
import { Refusal } from "#relay/server/requests/refusal.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { copyOfRelay } from "#test/older-copies.ts";
import { type Phone, phones } from "#test/phone.ts";
import { openWallet, topUpCode } from "#test/zidure/velm.ts";
import { EchoApiError } from "../service/echo-api-error.ts";
import type { VelmCoin } from "../state/v4-records.ts";
import type { SentCoin } from "./wallet.ts";

const noAnswer = "Could not reach the relay — try again.";

/** A phone that has this many Velm. */
async function phoneWith(velm: number) {
  const [a] = await phones(1, { registered: true });
  await openWallet(a.relay);
  const code = await topUpCode(a.relay, velm);
  expect(await a.app.zidure.wallet.redeemTopup(code)).toBeUndefined();
  return { a, code };
}

const worthOf = (coins: readonly VelmCoin[]) => coins.reduce((sum, { d }) => sum + d, 0);

/** All that the phone has, once what is on its way has arrived. */
async function velmOf({ app }: Phone): Promise<number> {
  const { wallet } = app.zidure;
  // Collects coins that are due, empties other wallets and deposits loose coins before it asks for
  // the balance. It swallows failures, so these show only in the sum.
  await wallet.refreshBalance();
  return wallet.balance + worthOf(wallet.loose);
}

/** Pays, and is refused, so the coins go back. */
const refused = async () => {
  // It has to be an EchoApiError: coinsFor takes only that for a refusal, while any other error
  // reaches its caller.
  throw new EchoApiError("bad_amount", 400);
};

/** Pays for something at the relay. */
async function spentAt({ relay }: Phone, coins: readonly SentCoin[]): Promise<void> {
  try {
    await relay.carryOut(() => relay.zidure.coins.take(coins.map((coin) => new Given(coin))));
  } catch (error) {
    throw error instanceof Refusal ? new EchoApiError(error.code, error.status) : error;
  }
}

/** Has the next answer to a call lost, and waits until the phone gives up. */
async function unanswered<Result>({ clock, relay }: Phone, call: string, work: () => Promise<Result>) {
  relay.test.withholdReply(`/api/echo_velm/${call}`);
  // Not awaited yet: the phone gives up only as the clock moves on, so waiting here first would
  // never end.
  const result = work();
  await clock.skip(seconds(30));
  return result;
}

test("an answer that is lost costs nothing", async () => {
  const [a] = await phones(1, { registered: true });
  await openWallet(a.relay);
  const { wallet } = a.app.zidure;
  const code = ` ${await topUpCode(a.relay, 1000)}\n`;
  expect(await unanswered(a, "topup", () => wallet.redeemTopup(code))).toBe(noAnswer);
  // The same wallet may redeem its code again and ends with 1000, not 2000.
  expect(await wallet.redeemTopup(code)).toBeUndefined();
  expect(wallet.balance).toBe(1000);

  const spent: number[] = [];
  const pay = () => wallet.coinsFor(13, async (coins) => void spent.push(coins.length));
  expect(await unanswered(a, "withdraw", pay)).toBe(noAnswer);
  // `spend` never ran, so `spent` is empty. The request for 13 was kept before it was sent; the
  // refresh makes it again and deposits its coins.
  expect([spent, await velmOf(a)]).toEqual([[], 1000]);
  await unanswered(a, "withdraw", pay);
  expect(await pay()).toBeUndefined();
  // The second try spends the coins that the first has paid for.
  expect([spent, wallet.balance, wallet.loose]).toEqual([[3], 987, []]);

  expect(await wallet.coinsFor(13, refused)).toBe("The price has changed — open the community again.");
  // Coins are dropped only after an answer. If that is lost they stay loose, and the next refresh
  // must clear them without counting them twice.
  await unanswered(a, "deposit", () => wallet.depositLoose());
  expect([await velmOf(a), wallet.loose]).toEqual([987, []]);

  a.relay.test.answer("/api/echo_velm/deposit", 503, { error: "busy" }, { times: 1 });
  await wallet.coinsFor(8, refused);
  // The deposit runs aside, after coinsFor has returned. Settling lets it meet the 503, which is
  // neither `spent` nor `bad_coin`, so all 8 stay loose.
  await a.clock.settle();
  expect(worthOf(wallet.loose)).toBe(8);
  // The balance is 979 and 8 are loose, so 987 can be paid only if the loose coins are used or
  // deposited first.
  expect(await wallet.coinsFor(987, async () => {})).toBeUndefined();
});

// A phone starts more than ten times.
test("wherever the phone is killed, no Velm is lost or made", { timeout: 120_000 }, async () => {
  const { a } = await phoneWith(500);
  const code = await topUpCode(a.relay, 500);
  let ended = false;
  for (let step = 1; !ended; step++) {
    const { wallet } = a.app.zidure;
    const killed = killedAt(a, step);
    // Spends nothing in the end: 777 needs both top-ups of 500, and the refusal sends the coins
    // back. After a kill this promise never settles.
    const walk = async () => {
      await wallet.redeemTopup(code);
      await wallet.coinsFor(777, refused);
      await wallet.refreshBalance();
      ended = true;
    };
    await Promise.race([killed, walk()]);
    if (ended) break;
    await a.start();
    // The kill may have come before the code was redeemed. If it came later, redeeming again adds
    // nothing.
    await a.app.zidure.wallet.redeemTopup(code);
    expect([step, await velmOf(a), a.app.zidure.wallet.loose]).toEqual([step, 1000, []]);
  }
});

/** Kills the phone before or after it writes or asks, at the nth of these moments. */
function killedAt(phone: Phone, nth: number): Promise<void> {
  const { access, v4Document } = phone.app.zidure;
  // Each watched call counts two moments: 1 kills before the first call is made, 2 after it is
  // done but before its caller hears of it, 3 before the second call.
  let left = nth;
  return new Promise((resolve) => {
    const step = async () => {
      if (--left !== 0) return;
      await phone.kill();
      resolve();
      // Never settles, so the code of the killed phone gets no further. A rejection would let its
      // error handling run, which a kill wouldn't.
      await new Promise(() => {});
    };
    const watch = (object: object, name: string) => {
      const real = Reflect.get(object, name).bind(object);
      Reflect.set(object, name, async (...given: unknown[]) => {
        await step();
        const result = await real(...given);
        await step();
        return result;
      });
    };
    watch(v4Document, "stored");
    for (const name of ["velmTopup", "velmWithdraw", "velmDeposit"]) watch(access.velmApi, name);
  });
}

test("a backup brings back neither spent coins nor a second balance, and the Velm of another wallet", async () => {
  const { a } = await phoneWith(1000);
  const { v4, wallet } = a.app.zidure;
  let old = {};
  await wallet.coinsFor(13, async (coins) => {
    // Copied while `spend` runs: coinsFor drops the coins only afterwards, so the copy still holds
    // 10, 2 and 1 as loose.
    old = JSON.parse(JSON.stringify(v4.toJson()));
    await spentAt(a, coins);
  });
  expect(old).toMatchObject({ loose: [{ d: 10 }, { d: 2 }, { d: 1 }] });
  await v4.merge(old);
  expect(worthOf(wallet.loose)).toBe(13);
  // Good coins among dead ones aren't lost with them, and the next payment has none of the dead.
  const pay = () => wallet.coinsFor(15, (coins) => spentAt(a, coins));
  expect(await pay()).toBe("Those Velm were already used.");
  expect(await pay()).toBeUndefined();
  // 1000 - 13 - 15 = 972: the refused payment cost nothing, and the spent coins are gone from the
  // phone.
  expect([await velmOf(a), wallet.loose]).toEqual([972, []]);

  const b = await a.beside();
  await b.register();
  await b.app.zidure.wallet.redeemTopup(await topUpCode(a.relay, 8888));
  const { id } = wallet;
  await v4.merge(JSON.parse(JSON.stringify(b.app.zidure.v4.toJson())));
  // The coins of the other wallet are asked for, but the answer is lost. The kept request outlives
  // the restart, and its coins then make 972 + 8888 = 9860.
  await unanswered(a, "withdraw", () => wallet.refreshBalance());
  await a.restart();
  expect([await velmOf(a), a.app.zidure.wallet.id]).toEqual([9860, id]);
  expect(a.app.zidure.v4.toJson()).not.toHaveProperty("wallets");
});

test("new words take the Velm along on all devices, also on one that was off, and leave nothing to whoever has the old ones", {
  timeout: 120_000,
}, async () => {
  const pin = "246813";
  const { a } = await phoneWith(1000);
  const b = await a.another();
  await b.app.zidure.v4.merge(JSON.parse(JSON.stringify(a.app.zidure.v4.toJson())));
  const old = a.app.zidure.wallet.id ?? "";
  expect(b.app.zidure.wallet.id).toBe(old);
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  await b.stop();
  const { newWords, zidure } = a.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  a.relay.test.withholdReply("/api/echo_velm/withdraw");
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(3));
  expect([await velmOf(a), await zidure.access.velmApi.velmBalance(old)]).toEqual([1000, 0]);

  await a.clock.jump(hours(7 * 24));
  await b.start();
  await b.clock.skip(minutes(5));
  // This device was off during the change. Its id comes from the new keys by walletOf, as on the
  // other device, so both find the same wallet.
  expect(b.app.zidure.wallet.id).not.toBe(old);
  expect(await b.app.zidure.wallet.coinsFor(13, (coins) => spentAt(b, coins))).toBeUndefined();
  expect([await velmOf(a), await velmOf(b)]).toEqual([987, 987]);
});

test("the Velm come along again where an older copy of the relay's files has them in the former wallet", async () => {
  const { a } = await phoneWith(20);
  const putBack = await copyOfRelay(a);
  await a.app.formerKeys.leave(VelmuraIdentity.generate(), 1);
  await a.app.formerKeys.tellFamilies();
  expect(await velmOf(a)).toBe(20);
  await putBack();
  // While there are former keys, the old id stays among the wallets to empty, so each refresh asks
  // there again and finds the 20 that came back.
  expect(await velmOf(a)).toBe(20);
});

// Each kill needs a phone of its own.
test("no Velm is lost or made when a phone is killed on the way to the wallet of its new keys", {
  timeout: 120_000,
}, async () => {
  const { a } = await phoneWith(20);
  let ended = false;
  // Between two of these moments nothing happens.
  for (let step = 1; !ended; step += 2) {
    const phone = await a.beside();
    await phone.register();
    await phone.app.zidure.wallet.redeemTopup(await topUpCode(a.relay, 20));
    const old = phone.app.zidure.wallet.id ?? "";
    await phone.app.formerKeys.leave(VelmuraIdentity.generate(), 1);
    const killed = killedAt(phone, step);
    const walk = async () => {
      await phone.app.formerKeys.tellFamilies();
      await phone.app.zidure.wallet.refreshBalance();
      ended = true;
    };
    await Promise.race([killed, walk()]);
    if (ended) break;
    await phone.start();
    // refreshBalance switches to the new id first, even where the kill cut the move short, and
    // then empties the old wallet: 20 here, 0 there.
    const velm = [await velmOf(phone), await phone.app.zidure.access.velmApi.velmBalance(old)];
    expect([step, ...velm]).toEqual([step, 20, 0]);
    await phone.stop();
  }
});

test("coins are in one hand at a time, and those that came badly signed are asked for again", async () => {
  const { a } = await phoneWith(20);
  const { wallet } = a.app.zidure;
  const seen: string[] = [];
  const pay = () => wallet.coinsFor(10, async (coins) => void seen.push(...coins.map(({ m }) => m)));
  // Started together, but run one after another: 20 covers two payments of 10, and the third finds
  // nothing left.
  expect(await Promise.all([pay(), pay(), pay()])).toEqual([
    undefined,
    undefined,
    "Not enough Velm in your wallet.",
  ]);
  expect(new Set(seen).size).toBe(2);
  expect(await wallet.coinsFor(Number.MAX_VALUE, refused)).toBe("Not enough Velm in your wallet.");

  await wallet.redeemTopup(await topUpCode(a.relay, 7));
  // With a signature that doesn't hold, the request stays due, and the refresh in `velmOf` makes
  // it again. The same refresh corrects the balance of 0.
  a.relay.test.answer("/api/echo_velm/withdraw", 200, { balance: 0, sigs: ["AAAA"] }, { times: 1 });
  expect(await wallet.coinsFor(7, refused)).toBe("Something went wrong (sign_failed).");
  expect(await velmOf(a)).toBe(7);
  // What was refused at once isn't asked for later.
  a.relay.test.answer("/api/echo_velm/withdraw", 429, { error: "rate_limited" }, { times: 1 });
  expect(await wallet.coinsFor(7, refused)).toBe("Slow down — try again in a little while.");
  // A status below 500 on the first try proves that nothing was paid, so the request is removed.
  // After a lost answer, this same refusal would leave it there.
  expect(a.app.zidure.v4.toJson().coins_due).toEqual([]);
});

test("nothing is sent that a full disk can't keep", async () => {
  const [a] = await phones(1, { registered: true });
  await openWallet(a.relay);
  const code = await topUpCode(a.relay, 7);
  a.disk.fill();
  // The wallet's id must be on the disk before the code is sent; otherwise the Velm could go to an
  // id that a restart forgets.
  expect(await a.app.zidure.wallet.redeemTopup(code)).toBe("The disk is full. Make some room and try again.");
  expect([...a.relay.test.asked]).not.toContain("/api/echo_velm/topup");
  a.disk.free();
  expect(await a.app.zidure.wallet.redeemTopup(code)).toBeUndefined();
  expect(await velmOf(a)).toBe(7);
});

test("a purchase ends with its Velm in the wallet, or says why not", async () => {
  const payment: Payment[] = [];
  const checkout = { pay: async () => payment.shift() ?? Promise.reject(new Error("broken")) };
  const [a] = await phones(1, { registered: true, parts: { checkout } });
  await openWallet(a.relay);
  const orderWith = (body: Fields) => a.relay.test.answer("/api/pay/razorpay/order", 200, body, { times: 1 });
  const buy = () => a.app.zidure.shop.buyVelmInApp(250);
  const order = { order_id: "order 1", amount: 25_000, currency: "INR", key_id: "key" };

  expect(await buy()).toBe("Payments are not open yet");
  // The third order has its amount as text, not as a number. The last one is sound, but no payment
  // is prepared, so the checkout fails.
  for (const [body, text] of [
    [{ error: "velm_inr_only" }, "Velm are not sold where you are yet"],
    [{ error: "odd" }, "The order could not be made — try again"],
    [{ ...order, amount: "1" }, "The order could not be read — try again"],
    [order, "The payment did not go through"],
  ] as const) {
    orderWith(body);
    expect(await buy()).toBe(text);
  }
  payment.push({ outcome: "dismissed" }, { outcome: "failed", message: "No such card" });
  for (const text of ["Nothing was charged", "No such card"]) {
    orderWith(order);
    expect(await buy()).toBe(text);
  }

  // This purchase uses one of the two. With the one added further down, there are enough for the
  // three purchases that get paid.
  payment.push({ outcome: "paid" }, { outcome: "paid" });
  orderWith(order);
  const bought = buy();
  await a.clock.skip(minutes(9));
  a.relay.test.answer("/api/pay/status", 200, { code: await topUpCode(a.relay, 250) }, { times: 1 });
  await a.clock.skip(seconds(3));
  expect([await bought, a.app.zidure.wallet.balance]).toEqual([undefined, 250]);
  // Whoever is told to try again after paying would pay twice.
  payment.push({ outcome: "paid" });
  orderWith(order);
  // Both answers carry the same code. The lost top-up answer must neither fail the purchase nor
  // count twice: 250 + 250 = 500.
  a.relay.test.answer("/api/pay/status", 200, { code: await topUpCode(a.relay, 250) }, { times: 2 });
  expect([await unanswered(a, "topup", buy), a.app.zidure.wallet.balance]).toEqual([undefined, 500]);
  orderWith(order);
  const late = buy();
  await a.clock.skip(minutes(11));
  expect(await late).toMatch(/^Still waiting for the payment — try "I have a code"/);
});
