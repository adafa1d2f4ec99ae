/*
 * Sets five things on one account from two of its devices and checks what a friend ends up seeing.
 * One device makes its choices while cut off, the other makes later ones, and only then does the
 * first get its connection back. The friend's view is read before the cut, during it and after it,
 * and has to be the same each time.
 */
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, friends } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";
import { png } from "#test/pictures.ts";

test("what was decided offline undoes nothing at friends that another device has decided since", async () => {
  const { a, b } = await friends();
  const other = await a.another();
  const account = a.app.relayAccountId ?? "";
  const decide = async (at: Phone, isOn: boolean) => {
    await at.app.handles.setMyStatus(isOn ? "at sea" : "");
    await (isOn ? at.app.avatars.setMyAvatar(png(2, 2)) : at.app.avatars.removeMyAvatar());
    await at.app.calls.preferences.setMyCallerTune(isOn ? "chime" : "default");
    await at.app.originals.setPeerMayDeleteEdit(chatOf(at, b), isOn);
    // Negated, so that "on" leaves `asks` false and "off" would turn it true.
    await at.app.protection.setProtectByHand(chatOf(at, b), !isOn);
  };
  const seen = ({ app }: Phone) => ({
    status: app.handles.statusOf(account),
    hasPicture: app.avatars.peerAvatarPathFor(account) !== undefined,
    keeps: app.originals.peersKeepOriginals.has(account),
    asks: app.protection.isProtectedByPeer(account),
  });
  await decide(a, true);
  await a.clock.skip(minutes(1));
  const before = seen(b);
  expect(before).toEqual({ status: "at sea", hasPicture: true, keeps: false, asks: false });
  other.wire.cut();
  await a.clock.skip(minutes(1));
  await decide(other, false);
  await a.clock.skip(hours(1));
  // Going off and on again dates each of these choices an hour after the offline ones.
  await decide(a, false);
  await a.clock.skip(minutes(1));
  await decide(a, true);
  await a.clock.skip(minutes(1));
  expect(seen(b)).toEqual(before);
  other.wire.mend();
  await a.clock.skip(minutes(10));
  expect(seen(b)).toEqual(before);
});
