import { hour } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asText, readTime } from "#core/json.ts";
import { deriveCode } from "#crypto/identity/velmura-code.ts";
import { readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { vlmTotp } from "#crypto/primitives/totp.ts";
import { whenThereIsRoom } from "#features/messaging/receiving/when-there-is-room.ts";
import { perhapsDone } from "#features/security/sign-in/account-control-sentence.ts";
import { insist, mayBeDone } from "#net/api/insist.ts";
import { RelayException } from "#net/api/relay-errors.ts";
import { type Json, newMessage } from "#records/message.ts";
import { plainClock } from "#ui/language/time-labels.ts";
import { webSigninId, webSigninNotice } from "./web-signin-message.ts";

const keyLength = 20;
/** For so long after a sign-in, its card offers "Not me". */
const notMeLasts = 12 * hour;
const unreached = "Velmura could not reach the relay. Nothing was changed; try again when you are online.";
export const pinNeeded = "Website sign-in needs your Velmura PIN. Set one in Settings → Account first.";

/** A browser in which somebody is signed in. */
export interface WebSession {
  readonly id: string;
  readonly createdAt: number | undefined;
  readonly lastUsed: number | undefined;
}

/** The account's short code, and its people's way into the website with it. */
export class Website extends Family {
  /** None until the relay has told it. */
  myVelmuraCode: string | undefined;
  webSignInOn = false;
  /** Without the key, this device can't show the digits that the website asks for. */
  webKeyHere = false;
  /** Not known before they are asked for. */
  webSessions: readonly WebSession[] | undefined;
  /** How often sessions were ended. */
  #endings = 0;
  /** The account whose code has been settled in this run. */
  #settledFor: string | undefined;
  /** Until when each request waits for its digits, by its four characters. */
  readonly #requestEnds = new Map<string, number>();
  /** Until when each complete sign-in can be disowned. */
  readonly #notMeEnds = new Map<string, number>();

  /** Fetches the account's code, and checks it against the account id rather than trusting the relay. */
  async loadVelmuraCode(): Promise<void> {
    const { devices, log, quiet, relay, relayAccountId, secureStore, settings } = this.app;
    if (!relayAccountId || this.#settledFor === relayAccountId) return;
    if (quiet.decoyActive || !settings.connectedMode) return;
    this.#settledFor = relayAccountId;
    try {
      await devices.deviceToken();
      const { code: given, again } = await relay.myVelmuraCode();
      if (this.app.relayAccountId !== relayAccountId) return;
      if (!given) {
        if (again) this.#settledFor = undefined;
        else log("security", "code_refused");
        return;
      }
      const { code, n, web } = given;
      if (deriveCode(relayAccountId, n) !== code) return log("security", "code_mismatch", { n });
      this.myVelmuraCode = code;
      this.webSignInOn = web;
      this.webKeyHere = (await secureStore.webKey.read()) !== undefined;
      this.app.changed();
    } catch (error) {
      this.#settledFor = undefined;
      throw error;
    }
  }

  /** Makes the key that stands in for a password. Gives why it didn't work. */
  async turnOnWebSignIn(pin: string): Promise<string | undefined> {
    const { accountPin, appLock, log, relay } = this.app;
    if (!(await this.#isSignedIn())) return unreached;
    const key = toBase64(randomBytes(keyLength));
    try {
      const verifier = await accountPin.verifierFor(pin);
      if (!verifier) return unreached;
      await insist(async () => relay.putWebKey(key, await relay.webEnrolTicket(verifier)));
    } catch (error) {
      log("security", "web_signin_on_fail", { e: nameOf(error) });
      return this.#refusal(error);
    }
    await this.keepWebKey(key);
    this.app.aside("pin_typed_unsaved", appLock.pinTyped());
    this.#tellOwnDevices();
    log("security", "web_signin_on");
    return undefined;
  }

  /** Ends all sessions there too. Gives why it didn't work. */
  async turnOffWebSignIn(): Promise<string | undefined> {
    const { log, relay } = this.app;
    if (!(await this.#isSignedIn())) return unreached;
    try {
      await insist(() => relay.deleteWebKey());
    } catch (error) {
      log("security", "web_signin_off_fail", { e: nameOf(error) });
      return this.#notTold(error);
    }
    await this.keepWebKey(undefined);
    this.#tellOwnDevices();
    log("security", "web_signin_off");
    return undefined;
  }

  /** The account's devices all have the same one, or none. */
  async keepWebKey(key: string | undefined): Promise<void> {
    // The relay has it already, whatever the disk says.
    await this.app.secureStore.webKey.keep(key);
    this.webSignInOn = key !== undefined;
    this.webKeyHere = key !== undefined;
    this.app.changed();
  }

  /** Another device of the account has made this key, or has switched the sign-in off. */
  async adoptSiblingWebKey(key: string | undefined): Promise<void> {
    if (key !== undefined && readBase64(key)?.length !== keyLength) return;
    await this.keepWebKey(key);
    this.app.log("security", "web_key_sync", { on: key !== undefined });
  }

  async loadWebSessions(): Promise<void> {
    const { log, relay } = this.app;
    if (!this.webSignInOn || !(await this.#isSignedIn())) return;
    const endings = this.#endings;
    try {
      const sessions = await relay.webSessions();
      // The list may be older than that, and show somebody who was just signed out.
      if (endings !== this.#endings) return await this.loadWebSessions();
      this.webSessions = sessions.flatMap(sessionOf);
      this.app.changed();
    } catch (error) {
      log("security", "web_sessions_fail", { e: nameOf(error) });
    }
  }

  /** Ends one, or all of them. Gives why it didn't work. */
  async endWebSessions(id?: string): Promise<string | undefined> {
    const { log, relay } = this.app;
    if (!(await this.#isSignedIn())) return unreached;
    try {
      await insist(() => relay.endWebSessions(id));
    } catch (error) {
      log("security", "web_session_end_fail", { e: nameOf(error) });
      return this.#notTold(error);
    }
    log("security", "web_session_end", { all: id === undefined });
    this.#endings++;
    this.webSessions = id === undefined ? [] : this.webSessions?.filter((session) => session.id !== id);
    this.app.changed();
    return undefined;
  }

  /** Ends all sessions, and has the relay lock the sign-in for a while. Gives why it didn't work. */
  async webSignInNotMe(): Promise<string | undefined> {
    const { log, relay } = this.app;
    if (!(await this.#isSignedIn())) return unreached;
    try {
      await insist(() => relay.webNotMe());
    } catch (error) {
      log("security", "web_not_me_fail", { e: nameOf(error) });
      return this.#notTold(error);
    }
    this.#endCards();
    this.#endings++;
    this.webSessions &&= [];
    log("security", "web_not_me");
    this.app.changed();
    return undefined;
  }

  /** The six digits for that moment; nothing without a key. The website goes by the relay's time, which may be days from that here. */
  async webSignInCode(toldByRelay: number): Promise<string | undefined> {
    const key = readBase64(await this.app.secureStore.webKey.read());
    return key && vlmTotp.now(key, toldByRelay);
  }

  webSigninLive(sid4: string): boolean {
    return (this.#requestEnds.get(sid4) ?? 0) > this.app.connection.toldByRelay;
  }

  webSigninNotMeLive(sid4: string): boolean {
    return (this.#notMeEnds.get(sid4) ?? 0) > this.app.clock.now();
  }

  /** Puts what the relay tells of a sign-in into the official chat, once for each ticket. */
  async onWebSigninEvent(event: Json): Promise<void> {
    const { clock, conversations, log, notices, officialChat, outgoing, program, verifyPrompts } = this.app;
    const purpose = asText(event.purpose) ?? "";
    // These four characters become part of a text in Velmura's own voice, so nothing else may pass for them.
    const sid4 = /^[\w-]{4}$/.exec(asText(event.sid4) ?? "")?.[0] ?? "";
    if (sid4 && purpose === "web") this.#requestEnds.set(sid4, readTime(event.until) ?? 0);
    if (sid4 && purpose === "web_ok") {
      this.#requestEnds.delete(sid4);
      this.#notMeEnds.set(sid4, clock.now() + notMeLasts);
    }
    this.app.changed();
    // Whoever turned it on may have kept the key to themselves, and the switch has to offer turning it off.
    if (!this.webSignInOn) {
      this.#settledFor = undefined;
      this.app.aside("velmura_code_fail", this.loadVelmuraCode());
    }
    if (!verifyPrompts.noteVerifySeen(asText(event.ticket) ?? "", "", event.until)) return;

    await officialChat.seedOfficialChat();
    const chat = conversations.byAccount(program.build.official.accountId);
    if (!chat) return;
    const lockEnd = readTime(event.locked_until);
    const lockedUntil = lockEnd === undefined ? "" : plainClock(lockEnd);
    const text = webSigninNotice(purpose, { host: program.build.hosts.board, sid4, lockedUntil });
    const id = webSigninId(purpose, sid4, outgoing.newLocalId("sys"));
    const message = newMessage(id, false, text, clock.now(), { system: true, status: "read" });
    await conversations.add(chat, message, { unread: ++chat.unread });
    if (purpose === "web") {
      notices.maybeNotifyMessage(
        chat,
        program.lang.tx("A website sign-in is waiting in the :Velmura_Beta chat"),
      );
    }
    log("relay", "web_signin_card", { purpose });
  }

  /** Signs out the website's sessions, which may have been opened with the old PIN or by an intruder. */
  async webAfterSecurityChange(why: "pin_change" | "not_me" | "put_out"): Promise<void> {
    if (!this.webSignInOn) return;
    // A device that was put out still has the key.
    const problem = why === "pin_change" ? await this.endWebSessions() : await this.turnOffWebSignIn();
    this.app.log("security", `web_after_${why}`, { ok: problem === undefined });
  }

  /** Forgets what was about the account, since another one may take its place. */
  override accountForgotten(): void {
    this.myVelmuraCode = undefined;
    this.webSignInOn = false;
    this.webKeyHere = false;
    this.webSessions = undefined;
    this.#settledFor = undefined;
    this.#endCards();
  }

  #endCards(): void {
    this.#requestEnds.clear();
    this.#notMeEnds.clear();
  }

  /** Whether this device is signed in. Asking also brings it its token for the relay. */
  async #isSignedIn(): Promise<boolean> {
    const { devices, relayAccountId, secureStore } = this.app;
    if (!relayAccountId || !(await secureStore.token.read())) return false;
    await devices.deviceToken();
    return true;
  }

  #refusal(error: unknown): string {
    const code = error instanceof RelayException && error.message;
    if (code === "no_pin") return pinNeeded;
    if (code === "web_rate") return "Too many tries. Wait ten minutes, then try again.";
    return this.app.accountPin.accountControlSentence(error) ?? this.#notTold(error);
  }

  /** For when the relay has given no reason. */
  #notTold(error: unknown): string {
    if (!mayBeDone(error)) return unreached;
    // The user is to look again, so the relay has to be asked again.
    this.#settledFor = undefined;
    return perhapsDone;
  }

  /** The lock may have closed while the relay was asked, and the disk may be full. By then, another key may hold. */
  #tellOwnDevices(): void {
    const { relayAccountId = "", secureStore, selfSync, storeBoot } = this.app;
    const tell = async () => {
      const k = (await secureStore.webKey.read()) ?? null;
      await selfSync.selfSyncSent(relayAccountId, { ctl: { op: "webkey", k } });
    };
    const send = () => whenThereIsRoom(this.app, tell);
    this.app.aside("selfsync_fail", storeBoot.whileOpen(send));
  }
}

/** Skips a session without an id, since it couldn't be ended individually. */
function sessionOf(session: Record<string, unknown>): WebSession[] {
  const id = asText(session.id);
  if (!id) return [];
  return [{ id, createdAt: readTime(session.created_at), lastUsed: readTime(session.last_used) }];
}

/**
 * What to log of an error: a relay's refusal by its message, anything else by its name only, as it may hold private
 * data.
 */
function nameOf(error: unknown): string {
  return error instanceof RelayException ? error.message : (error as Error).name;
}
