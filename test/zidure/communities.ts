import { minutes } from "../clock.ts";
import type { Phone } from "../phone.ts";

/** Fails with the refusal, where there is one. */
export function granted(refusal: string | undefined): void {
  if (refusal) throw new Error(refusal);
}

/** Does something whose request arrives, and whose answer doesn't. */
export async function lost<Result>(
  { clock, relay }: Phone,
  path: string,
  work: () => Promise<Result>,
): Promise<Result> {
  relay.test.withholdReply(path);
  const result = work();
  await clock.skip(minutes(1));
  return result;
}

/** A community that this phone has founded, with these members. */
export async function communityOf(
  founder: Pick<Phone, "app">,
  members: readonly Phone[] = [],
  { hidden = true, handle = "sea_people" } = {},
): Promise<string> {
  const { invites, settings } = founder.app.zidure.communities;
  const look = { title: "Sea people", blurb: "", rules: "", adult: false };
  const made = await settings.createCommunity({ ...look, handle, hidden, topics: ["nature"], prices: {} });
  granted(made.error);
  const { id = "" } = made;
  const { link = "" } = await invites.newInvite(id);
  for (const member of members) await letIn(founder, member, link);
  return id;
}

/** Has somebody join by a link, and be approved. */
export async function letIn(staff: Pick<Phone, "app">, member: Phone, link: string): Promise<void> {
  const { joining, reading } = member.app.zidure.communities;
  const { info } = await joining.byInvite(link);
  if (!info) throw new Error("the link leads nowhere");
  granted(await joining.join(info, { invite: link, note: "Hello" }));
  const here = staff.app.zidure.communities;
  granted(await here.reading.refreshCommunity(info.id, { anew: true }));
  for (const { box, member } of here.staff.requestsOf(info.id))
    granted(await here.staff.decide(info.id, member, "approve", box));
  granted(await reading.refreshCommunity(info.id));
}

/** What somebody reads in a community now; a sealed post is "sealed". */
export async function readingOf({ app }: Phone, id: string): Promise<string[]> {
  const { memberships, reading } = app.zidure.communities;
  await reading.refreshCommunity(id, { anew: true });
  return (memberships.mine.get(id)?.posts ?? []).map(({ text }) => text ?? "sealed");
}
