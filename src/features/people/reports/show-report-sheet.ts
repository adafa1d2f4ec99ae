/*
 * Takes a report from the question to the closing notice. `showReportSheet` finds out who can be
 * reported, waits for the choice made in the sheet, blocks the person and only then sends. Closing
 * the sheet without a reason leaves everything as it was. `reportDoneText` puts the outcome into
 * words: a result from the board, "unanswered", or undefined.
 */
import type { ReportResult } from "#net/api/board-api.ts";
import type { Conversation } from "#records/conversation.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import type { ReportChoice, ReportSheetProps } from "./report-sheet.tsx";
import type { Reported } from "./reports.ts";

/**
 * The sheet's code is loaded when it is first needed; the import of its types above costs nothing
 * at run time.
 */
const ReportSheet = lazyView(() => import("./report-sheet.tsx"), "ReportSheet");

/** How long the notice after a report stays. Its sentences take a while to read. */
export const reportNoticeLasts = 6000;

/** Asks for a reason, blocks the person, and sends the report unless the user keeps it here. */
export async function showReportSheet(
  here: Place,
  conversation: Conversation,
  reported: Reported = {},
): Promise<void> {
  const { blocks, reports } = here.app;
  const account = reports.reportedIn(conversation, reported.member);
  if (!account) return;
  // `size` is undefined when nothing was picked, and the sheet reads that as the whole chat; 0
  // would mean an empty selection.
  const asked = { inGroup: conversation.group !== undefined, picked: reported.picked?.size };
  const choice = await showVelmuraModal<ReportSheetProps, ReportChoice>(here, ReportSheet, asked);
  if (!choice) return;
  // Blocking comes before sending, so the person is blocked even if the report fails. The texts
  // for a failed report rely on this order when they begin with "Blocked."
  await blocks.reportContact(account, choice.reason);
  if (!choice.send) return showVelmuraSnack(here, "Reported and blocked.", { kind: "success" });
  const result = await reports.sendAbuseReport(conversation, choice.reason, reported);
  await here.app.storeBoot.whenOpen();
  // Shown also when the user has left the chat meanwhile: they must learn that a report didn't arrive.
  showVelmuraSnack(here, reportDoneText(result), {
    kind: typeof result === "object" ? "success" : "error",
    duration: reportNoticeLasts,
  });
}

/**
 * The order of the checks matters. An empty report also has `kept` false, so `total === 0` must
 * come before `!kept`, or the user would read that messages failed to verify when there were none.
 * Past those checks, 5 messages with 2 verified give the mixed sentence, and equal counts give the
 * last one.
 */
export function reportDoneText(result: ReportResult | "unanswered" | undefined): string {
  if (!result) return "Blocked. The report could not reach Velmura, so it stays on this device.";
  if (result === "unanswered")
    return "Blocked. Velmura did not answer, so the report may have arrived all the same.";
  const { kept, total, verified } = result;
  if (total === 0) return "Reported and blocked. There were no messages here to send.";
  if (!kept) return "Reported and blocked. Velmura could not verify their messages, so it kept none.";
  if (verified === 0)
    return total === 1
      ? "Reported and blocked. Velmura received 1 message, without proof that they sent it."
      : `Reported and blocked. Velmura received ${total} messages, none with proof that they sent them.`;
  if (verified !== total)
    return `Reported and blocked. Velmura received ${total} messages, ${verified} with proof that they sent them.`;
  return total === 1
    ? "Reported and blocked. Velmura received 1 verified message."
    : `Reported and blocked. Velmura received ${verified} verified messages.`;
}
