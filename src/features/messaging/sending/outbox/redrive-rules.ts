import { retentionWindow } from "#net/channel/relay-retention.ts";
import type { Message } from "#records/message.ts";

/** A message goes again so often without waking anybody. */
const quietTries = 3;
/** The device that sent it is likely to do so itself. */
const copyAge = 300;

export interface RedrivePass {
  readonly now: number;
  readonly minAgeSec: number;
}

/** Whether a message that reached nobody may go again. `leftAt` is when it went last, as far as this run knows. */
export function mayGoAgain(
  { id, ts }: Pick<Message, "id" | "ts">,
  { now, minAgeSec }: RedrivePass,
  leftAt = ts,
): boolean {
  const isCopy = id.startsWith("ss") && minAgeSec > 0;
  const age = Math.floor((now - leftAt) / 1000);
  return age >= (isCopy ? Math.max(copyAge, minAgeSec) : minAgeSec) && now - ts < retentionWindow;
}

/** After that, it is the peer's devices that may have changed. */
export function isQuiet(tries: number): boolean {
  return tries < quietTries;
}
