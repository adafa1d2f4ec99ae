import { expect, test } from "vitest";
import { b64u } from "#crypto/primitives/encoding.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { hours, minutes } from "#test/clock.ts";
import { communityOf } from "#test/zidure/communities.ts";
import { profileOf, publicPhones } from "#test/zidure/public-phones.ts";

const pin = "246813";

test("posts keep the @handle of whoever has moved to new words, and the old words give it to no new one", {
  timeout: 120_000,
}, async () => {
  const [a, b] = await publicPhones("ana", "");
  const id = await communityOf(a, [b]);
  // Kept from before the move, since the forged claim below needs the former pair.
  const old = a.app.zidure.keys.voice;
  const handle = profileOf(a).handle;
  if (!old) throw new Error("no identity");
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  const { communities } = a.app.zidure;
  expect(await communities.posting.postToCommunity(id, "Before", { asVoice: true })).toBeUndefined();
  const read = async () => {
    await b.app.until(() => b.app.relayChannel?.joined === true);
    const { memberships, reading } = b.app.zidure.communities;
    expect(await reading.refreshCommunity(id, { anew: true })).toBeUndefined();
    // Handles are proved aside from the refresh, so without settling the post could still lack its
    // name.
    await b.clock.settle();
    return (memberships.mine.get(id)?.posts ?? []).map(({ asHandle, text }) => [text, asHandle]);
  };
  expect(await read()).toEqual([["Before", handle]]);

  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  const { newWords } = a.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(5));
  await a.clock.jump(hours(73));
  await a.clock.skip(minutes(5));
  expect(await a.app.zidure.profile.loadMyVoice({ force: true })).toMatchObject({ handle });
  // Shows that the key has really changed; otherwise the next read would prove nothing.
  expect(a.app.zidure.keys.voice?.pub).not.toBe(old.pub);
  await b.restart();
  expect(await read()).toEqual([["Before", handle]]);

  const [first] = b.app.zidure.communities.memberships.mine.get(id)?.posts ?? [];
  if (!first) throw new Error("there is no post");
  // Made now, so later than "Before", the last post proved under the old key.
  const forged = { ...first, id: "forged", created: b.clock.now(), asHandle: undefined };
  // The signature is genuine, so only the time of the post can make the claim fail.
  const sig = EchoPublicCrypto.sign(old.pair, communityStatements.asMessage(id, forged.id, forged.pn));
  const { claims } = b.app.zidure.communities;
  claims.claim(forged, { handle, key: b64u(old.pair.pub), sig });
  claims.prove([forged]);
  await b.clock.settle();
  expect(forged.asHandle).toBeUndefined();
});
