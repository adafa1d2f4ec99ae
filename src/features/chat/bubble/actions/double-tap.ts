import {
  copyMediaToClipboard,
  fitsClipboard,
  shareMediaMessage,
} from "#features/media/saving/media-actions.ts";
import { canCopy, type Message } from "#records/message.ts";
import { attempt } from "#ui/attempt.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSnack } from "#ui/over/snacks.ts";
import type { Target } from "../bubble-props.ts";
import { copyKindOf, shareMediaOf } from "./what-applies.ts";

/** What a double tap does, by `settings.doubleTapAction`. Where it does nothing, a single one needn't wait for it. */
export function doubleTap(here: Place, { message }: Target): (() => void) | undefined {
  const action = actionFor(here.app.settings.doubleTapAction, message);
  return action && (() => attempt(here, () => action(here, message)));
}

function actionFor(setting: string, message: Message): typeof copy | undefined {
  if (setting === "share" && shareMediaOf(message)) return shareMediaMessage;
  if (setting !== "copy") return undefined;
  if (shareMediaOf(message) && fitsClipboard(message)) return copyMediaToClipboard;
  return copyKindOf(message) ? copy : undefined;
}

async function copy(here: Place, message: Message): Promise<void> {
  if (!canCopy(message)) return showVelmuraSnack(here, "The person who sent this did not allow copying.");
  await here.app.program.platform.desk.copy(message.text);
  showVelmuraSnack(here, "Copied", { kind: "success" });
}
