import { type Message, noSave } from "#records/message.ts";
import { sortableWhen } from "#ui/language/time-labels.ts";
import { kindOf } from "../kinds/message-kinds.ts";

/** A chat as a text that everybody can read, and how many messages are in it. */
export function chatTranscript(
  messages: readonly Message[],
  who: string,
  now: number,
): { text: string; count: number } {
  const told = messages.filter(({ deleted, viewOnce }) => !deleted && !viewOnce);
  const withheld = told.filter(isWithheld).length;
  const head = [
    "Velmura — chat export",
    `with:      ${who}`,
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
    return `[${sortableWhen(message.ts)}] ${message.mine ? "Me" : who}: ${said}`;
  });
  return { text: [...head, ...lines, ""].join("\n"), count: told.length };
}

function isWithheld({ mine, perms }: Message): boolean {
  return !mine && (perms & noSave) !== 0;
}
