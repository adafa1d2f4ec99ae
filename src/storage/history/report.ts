import { isOver } from "#platform/over.ts";
import { PlatformError } from "#platform/platform.ts";

/** Tells the application what the store couldn't do, or had to mend. */
export type Report = (operation: string, detail: string) => void;

/** Reported once, when a page of the open history can't be read. Opening it again builds its indexes anew. */
export const damagedPage = "damaged_page";

/** Reported when the history has to be opened again, since the thread beside its file has ended. */
export const threadEnded = "thread_ended";

/** A page of the file can't be read, or not with this key. */
export function isDamage(error: unknown): boolean {
  return error instanceof PlatformError && error.code === "damaged";
}

/** Nothing where a page can't be read. */
export function orIfDamaged<Result>(read: () => Result): Result | undefined {
  try {
    return read();
  } catch (error) {
    if (isDamage(error)) return undefined;
    throw error;
  }
}

/** Runs work whose failure isn't fatal: an error is reported rather than thrown. That the history is closed isn't one. */
export function attempt<T>(operation: string, report: Report, work: () => T): T | undefined {
  try {
    return work();
  } catch (error) {
    if (isOver(error)) throw error;
    report(operation, error instanceof Error ? error.message : String(error));
    return undefined;
  }
}
