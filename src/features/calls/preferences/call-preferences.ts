import { Family } from "#core/family.ts";
import { StoredChoice } from "#core/settings/stored-choice.ts";
import { SoundChoice } from "#features/notifications/sound-choice.ts";
import { shortId } from "#platform/log-text.ts";

export type CallTool = "notes" | "transcribe" | "summarize";

const usualRingtone = "velmura";

/** What a call sounds like before it is answered, and which tools it has. The plain switches are in `app.settings`. */
export class CallPreferences extends Family {
  readonly #ringtone = new StoredChoice(this.app, usualRingtone, (sound) =>
    this.app.secureStore.ringtone.save(sound),
  );
  readonly #callerTune = new StoredChoice<string | undefined>(this.app, undefined, (tune) => {
    const { callerTune } = this.app.secureStore;
    return tune ? callerTune.save(tune) : callerTune.remove();
  });

  override async load(): Promise<void> {
    const { secureStore } = this.app;
    const ringtone = (await secureStore.ringtone.read()) ?? "";
    const tune = (await secureStore.callerTune.read()) ?? "";
    this.#ringtone.loaded(SoundChoice.isValid(ringtone) ? ringtone : usualRingtone);
    this.#callerTune.loaded(SoundChoice.isPack(tune) ? tune : undefined);
  }

  get ringtone(): string {
    return this.#ringtone.shown;
  }

  async setRingtone(sound: string): Promise<void> {
    if (SoundChoice.isValid(sound)) await this.#ringtone.choose(sound);
  }

  /** A contact's own tune would give away who calls, so it plays only where their name may be shown. */
  ringtoneFor(peer: string, show: boolean): string {
    const { contacts, settings } = this.app;
    const own = show && !settings.callHidePeerIdentity ? contacts.contactRingtones.get(peer) : undefined;
    return own && SoundChoice.isValid(own) ? own : this.ringtone;
  }

  /** What callers hear while this account rings; none for the standard ringback. */
  get myCallerTune(): string | undefined {
    return this.#callerTune.shown;
  }

  /** Only the id travels, in the profile, so it must be a tune that everybody has. "default" means none. */
  async setMyCallerTune(choice: string): Promise<void> {
    const tune = choice === "default" ? undefined : choice;
    if ((tune !== undefined && !SoundChoice.isPack(tune)) || tune === this.myCallerTune) return;
    await this.app.book.decided("tune", "", tune ?? null, () => this.#callerTune.choose(tune));
    this.app.log("profile", "caller_tune", { tune: tune ?? "ringback" });
    this.app.profile.profileChanged();
  }

  /** Takes over what the user has chosen on another device. That device tells people. */
  followCallerTune(tune: string | undefined): Promise<void> {
    return this.app.profile.follow(() => this.#callerTune.choose(tune));
  }

  /** From a peer's profile. Whatever isn't a known tune takes theirs away. */
  learnCallerTune(peer: string, said: string | undefined): void {
    if (said === undefined) return;
    const { peerCallerTunes } = this.app.rows;
    const tune = SoundChoice.isPack(said.trim()) ? said.trim() : undefined;
    if (tune === peerCallerTunes.get(peer)) return;
    if (tune) peerCallerTunes.set(peer, tune);
    else peerCallerTunes.delete(peer);
    this.app.log("profile", "peer_caller_tune", { from: shortId(peer) });
  }

  /** What the user hears while this peer rings; none for the standard ringback. */
  ringbackFor(peer: string): string | undefined {
    const tune = this.app.rows.peerCallerTunes.get(peer);
    return tune && SoundChoice.isPack(tune) ? tune : undefined;
  }

  /** This version neither transcribes nor summarises, whatever is stored. */
  callToolOn(tool: CallTool): boolean {
    return tool === "notes" && !this.app.settings.callToolsOff.has(tool);
  }

  setCallTool(tool: CallTool, on: boolean): Promise<void> {
    const off = new Set(this.app.settings.callToolsOff);
    if (on) off.delete(tool);
    else off.add(tool);
    return this.app.settings.set("callToolsOff", off);
  }
}
