/*
 * Builds the menu of one public echo: entries open to any reader, and others that appear only if
 * the user conducts or moderates it. A function lists the entries afresh from the current state,
 * and each entry carries a closure as its value, which runs once it is chosen. Closing, reopening
 * and unfollowing ask in a dialog first. The first two then tell the outcome of the moderation
 * call, while unfollowing ends by calling back to whoever shows the menu.
 */
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton } from "#ui/over/popups/menu-button.tsx";
import type { MenuItem } from "#ui/over/popups/popup-menu.tsx";
import { showBusinessPortalSheet } from "../ads/show-sheets.ts";
import { v4MenuItem } from "../elements/menu-item.ts";
import { showReviewModeSheet } from "./review-mode-sheet.tsx";
import { reviewModeOf } from "./review-modes.ts";
import { shareVaro } from "./share-varo.ts";
import { showReviewQueueSheet } from "./show-review-queue.ts";

interface VaroMenuProps {
  echo: PublicEcho;
  onRefresh: () => void;
  /** The user doesn't follow it any more. */
  onUnfollowed: () => void;
}

/** What can be done with a public Varo, and what only those may do who look after it. */
export function VaroMenu({ echo, onRefresh, onUnfollowed }: VaroMenuProps) {
  const { program, zidure } = useAppState();
  const here = usePlace();
  const { id } = echo;
  const name = PublicEcho.display(echo);

  async function close(): Promise<void> {
    const confirmed = await velmuraConfirm(here, {
      icon: "lock",
      title: ["Close {0}?", name],
      body: "It becomes read-only for everyone who follows it. You can reopen it later.",
      confirmLabel: "Close community",
      danger: true,
    });
    // Nothing is sent if the dialog is declined. Otherwise the answer of the call goes straight to
    // the notice, so a refusal reaches the user as well as a success.
    if (confirmed) tellOutcome(here, await zidure.moderation.moderatePublic(id, "close"));
  }

  async function reopen(): Promise<void> {
    const confirmed = await velmuraConfirm(here, {
      icon: "lockOpen",
      title: ["Reopen {0}?", name],
      body: "People who follow it can post again.",
      confirmLabel: "Reopen",
    });
    if (confirmed) tellOutcome(here, await zidure.moderation.moderatePublic(id, "reopen"));
  }

  async function unfollow(): Promise<void> {
    const confirmed = await velmuraConfirm(here, {
      icon: "personRemove",
      title: ["Unfollow {0}?", name],
      body: "Your device stops fetching it. Nothing is told to anyone. Follow again from Discover any time.",
      confirmLabel: "Unfollow",
    });
    if (!confirmed) return;
    // The callback waits for this to finish, so the page is told only once the echo has been
    // dropped; if the call throws, `onUnfollowed` doesn't run.
    await zidure.follows.fadePublic(id);
    onUnfollowed();
  }

  // A condition that isn't met leaves `false` in the array, and the filter at the end drops it, so
  // the order stays the same for everyone. With both role checks true, an open echo and two posts
  // pending, the list has "Review queue (2)", the review mode and "Close community"; a reader with
  // neither role has none of the three.
  function entries(): MenuItem<() => unknown>[] {
    const { activity, portal } = zidure;
    const conducts = activity.isConductorOf(echo);
    const moderates = activity.isModOf(echo);
    const isVoice = echo.kind === "voice";
    const { label } = reviewModeOf(echo.review);
    return [
      v4MenuItem(
        () => zidure.ways.showEcho(here, { echo: id }),
        "infoOutlined",
        isVoice ? "About this profile" : "About this community",
      ),
      v4MenuItem(() => shareVaro(here, echo), "share", ["Share {0}", name]),
      v4MenuItem(onRefresh, "refresh", "Refresh"),
      moderates &&
        v4MenuItem(
          () => showReviewQueueSheet(here, id),
          "rateReview",
          echo.pending > 0 ? ["Review queue ({0})", echo.pending] : "Review queue",
          { testId: "varo-queue" },
        ),
      conducts &&
        v4MenuItem(
          () => showReviewModeSheet(here, echo),
          "hourglassTop",
          ["Review: {0}", program.lang.tx(label)],
          {
            testId: "varo-review",
          },
        ),
      conducts &&
        (echo.closed
          ? v4MenuItem(reopen, "lockOpen", "Reopen community")
          : v4MenuItem(close, "lock", "Close community", { danger: true })),
      portal.canOpenPortal(echo) &&
        v4MenuItem(() => showBusinessPortalSheet(here, echo), "campaign", "Zidure Ads"),
      // Without their own, the user would hear of no answer.
      !zidure.profile.isOwnVoice(echo) && v4MenuItem(unfollow, "personRemove", "Unfollow", { danger: true }),
    ].filter((entry) => entry !== false);
  }
  // The value of an entry is its closure, so choosing it is just a call.
  return <MenuButton size={24} entries={entries} onChosen={(deed) => deed()} testId="varo-menu" />;
}
