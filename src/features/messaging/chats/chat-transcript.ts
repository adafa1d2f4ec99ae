import { asText, readJsonObject } from "#core/json.ts";
import { type Message, noSave, preview } from "#records/message.ts";
import { sortableWhen } from "#ui/language/time-labels.ts";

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
    const said = isWithheld(message) ? "[not saved: the sender did not allow saving]" : bodyOf(message);
    return `[${sortableWhen(message.ts)}] ${message.mine ? "Me" : who}: ${said}`;
  });
  return { text: [...head, ...lines, ""].join("\n"), count: told.length };
}

function isWithheld({ mine, perms }: Message): boolean {
  return !mine && (perms & noSave) !== 0;
}

function bodyOf(message: Message): string {
  const { mediaKind, mediaName, text } = message;
  switch (mediaKind) {
    case "none":
      return text;
    case "image":
      return mediaName ? `[photo · ${mediaName}]` : "[photo]";
    case "file":
      return `[file · ${mediaName ?? "attachment"}]`;
    case "location":
      return `[location · ${text}]`;
    case "callSchedule":
      return `[VidovAr · ${asText(readJsonObject(text)?.n)?.trim() ?? ""}]`;
    case "callLog":
      return `[${preview(message)}]`;
    default:
      return fixedBodies[mediaKind];
  }
}

const fixedBodies = {
  voice: "[voice note]",
  video: "[video]",
  pay: "[payment request]",
  sticker: "[sticker]",
  poll: "[poll]",
  contact: "[contact card]",
  expression: "[reaction]",
};
