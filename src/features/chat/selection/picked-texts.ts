import { canCopy, type Message } from "#records/message.ts";
import type { Lang } from "#ui/language/lang.ts";
import { copyKindOf } from "../bubble/actions/what-applies.ts";

type Verb = "copied" | "forwarded" | "shared";

/** The texts that may leave the chat, and what the user is told of the other messages. */
export function pickedTexts(
  messages: readonly Message[],
  verb: Verb,
  lang: Lang,
): { texts: string[]; note: string | undefined } {
  const written = messages.filter(copyKindOf);
  const texts = written.filter(canCopy).map(({ text }) => text);
  return {
    texts,
    note: skipNote(verb, written.length - texts.length, messages.length - written.length, lang),
  };
}

export function skipNote(verb: Verb, notAllowed: number, unsuitable: number, lang: Lang): string | undefined {
  const be = unsuitable === 1 ? "is" : "are";
  const reasons = [
    ...(unsuitable > 0 ? [`${unsuitable} ${be} view-once, deleted or a kind that cannot be ${verb}`] : []),
    ...(notAllowed > 0 ? [`${notAllowed} the sender did not allow to be ${verb}`] : []),
  ];
  if (reasons.length === 0) return undefined;
  return `${lang.tx(`${notAllowed + unsuitable} skipped`)} — ${reasons.map((reason) => lang.tx(reason)).join("; ")}.`;
}
