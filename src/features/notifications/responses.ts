import type { AppState } from "#core/hall.ts";
import { shortId } from "#platform/log-text.ts";
import type { Fields, NoticeResponse } from "#platform/platform.ts";

interface Tap extends NoticeResponse {
  /** What the payload has after its first colon. */
  readonly about: string;
  log(event: string, fields?: Fields): void;
}

/** What a tap on a notice does, by the first word of its payload. A feature adds its row. */
const taps = new Map<string, (app: AppState, tap: Tap) => unknown>([
  [
    "msg",
    ({ notices }, { action = "open", about, input }) => {
      const [chat = "", ...wire] = about.split("#e:");
      return notices.handleMessageAction(action, chat, { input, jumpWire: wire.join("#e:") || undefined });
    },
  ],
  [
    "wake",
    ({ navigation, notices }, { about, log }) => {
      log("wake_tap", { k: about || "unknown" });
      return about === "call" ? navigation.openCalls() : notices.wake.armWakeLanding();
    },
  ],
  [
    "ring",
    ({ calls }, { about, action = "open", at }) => {
      const [cid = "", kind] = about.split(":");
      return calls.answering.ringActionFor(cid, action, { at, saidVideo: kind === "video" });
    },
  ],
  [
    "security",
    ({ accountPin }, { log }) => {
      log("security_tap");
      return accountPin.refreshAccountControl("tap");
    },
  ],
  [
    "missed",
    ({ navigation }, { about, log }) => {
      log("missed_tap", about ? { to: shortId(about) } : {});
      navigation.openCalls({ peer: about || undefined });
    },
  ],
  [
    "echo",
    ({ navigation }, { about, log }) => {
      log("echo_tap");
      navigation.openEcho(about);
    },
  ],
  [
    "ping",
    ({ pings }, { about, log }) => {
      log("ping_tap");
      pings.openPing(about);
    },
  ],
  [
    "scall",
    ({ navigation }, { log }) => {
      log("vidovar_tap");
      navigation.openVidovArs();
    },
  ],
]);

/** Does what the user chose on a notice, unless that was one of another account than the open one. */
export async function takeResponse(app: AppState, response: NoticeResponse): Promise<void> {
  const { launched, payload, slot } = response;
  if (slot !== app.slot || app.ended.aborted) return app.log("notif", "tap_other_account");
  const [kind = "", ...rest] = payload.split(":");
  const log: Tap["log"] = (event, fields) => app.log("notif", launched ? `cold_${event}` : event, fields);
  await taps.get(kind)?.(app, { ...response, about: rest.join(":"), log });
}

/** A tap on it opens the chat, at a message when its wire id is given. */
export function messagePayload(chat: string, jumpWire?: string): string {
  return jumpWire ? `msg:${chat}#e:${jumpWire}` : `msg:${chat}`;
}
