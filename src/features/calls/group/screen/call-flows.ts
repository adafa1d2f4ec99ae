/*
 * Starts, joins and reopens a group call, and puts its screen over the app. Both ways in end in
 * openGroupCall, so the rule for when the screen may open stands in one place. Starting and
 * joining take time, and the place that asked may be gone by then, so here.gone is checked before
 * a snack is shown after a wait.
 */
import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import type { Conversation } from "#records/conversation.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { siteSettingsAction } from "#ui/site-settings.ts";

const GroupCallScreen = lazyView(() => import("./group-call-screen.tsx"), "GroupCallScreen");

/** Shows the call that this device is in, over the whole window. */
export function openGroupCall({ calls, pages }: AppState): void {
  // With no active call, or with the screen already open, this does nothing, so callers needn't
  // check first.
  if (calls.group.phase === "active" && !pages.isOpen(GroupCallScreen))
    pages.open(GroupCallScreen, {}, { holds: true });
}

/** Starts a call in the chat's group. */
export async function startGroupCall(here: Place, { group }: Conversation, video: boolean): Promise<void> {
  const { calls, groups, log } = here.app;
  if (!group) return;
  const refusal = groups.sending.refusalFor(group);
  if (refusal) return showVelmuraSnack(here, refusal);
  try {
    const isOn = await calls.group.start(group.id, video);
    // A falsy answer isn't a failure: it leads to words about the call in the way, while a throw
    // leads to the catch below.
    if (isOn) openGroupCall(here.app);
    // With neither, it was left while the microphone opened.
    else if (!here.gone && (calls.live || calls.group.infoFor(group.id)))
      showVelmuraSnack(
        here,
        calls.live
          ? "You are already in a call — leave it to start this one."
          : "A call is already running — join it from the banner",
      );
  } catch (error) {
    logError(log, "gcall_start_fail", error);
    // The error is logged before this check, so it is kept even when nobody is left to read the
    // snack.
    if (here.gone) return;
    showVelmuraSnack(
      here,
      video
        ? "Could not start the call — check the microphone and camera permission, then try again."
        : "Could not start the call — check the microphone permission, then try again.",
      { kind: "error", action: siteSettingsAction(here.app) },
    );
  }
}

/** Joins the call that goes on in the group, or shows it again. */
export async function joinGroupCall(here: Place, gid: string): Promise<void> {
  const { app } = here;
  if (app.calls.group.gid === gid) {
    app.calls.groupSurface.takeGroupCallScreen(gid);
    return openGroupCall(app);
  }
  // While one entry is under way, a second tap is dropped without a word.
  if (app.calls.group.entering) return;
  const refusal = await app.calls.joining.joinOrExplain(gid);
  if (!refusal) openGroupCall(app);
  else if (!here.gone) showVelmuraSnack(here, refusal, { kind: "error" });
}
