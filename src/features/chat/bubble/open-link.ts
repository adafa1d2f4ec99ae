/*
 * Opens a post link of the program's own web host in place, and hands another address to the desk.
 * A refusal there becomes a log entry and a snack, not an error for the caller.
 */
import { openPostLink } from "#features/zidure/cards/open-post-link.ts";
import { pageAddress } from "#platform/page-address.ts";
import { VelmuraPostLink } from "#records/post-link.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSnack } from "#ui/over/snacks.ts";

/** Opens what somebody has linked: a public post here, and any other page outside the application. */
export async function openExternalLink(here: Place, address: string): Promise<void> {
  const { log, program } = here.app;
  const post = VelmuraPostLink.tryParse(address, program.build.hosts.web);
  if (post) return openPostLink(here, post);
  const page = pageAddress(address);
  const ok =
    page !== undefined &&
    (await program.platform.desk.open(page).then(
      () => true,
      () => false,
    ));
  log("ui", "link_open", { ok });
  // The place may have closed during the wait; the failure is then only logged.
  if (!ok && !here.gone) showVelmuraSnack(here, "Could not open that link.", { kind: "error" });
}
