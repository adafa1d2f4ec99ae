import type { AppState } from "#core/hall.ts";
import type { Letter } from "#features/messaging/receiving/letter.ts";
import { shortId } from "#platform/log-text.ts";
import type { Json } from "#records/message.ts";
import { readGroupMark } from "./state/group-mark.ts";

/** What every letter with "grp" goes through, whether it came pairwise or under its sender's chain. */
export async function takeGroupLetter({ groups, log }: AppState, { body, from }: Letter): Promise<void> {
  const mark = readGroupMark(body.grp);
  if (!mark) return log("group", "letter_malformed", { from: shortId(from) });
  if (Object.hasOwn(body, "grp_meta"))
    await groups.adoption.adoptGroupMeta(from, mark, body.grp_meta, body.sig);
  else groups.states.groupEpochCheck(from, mark);
  if (Object.hasOwn(body, "mid")) groups.silence.noteHeard(mark.id, from);
  // Messages and controls are taken from here on.
}

/** The same for the copy that another device of the user has made. */
export async function takeGroupCopy(
  { groups, relayAccountId }: AppState,
  copy: Json,
  _relayAt: number | undefined,
): Promise<void> {
  const mark = readGroupMark(copy.grp);
  if (!mark || !relayAccountId) return;
  if (Object.hasOwn(copy, "meta"))
    return groups.adoption.adoptGroupMeta(relayAccountId, mark, copy.meta, copy.sig);
  // Copies of messages and controls are taken from here on.
}
