/*
 * Tests the handling of other members' chains, first by calling `take` directly and looking at the
 * ring, then with four phones of which one is cut off for weeks.
 */
import { expect, test } from "vitest";
import { GroupChainIn } from "#crypto/groups/group-chain.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { hours, minutes } from "#test/clock.ts";
import { makeGroup, sayIn, shareChains, textsAt } from "#test/groups.ts";
import { phones } from "#test/phone.ts";

test("a device that is started often doesn't push out the chain with which another one of its user still writes", async () => {
  const [{ app }] = await phones(1, { registered: true });
  const { receivedChains } = app.groups;
  const [ck, spk] = [7, 8].map((byte) => toBase64(new Uint8Array(32).fill(byte)));
  const take = (kid: string, dev: string) =>
    receivedChains.take(GroupChainIn.fromDistribution("group", "ann", { kid, ck, spk, dev }));
  await take("laptop", "laptop");
  // With `start` at 15, the laptop's chain and 15 of the phone's are held. Those of the same
  // device sort first, so `slice(0, -15)` picks the phone's "0". By the end "0" to "4" are gone,
  // and 5 to 19 remain beside the laptop's.
  for (let start = 0; start < 20; start++) await take(`${start}`, "phone");
  const ring = await receivedChains.ringOf("group");
  expect([ring.chains.length, ring.chain("ann", "laptop")?.dev]).toEqual([16, "laptop"]);
});

test("whoever was away for longer than the relay keeps letters reads at once what came under a lost chain", async () => {
  const [a, b, c, quiet] = await phones(4, { registered: true });
  const gid = await makeGroup(a, [b, c, quiet]);
  await shareChains([a, b, c], gid);
  const days = (count: number) => a.clock.jump(hours(24 * count));
  c.wire.cut();
  await days(8);
  await sayIn(a, gid, "Under a new chain");
  await days(5);
  await sayIn(a, gid, "Still there?");
  // When the wire is mended, the first text is 32 days old and the second 27.
  await days(27);
  c.wire.mend();
  await c.clock.skip(minutes(2));
  expect((await textsAt(c, gid)).sort()).toEqual(["Still there?", "Under a new chain"]);
});
