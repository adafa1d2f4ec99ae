/*
 * Builds a translated invitation that names the echo and tells where to search for it, and hands
 * it on to be shared or copied.
 */
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { shareOrCopy } from "#ui/copy-text.ts";
import type { Place } from "#ui/over/place.ts";

/** Tells others how to find a public Varo. */
export function shareVaro(here: Place, echo: PublicEcho): Promise<void> {
  const { lang } = here.app.program;
  const name = PublicEcho.display(echo);
  // One value fills both places marked {0}.
  const text = lang.tx("Follow {0} on Velmura: open Zidure, then Search, and look for {0}", name);
  return shareOrCopy(here, { title: lang.tx("{0} on Velmura", name), text });
}
