/*
 * Checks whether the post may be amplified, asks the user, spends the Amplify and tells the
 * result. Both refusals come before the dialog, so nobody confirms something that can't be done.
 */
import type { EchoPost } from "#records/zidure/public-post.ts";
import type { Words } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** Spends one of the week's three Amplifies on a post, once the user has confirmed it. `count` hears how many it has then. */
export async function amplifyPost(
  here: Place,
  echo: string,
  post: Pick<EchoPost, "id">,
  count: (hype: number) => void,
): Promise<void> {
  const { hype } = here.app.zidure;
  if (hype.isAmplified(echo, post.id)) return showVelmuraSnack(here, "You amplified this post already.");
  const left = hype.hypeLeft;
  if (left <= 0)
    return showVelmuraSnack(here, "You've used this week's three Amplifies. New ones come on Monday.");
  const confirmed = await velmuraConfirm(here, {
    icon: "rocketLaunch",
    title: "Amplify this post?",
    body: [
      "It is pushed to more people. You have {0} of 3 Amplifies left this week; nobody is told it was you.",
      left,
    ],
    confirmLabel: "Amplify",
  });
  if (!confirmed) return;
  const { count: hyped, error } = await hype.amplify(echo, post.id);
  // Done even if the user has left the place meanwhile, as the new count matters elsewhere too.
  // Only the messages below need the place.
  if (!error && hyped !== undefined) {
    count(hyped);
    here.app.changed();
  }
  if (here.gone) return;
  if (error) return showVelmuraSnack(here, error, { kind: "error" });
  // Read again after spending: with one left before, this is 0 and the text speaks of the week's
  // last.
  const now = hype.hypeLeft;
  const told: Words =
    now > 0 ? ["Amplified · {0} left this week", now] : "Amplified · that was this week's last";
  showVelmuraSnack(here, told, { kind: "success" });
}
