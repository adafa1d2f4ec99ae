/*
 * Turns the double-tap setting and a message into a function to run, or undefined where nothing
 * would happen. That choice is made before the tap; forward and copy look at the sender's
 * permission only when they run, so a refusal is told in a snack.
 */
import { copyMediaToClipboard, fitsClipboard } from "#features/media/saving/media-actions.ts";
import { forwardBubble } from "#features/sharing/forwarding/show-forward-picker.ts";
import { shareMessage } from "#features/sharing/message-share.ts";
import { canCopy, canForward, type Message } from "#records/message.ts";
import { attempt } from "#ui/attempt.ts";
import { copyText } from "#ui/copy-text.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { Target } from "../bubble-props.ts";
import { copyKindOf, forwardKindOf, shareMediaOf } from "./what-applies.ts";

/** What a double tap does, by `settings.doubleTapAction`. Where it does nothing, a single one needn't wait for it. */
export function doubleTap(here: Place, target: Target): (() => void) | undefined {
  const action = actionFor(here.app.settings.doubleTapAction, target.message);
  return action && (() => attempt(here, () => action(here, target)));
}

function actionFor(setting: string, message: Message): typeof copy | undefined {
  // Comes first, so these messages have no action whatever the setting is.
  if (message.deleted || message.system || message.viewOnce) return undefined;
  // A message that can't be forwarded falls through to the test for "copy" and ends as undefined.
  if (setting === "forward" && forwardKindOf(message)) return forward;
  if (setting === "share") return (here, { conversation }) => shareMessage(here, conversation, message);
  if (setting !== "copy") return undefined;
  // Media goes before text: a message that has both is copied as media if it fits the clipboard,
  // and otherwise by its text.
  if (shareMediaOf(message) && fitsClipboard(message)) return (here) => copyMediaToClipboard(here, message);
  return copyKindOf(message) ? copy : undefined;
}

async function forward(here: Place, target: Target): Promise<void> {
  if (canForward(target.message)) await forwardBubble(here, target);
  else showVelmuraSnack(here, "The person who sent this did not allow forwarding.");
}

async function copy(here: Place, { message }: Target): Promise<void> {
  if (!canCopy(message)) return showVelmuraSnack(here, "The person who sent this did not allow copying.");
  await copyText(here, message.text);
}
