import type { Place } from "../place.ts";
import { velmuraDialog } from "./dialogs.tsx";

export type Destination = "send" | "edit" | "caption" | "echo_post" | "echo_reply";

/** Asks before a text goes out that is judged hurtful. True when it is to go as it is. */
export async function thinkTwice(here: Place, text: string, where: Destination = "send"): Promise<boolean> {
  if (!here.app.safety.texts.asksFirst(text)) return true;
  const sends = await ask(here, "This message may come across as hurtful.", "Edit");
  here.app.program.platform.log("safety", "send_nudge", { act: sends ? "sent" : "edit", at: where });
  return sends;
}

/** Asked before a picture or a video goes out that was judged explicit. True when it is to go. */
export function thinkTwiceMedia(here: Place): Promise<boolean> {
  return ask(here, "This photo or video may be explicit.", "Don't send");
}

async function ask(here: Place, judgement: string, stop: string): Promise<boolean> {
  const { word } = here.app.program.platform.device;
  const sends = await velmuraDialog(here, {
    icon: "shield",
    title: "Send this?",
    body: `${judgement} Checked on this device only — nothing left your ${word}.`,
    actions: [
      { label: "Send anyway", answer: true },
      { label: stop, answer: false, kind: "primary" },
    ],
  });
  return sends === true;
}
