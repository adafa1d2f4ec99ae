import { verbatim } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/**
 * Tells the user what failed, also when the view that asked has closed. What the lock has cut short is told after it. `text` is translated
 * already.
 */
export function tellFailure(here: Place, text: string): void {
  const { media, storeBoot } = here.app;
  if (storeBoot.isOpen) showVelmuraSnack(here, verbatim(text), { kind: "error" });
  else media.sending.notify(text);
}
