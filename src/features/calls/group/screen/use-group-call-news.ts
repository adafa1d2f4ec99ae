import { useEffect } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { Place } from "#ui/over/place.ts";
import { openGroupCall } from "./call-flows.ts";

/** Opens the screen of a call that was answered elsewhere, says how the last one ended, and asks whether those that are known go on. */
export function useGroupCallNews(): void {
  const app = useAppState();
  const { hasNotice, minute, wanted } = useApp(({ calls: { group, groupSurface }, clock }) => ({
    wanted: group.gid !== undefined && groupSurface.wantsGroupCallScreen(group.gid) ? group.gid : undefined,
    hasNotice: group.phase === "idle" && group.hasEndNotice,
    minute: Math.trunc(clock.now() / 60_000),
  }));
  useEffect(() => {
    if (wanted !== undefined && app.calls.groupSurface.takeGroupCallScreen(wanted)) openGroupCall(app);
  }, [app, wanted]);
  useEffect(() => {
    const notice = hasNotice ? app.calls.group.takeEndNotice() : undefined;
    if (notice) showVelmuraSnack(new Place(app), notice);
  }, [app, hasNotice]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again each minute
  useEffect(() => app.calls.group.verifyAllGossip(), [app, minute]);
}
