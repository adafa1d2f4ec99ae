/*
 * Starts a report from the picked rows of a chat. The rows are spread into messages, a group first
 * settles which member is meant, and the report sheet then opens with that member and the ids of
 * the messages that count. The picks are dropped once nothing stands in the way of the sheet.
 */
import { showReportSheet } from "#features/people/reports/show-report-sheet.ts";
import { messagesOf } from "#records/media/media-album.ts";
import type { Message } from "#records/message.ts";
import { verbatim } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showChoices } from "#ui/over/sheets/choice-sheet.tsx";
import type { Visit } from "../visit.ts";

/** Not in a notebook, a Varo or the official chat. */
export function canReportIn({ app, conversation }: Visit): boolean {
  const { group } = conversation;
  return group ? !group.echo : app.reports.reportedIn(conversation) !== undefined;
}

export async function reportPicked(here: Place, { conversation, selection }: Visit): Promise<void> {
  // Read before the picks are cleared, because `pickedRows` is worked out anew from the current
  // picks.
  const messages = selection.pickedRows.flatMap(messagesOf);
  const member = conversation.group && (await pickReportedMember(here, messages));
  // In a group, having no member ends it with the picks left as they were, so the user can change
  // them and try again. `gone` is read after the wait, since the chat may have been left
  // meanwhile.
  if ((conversation.group && !member) || here.gone) return;
  selection.clearPicks();
  // What other members wrote isn't sent, so the sheet mustn't count it.
  const sent = messages.filter(({ mine, senderId }) => !member || mine || senderId === member);
  await showReportSheet(here, conversation, { member, picked: new Set(sent.map(({ id }) => id)) });
}

/** Asks only when several members wrote these messages. */
async function pickReportedMember(here: Place, messages: readonly Message[]): Promise<string | undefined> {
  const { contacts } = here.app;
  // The user's own messages and empty sender ids become `[]`, which `flatMap` drops. Messages from
  // Ann, the user, Ben and Ann give Ann and Ben.
  const senders = [...new Set(messages.flatMap(({ mine, senderId }) => (!mine && senderId) || []))];
  if (senders.length === 0)
    showVelmuraSnack(here, "Pick at least one message from the person you are reporting.");
  if (senders.length <= 1) return senders[0];
  return showChoices(here, {
    title: "Who are you reporting?",
    choices: senders.map((value) => ({
      value,
      icon: "person",
      label: verbatim(contacts.groupSenderLabel(value)),
      testId: `report-member-${value}`,
    })),
  });
}
