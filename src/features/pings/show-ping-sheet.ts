import type { Ping } from "#records/cards/ping.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { pingWhen } from "./time-texts.ts";

const PingEditor = lazyView(() => import("./ping-editor.tsx"), "PingEditor");

interface OnMessage {
  conversation: Conversation;
  message: Message;
}

export interface PingEditorProps {
  /** Of whatever opened the editor. */
  here: Place;
  subject: OnMessage | { existing: Ping };
}

/** Gives the ping as it was saved. */
export function showPingSheet(here: Place, subject: PingEditorProps["subject"]): Promise<Ping | undefined> {
  const title = "existing" in subject ? "Edit Ping" : "Ping";
  return showVelmuraSheet<PingEditorProps, Ping>(here, PingEditor, { here, subject }, { title });
}

/** For the menu of a message. A reminder is a notification, so the browser is asked for those if it hasn't been. */
export async function pingMessage(here: Place, { conversation, message }: OnMessage): Promise<void> {
  const { clock, notices, program, quiet } = here.app;
  const ping = await showPingSheet(here, { conversation, message });
  if (!ping || here.gone) return;
  const when = pingWhen(ping.at, clock.now(), program.lang);
  showVelmuraSnack(here, ["Ping set · {0}", when], { kind: "success" });
  // The quiet session has no notifications, and must not draw attention to that.
  if (quiet.decoyActive || program.platform.notices.allowed) return;
  await notices.health.requestPermission();
  if (program.platform.notices.allowed || here.gone) return;
  showVelmuraSnack(
    here,
    [
      "Ping set · {0}. Notifications are off, so it reminds you only while Velmura is open. Allow them in the browser’s site settings.",
      when,
    ],
    { kind: "info" },
  );
}
