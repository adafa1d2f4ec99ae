/*
 * Sends the picked sources to the picked chats and tells the user once, at the end, how it went.
 * forwardAll takes one pair of chat and source at a time, then sendExtra adds the user's own text
 * to that chat. Meanwhile it gathers what went, who was reached, the reasons given and the number
 * of failures, from which the closing notice is put together.
 */
import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import type { LinkPreview } from "#records/cards/link-preview.ts";
import type { Conversation } from "#records/conversation.ts";
import { shownName } from "#records/shown-name.ts";
import { verbatim } from "#ui/language/lang.ts";
import { thinkTwiceMedia } from "#ui/over/dialogs/think-twice.ts";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { tellFailure } from "../tell-failure.ts";
import type { Source } from "./forwarding.ts";

/** A text of the user's own that follows the messages. */
export interface Extra {
  extraText?: string;
  extraCard?: LinkPreview | undefined;
}

/** One chat after the other, and in each the sources in their order. Only what was placed is called forwarded. */
export async function forwardAll(
  here: Place,
  targets: readonly Conversation[],
  sources: readonly Source[],
  extra: Extra = {},
): Promise<void> {
  const { app } = here;
  // The sets count a source or a chat once, while failed counts pairs: one source that fails in
  // two chats adds 2.
  const forwarded = new Set<Source>();
  const reached = new Set<Conversation>();
  const reasons: string[] = [];
  const onNotice = (notice: string) => reasons.push(notice);
  // The user is asked once about each picture, however many chats it goes to.
  const answers = new Map<Source, boolean>();
  let failed = 0;
  for (const target of targets) {
    for (const source of sources) {
      const onNudge = async () => {
        // The ?? lets an earlier false stand, so a picture that was turned down isn't asked about
        // again for the next chat.
        const sends = answers.get(source) ?? (await thinkTwiceMedia(here));
        answers.set(source, sends);
        return sends;
      };
      // What the user turned down isn't a failure. A source that was never asked about has no
      // answer here and does count.
      if (await app.sharing.forwarding.forwardMessage(target, source, { onNotice, onNudge })) {
        forwarded.add(source);
        reached.add(target);
      } else if (answers.get(source) !== false) failed++;
    }
    // A text of nothing but blanks is skipped, and its card with it.
    if (!extra.extraText?.trim()) continue;
    if (await sendExtra(app, target, extra)) reached.add(target);
    else failed++;
  }

  const { lang } = app.program;
  const done = reached.size > 0 ? forwardDoneText(app, [...reached], forwarded.size) : undefined;
  // However many reasons were given, the first is the one shown.
  const [reason] = reasons;
  // Also reached when the user turned everything down. Then done is undefined and no text is
  // passed on.
  if (failed === 0 && !reason) return tellOutcome(here, undefined, done && verbatim(done));
  // A reason can come without a failure, as when an album goes without one of its pictures. Then
  // there is no number to name.
  const head = done
    ? `${done} — ${failed > 0 ? lang.tx("{0} could not be sent.", failed) : lang.tx("Some items could not be sent.")}`
    : lang.tx("Could not forward this.");
  tellFailure(here, reason ? `${head} ${lang.tx(reason)}` : head);
}

function forwardDoneText(
  { contacts, program: { lang } }: AppState,
  targets: readonly Conversation[],
  messages: number,
): string {
  const [first, second] = targets;
  // A single chat is called by its name, several by their number, and "chats" is used as soon as
  // one is a group.
  const name =
    first && !second
      ? shownName(contacts.contactDisplay(first.contact))
      : lang.tx(targets.some(({ group }) => group) ? "{0} chats" : "{0} :Handles", targets.length);
  // No message was forwarded, so it was the extra text that reached them.
  if (messages === 0) return lang.tx("Sent to {0}", name);
  return messages === 1 ? lang.tx("Forwarded to {0}", name) : lang.tx("{0} forwarded to {1}", messages, name);
}

async function sendExtra(
  { conversations, log, outgoing, storeBoot }: AppState,
  { contact }: Conversation,
  { extraCard: linkPreview, extraText = "" }: Extra,
): Promise<boolean> {
  try {
    await storeBoot.whenOpen();
    // Looked up after the wait, since the chat may have gone or be another object by then.
    const target = conversations.byId(contact.id);
    return target !== undefined && (await outgoing.sendMessage(target, extraText, { linkPreview }));
  } catch (error) {
    logError(log, "forward_fail", error);
    return false;
  }
}
