/*
 * Shows the label of the build and counts the taps on it until the testing tools are unlocked. The
 * count and the time of the last tap are kept in a ref, as they change nothing in the row itself.
 * Below the label stands the text about the sealed number if there is one, else what the relay
 * holds.
 */
import { useRef } from "react";
import { buildLabelOf } from "#build";
import { withSealedNumber } from "#features/people/contacts/official-account.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";

const tapsToUnlock = 7;
/** The count begins anew after a longer pause between two taps. */
const longestPause = 2000;

/** Names the build. Seven quick taps on it turn the testing tools on. */
export function VersionRow() {
  const here = usePlace();
  const { clock, log, program, settings } = here.app;
  const sealedNumber = useApp(withSealedNumber);
  const taps = useRef({ count: 0, at: 0 });

  async function onVersionTap(): Promise<void> {
    const at = clock.now();
    // Exactly 2000 ms still continue the count.
    const count = at - taps.current.at > longestPause ? 1 : taps.current.count + 1;
    // Stored before anything is awaited, so that the next of several quick taps builds on this
    // one.
    taps.current = { count, at };
    if (settings.testingTools) return;
    const left = tapsToUnlock - count;
    // Taps 1 to 3 leave 6, 5 and 4 and say nothing. Taps 4 to 6 announce 3, 2 and 1 more, and tap
    // 7 leaves 0 and unlocks.
    if (left > 3) return;
    if (left > 0)
      return showVelmuraSnack(here, `${left} more to unlock developer options`, { duration: 900 });
    // Set back before the setting is saved: a tap that comes during the saving starts at 1 and
    // doesn't unlock a second time.
    taps.current.count = 0;
    await settings.set("testingTools", true);
    log("ui", "devtools_unlocked");
    showVelmuraSnack(here, "Developer options unlocked — see Testing tools in Settings", { kind: "success" });
  }

  return (
    <PanelRow
      icon="infoOutlined"
      title={["Velmura {0}", buildLabelOf(program.build)]}
      subtitle={
        sealedNumber ??
        "We never ask for your name, number or email. The relay holds a random account ID, your public keys and delivery metadata — never your messages."
      }
      trailing={false}
      onTap={() => attempt(here, onVersionTap)}
    />
  );
}
