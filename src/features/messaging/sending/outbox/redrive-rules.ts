import { minute } from "#core/durations.ts";
import type { Message } from "#records/message.ts";
import { retentionWindow } from "#records/relay-retention.ts";

/** A message goes again so often without waking anybody. */
const quietTries = 3;
/** The device that sent it is likely to do so itself. In seconds. */
export const copyAge = 300;

/** Somebody may be back on another computer at any time, and nothing tells this device. So it asks so often, in milliseconds. */
export const lookUpPause = 30 * minute;

/** Another device of the user sent it. */
export function isCopy({ id }: Pick<Message, "id">): boolean {
  return id.startsWith("ss");
}

/** Whether a device that was let in so many milliseconds ago may send such copies again. */
export function isInLongEnough(since: number): boolean {
  return since >= copyAge * 1000;
}

export interface RedrivePass {
  readonly now: number;
  readonly minAgeSec: number;
}

/** Whether a message that reached nobody may go again. `leftAt` is when it went last, as far as this run knows. */
export function mayGoAgain(
  message: Pick<Message, "id" | "ts">,
  { now, minAgeSec }: RedrivePass,
  leftAt = message.ts,
): boolean {
  const age = Math.floor((now - leftAt) / 1000);
  const least = isCopy(message) && minAgeSec > 0 ? Math.max(copyAge, minAgeSec) : minAgeSec;
  // A clock that was set back would else hold it up until it had caught up.
  return (age < 0 || age >= least) && now - message.ts < retentionWindow;
}

/** Whether a message goes again without waking its reader. After a few tries, their devices are looked up first: these may have changed. */
export function isQuiet(tries: number): boolean {
  return tries < quietTries;
}
