import { pageAddress } from "#platform/page-address.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSnack } from "#ui/over/snacks.ts";

/** Opens what somebody has linked, outside the application. */
export async function openExternalLink(here: Place, address: string): Promise<void> {
  const { log, program } = here.app;
  const page = pageAddress(address);
  const ok =
    page !== undefined &&
    (await program.platform.desk.open(page).then(
      () => true,
      () => false,
    ));
  log("ui", "link_open", { ok });
  if (!ok && !here.gone) showVelmuraSnack(here, "Could not open that link.", { kind: "error" });
}
