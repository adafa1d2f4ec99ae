import type { Conversation } from "#records/conversation.ts";
import { EchoKey } from "#records/zidure/echo-key.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";

/** Hands on what lets others follow a private Varo. */
export async function shareEchoKey(here: Place, conversation: Conversation): Promise<void> {
  const { program, zidure } = here.app;
  const { can, desk } = program.platform;
  const key = zidure.privateVaros.echoKeyFor(conversation);
  if (!key) return showVelmuraSnack(here, "This Varo has no shareable key.", { kind: "error" });
  const text = EchoKey.shareText(key);
  try {
    if (!can.share) throw new Error("this computer can't share");
    await desk.share({ title: `Follow :::${key.hd} on Velmura`, text });
  } catch {
    await desk.copy(text);
    showVelmuraSnack(here, "Invite key copied", { kind: "success" });
  }
}
