import { canCopy, type Message } from "#records/message.ts";
import { attempt } from "#ui/attempt.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSnack } from "#ui/over/snacks.ts";
import type { Target } from "../bubble-props.ts";
import { copyKindOf } from "./what-applies.ts";

/** What a double tap does, by `settings.doubleTapAction`. Where it does nothing, a single one needn't wait for it. */
export function doubleTap(here: Place, { message }: Target): (() => void) | undefined {
  if (here.app.settings.doubleTapAction !== "copy" || !copyKindOf(message)) return undefined;
  return () => attempt(here, () => copy(here, message));
}

async function copy(here: Place, message: Message): Promise<void> {
  if (!canCopy(message)) return showVelmuraSnack(here, "The person who sent this did not allow copying.");
  await here.app.program.platform.desk.copy(message.text);
  showVelmuraSnack(here, "Copied", { kind: "success" });
}
