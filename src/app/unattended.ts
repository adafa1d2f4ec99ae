import type { Build } from "#build";
import { minute } from "#core/durations.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { effectiveRelayUrl } from "#features/messaging/connection/relay-address.ts";
import { cardPicture } from "#features/notifications/native-cards.ts";
import { Previews } from "#features/notifications/previews.ts";
import { PushService } from "#features/notifications/push-service.ts";
import { ScheduledNotices } from "#features/notifications/scheduled-notices.ts";
import { holdWakeLine } from "#features/notifications/wake-line.ts";
import { AbuseGuard } from "#features/safety/texts/abuse-guard.ts";
import { lostTaskOf } from "#features/security/lost/lost-device.ts";
import { isPinRefused } from "#features/security/pin/account/pin-refused.ts";
import { Reachability } from "#net/health/reachability.ts";
import { VelmuraHttp } from "#net/http-client.ts";
import { logError } from "#platform/log-error.ts";
import type { Platform, Task } from "#platform/platform.ts";
import { AccountSlots } from "#storage/account-slots.ts";
import { SecureStore } from "#storage/secure-store.ts";
import { VelmuraStorage } from "#storage/velmura-storage.ts";
import { Lang } from "#ui/language/lang.ts";
import { LangStore } from "#ui/language/lang-store.ts";

/** Each check opens the whole account, and a relay could ask for them all the time. */
const checkPause = 5 * minute;

/**
 * Tells the user of what waits at the relay while no page holds the account. `callBack` wakes a window that rests, and says whether there was
 * one.
 */
export async function listenForWakes(
  platform: Platform,
  build: Build,
  stop: AbortSignal,
  callBack?: () => boolean,
): Promise<void> {
  const account = await signedInAccount(platform, build);
  if (!account) return;
  const { http, secureStore } = account;
  http.applyFrontends(await secureStore.frontends.read());
  const relayUrl = await effectiveRelayUrl(await secureStore.relayUrl.read(), { build, platform });
  /** When the last check that was planned is due. */
  let plannedAt = Number.NEGATIVE_INFINITY;
  const checkLost = () => {
    // A window that rests does so for a backup, which may take hours. The task would wait for that, so the window is woken and looks itself.
    if (callBack?.()) return;
    const { clock } = platform;
    // Whoever has stolen this computer may set its clock back.
    const now = clock.steady();
    const isPlanned = plannedAt > now;
    if (isPlanned) return;
    plannedAt = Math.max(now, plannedAt + checkPause);
    const wait = plannedAt - now;
    const task = lostTaskOf(account.slot, clock.now() + wait);
    platform.tasks.schedule(task).catch((error) => logError(platform.log, "lost_task_fail", error));
  };
  const guard = new AbuseGuard();
  const previews = new Previews({ ...account, relayUrl, mayHurt: (text) => guard.flags(text) });
  await holdWakeLine({ ...account, relayUrl, checkLost, previews }, stop);
}

/**
 * Shows the reminders that are due while no page is there. They say nothing of what they are about if the account has a lock, if another one is
 * open, or if its new PIN wasn't typed here yet.
 */
export async function showDueNotices(platform: Platform, build: Build, task: Task): Promise<void> {
  const account = await signedInAccount(platform, build, task.slot);
  if (!account) return;
  const { isOpen, secureStore } = account;
  const locked = !isOpen || (await secureStore.appLock.read()) || (await isPinRefused(secureStore));
  await new ScheduledNotices(account).showDue(() => locked, task);
}

/**
 * What it takes to notify the user in their language, of the account to which this computer is set or of another one. Neither its
 * keys nor its history are opened.
 */
async function signedInAccount(platform: Platform, build: Build, wanted?: string) {
  const slots = new AccountSlots(platform, build.flavour);
  await Promise.all([slots.load(), loadSodium()]);
  const slot = wanted ?? slots.activeSlot;
  if (!slots.signedIn || slots.leaving.has(slot)) return undefined;
  const lang = new Lang();
  const http = VelmuraHttp.of(platform, build, new Reachability(platform));
  await new LangStore({ build, http, lang, platform }).restore();
  const secureStore = new SecureStore(platform, build.flavour, slot);
  const storage = new VelmuraStorage(platform, slot);
  const push = new PushService(platform, lang, (payload) => cardPicture(secureStore, storage, payload));
  push.soundLike((await secureStore.notifySound.read()) ?? "velmura");
  return { http, isOpen: slot === slots.activeSlot, lang, platform, push, secureStore, slot };
}
