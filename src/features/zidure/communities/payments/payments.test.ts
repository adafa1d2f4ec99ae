/*
 * Checks that paying a community costs the user once and gives them what they paid for, even when
 * answers get lost, apps restart or two devices act together. Each test sets up a Conductor's
 * phone and a member's phone with 100 Velm, then breaks a request or moves the clock. What
 * happened is read from the membership and from the balance, where a month at 30 leaves 70, a
 * second one 40 and a third 10.
 */
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import type { Phone } from "#test/phone.ts";
import { lost } from "#test/zidure/communities.ts";
import { publicPhones } from "#test/zidure/public-phones.ts";
import { openWallet, topUpCode } from "#test/zidure/velm.ts";

/** A paid community of the first phone, and its link. The second one has 100 Velm. */
async function paidCommunity() {
  const [a, b] = await publicPhones("", "");
  await openWallet(a.relay);
  const { invites, settings } = a.app.zidure.communities;
  const form = { title: "Paid", blurb: "", rules: "", topics: ["food"], hidden: true, adult: false };
  const made = await settings.createCommunity({ ...form, handle: "cooks", prices: { month: 30 } });
  expect(made.error).toBeUndefined();
  const { id = "" } = made;
  const { link = "" } = await invites.newInvite(id);
  await b.app.zidure.wallet.loadVelmInfo();
  expect(await b.app.zidure.wallet.redeemTopup(await topUpCode(a.relay, 100))).toBeUndefined();
  const { info } = await b.app.zidure.communities.joining.byInvite(link);
  if (!info) throw new Error("the link leads nowhere");
  // Each call is a new try with the same info, link and plan, so tests can join again after a
  // refund, a removal or a lapse.
  const join = () => b.app.zidure.communities.joining.join(info, { invite: link, plan: "month" });
  return { a, b, id, form, join };
}

/** The Conductor's device runs, and can't let anybody in. */
function closeDoor({ relay }: Phone, id: string): void {
  // Without the list of requests nobody is let in, so a payment stays at "paid" and can be taken
  // back later.
  relay.test.answer(`GET /api/echo/${id}/staff/requests`, 503);
}

async function balanceOf({ app }: Phone): Promise<number> {
  // Refreshed first, so that no test compares a count from before the last payment or refund.
  await app.zidure.wallet.refreshBalance();
  return app.zidure.wallet.balance;
}

test("a payment whose answer is lost pays once, and comes back once after 72 hours, whatever the price is by then", async () => {
  const { a, b, form, id, join } = await paidCommunity();
  const { memberships, payments, reading } = b.app.zidure.communities;
  closeDoor(a, id);
  // The answer is lost but join reports no error, because the payment turns out to have arrived.
  expect(await lost(b, `/api/echo/${id}/join`, join)).toBeUndefined();
  expect(memberships.mine.get(id)).toMatchObject({ state: "paid", plan: "month", paid: 30 });
  expect(await balanceOf(b)).toBe(70);
  expect(await payments.refund(id)).toBe("Not refundable yet.");

  // 96 hours are past the 72 after which the payment can come back.
  await b.clock.jump(hours(96));
  // The refund has to follow the 30 that were paid: by the new price of 50, the balance would end
  // at 120.
  const changed = { ...form, prices: { month: 50 } };
  expect(await a.app.zidure.communities.settings.updateSettings(id, changed)).toBeUndefined();
  expect(await reading.refreshCommunity(id)).toBeUndefined();
  expect(memberships.mine.get(id)?.refundable).toBe(true);
  expect(await lost(b, `/api/echo/${id}/refund`, () => payments.refund(id))).toMatch("Could not reach");
  // The refund and its coins were stored before the service was asked, so the next start can ask
  // again with the same ones.
  await b.restart();
  await b.clock.settle();
  expect(await balanceOf(b)).toBe(100);
  // A membership that ended without any keys has nothing left to read, so it is forgotten.
  expect(b.app.zidure.communities.memberships.mine.has(id)).toBe(false);
});

