/*
 * Sorts messages into those that may be copied or shared and those that may not, and words a note
 * about the latter. A message is first tested for a suitable kind and then for the sender's
 * permission, and the two counts feed the same note. Forwarding does its own sorting and uses just
 * the note.
 */
import { canCopy, isSavable, type Message } from "#records/message.ts";
import type { Lang } from "#ui/language/lang.ts";
import { copyKindOf, shareMediaOf } from "../bubble/actions/what-applies.ts";

type Verb = "copied" | "forwarded" | "shared";

interface Picked {
  texts: string[];
  /** What the user is told of the messages that were left out. */
  note: string | undefined;
}

/** The texts that may be copied. */
export function pickedTexts(messages: readonly Message[], lang: Lang): Picked {
  // Kind comes before permission: a message of the wrong kind is counted as unsuitable even if
  // copying it is forbidden too.
  const written = messages.filter(copyKindOf);
  const texts = written.filter(canCopy).map(({ text }) => text);
  const note = skipNote("copied", written.length - texts.length, messages.length - written.length, lang);
  return { texts, note };
}

/** What may be shared. A photo with a caption gives both a file and a text. */
export function pickedToShare(messages: readonly Message[], lang: Lang): Picked & { files: Message[] } {
  const withFile = messages.filter(shareMediaOf);
  // Leaves out captioned media, already counted with the files, so that no message enters the note
  // twice.
  const onlyWritten = messages.filter((message) => !shareMediaOf(message) && copyKindOf(message));
  const files = withFile.filter(isSavable);
  const barred = withFile.length - files.length + onlyWritten.filter((message) => !canCopy(message)).length;
  const unsuitable = messages.length - withFile.length - onlyWritten.length;
  // Goes over all messages again, not just onlyWritten, so a caption is shared even where its
  // photo may not be saved.
  const texts = messages.filter((message) => copyKindOf(message) && canCopy(message)).map(({ text }) => text);
  return { files, texts, note: skipNote("shared", barred, unsuitable, lang) };
}

/**
 * Gives undefined when nothing was left out, which callers use to choose a plainer text. With 1
 * barred and 2 unsuitable it starts with "3 skipped" and names the unsuitable ones first.
 */
export function skipNote(verb: Verb, notAllowed: number, unsuitable: number, lang: Lang): string | undefined {
  const be = unsuitable === 1 ? "is" : "are";
  const reasons = [
    ...(unsuitable > 0 ? [`${unsuitable} ${be} view-once, deleted or a kind that cannot be ${verb}`] : []),
    ...(notAllowed > 0 ? [`${notAllowed} the sender did not allow to be ${verb}`] : []),
  ];
  if (reasons.length === 0) return undefined;
  // The head and each reason are translated separately, with their numbers already inside the text
  // handed to tx.
  return `${lang.tx(`${notAllowed + unsuitable} skipped`)} — ${reasons.map((reason) => lang.tx(reason)).join("; ")}.`;
}
