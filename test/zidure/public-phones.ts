import { type Phone, phones } from "../phone.ts";

/** Phones on the public side, each with a profile of that name. An empty one has none. */
export async function publicPhones<Handles extends string[]>(
  ...handles: Handles
): Promise<{ [Index in keyof Handles]: Phone }> {
  const all = await phones(handles.length, { registered: true });
  for (const [index, { app, clock }] of all.entries()) {
    const handle = handles[index];
    await app.zidure.access.acceptEchoConsent();
    const refusal = handle && (await app.zidure.profile.createVoice(handle, handle, "", "paw:0"));
    if (refusal) throw new Error(refusal);
    await clock.settle();
  }
  return all as { [Index in keyof Handles]: Phone };
}

/** The profile of a phone that has one. */
export function profileOf({ app }: Phone) {
  const { myVoice } = app.zidure.profile;
  if (!myVoice) throw new Error("this phone has no profile");
  return myVoice;
}
