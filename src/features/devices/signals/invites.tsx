import { type ComponentType, useEffect, useRef, useState } from "react";
import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import { useApp } from "#ui/app-scope.tsx";
import type { Words } from "#ui/language/lang.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { afterYour } from "../sync/device-label.ts";
import type { SyncInvite } from "../sync/device-sync.ts";
import { showDeviceSync } from "../sync/show-sync.ts";
import { showTransfer } from "../transfer/show-transfer.ts";
import type { TransferInvite } from "../transfer/transfer.ts";
import { asksTheSame } from "./asks-the-same.ts";

/** So long after one question comes the next: its buttons are in the same place, where a tap may be on its way. */
const betweenQuestions = 1000;

/** What another device of the user may ask for. */
interface InviteKind<Invite> {
  readonly pending: (app: AppState) => Invite | undefined;
  readonly title: (invite: Invite) => Words;
  /** Closes with the answer, and by itself once this isn't asked any more. */
  readonly Sheet: ComponentType<PageProps<boolean> & { invite: Invite }>;
  readonly accept: (here: Place, invite: Invite) => unknown;
  readonly reject: (app: AppState) => void;
}

const transfers: InviteKind<TransferInvite> = {
  pending: ({ linking }) => linking.transfer.invite,
  title: ({ kind }) => (kind === "pull" ? "Send my chats?" : "Get my chats?"),
  Sheet: lazyView(() => import("../transfer/transfer-invite-sheet.tsx"), "TransferInviteSheet"),
  accept(here, { kind }) {
    here.app.aside("xf_accept_fail", here.app.linking.transfer.acceptTransferInvite());
    return showTransfer(here, { send: kind === "pull" });
  },
  reject: ({ linking }) => linking.transfer.rejectTransferInvite(),
};

const syncs: InviteKind<SyncInvite> = {
  pending: ({ linking }) => linking.sync.syncInvite,
  title: ({ label }) => ["Sync with your {0}?", afterYour(label)],
  Sheet: lazyView(() => import("../sync/sync-invite-sheet.tsx"), "SyncInviteSheet"),
  accept(here) {
    here.app.aside("sync_accept_fail", here.app.linking.sync.acceptSyncInvite());
    return showDeviceSync(here);
  },
  reject: ({ linking }) => linking.sync.rejectSyncInvite(),
};

/** Shows what the user's other devices ask for, above whatever is open. It draws nothing by itself. */
export function DeviceInvites() {
  const here = usePlace();
  const isAsking = useRef(false);
  const [answered, setAnswered] = useState(0);
  const pending = useApp((app) => transfers.pending(app) ?? syncs.pending(app));
  // biome-ignore lint/correctness/useExhaustiveDependencies: after each answer, another one may be waiting
  useEffect(() => {
    if (!pending || isAsking.current) return;
    isAsking.current = true;
    const asking = transfers.pending(here.app) ? ask(here, transfers) : ask(here, syncs);
    void asking.finally(() =>
      here.app.clock.after(betweenQuestions, () => {
        isAsking.current = false;
        setAnswered((before) => before + 1);
      }),
    );
  }, [here, pending, answered]);
  return null;
}

async function ask<Invite extends TransferInvite | SyncInvite>(
  here: Place,
  kind: InviteKind<Invite>,
): Promise<void> {
  const { app } = here;
  const invite = kind.pending(app);
  if (!invite) return;
  const how = { title: kind.title(invite), isDismissible: false };
  const answer = await showVelmuraSheet<{ invite: Invite }, boolean>(here, kind.Sheet, { invite }, how);
  // The answer is to what the sheet has shown, and to nothing else that came meanwhile.
  if (app.ended.aborted || !asksTheSame(kind.pending(app), invite)) return;
  if (answer) app.aside("invite_fail", Promise.resolve(kind.accept(here, invite)));
  else kind.reject(app);
}
