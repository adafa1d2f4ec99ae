import { webHostOf } from "#build";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** "Check for updates". Of a newer build it says nothing: the update screen comes up by itself. */
export async function runUpdateFlow(here: Place): Promise<void> {
  const { build, platform, updates } = here.app.program;
  platform.log("update", "tap");
  if (updates.gate.checking) return showVelmuraSnack(here, "Already checking — one moment.");
  const reached = await updates.gate.check("manual", { force: true });
  if (here.gone) return;
  if (updates.pending !== undefined) {
    updates.quietMac.showNow();
    updates.attempt.takeUp();
  } else if (reached) showVelmuraSnack(here, `You are on the latest build (${build.number}).`);
  else
    showVelmuraSnack(here, `Could not reach ${webHostOf(build)} — check your connection and try again.`, {
      kind: "error",
    });
}
