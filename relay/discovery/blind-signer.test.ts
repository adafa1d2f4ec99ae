/*
 * Signs up a new account for every request, so that only the limits on a line can refuse one.
 */
import { expect, test } from "vitest";
import { relayAlone } from "#test/relay.ts";

test("a line doesn't get further by one account after another, and newcomers on it still have their own number signed", async () => {
  const { device } = await relayAlone({ lookupsPerLine: 2 });
  const ask = async (address: string, count: number) => {
    const newcomer = await device(address).signUp();
    const blinded = Array.from({ length: count }, () => "A");
    return (await newcomer.call("POST /api/discovery/blind_sign", { blinded })).status;
  };
  const answers = [];
  // With two lookups per line the batches of 200 use them up, and 3 is refused as a third. A batch
  // of 1 counts as somebody's own number, which has a separate share.
  for (const count of [200, 200, 3, 1]) answers.push(await ask("192.0.2.1", count));
  expect([...answers, await ask("192.0.2.2", 200)]).toEqual([200, 200, 429, 200, 200]);
});
