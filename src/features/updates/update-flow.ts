/*
 * Forces a check through the gate, then reads the outcome from the update service, not from what
 * the check returns. A pending build goes to `quietMac` and `attempt`, and otherwise a snack
 * answers the tap.
 */
import { webHostOf } from "#build";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** "Check for updates". Of a newer build it says nothing: the update screen comes up by itself. */
export async function runUpdateFlow(here: Place): Promise<void> {
  const { build, platform, updates } = here.app.program;
  platform.log("update", "tap");
  if (updates.gate.checking) return showVelmuraSnack(here, "Already checking — one moment.");
  await updates.gate.check("manual", { force: true });
  if (here.gone) return;
  const { found } = updates.service;
  // Comes before `found`, because a failed check leaves an earlier offer pending: `found` is then
  // undefined, yet there is still an update to show.
  if (updates.pending !== undefined) {
    updates.quietMac.showNow();
    updates.attempt.takeUp();
  } else if (found === undefined) {
    const host = webHostOf(build);
    showVelmuraSnack(here, `Could not reach ${host} — check your connection and try again.`, {
      kind: "error",
    });
  } else if (found === "another key") {
    showVelmuraSnack(
      here,
      "Newer builds are signed with another key, so this one can’t take them. Ask where you got Velmura for a new copy.",
      { kind: "error" },
    );
  } else showVelmuraSnack(here, `You are on the latest build (${build.number}).`);
}
