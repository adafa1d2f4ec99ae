import type { Words } from "./language/lang.ts";
import { showVelmuraSnack } from "./over/notices/snacks.ts";
import type { Place } from "./over/place.ts";

/** Copies a text, and says so. */
export async function copyText(here: Place, text: string, told: Words = "Copied"): Promise<void> {
  await here.app.program.platform.desk.copy(text);
  showVelmuraSnack(here, told, { kind: "success" });
}

/** Hands a text to another program. Where none can be given it, it is copied. */
export async function shareOrCopy(
  here: Place,
  given: { title: string; text: string },
  told?: Words,
): Promise<void> {
  const { can, desk } = here.app.program.platform;
  const copy = () => copyText(here, given.text, told);
  await (can.share ? desk.share(given).catch(copy) : copy());
}
