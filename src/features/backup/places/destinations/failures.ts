import { PlatformError, type PlatformErrorCode } from "#platform/platform.ts";
import { type BackupDestCode, BackupDestError } from "../destination.ts";

type Sentence = readonly [code: BackupDestCode, text: string];

/** What the user reads, by what the machine says. `unreachable` stands for all ways of not getting to a server. */
export interface Sentences extends Partial<Record<PlatformErrorCode, Sentence>> {
  readonly unreachable?: Sentence;
}

const unreachable: ReadonlySet<PlatformErrorCode> = new Set(["lookup", "refused", "reset", "failed"]);

/** Gives a failure its sentence. One that has none, or is a fault of ours, stays what it is. */
export async function inWords<Result>(sentences: Sentences, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    if (!(error instanceof PlatformError)) throw error;
    const said = sentences[error.code] ?? (unreachable.has(error.code) ? sentences.unreachable : undefined);
    throw said ? new BackupDestError(...said) : error;
  }
}

/** For an answer without a meaning of its own: what a server says while it has passing trouble, or is asked too often, isn't a no. */
export function codeOfStatus(status: number): "network" | "refused" {
  return status === 429 || status >= 500 ? "network" : "refused";
}

/** Nothing that begins another line may reach a server that reads line by line. */
export function refuseLines(...settings: (string | undefined)[]): void {
  if (settings.some((text) => text && /[\r\n\0]/.test(text)))
    throw new BackupDestError(
      "config",
      "A setting of this place has a line break in it. Add the place again.",
    );
}

/** Of a server whose list goes on and on: nobody would ever see its end. */
export const tooManyFiles = "There are too many files in that folder. Give Velmura a folder of its own.";

/** People type them. One that isn't whole would fail with words that help nobody. */
export function serverAddress(text: string): URL {
  if (/^https?:/i.test(text) && URL.canParse(text)) return new URL(text);
  throw new BackupDestError("config", "That address is not complete. It begins with https://.");
}

/** Fails where a file ended early: that would only be found out when it is restored, and then be called damaged. */
export function refuseShort(received: number, size: number, sentence: string): void {
  if (size > 0 && received !== size) throw new BackupDestError("network", sentence);
}
