import { type Message, noSave } from "#records/message.ts";
import { sortableWhen } from "#ui/language/time-labels.ts";
import { kindOf } from "../kinds/message-kinds.ts";

/** A chat as a text that everybody can read, and how many messages are in it. */
export function chatTranscript(
  messages: readonly Message[],
  who: string,
  writerOf: (message: Message) => string,
  now: number,
): { text: string; count: number } {
  const told = messages.filter(({ deleted, viewOnce }) => !deleted && !viewOnce);
  const withheld = told.filter(isWithheld).length;
  const head = [
    "Velmura — chat export",
    `with:      ${inOneLine(who)}`,
    `exported:  ${sortableWhen(now)}`,
    `messages:  ${told.length}`,
    "note: generated on-device · view-once, unsent and not-to-be-saved messages are excluded by design",
    ...(withheld > 0 ? [`not saved: ${withheld}`] : []),
    "-".repeat(40),
  ];
  const lines = told.map((message) => {
    const said = isWithheld(message)
      ? "[not saved: the sender did not allow saving]"
      : kindOf(message).transcript(message);
    return transcriptLine(sortableWhen(message.ts), message.system ? undefined : writerOf(message), said);
  });
  return { text: [...head, ...lines, ""].join("\n"), count: told.length };
}

/** All kinds, since a reader's program may begin a new line at any of them. */
const lineBreaks = /\r\n|[\n\r\v\f\u0085\u2028\u2029]/g;

/**
 * Only a message begins at the beginning of a line, or a text could hold what looks like another one. Nobody says the application's own
 * notices.
 */
export function transcriptLine(when: string, who: string | undefined, said: string): string {
  return `[${when}] ${who === undefined ? "" : `${inOneLine(who)}: `}${said.replace(lineBreaks, "\n    ")}`;
}

function inOneLine(name: string): string {
  return name.replace(lineBreaks, " ");
}

function isWithheld({ mine, perms }: Message): boolean {
  return !mine && (perms & noSave) !== 0;
}
