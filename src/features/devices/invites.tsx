/*
 * Turns requests from the user's other devices into sheets, one at a time. The table of kinds
 * holds what differs between a chat transfer and a sync; the component watches app state for the
 * first pending kind and hands it to the asking function. That one waits for the sheet's answer,
 * then accepts or rejects through the same table entry.
 */
import { type ComponentType, useEffect, useRef, useState } from "react";
import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import { useApp } from "#ui/app-scope.tsx";
import type { Words } from "#ui/language/lang.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { afterYour } from "./sync/device-label.ts";
import { showDeviceSync } from "./sync/show-sync.ts";
import { showTransfer } from "./transfer/show-transfer.ts";

/** What another device of the user may ask for. */
interface InviteKind {
  readonly isPending: (app: AppState) => boolean;
  readonly title: (app: AppState) => Words;
  /** Closes with the answer, and by itself once nothing is asked any more. */
  readonly Sheet: ComponentType<PageProps<boolean>>;
  readonly accept: (here: Place) => unknown;
  readonly reject: (app: AppState) => void;
}

/**
 * Order is priority: with both requests pending, the transfer at index 0 is asked before the sync
 * at index 1.
 */
const kinds: readonly InviteKind[] = [
  {
    isPending: ({ linking }) => linking.transfer.invite !== undefined,
    title: ({ linking }) => (linking.transfer.invite?.kind === "pull" ? "Send my chats?" : "Get my chats?"),
    Sheet: lazyView(() => import("./transfer/transfer-invite-sheet.tsx"), "TransferInviteSheet"),
    accept(here) {
      const { transfer } = here.app.linking;
      // Read before accepting, so the direction doesn't depend on what accepting does to the
      // invite.
      const send = transfer.invite?.kind === "pull";
      here.app.aside("xf_accept_fail", transfer.acceptTransferInvite());
      return showTransfer(here, { send });
    },
    reject: ({ linking }) => linking.transfer.rejectTransferInvite(),
  },
  {
    isPending: ({ linking }) => linking.sync.syncInvite !== undefined,
    title: ({ linking }) => ["Sync with your {0}?", afterYour(linking.sync.syncInvite?.label ?? "")],
    Sheet: lazyView(() => import("./sync/sync-invite-sheet.tsx"), "SyncInviteSheet"),
    accept(here) {
      here.app.aside("sync_accept_fail", here.app.linking.sync.acceptSyncInvite());
      return showDeviceSync(here);
    },
    reject: ({ linking }) => linking.sync.rejectSyncInvite(),
  },
];

/** Shows what the user's other devices ask for, above whatever is open. It draws nothing by itself. */
export function DeviceInvites() {
  const here = usePlace();
  const isAsking = useRef(false);
  const [answered, setAnswered] = useState(0);
  // Gives -1 when nothing is pending, for which the lookup in the effect finds no kind.
  const pending = useApp((app) => kinds.findIndex(({ isPending }) => isPending(app)));
  // biome-ignore lint/correctness/useExhaustiveDependencies: after each answer, another one may be waiting
  useEffect(() => {
    const kind = kinds[pending];
    // A ref, so that a change of the pending kind during an open sheet neither stacks a second one
    // nor is delayed by a render.
    if (!kind || isAsking.current) return;
    isAsking.current = true;
    void ask(here, kind).finally(() => {
      isAsking.current = false;
      // If pending went from 0 to 1 while the sheet was open, that effect run returned early; this
      // count makes it run again.
      setAnswered((before) => before + 1);
    });
  }, [here, pending, answered]);
  return null;
}

async function ask(here: Place, { accept, isPending, reject, Sheet, title }: InviteKind): Promise<void> {
  const { app } = here;
  const how = { title: title(app), isDismissible: false };
  const answer = await showVelmuraSheet<object, boolean>(here, Sheet, {}, how);
  // The sheet also closes when the request is gone, so its result then counts as neither yes nor
  // no.
  if (app.ended.aborted || !isPending(app)) return;
  if (answer) app.aside("invite_fail", Promise.resolve(accept(here)));
  else reject(app);
}
