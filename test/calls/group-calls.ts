import type { GroupCallEngine } from "#features/calls/group/group-call-engine.ts";
import { trio } from "../groups.ts";
import { idOf } from "../letters.ts";
import type { Phone } from "../phone.ts";
import { untilConnected } from "./calls.ts";

export function groupEngineOf({ app }: Phone): GroupCallEngine {
  return app.calls.group;
}

/** Long enough for a newcomer to be heard by all. */
export async function untilHeard({ clock }: Phone): Promise<void> {
  for (let round = 0; round < 3; round++) await clock.skip(untilConnected);
}

/** Whom each phone hears in its call, by their places in the list; "-" for a phone that is in none. */
export function heardBy(...phones: Phone[]): string[] {
  return phones.map((phone) => {
    const { current } = groupEngineOf(phone);
    const heard = phones.flatMap((other, at) => (current?.legs.get(idOf(other))?.up ? at : []));
    return current ? heard.join("") : "-";
  });
}

/** Three members of a group, in a call that `a` has started. */
export async function trioInCall(video = false): ReturnType<typeof trio> {
  const three = await trio();
  const { a, b, c, gid } = three;
  await groupEngineOf(a).start(gid, video);
  await a.clock.settle();
  for (const phone of [b, c]) {
    await groupEngineOf(phone).join(gid);
    await untilHeard(a);
  }
  return three;
}

/** The first knows all the others, and they know the first. */
export async function befriendAll(first: Phone, ...others: Phone[]): Promise<void> {
  for (const other of others) {
    await first.app.contacts.addContact("", "", idOf(other));
    await other.app.contacts.addContact("", "", idOf(first));
  }
  await first.clock.settle();
}