test("whoever is cut off while they pay finds what they have paid for, and nothing where it never arrived", async () => {
  const { a, b, id, join } = await paidCommunity();
  const path = `/api/echo/${id}/join`;
  const mine = () => b.app.zidure.communities.memberships.mine.get(id);
  const cutOff = async () => {
    // Forgets earlier requests, or the poll below would end at once on the second round, before
    // the new payment has been sent.
    a.relay.test.asked.delete(path);
    // Not awaited, since the app is killed in the middle of it.
    void join();
    await expect.poll(() => a.relay.test.asked.has(path)).toBe(true);
    await b.kill();
    await b.start();
    await b.clock.settle();
  };
  // This payment never arrives, so after the restart the community is forgotten and all 100 Velm
  // are there.
  a.relay.test.answer(path, 502, {}, { times: 1 });
  await cutOff();
  expect([mine(), await balanceOf(b)]).toEqual([undefined, 100]);
  // Here the service has taken the payment and only its reply is held back, so the restart has to
  // find it.
  a.relay.test.withholdReply(path);
  await cutOff();
  expect(mine()).toMatchObject({ state: "paid", paid: 30 });
  expect(await balanceOf(b)).toBe(70);

  // Also when they had been banned there before.
  const { reading, staff } = a.app.zidure.communities;
  const member = b.app.zidure.communities.marks.in(id) ?? "";
  await reading.refreshCommunity(id);
  expect(await staff.decide(id, member, "remove")).toBeUndefined();
  await b.app.zidure.communities.reading.refreshCommunity(id);
  expect(await staff.decide(id, member, "unban")).toBeUndefined();
  // A refused try must leave the former membership at "removed" and cost nothing. The 40 at the
  // end are 100 less the two payments that arrived.
  a.relay.test.answer(path, 403, { error: "closed" }, { times: 1 });
  expect(await join()).toBeDefined();
  expect(mine()?.state).toBe("removed");
  a.relay.test.withholdReply(path);
  await cutOff();
  expect(mine()).toMatchObject({ state: "paid", paid: 30 });
  expect(await balanceOf(b)).toBe(40);
});

test("a refund whose answer was lost doesn't end what was paid for afterwards", async () => {
  const { a, b, id, join } = await paidCommunity();
  const { memberships, payments, reading } = b.app.zidure.communities;
  closeDoor(a, id);
  expect(await join()).toBeUndefined();
  await b.clock.jump(hours(96));
  expect(await reading.refreshCommunity(id)).toBeUndefined();
  await lost(b, `/api/echo/${id}/refund`, () => payments.refund(id));
  // Learns that the refund went through, though its answer is still owed and will be asked for
  // again at the next start.
  await reading.refreshCommunity(id, { anew: true });
  expect(memberships.mine.get(id)?.state).toBe("removed");
  expect(await join()).toBeUndefined();
  // The start collects the old refund while a new payment stands. It must look up the present
  // standing and not simply remove the community: 100 - 30 + 30 - 30 leaves 70.
  await b.restart();
  await b.clock.settle();
  expect(b.app.zidure.communities.memberships.mine.get(id)?.state).toBe("paid");
  expect(await balanceOf(b)).toBe(70);
});

test("Velm that two pages take back at once come back, though one answer is lost", async () => {
  const { a, b, id, join } = await paidCommunity();
  const { payments, reading } = b.app.zidure.communities;
  closeDoor(a, id);
  expect(await join()).toBeUndefined();
  await b.clock.jump(hours(96));
  expect(await reading.refreshCommunity(id)).toBeUndefined();
  // Both calls find no refund at first. The second to get its coins ready must take over the one
  // already begun, as the service signs the coins of one request only.
  const twice = () => Promise.all([payments.refund(id), payments.refund(id)]);
  await lost(b, `/api/echo/${id}/refund`, twice);
  await b.restart();
  await b.clock.settle();
  expect(await balanceOf(b)).toBe(100);
});

test("a month is renewed by itself before it ends, once, and not for a higher price", async () => {
  const { a, b, form, id, join } = await paidCommunity();
  const { memberships, payments, reading } = b.app.zidure.communities;
  expect(await join()).toBeUndefined();
  expect(await a.app.zidure.communities.reading.refreshCommunity(id)).toBeUndefined();
  expect(await reading.refreshAll()).toBe(true);
  const { until = 0 } = memberships.mine.get(id) ?? {};
  // A clock that is weeks ahead pays for nothing early.
  b.clockLead = hours(40 * 24);
  // What is due goes by the time the relay tells, so the lead of 40 days changes nothing and the
  // balance stays at 70.
  await b.clock.skip(minutes(1));
  await payments.renewDue();
  b.clockLead = 0;
  expect([memberships.mine.get(id)?.state, await balanceOf(b)]).toEqual(["active", 70]);
  // About 2 of the 30 days are left, which is within the 3 days before the end when a renewal is
  // due.
  await b.clock.jump(hours(28 * 24));
  // The lost answer is made up for by reading the new end. The second call then finds nothing due,
  // so only 30 are paid.
  await lost(b, `/api/echo/${id}/renew`, () => payments.renewDue());
  await payments.renewDue();
  expect(await balanceOf(b)).toBe(40);
  // The new month is added to the old end, so renewing early loses no days.
  expect(memberships.mine.get(id)?.until).toBe(until + hours(30 * 24));
  expect(await a.app.zidure.communities.staff.earnings(id)).toMatchObject({ payouts_open: false });

  const dearer = { ...form, prices: { month: 40 } };
  expect(await a.app.zidure.communities.settings.updateSettings(id, dearer)).toBeUndefined();
  await b.clock.jump(hours(30 * 24));
  // The month is due again, but 40 is more than the 30 paid last time, so it waits for the user,
  // whose own renewal then takes the last 40.
  await payments.renewDue();
  expect(await balanceOf(b)).toBe(40);
  expect(await payments.renew(id, "month")).toBeUndefined();
  expect(await balanceOf(b)).toBe(0);
});

