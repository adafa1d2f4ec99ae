/*
 * Turns the echo key of a private Varo into a text and passes it to shareOrCopy under a title with
 * the handle. Without a key, an error snack ends it and nothing is shared.
 */
import type { Conversation } from "#records/conversation.ts";
import { EchoKey } from "#records/zidure/echo-key.ts";
import { shareOrCopy } from "#ui/copy-text.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** Hands on what lets others follow a private Varo. */
export async function shareEchoKey(here: Place, conversation: Conversation): Promise<void> {
  const key = here.app.zidure.privateVaros.echoKeyFor(conversation);
  if (!key) return showVelmuraSnack(here, "This Varo has no shareable key.", { kind: "error" });
  const text = EchoKey.shareText(key);
  await shareOrCopy(here, { title: `Follow :::${key.hd} on Velmura`, text }, "Invite key copied");
}
