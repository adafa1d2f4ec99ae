import { Family } from "#core/family.ts";
import { asText, readInteger } from "#core/json.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { Timer } from "#platform/clock.ts";
import { errorText, shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { holdWakeLine } from "./wake-line.ts";

/** For so long after a tap on a wake, a message that arrives is taken for the one that caused it. */
const landingLasts = 12_000;
/** What waited at the relay comes in one burst. Only its end shows whether it was all for one chat. */
const burstLasts = 400;
/** Nobody who logs out waits longer for the relay. */
const leavingPatience = 2000;

interface Landing {
  /** Not before the lock is open, since typing a PIN takes its time. */
  since?: number;
  /** The user has turned to nothing else since then. */
  isAwaited?: () => boolean;
  chat?: { id: string; opening: Timer };
}

/** Lets the relay wake this device, listens for that behind the lock, and leads from a wake into the chat. */
export class Wake extends Family {
  /** The relay has said that it can wake this device. */
  relayWakeOk = false;
  #line: AbortController | undefined;
  #landing: Landing | undefined;

  override load(): void {
    this.app.listen(() => this.#followLock());
    this.app.aside("wake_trail_fail", this.readWakeTrail());
  }

  override joined(): void {
    // The messages themselves arrive now. A wake that stayed on the screen would keep the next one silent.
    void this.app.program.push.cancelWakes();
    this.app.aside("push_register_fail", this.registerWithRelay());
  }

  /** Forgets the token: one that two accounts have would tell the relay that they belong together. */
  override async accountForgotten(): Promise<void> {
    this.relayWakeOk = false;
    await this.app.secureStore.pushToken.remove();
  }

  async registerWithRelay(): Promise<void> {
    const { devices, ended, log, program, relay, secureStore } = this.app;
    try {
      // The relay keeps a token only for a device that it knows.
      await devices.ensureDeviceRecord();
      const { deviceId } = devices;
      const token = (await secureStore.pushToken.read()) ?? b64u(randomBytes(32));
      const reply = await relay.registerPushToken(program.build.platform, token, { deviceId });
      // Not before: behind a lock that comes first, the relay would refuse it, as if this device had been signed out.
      await secureStore.pushToken.save(token);
      this.relayWakeOk = reply?.fcm === "ok";
      log("push", "fcm_registered", { dev: shortId(deviceId ?? ""), relay_fcm: asText(reply?.fcm) ?? "?" });
    } catch (error) {
      this.relayWakeOk = false;
      if (!ended.aborted) log("push", "fcm_register_fail", { why: errorText(error) });
    }
  }

  /** For an account that is left. Its other devices are still woken. */
  async unregister(): Promise<void> {
    const { clock, devices, program, relay, secureStore } = this.app;
    const { deviceId } = devices;
    this.relayWakeOk = false;
    if (!deviceId || !(await secureStore.pushToken.read())) return;
    await secureStore.pushToken.keep(undefined);
    // A token that stays at the relay wakes nobody: no line is held for an account that isn't open.
    await clock
      .within(leavingPatience, () => relay.deletePushToken(program.build.platform, deviceId))
      .catch(() => {});
  }

  /** The user has tapped a wake, and wants to see the message behind it. */
  async armWakeLanding(): Promise<void> {
    const { clock, home, navigation, start } = this.app;
    const landing: Landing = {};
    this.#disarm();
    this.#landing = landing;
    navigation.openChats();
    await this.app.until(() => !start.isClosed);
    landing.since = clock.now();
    landing.isAwaited = home.watchUser();
  }

  /** Called when something has arrived in a chat, which opens if the user has just tapped a wake and no other chat gets something. */
  noteWakeLanding({ contact: { id } }: Conversation): void {
    const { clock, log, navigation } = this.app;
    const landing = this.#landing;
    if (landing?.since === undefined || landing.chat?.id === id) return;
    if (landing.chat) log("notif", "wake_land_ambiguous");
    if (landing.chat || clock.now() - landing.since > landingLasts) {
      this.#disarm();
      return;
    }
    const opening = clock.after(burstLasts, () => {
      this.#disarm();
      if (!landing.isAwaited?.()) return log("notif", "wake_land_late", { to: shortId(id) });
      log("notif", "wake_landed", { to: shortId(id) });
      navigation.openChatAt(id);
    });
    landing.chat = { id, opening };
  }

  override storeClosed(): void {
    this.#disarm();
  }

  /** Logs the wakes that came since the last time. */
  async readWakeTrail(): Promise<void> {
    const { clock, log, secureStore } = this.app;
    const trail = await secureStore.wakeTrail.read();
    if (trail.length === 0) return;
    const seen = trail.map((entry) => {
      const [time, label] = entry.split("|");
      const at = readInteger(time);
      return at === undefined || !label ? entry : `${label}@${Math.round((clock.now() - at) / 1000)}s`;
    });
    log("push", "wake_trail", { n: trail.length, seen: seen.join(" ") });
    await secureStore.wakeTrail.remove();
  }

  #disarm(): void {
    this.#landing?.chat?.opening.stop();
    this.#landing = undefined;
  }

  /** The line stands for as long as the lock is closed, or a changed PIN isn't typed. Otherwise the messages themselves arrive. */
  #followLock(): void {
    const { accountPin, appLock, connection, ended, program, secureStore, slot } = this.app;
    const isShut = appLock.locked || accountPin.isRefused;
    const wanted = isShut && !ended.aborted && !this.app.quiet.switching;
    if (wanted === (this.#line !== undefined)) return;
    this.#line?.abort();
    this.#line = wanted ? new AbortController() : undefined;
    if (!this.#line) return;
    const { http, platform, push } = program;
    const sleeper = { http, platform, push, secureStore, slot, relayUrl: connection.relayUrl };
    const { calls, lost } = this.app;
    const here = {
      isHushed: () => this.#isHushed(),
      ringer: calls.ring,
      checkLost: () => void lost.checkLostQuietly("push"),
    };
    this.app.aside("wake_line_fail", holdWakeLine({ ...sleeper, ...here }, this.#line.signal));
  }

  #isHushed(): boolean {
    const { connection, program, settings } = this.app;
    if (connection.eraseAt !== undefined) return true;
    // A user who has just tapped a wake is unlocking in order to read it.
    return program.platform.front.inFront && (settings.notifyPolicy === "bg" || this.#landing !== undefined);
  }
}
