/*
 * Shows the scanner as a page that answers with one text. Whatever the scanner reads or the user
 * pastes goes through `take`, which either closes the page with it or lets the scanner go on. A
 * refused camera gets a card that leads to the settings or to pasting, and other problems get a
 * notice with the browser's reason.
 */
import { useEffect, useRef } from "react";
import type { PageProps } from "#core/pages.ts";
import { CameraBlockedCard } from "../elements/camera-blocked-card.tsx";
import { usePlace } from "../over/place-scope.tsx";
import { siteSettingsAction } from "../site-settings.ts";
import { CameraProblemView } from "./camera-problem-view.tsx";
import { Scanner } from "./scanner.tsx";

interface ScanScreenProps extends PageProps<string> {
  /** Whether a text is what is looked for. Without it, the first one is taken. */
  accepts?: (text: string) => boolean;
}

/** Closes with the text of the first code that will do. */
export function ScanScreen({ accepts, close }: ScanScreenProps) {
  const here = usePlace();
  const { log } = here.app;
  // A ref and not state, because another text can arrive before the page is drawn again or gone.
  const handled = useRef(false);
  useEffect(() => log("contact", "scan_open"), [log]);

  function take(text: string): boolean {
    // Has to be true: the scanner answers false with an error notice when the text was pasted or
    // came from a picture. It also keeps later texts from `accepts`, which in `scanFor` would
    // overwrite what was found.
    if (handled.current) return true;
    const ok = accepts?.(text) ?? true;
    if (accepts) log("contact", "scan_detect", { len: text.length, ok });
    else log("contact", "scan_detect_raw", { len: text.length });
    handled.current = ok;
    if (ok) close(text);
    return ok;
  }

  return (
    <Scanner
      title="Scan their code"
      hint="Point at the other device’s Velmura QR"
      controls
      onText={take}
      problemView={(problem, paste) =>
        problem.refused ? (
          <CameraBlockedCard
            body="Scanning a code needs the camera. Allow it in the browser’s site settings, or paste their invite link or Account ID instead."
            fallbackLabel="Paste instead"
            onFallback={paste}
            onSettings={siteSettingsAction(here.app).run}
          />
        ) : (
          <CameraProblemView
            title="Camera unavailable"
            text="On a real device, allow camera access — or paste their invite link / Account ID instead. (Simulators and emulators without a camera can only paste.)"
            problem={problem}
          />
        )
      }
    />
  );
}
