/*
 * Draws the full-window notice of a reported device from three values of the program's `lostRun`.
 * Only the phase "erased" gives the final text without a spinner; any other phase, even "none",
 * falls through to the text about work still going on, so whoever mounts it has to check the phase
 * first.
 */
import { useApp } from "#ui/app-scope.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { Cover } from "../gates/cover.tsx";

/** All that the window shows once this device has heard that it was reported lost. */
export function LostCover() {
  const { allGone, backup, lostPhase } = useApp(({ program: { lostRun } }) => ({
    allGone: lostRun.allGone,
    backup: lostRun.backup,
    lostPhase: lostRun.lostPhase,
  }));
  if (lostPhase === "erased") {
    const gone =
      backup === "done"
        ? "Its owner reported it lost. The chats on it were backed up, encrypted with the owner’s recovery phrase, and everything on this device is gone."
        : "Its owner reported it lost. Everything on this device is gone.";
    // A deletion that failed outranks the backup: with `allGone` false, no copy is mentioned, even
    // when `backup` is "done".
    const outcome = allGone
      ? gone
      : "Its owner reported it lost. Some of what this account kept here couldn't be deleted.";
    return <Cover icon="verifiedUser" title="This device has been erased" paragraphs={[outcome]} />;
  }
  const why =
    backup === "running"
      ? "Its owner reported it lost. Velmura is backing up the chats, encrypted, and will then erase everything on it. Nothing on it will be shown."
      : "Its owner reported it lost. Velmura is erasing everything on it. Nothing on it will be shown.";
  return (
    <Cover icon="phonelinkLock" title="This device was reported lost" paragraphs={[why]}>
      <ProgressRing size={28} label="Please wait" />
    </Cover>
  );
}
