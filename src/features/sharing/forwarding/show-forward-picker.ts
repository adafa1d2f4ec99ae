import type { Conversation } from "#records/conversation.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import type { Extra } from "./forward-all.ts";
import type { Source } from "./forwarding.ts";

const ForwardSheet = lazyView(() => import("./forward-sheet.tsx"), "ForwardSheet");

export function showForwardPicker(here: Place, source: Source): Promise<void> {
  return showForwardPickerMulti(here, [source]);
}

/** Asks for the chats, forwards every message to each, and tells how it went. */
export async function showForwardPickerMulti(
  here: Place,
  sources: readonly Source[],
  { title = "Forward to", ...extra }: Extra & { title?: string } = {},
): Promise<void> {
  if (sources.length === 0 && !extra.extraText?.trim()) return;
  const targets = await showVelmuraModal<{ title: string }, Conversation[]>(here, ForwardSheet, { title });
  if (!targets) return;
  const { forwardAll } = await import("./forward-all.ts");
  await here.app.media.handovers.during(() => forwardAll(here, targets, sources, extra));
}
