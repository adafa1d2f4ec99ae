/*
 * Shows a banner for the running group call and lets the user return to it, mute or leave. It
 * keeps no state of its own: what it shows is read from the current call, and its buttons act on
 * the app's group call.
 */
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { DockedCallBanner } from "../../screen/elements/docked-call-banner.tsx";
import { useElapsed } from "../../screen/elements/elapsed.ts";
import { openGroupCall } from "./call-flows.ts";
import { callTitle } from "./shown-call.ts";

/** The group call while it is minimised. */
export function DockedGroupCall() {
  const here = usePlace();
  const app = useAppState();
  const { gid, joinedAt, muted, title, video } = useApp((app) => {
    const { gid, joinedAt, muted = false, video = false } = app.calls.group.current ?? {};
    return { gid, joinedAt, muted, video, title: gid === undefined ? "" : callTitle(app, gid) };
  });
  const elapsed = useElapsed(joinedAt);
  // React needs the same hooks in the same order at each rendering, so this return stays below
  // them.
  if (gid === undefined) return null;
  return (
    <DockedCallBanner
      {...{ title, elapsed, video, muted }}
      onReturn={() => openGroupCall(app)}
      onMute={() => app.calls.group.toggleMute()}
      onEnd={() => attempt(here, () => app.calls.group.leave())}
    />
  );
}
