import type { Place } from "../../ui/over/place.ts";
import { showVelmuraSnack } from "../../ui/over/snacks.ts";

/** Opens what somebody has linked, outside the application. */
export async function openExternalLink(here: Place, address: string): Promise<void> {
  const { log, program } = here.app;
  const url = URL.canParse(address) ? new URL(address) : undefined;
  // The last gate: any other kind of address runs a script, reads a file or starts a program.
  const isPage = url?.protocol === "http:" || url?.protocol === "https:";
  const ok =
    isPage &&
    (await program.platform.desk.open(url.href).then(
      () => true,
      () => false,
    ));
  log("ui", "link_open", { ok });
  if (!ok && !here.gone) showVelmuraSnack(here, "Could not open that link.", { kind: "error" });
}
