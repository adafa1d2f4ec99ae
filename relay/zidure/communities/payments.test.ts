/*
 * Runs paid communities against a relay of their own, with a clock that the tests move by days.
 * `paidCommunity` founds one, tops up a wallet and hands out people and a way to withdraw coins.
 * The tests then follow those coins through joining, refunds, renewals by coin or code, and the
 * conductor's earnings. The steps of a test build on each other, since balances, paid time and
 * clock carry over.
 */
import { expect, test } from "vitest";
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto as echo } from "#crypto/zidure/public-statements.ts";
import { hours } from "#test/clock.ts";
import { relayAlone } from "#test/relay.ts";
import { CommunityMember } from "#test/zidure/community-member.ts";
import { PublicUser } from "#test/zidure/public-user.ts";
import { blindCoins, openWallet, topUpCode } from "#test/zidure/velm.ts";

/**
 * Compares status and error, and ignores whatever else the answer carries.
 */
const refused = (status: number, error: string) => expect.objectContaining({ status, body: { error } });
const days = (count: number) => hours(24 * count);

/** A community that costs 30 Velm a month, and people with a wallet that they share. */
async function paidCommunity() {
  const { clock, device, relay } = await relayAlone();
  const id = echo.newId();
  const makeOne = async () =>
    new CommunityMember(new PublicUser(await device().signUp(), () => clock.now()), id);
  const conductor = await makeOne();
  const ana = await makeOne();
  const bob = await makeOne();
  const terms = { listing: "open", join: "paid", month: 30 } as const;
  // The same terms are refused before `openWallet` and accepted after it, so it is the closed
  // wallet that stops them.
  expect(await conductor.found("gardeners", terms)).toEqual(refused(403, "paid_closed"));
  await openWallet(relay);
  expect((await conductor.found("gardeners", terms)).body).toMatchObject({
    join: "paid",
    prices: { month: 30 },
  });
  await conductor.rekey({ isOpen: true });
  await conductor.read();

  const wallet = b64u(randomBytes(32));
  const ask = async (what: string, more = {}) =>
    (await ana.user.call(`POST /api/echo_velm/${what}`, { wallet, ...more })).body;
  const { keys, valves } = (await ana.user.call("GET /api/echo_velm/info")).body;
  expect(valves).toEqual({ paid: true, wallet: true });
  await ask("topup", { token: await topUpCode(relay, 200) });
  // `signed` belongs to the `blinded` of the same call: it turns the relay's signatures on those
  // into coins that can be spent.
  const coins = async (velm: number) => {
    const { blinded, signed } = blindCoins(keys, velm);
    return signed((await ask("withdraw", { blinded })).sigs);
  };
  return { clock, conductor, ana, bob, ask, coins, keys, relay, terms };
}

test("a payment lets somebody in once, and comes back once if nobody does", async () => {
  const { ana, ask, bob, clock, coins, conductor, keys, terms } = await paidCommunity();
  // The same coins are sent again on purpose below: by ana as a repeat, and by bob as coins
  // already spent.
  const paid = { plan: "month", coins: await coins(30) };
  expect(await ana.join()).toEqual(refused(409, "bad_amount"));
  expect(await ana.join({ ...paid, coins: await coins(20) })).toEqual(refused(409, "bad_amount"));
  expect((await ana.join(paid)).body).toEqual({ state: "paid" });
  // The answer was lost.
  expect(await ana.join(paid)).toEqual(refused(409, "refund_first"));
  expect(await bob.join(paid)).toEqual(refused(409, "spent"));
  // Who has paid but isn't let in may read their own standing, but gets no posts.
  expect((await ana.read()).body).toMatchObject({
    me: { state: "paid", paid: 30, refundable: false },
    posts: [],
  });
  expect(await ana.leave()).toEqual(refused(409, "bad_state"));

  const { blinded, signed } = blindCoins(keys, 30);
  expect(await ana.refund(blinded)).toEqual(refused(409, "not_refundable"));
  // Three days are exactly the 72 hours that `isRefundable` asks for, and its comparison lets the
  // exact value through.
  await clock.jump(days(3));
  // The new price mustn't change what ana gets back: her row keeps the 30 she paid, so a refund of
  // 50 is refused.
  await conductor.settings({ ...terms, month: 50 });
  expect((await ana.read()).body.me).toMatchObject({ refundable: true, paid: 30 });
  expect(await ana.refund(blindCoins(keys, 50).blinded)).toEqual(refused(409, "bad_amount"));
  const { items } = (await ana.refund(blinded)).body;
  // The same blinded coins get the same signatures again, in case an answer is lost. Other ones
  // count as a second refund, and ana has nothing left to take back.
  expect((await ana.refund(blinded)).body.items).toEqual(items);
  expect(await ana.refund(blindCoins(keys, 30).blinded)).toEqual(refused(409, "not_refundable"));
  expect(await ana.read()).toEqual(refused(403, "not_member"));
  const { balance } = await ask("balance");
  // `signed` comes from the pair whose `blinded` went into the refund, so the deposit shows that
  // the returned signatures make real coins.
  expect(await ask("deposit", { coins: signed(items) })).toEqual({ balance: balance + 30 });
});