test("whoever is told to try again pays once for the same month, also after a restart", async () => {
  const { a, b, id, join } = await paidCommunity();
  expect(await join()).toBeUndefined();
  await a.app.zidure.communities.reading.refreshCommunity(id);
  await b.app.zidure.communities.reading.refreshAll();
  const path = `/api/echo/${id}/renew`;
  // After a lost answer, reading the community would show the new end. This makes that reading
  // fail too, so the user is told to try again.
  a.relay.test.answer(`GET /api/echo/${id}/sealed`, 503, {}, { times: 1 });
  const renew = () => b.app.zidure.communities.payments.renew(id, "month");
  expect(await lost(b, path, renew)).toMatch("try again");
  await b.restart();
  await b.clock.settle();
  await balanceOf(b);
  await b.app.zidure.communities.reading.refreshCommunity(id, { anew: true });
  // The repeated try names the end it was first built on. That end has moved, so the service
  // refuses, which counts as paid: 70 - 30 leaves 40.
  expect([await renew(), await balanceOf(b)]).toEqual([undefined, 40]);

  // This time it never arrives, and a code moves the end before it comes again.
  a.relay.test.answer(path, 502, {}, { times: 1 });
  expect(await renew()).toBeDefined();
  const { codes } = await a.app.zidure.communities.invites.makeCodes(id, 30, 1);
  const [code = ""] = codes;
  // Before the code moves the end, the failed try is dropped, because its end still stands.
  // Otherwise the next renewal would name an outdated end and pass for paid without giving a
  // month.
  expect(await b.app.zidure.communities.payments.renewWithCode(id, code)).toBeUndefined();
  expect([await renew(), await balanceOf(b)]).toEqual([undefined, 10]);
});

test("a month is renewed in a window that stays open", async () => {
  const { a, b, id, join } = await paidCommunity();
  const { memberships, reading } = b.app.zidure.communities;
  expect(await join()).toBeUndefined();
  await a.app.zidure.communities.reading.refreshCommunity(id);
  await reading.refreshAll();
  const { until = 0 } = memberships.mine.get(id) ?? {};
  b.app.zidure.front.start();
  await b.clock.jump(hours(28 * 24));
  // Nothing here calls renewDue: with about 2 days left, the started app has to renew by itself.
  await b.clock.skip(hours(1));
  expect(memberships.mine.get(id)?.until).toBe(until + hours(30 * 24));
  expect(await balanceOf(b)).toBe(40);
});

test("somebody whose time is over joins again, and reads at once", async () => {
  const { a, b, id, join } = await paidCommunity();
  const { memberships, reading } = b.app.zidure.communities;
  expect(await join()).toBeUndefined();
  await a.app.zidure.communities.reading.refreshCommunity(id);
  await b.clock.jump(hours(40 * 24));
  await reading.refreshCommunity(id);
  // The month ran out 10 days ago, yet the membership stays active and is only marked as lapsed.
  // Joining again clears that without the Conductor doing anything.
  expect(memberships.mine.get(id)).toMatchObject({ state: "active", lapsed: true });
  expect(await join()).toBeUndefined();
  expect(memberships.mine.get(id)).toMatchObject({ state: "active", lapsed: false });
  expect(await balanceOf(b)).toBe(40);
});

test("two devices that renew the same month at once pay for one", async () => {
  const { a, b, id, join } = await paidCommunity();
  expect(await join()).toBeUndefined();
  await a.app.zidure.communities.reading.refreshCommunity(id);
  await b.app.zidure.communities.reading.refreshAll();
  const { until = 0 } = b.app.zidure.communities.memberships.mine.get(id) ?? {};
  const tablet = await b.another();
  await tablet.app.zidure.access.acceptEchoConsent();
  // Passing through JSON gives the tablet its own copy, so neither device sees the other's changes
  // directly.
  await tablet.app.zidure.v4.merge(JSON.parse(JSON.stringify(b.app.zidure.v4.toJson())));
  // A renewal is skipped when the balance is below the price, so the tablet has to know its 70
  // Velm first.
  await balanceOf(tablet);
  await b.clock.jump(hours(28 * 24));
  // Both name the same end. Once one has moved it, the other is refused as outdated and takes the
  // month as paid, so both show 40 and not 10.
  await Promise.all([b, tablet].map(({ app }) => app.zidure.communities.payments.renewDue()));
  await b.clock.settle();
  for (const device of [b, tablet]) {
    const { memberships, reading } = device.app.zidure.communities;
    await reading.refreshCommunity(id, { anew: true });
    expect([memberships.mine.get(id)?.until, await balanceOf(device)]).toEqual([until + hours(30 * 24), 40]);
  }
});
