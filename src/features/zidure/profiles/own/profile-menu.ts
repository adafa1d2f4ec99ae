/*
 * Defines the rows of the user's profile menu and decides which of them apply at the moment. The
 * table is fixed when the module loads, while conditions and openers read the app's state when
 * they are called. The popup button and the card beside the tab both draw from it, and each adds
 * the delete row itself.
 */
import type { AppState } from "#core/hall.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showBusinessPortalSheet } from "../../ads/show-sheets.ts";
import { openV4JoinedCommunities } from "../../communities/lists/open-lists.ts";
import { echoesRoute } from "../../front/routes.tsx";
import { openV4Focus } from "../../saved/open-focus.ts";
import { openEchoesSettings } from "../../settings/open-echoes-settings.ts";
import { openWallet } from "../../wallet/open-wallet.ts";
import { openVoiceEditScreen } from "../editor/open-editor.ts";
import { showVerifySheet } from "../verified/show-verify.ts";
import { deleteEchoesAccount } from "./delete-account.ts";
import { openV4Muted } from "./open-muted.ts";
import { chooseEchoesTheme } from "./theme-sheet.tsx";

const Drafts = lazyView(() => import("./drafts-page.tsx"), "Drafts");

export interface ProfileMenuRow {
  /**
   * Serves as key and in test ids. The card joins these with commas and splits them again, so a
   * value must not contain one.
   */
  readonly value: string;
  readonly icon: IconName;
  readonly label: string;
  /** It is for those who have an @handle, and may want more than that. */
  readonly needs?: (app: AppState, voice: PublicEcho) => boolean;
  /**
   * The card counts a row as under way until this promise settles.
   */
  readonly open: (here: Place) => Promise<unknown>;
}

/**
 * Having a voice is checked before any condition is called, so nothing is left to ask here.
 */
const withHandle = () => true;

/** What belongs to the user's own public side. */
const rows: readonly ProfileMenuRow[] = [
  { value: "edit", icon: "tune", label: "Edit profile", open: openVoiceEditScreen },
  { value: "communities", icon: "groups", label: "My Communities", open: openV4JoinedCommunities },
  { value: "saved", icon: "centerFocusStrong", label: "Reruv", open: openV4Focus },
  {
    value: "flashbacks",
    icon: "history",
    label: "My Flashbacks",
    needs: withHandle,
    open: (here) => here.app.zidure.flashWays.openFlashbacks(here),
  },
  { value: "wallet", icon: "accountBalanceWallet", label: "Wallet", open: openWallet },
  { value: "theme", icon: "contrast", label: "Theme", open: chooseEchoesTheme },
  { value: "settings", icon: "settings", label: "Zidure settings", open: openEchoesSettings },
  { value: "muted", icon: "block", label: "Muted and blocked", open: openV4Muted },
  { value: "drafts", icon: "drafts", label: "Drafts", open: (here) => echoesRoute(here, Drafts, {}) },
  {
    value: "biz",
    icon: "storefront",
    label: "Zidure Ads",
    // Asked anew each time the menu is built, so the row can come and go with the answer.
    needs: ({ zidure }, voice) => zidure.portal.canOpenPortal(voice),
    open: withVoice(showBusinessPortalSheet),
  },
  {
    value: "verify",
    icon: "verified",
    label: "Get verified",
    needs: withHandle,
    open: withVoice(showVerifySheet),
  },
];

/** Stands apart from the others, and last. */
export const deleteRow: ProfileMenuRow = {
  value: "delete",
  icon: "deleteForever",
  label: "Delete Account",
  open: deleteEchoesAccount,
};

/**
 * Rows without a condition stay in any case. With no voice loaded, "flashbacks", "biz" and
 * "verify" drop out and 8 of the 11 remain.
 */
export function v4ProfileMenu(app: AppState): readonly ProfileMenuRow[] {
  const { myVoice } = app.zidure.profile;
  return rows.filter(({ needs }) => !needs || (myVoice && needs(app, myVoice)));
}

/**
 * Adapts an opener that needs the user's voice to the shape of a row. The voice is read at the
 * tap, since it may have changed after the menu was drawn. If it is gone by then, nothing opens.
 */
function withVoice(open: (here: Place, voice: PublicEcho) => Promise<void>) {
  return async (here: Place) => {
    const { myVoice } = here.app.zidure.profile;
    if (myVoice) await open(here, myVoice);
  };
}