test("paid time begins when somebody is let in, and is made longer by coins and codes", async () => {
  const { ana, bob, clock, coins, conductor, terms } = await paidCommunity();
  const until = async () => (await ana.read()).body.me.paid_until - clock.now();
  await ana.join({ plan: "month", coins: await coins(30) });
  await clock.jump(days(2));
  expect((await conductor.decide("admit", ana)).status).toBe(200);
  // The two days of waiting aren't taken off: the month runs from the moment she is let in.
  expect(await until()).toBe(days(30));
  expect(await ana.refund([])).toMatchObject({ status: 400 });
  expect((await ana.renew({ plan: "month", coins: await coins(30) })).status).toBe(200);
  // The second month is added to the end of the first, which makes 30 + 30 days.
  expect(await until()).toBe(days(60));
  await clock.jump(days(61));
  expect(await ana.post("Late")).toMatchObject({ status: 403, body: { error: "lapsed" } });
  expect((await ana.join({ plan: "month", coins: await coins(30) })).body).toEqual({ state: "active" });
  // Time that has run out starts again from now. Counted from the old end, a day ago, only 29 days
  // would be left.
  expect(await until()).toBe(days(30));

  const [month, forever, spare] = [1, 2, 3].map(inviteCode.newCode) as [string, string, string];
  await conductor.makeCodes(30, month);
  // Codes of 0 days have no end: `renewed` sets `until` to null, and `paid_until` is then left out
  // of what ana reads.
  await conductor.makeCodes(0, forever, spare);
  expect((await ana.renew({ code: month })).status).toBe(200);
  expect(await until()).toBe(days(60));
  expect(await bob.renew({ code: forever })).toEqual(refused(403, "not_member"));
  await ana.renew({ code: forever });
  expect((await ana.read()).body.me).not.toHaveProperty("paid_until");
  // The refusal comes before the code is used, which is why `spare` can still be revoked next.
  expect(await ana.renew({ code: spare })).toEqual(refused(409, "no_need"));
  expect((await conductor.revoke(spare)).status).toBe(200);
  expect(await conductor.revoke(forever)).toEqual(refused(409, "code_used"));
  const { items, max } = (await conductor.listCodes()).body;
  expect(items.map(({ state }: { state: string }) => state).sort()).toEqual(["revoked", "used", "used"]);
  expect(items).toContainEqual(expect.objectContaining({ days: 30, state: "used", used_by: ana.mark }));
  expect(max).toBe(500);
  expect(await bob.join({ invite: spare })).toEqual(refused(404, "no_code"));

  // Nobody who pays for what is free now loses their coins.
  await conductor.settings({ listing: "open" });
  // These coins are refused while the community has no price, and have to be good for the same
  // plan once the price is back.
  const kept = await coins(30);
  expect(await bob.join({ plan: "month", coins: kept })).toEqual(refused(409, "bad_amount"));
  await conductor.settings(terms);
  expect((await bob.join({ plan: "month", coins: kept })).body).toEqual({ state: "paid" });
});

test("earnings are final after their month, and what members took back comes off", async () => {
  const { ana, bob, clock, coins, conductor, keys } = await paidCommunity();
  // Late January, so that the payments and the refund four days later fall into different months.
  await clock.jump(Date.UTC(2031, 0, 29) - clock.now());
  for (const one of [ana, bob]) await one.join({ plan: "month", coins: await coins(30) });
  // Only bob is let in, so ana can still ask for her coins back.
  await conductor.decide("admit", bob);
  const statement = async () => (await conductor.list("earnings")).body.statement;
  // Two payments of 30 leave 48 net, 24 from each. None of it is final while January is open.
  expect(await statement()).toMatchObject({
    balance: 48,
    not_final: 48,
    payable: 0,
    carried: 0,
    pay_from: "2031-02-15",
    months: [{ month: "2031-01", state: "open", net: 48, refunded: 0 }],
  });
  await clock.jump(days(4));
  expect((await ana.refund(blindCoins(keys, 30).blinded)).status).toBe(200);
  // The refund on 2 February is booked in February, with the same 24 taken off again, and January
  // keeps its 48.
  expect((await statement()).months).toEqual([
    { month: "2031-02", state: "open", net: -24, refunded: 30 },
    { month: "2031-01", state: "closing", net: 48, refunded: 0 },
  ]);
  await clock.jump(days(10));
  // By 12 February January's 48 are final and carried. February's -24 aren't final yet, and 48 -
  // 24 gives the balance of 24.
  expect(await statement()).toMatchObject({ balance: 24, carried: 48, not_final: -24 });
});
