/*
 * Checks how a payment request becomes paid: by the payer alone, on all devices of both friends,
 * and not at all when the change can't be stored. The first test takes the payer through a lost
 * connection and a kill, the second through a full disk.
 */
import { expect, test } from "vitest";
import { decodePayRequest } from "#records/cards/pay-request.ts";
import { minutes } from "#test/clock.ts";
import { chatOf, friends, storedAt } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";

async function requestsAt(phone: Phone, other: Phone) {
  return (await storedAt(phone, other)).flatMap(({ mediaKind, text, edited }) =>
    mediaKind === "pay" ? [{ ...decodePayRequest(text), edited }] : [],
  );
}

test("only the payer makes a request paid, on every device, also offline and over a kill", async () => {
  const { a, b, atA, atB } = await friends();
  const b2 = await b.another();
  await a.clock.skip(minutes(1));
  // Comes to 0.00 in two decimals, so no card is sent and only the request for 12.50 arrives.
  await a.app.cards.payments.sendPayRequest(atA, "Tea", "a@bank", 0.004);
  await a.app.cards.payments.sendPayRequest(atA, "Tea", "a@bank", 12.5);
  await a.clock.settle();
  const request = atB.messages.at(-1) ?? expect.fail("nothing has arrived");
  // The asker claims that their own request is paid; the payer's copy must stay unpaid.
  await a.app.controls.queue(atA, { op: "pay_done", target: request.wireId });
  await a.clock.settle();
  const asked = { vpa: "a@bank", amount: "12.50", note: "Tea", paid: false, edited: false };
  expect(await requestsAt(b, a)).toEqual([asked]);

  // Marked while offline and then killed, so the news must outlive the process to reach the
  // others.
  b.wire.cut();
  await b.app.cards.payments.markPaid(atB, request);
  await b.kill();
  b.wire.mend();
  await b.start();
  await a.clock.skip(minutes(1));
  for (const [phone, other] of [
    [a, b],
    [b, a],
    [b2, a],
  ] as const)
    expect(await requestsAt(phone, other)).toEqual([{ ...asked, paid: true }]);

  // The UPI id is read back from the secure store when the app loads.
  await a.restart();
  expect(a.app.cards.payments.myUpiVpa).toBe("a@bank");
});

test("a full disk leaves the request unpaid on both sides, and says so", async () => {
  const { a, b, atA, atB } = await friends();
  await a.app.cards.payments.sendPayRequest(atA, "", "a@bank", 5);
  await a.clock.settle();
  const request = atB.messages.at(-1) ?? expect.fail("nothing has arrived");
  await b.disk.fill();
  await expect(b.app.cards.payments.markPaid(atB, request)).rejects.toThrow();
  await b.disk.free();
  // Gives anything that was queued despite the failure time to reach the asker.
  await a.clock.skip(minutes(1));
  for (const chat of [chatOf(a, b), atB]) expect(chat.messages.at(-1)?.text).toContain('"paid":false');
});
