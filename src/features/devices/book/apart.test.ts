/*
 * Checks that privacy choices made on two devices of one account, while they can't reach each
 * other, are joined and not overwritten. One device hides things from b and the other from c, a
 * week passes, and then both must hide from b and c alike. A third device, linked afterwards, must
 * show the same, and friend d serves as the one who is still let in.
 */
import { expect, test } from "vitest";
import type { FlashAudienceMode } from "#records/zidure/flash-audience.ts";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, say } from "#test/friends.ts";
import { linkedTo } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";

const idOf = ({ app }: Phone) => app.relayAccountId ?? "";

/** What somebody sees of the user, by the choices on this device. */
function shownTo({ app: { flashes, presence, settings } }: Phone, other: Phone) {
  return {
    flashes: flashes.audience.flashAudienceAllows(idOf(other)),
    online: presence.sharing.sharesOnlineWith(idOf(other)),
    lastSeen: settings.shareLastSeen,
  };
}

async function hideFlashes(at: Phone, mode: FlashAudienceMode, ...from: Phone[]): Promise<void> {
  // The picks are contact ids, looked up on the device that makes the choice.
  const picks = from.map((one) => chatOf(at, one).contact.id);
  await at.app.flashes.audience.setFlashAudience({ on: true, mode, picks });
}

test("what two devices hide without knowing of each other stays hidden, also after a week and on a third", async () => {
  const [a, b, c, d] = await phones(4, { registered: true });
  const other = await a.another();
  for (const friend of [b, c, d]) {
    await a.app.contacts.addContact("", "", idOf(friend));
    await friend.app.contacts.addContact("", "", idOf(a));
    await say(friend, a, "hello");
  }
  await a.app.avatars.setMyAvatar(png(2, 2));
  await a.clock.skip(minutes(1));
  const account = idOf(a);
  const havePicture = () => [b, c, d].map(({ app }) => app.avatars.peerAvatarPathFor(account) !== undefined);
  // All three friends have the picture at first, so its absence at the end is a real change.
  expect(havePicture()).toEqual([true, true, true]);

  // From here on, the other device decides with its wire cut, and `a` learns nothing of it.
  other.wire.cut();
  await hideFlashes(other, "hideOnly", b);
  await other.app.presence.sharing.setPresenceHidden(idOf(b), true);
  await other.app.presence.sharing.setShareLastSeen(false);
  await a.clock.skip(hours(1));
  // Made an hour later for c alone. If the later list simply replaced the earlier one, b would be
  // let in again.
  await hideFlashes(a, "hideOnly", c);
  await a.app.presence.sharing.setPresenceHidden(idOf(c), true);
  await a.app.presence.sharing.setLastSeenHidden(idOf(b), true);
  await other.stop();
  await a.clock.jump(hours(24 * 7));
  other.wire.mend();
  await other.start();
  await a.clock.skip(minutes(5));

  const third = await linkedTo(a);
  await third.clock.skip(minutes(1));
  const hidden = { flashes: false, online: false, lastSeen: false };
  for (const device of [a, other, third])
    expect([b, c, d].map((friend) => shownTo(device, friend))).toEqual([
      hidden,
      hidden,
      { flashes: true, online: true, lastSeen: false },
    ]);
  expect(havePicture()).toEqual([false, false, true]);
});
