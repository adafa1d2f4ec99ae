import { Family } from "#core/family.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import type { AbuseReport, ReportResult } from "#net/api/board-api.ts";
import { mayBeDone } from "#net/api/insist.ts";
import { errorText, shortId } from "#platform/log-text.ts";
import { isOver } from "#platform/over.ts";
import { PlatformError } from "#platform/platform.ts";
import { mostInReport } from "#records/board.ts";
import type { Conversation } from "#records/conversation.ts";
import type { ReportedMessage, ReportedPart } from "#storage/history/messages/reported-messages.ts";
import { reportKindOf } from "./report-kind.ts";

/**
 * Bytes in one report, of which the board takes 50 million. A proof holds its whole body, whose size the sender chooses: a few huge messages
 * could keep the report from being taken. Older ones go as context, while there is room for it.
 */
const mostBytes = { items: 22_000_000, context: 26_000_000 };

/** Whom and what a report is about, beyond the chat itself. */
export interface Reported {
  /** In a group. */
  readonly member?: string | undefined;
  /** Ids of messages; without them, the whole chat. */
  readonly picked?: ReadonlySet<string> | undefined;
}

/** Reports a person to the support board, with the proofs that came with their messages. */
export class Reports extends Family {
  /** Nothing where there is nobody who can be reported. */
  reportedIn({ contact, group }: Conversation, member?: string): string | undefined {
    const account = group ? member : contact.accountId;
    return this.app.contacts.isOfficial(account) ? undefined : account;
  }

  /** Nothing when the report didn't reach the board; "unanswered" when it may have. */
  async sendAbuseReport(
    conversation: Conversation,
    reason: string,
    { member, picked }: Reported = {},
  ): Promise<ReportResult | "unanswered" | undefined> {
    const { board, log, quiet, relayAccountId: reporter, storeBoot } = this.app;
    const about = this.reportedIn(conversation, member);
    if (!about || !reporter || quiet.decoyActive) return undefined;
    try {
      const part = { about, inGroup: conversation.group !== undefined, picked: picked && [...picked] };
      const { items, context } = entriesOf(await storeBoot.whileOpen(() => this.#newest(conversation, part)));
      if (items.length + context.length === 0) return { kept: false, total: 0, verified: 0 };
      const scope = picked ? "selected" : "chat";
      const result = await board.abuseReport({ reporter, about, reason, items, context, scope });
      const counts = { n: items.length, ctx: context.length, ok: result.verified };
      log("trust", "report_sent", { acct: shortId(about), ...counts, scope });
      return result;
    } catch (error) {
      if (!isOver(error)) log("trust", "report_fail", { err: errorText(error) });
      return error instanceof PlatformError && mayBeDone(error) ? "unanswered" : undefined;
    }
  }

  /** The newest messages, as many as a report may have. */
  async #newest({ contact }: Conversation, part: ReportedPart): Promise<ReportedMessage[]> {
    const { messageStore } = this.app;
    const found: ReportedMessage[] = [];
    while (found.length < mostInReport.messages) {
      const last = found.at(-1)?.message;
      const page = await messageStore.loadReported(contact.id, part, last && { at: last.ts, id: last.id });
      if (page.length === 0) break;
      found.push(...page);
    }
    return found.slice(0, mostInReport.messages);
  }
}

/** The report lists them oldest first. */
function entriesOf(newestFirst: readonly ReportedMessage[]): Pick<AbuseReport, "items" | "context"> {
  const items: AbuseReport["items"][number][] = [];
  const context: AbuseReport["context"][number][] = [];
  const room = { ...mostBytes };
  const fits = (list: keyof typeof room, entry: object) => {
    const size = utf8(JSON.stringify(entry)).length;
    if (size > room[list]) return false;
    room[list] -= size;
    return true;
  };
  for (const { message, proof } of newestFirst) {
    const { mediaKind, mine, text, ts: at, wireId } = message;
    const item = proof && wireId && { ...proof, wire: wireId, at };
    if (item && fits("items", item)) {
      items.push(item);
      continue;
    }
    const [dir, kind] = [mine ? "sent" : "recv", reportKindOf(mediaKind)] as const;
    const entry = { dir, text: text.slice(0, mostInReport.text), at, wire: wireId ?? null, kind };
    if (fits("context", entry)) context.push(entry);
  }
  return { items: items.reverse(), context: context.reverse() };
}
