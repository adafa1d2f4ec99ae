import type { Place } from "#ui/over/place.ts";
import { showVelmuraSnack } from "#ui/over/snacks.ts";

/** Hands a text to another program. Where that isn't possible, it is copied. */
export async function shareText(here: Place, title: string, text: string): Promise<void> {
  const { can, desk } = here.app.program.platform;
  const copy = async () => {
    await desk.copy(text);
    showVelmuraSnack(here, "Copied", { kind: "success" });
  };
  if (!can.share) return copy();
  await desk.share({ title, text }).catch(copy);
}
