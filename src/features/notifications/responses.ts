import type { AppState } from "#core/hall.ts";
import { switchToAccount } from "#features/security/sign-in/switch-account.tsx";
import { shortId } from "#platform/log-text.ts";
import type { Fields, NoticeResponse } from "#platform/platform.ts";
import { Place } from "#ui/over/place.ts";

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

/** Does what the user chose on a notice. One of another account leads there first, once they have shown that it is theirs. */
export async function takeResponse(app: AppState, response: NoticeResponse): Promise<void> {
  const { launched, payload, slot } = response;
  if (app.ended.aborted) return;
  if (slot !== app.slot) {
    app.log("notif", "tap_other_account");
    if (await openAccount(app, slot)) await takeResponse(app.program.app, response);
    return;
  }
  const [kind = "", ...rest] = payload.split(":");
  const log: Tap["log"] = (event, fields) => app.log("notif", launched ? `cold_${event}` : event, fields);
  await taps.get(kind)?.(app, { ...response, about: rest.join(":"), log });
}

async function openAccount(app: AppState, slot: string): Promise<boolean> {
  const { appLock, program, start } = app;
  await app.until(() => start.bootstrapped || app.ended.aborted);
  const entry = program.accountSlots.entries.find((one) => one.slot === slot);
  if (!entry || app.ended.aborted) return false;
  // The proof is asked for above the lock of the account that is open: it says nothing of that one.
  const isLocked = appLock.appLockEnabled && appLock.locked;
  return switchToAccount(new Place(app, isLocked ? "lock" : "main"), entry);
}

/** A tap on it opens the chat, at a message when its wire id is given. */
export function messagePayload(chat: string, jumpWire?: string): string {
  return jumpWire ? `msg:${chat}#e:${jumpWire}` : `msg:${chat}`;
}
