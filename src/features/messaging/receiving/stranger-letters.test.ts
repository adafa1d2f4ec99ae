/*
 * A registered stranger, Eve, sends the user texts, a group invitation, an echo cascade and a run
 * of raw bodies, and the test then looks for any trace that comes back to her. What the relay
 * received for her must stay empty, and what it answers about both accounts' keys must stay the
 * same.
 */
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { hours, minutes } from "#test/clock.ts";
import { say } from "#test/friends.ts";
import { groupChat, sayIn } from "#test/groups.ts";
import { bodies } from "#test/letter-bodies.ts";
import { idOf } from "#test/letters.ts";
import { phones } from "#test/phone.ts";
import { plantVaro } from "#test/zidure/varos.ts";

test("whatever a stranger sends, to the user or to a group of theirs, neither they nor the relay's answers tell whether the user is there", {
  timeout: 120_000,
}, async () => {
  const [user, eve] = await phones(2, { registered: true });
  await user.app.zidure.access.acceptEchoConsent();
  await user.clock.skip(minutes(1));
  const { received } = eve.relay.test;
  const from = received.length;
  // Answering Eve would take her keys from the relay, so a one-time prekey missing from her own
  // account would give the user away.
  const look = async () => [
    await eve.app.relay.fetchBundle(idOf(user)),
    eve.relay.store.all("SELECT key_id FROM one_time_prekeys WHERE account = ?", idOf(eve)),
  ];
  const before = await look();
  const gid = (await eve.app.groups.admin.createGroup("Mum", [idOf(user)]))?.group?.id ?? "";
  await eve.app.contacts.addContact("", "", idOf(user));
  const texts = [await say(eve, user, "Hello?"), await sayIn(eve, gid, "Hello?")];
  await eve.app.zidure.privateVaros.cascadeEcho(
    groupChat(eve, gid),
    groupChat(eve, await plantVaro(eve.app)),
  );
  // JSON.stringify drops an undefined `grp`, so the first round belongs to no group.
  for (const grp of [undefined, { id: gid, e: 0 }, { id: gid, e: 9 }]) {
    for (const body of bodies)
      await eve.app.fanOut.post(idOf(user), utf8(JSON.stringify({ grp, ...body })), { exception: "repair" });
    // An answer held back until a restart, or for hours, counts too.
    await user.restart();
    await user.clock.skip(minutes(5));
    await user.clock.jump(hours(8));
  }
  expect(received.slice(from).filter(({ to }) => to.includes(idOf(eve)))).toEqual([]);
  expect(await look()).toEqual(before);
  expect(texts.map(({ status }) => status)).toEqual(["sent", "sent"]);
});
