import { asObject, readJsonObject } from "#core/json.ts";

/** How the last backups to a place went. */
export interface PlaceStatus {
  /** The end of the last one that arrived. */
  readonly lastOk?: number | undefined;
  /** The start of the last run that tried it. */
  readonly lastTry?: number | undefined;
  /** Of the last change that was sent, as its name has it. Later than `lastTry` where the clock was ahead before. */
  readonly named?: number | undefined;
  /** When a new whole backup was due and didn't get there, so that the chain before it goes on. */
  readonly missedWhole?: number | undefined;
  /** What the user reads about the last failure, and its code. */
  readonly err?: string | undefined;
  readonly code?: string | undefined;
  /** For how long it has been tried in vain. None once a backup has arrived. */
  readonly failsFor?: number | undefined;
  /** Of the last file that arrived, in bytes. */
  readonly size?: number | undefined;
}

/** The code of a place that has kept no whole backup twice in a row. It is sent the next one at the planned hour. */
export const keepsCutting = "cut_again";

export function isFailing({ err, lastOk, lastTry }: PlaceStatus): boolean {
  if (err === undefined) return false;
  return lastOk === undefined || (lastTry !== undefined && lastTry > lastOk);
}

export function writeStatuses(statuses: ReadonlyMap<string, PlaceStatus>): string {
  const entries = Array.from(statuses, ([id, { lastOk, lastTry, missedWhole, ...rest }]) => [
    id,
    { ok: lastOk, try: lastTry, missed: missedWhole, ...rest },
  ]);
  return JSON.stringify(Object.fromEntries(entries));
}

/** What is damaged counts as nothing: the next run tells anew. */
export function readStatuses(stored: string | undefined): Map<string, PlaceStatus> {
  const statuses = new Map<string, PlaceStatus>();
  for (const [id, value] of Object.entries(readJsonObject(stored ?? "") ?? {})) {
    const { ok, try: tried, named, missed, err, code, failsFor, size } = asObject(value) ?? {};
    if (!asObject(value)) continue;
    const isSound = isTextOrNone(err) && isTextOrNone(code) && (size === undefined || Number.isInteger(size));
    if (!isSound) return new Map();
    const times = { lastOk: wholeNumber(ok), lastTry: wholeNumber(tried), failsFor: wholeNumber(failsFor) };
    const ofChain = { named: wholeNumber(named), missedWhole: wholeNumber(missed) };
    statuses.set(id, { ...times, ...ofChain, err, code, size: wholeNumber(size) });
  }
  return statuses;
}

function isTextOrNone(value: unknown): value is string | undefined {
  return value === undefined || typeof value === "string";
}

function wholeNumber(value: unknown): number | undefined {
  return Number.isInteger(value) ? (value as number) : undefined;
}
