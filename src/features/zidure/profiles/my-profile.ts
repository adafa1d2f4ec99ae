import { day, minute } from "#core/durations.ts";
import { asInteger, asObject } from "#core/json.ts";
import { sameData } from "#core/same-data.ts";
import { voiceId } from "#crypto/identity/identity-codes.ts";
import { b64u, fromBase64 } from "#crypto/primitives/encoding.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { voiceKeyPair } from "#crypto/zidure/zidure-keys.ts";
import type { Timer } from "#platform/clock.ts";
import { errorText } from "#platform/log-text.ts";
import type { Former } from "#records/former-keys.ts";
import { normalizeHandle } from "#records/group.ts";
import { EchoFormLimits } from "#records/zidure/form-limits.ts";
import { type Meant, PublicEcho } from "#records/zidure/public-echo.ts";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { isReservedName, reservedMessage } from "#records/zidure/reserved-names.ts";
import { EchoApiError } from "../service/echo-api-error.ts";
import * as texts from "../service/refusal-texts.ts";
import { refusalText } from "../service/refusal-texts.ts";
import { Keeper } from "../state/kept-document.ts";
import { optional, textSet, time } from "../state/kept-forms.ts";

const longestTitle = 48;
const longestBlurb = 140;
/** How long a handle may take to arrive under the new words. After that, it counts as lost. */
const longestMove = 14 * day;
/** After so long, it is tried again to take back what was said under a deleted name. */
const retryPause = 5 * minute;

const badHandle = "An @handle is 3–24 lowercase letters, digits or _.";
const badTitle = "Give your profile a display name.";
const notAccepted = "The relay did not accept this profile — try again.";
const badFace = "That avatar is not in the pack.";

interface Move {
  readonly voice: PublicEcho;
  readonly at: number;
}

/** The handle under keys that the account has left. */
interface Left {
  readonly former: Former;
  readonly voice: PublicEcho;
}

export interface ProfileLook {
  readonly title?: string | undefined;
  readonly blurb?: string | undefined;
  /** A face from the pack. */
  readonly pav?: string | undefined;
}

export interface ProfilePage {
  readonly cards: WaveCard[];
  readonly next: string | undefined;
  readonly voice: PublicEcho | undefined;
  readonly error: string | undefined;
}

/** The user's @handle: the one name under which they can be found in public. */
export class MyProfile extends Keeper {
  /** The handle has been looked up since the account came to life. */
  myVoiceLoaded = false;
  /**
   * How often the user has made, changed or deleted it here, or the lock has come. The service's answer to an earlier question
   * may know nothing of the last time, and changes nothing.
   */
  changes = 0;
  /** What the service said of the forms of posts. */
  #echoForms: Readonly<Record<string, unknown>> | undefined;
  #loading: Promise<PublicEcho | undefined> | undefined;
  #deleting: Promise<string | undefined> | undefined;
  #nextTakingBack: Timer | undefined;
  /** The former signing key from which the handle was sent on its way since the start. */
  #broughtFrom: string | undefined;
  readonly #voice = this.document.keep("voice", optional(voiceOf, PublicEcho.toJson));
  readonly #move = this.document.keep("voice_move", optional<Move>(moveOf, writeMove));
  readonly #confirmedIn = this.document.keep("voice_in", textSet);
  /** When the service was asked to delete it, while it is still to be heard whether it has done so. */
  readonly #leaving = this.document.keep("voice_leaving", time);
  /** Until when the user has spoken under a name that they have deleted on another device, and this one has yet to take that back. */
  readonly #unsaid = this.document.keep("voice_unsaid", time);

  override joined(): void {
    this.app.aside("voice_words_left", this.#takeBack());
  }

  override storeClosed(): void {
    this.myVoiceLoaded = false;
    this.changes++;
  }

  /** Nothing before the user has taken a handle. What belongs to earlier words isn't theirs any more. */
  get myVoice(): PublicEcho | undefined {
    const { value } = this.#voice;
    return value && this.app.zidure.keys.isMyVoiceKey(value.conductor) ? value : undefined;
  }

  /** The id that the handle has, or would have. */
  get myVoiceId(): string | undefined {
    return this.myVoice?.id ?? this.app.zidure.keys.voice?.id;
  }

  /** The handle of the former words, while it is on its way to the new ones. */
  get voiceMove(): PublicEcho | undefined {
    return this.#move.value?.voice;
  }

  /** The user's handle, also while it is on its way and nothing can be done with it. */
  get ownVoice(): PublicEcho | undefined {
    return this.myVoice ?? this.voiceMove;
  }

  isOwnVoice(echo: Pick<PublicEcho, "id" | "kind">): boolean {
    return this.isMyVoice(echo) || (echo.kind === "voice" && echo.id === this.ownVoice?.id);
  }

  /** Posts under this key are those of the handle that is on its way. */
  isMovingKey(key: string): boolean {
    return key !== "" && key === this.voiceMove?.conductor;
  }

  /** The handle as it was last seen, also under keys that the account has left. */
  get lastVoice(): PublicEcho | undefined {
    return this.#voice.value ?? this.voiceMove;
  }

  /** The account has moved to new words, and its handle follows. */
  async beginVoiceMove(): Promise<void> {
    const voice = this.lastVoice;
    if (voice) this.#move.value = { voice, at: this.app.clock.now() };
    this.myVoiceLoaded = false;
    await this.document.saved();
  }

  isMyVoice({ id, kind }: Pick<PublicEcho, "id" | "kind">): boolean {
    return kind === "voice" && id === this.myVoiceId;
  }

  /** How much a form of post may hold. */
  echoFormLimits(form: string): EchoFormLimits {
    return EchoFormLimits.of(this.#echoForms ?? this.myVoice?.forms, form);
  }

  /** The user has agreed before to post there under their handle. */
  voiceConfirmedIn(echo: string): boolean {
    return this.#confirmedIn.value.has(echo);
  }

  async markVoiceConfirmedIn(echo: string): Promise<void> {
    if (this.voiceConfirmedIn(echo)) return;
    this.#confirmedIn.value.add(echo);
    await this.document.saved();
  }

  /** Gives what went wrong, if anything did. */
  async createVoice(handle: string, title: string, blurb: string, pav: string): Promise<string | undefined> {
    const { keys, access } = this.app.zidure;
    const name = normalizeHandle(handle);
    const look = { title: voiceText(title, longestTitle), blurb: voiceText(blurb, longestBlurb), pav };
    if (access.publicGate) return access.publicGate;
    if (!look.title) return badTitle;
    if (!name) return badHandle;
    if (isReservedName(name)) return reservedMessage("Profile name");
    if (isReservedName(look.title)) return reservedMessage("display name");
    const { voice, voiceBox } = keys;
    if (!voice || !voiceBox) return texts.notOnline;
    // With the new keys the account may well have a profile.
    if (this.app.newWords.keysOutdated) return texts.needsNewWords;
    if (this.voiceMove) return texts.isMoving;

    const boxed = { ...look, box: voiceBox };
    const sign = (text: string) => EchoPublicCrypto.sign(voice.pair, text);
    const body = {
      kind: "voice",
      id: voice.id,
      handle: name,
      title: look.title,
      blurb: look.blurb,
      conductor_pub: voice.pub,
      sig: sign(EchoPublicCrypto.voiceCreateMessage(voice.id, name, boxed)),
      box: voiceBox,
      box_sig: sign(EchoPublicCrypto.voiceBoxMessage(voice.id, voiceBox)),
      pav,
    };
    try {
      const made = await access.echoProved(
        (proof) => access.voiceApi.create({ ...body, ...(proof && { pow: proof }) }),
        access.voiceApi,
      );
      if (made.kind !== "voice")
        return "This relay does not carry profiles yet — try again after it is updated.";
      if (made.id !== voice.id || !keys.isMyVoiceKey(made.conductor)) return notAccepted;
      this.myVoiceLoaded = true;
      this.changes++;
      this.#keep(made);
      this.app.zidure.follows.ownProfileMade(made);
      this.#made(made);
      return undefined;
    } catch (error) {
      const isLost = !isRefusal(error);
      if (isLost || error.code === "taken") {
        const mine = await this.loadMyVoice({ force: true });
        // Only its answer was lost.
        if (isLost && mine?.handle === name) {
          this.#made(mine);
          return undefined;
        }
        if (mine) return `You already have a profile: ${PublicEcho.display(mine)}.`;
      }
      const refusals = {
        moving: texts.isMoving,
        taken: "That name is already taken by a profile or a community — pick another.",
        bad_id: notAccepted,
        bad_handle: badHandle,
        bad_title: badTitle,
        bad_pav: badFace,
        pow: texts.unproved,
        reserved: reservedMessage("Profile name"),
        echoes_closed: texts.switchedOff,
      };
      return refusalText(this.app, error, refusals, (code) => `Could not create your profile (${code}).`);
    }
  }

  #made(voice: PublicEcho): void {
    this.app.zidure.v4.forgetFollowsAs(voice.id);
    this.app.zidure.directory.add(voice);
    this.app.log("echo", "voice_created");
  }

  /** Changes what is given, such as whether strangers may ask to talk. Gives what went wrong, if anything did. */
  async updateVoice(dm: boolean | undefined, change: ProfileLook = {}): Promise<string | undefined> {
    const { access, keys } = this.app.zidure;
    if (access.publicGate) return access.publicGate;
    if (!keys.voice) return texts.noVoice;
    try {
      // The service takes it as a whole, and another device may have changed the rest.
      await this.#lookUp();
      return await this.#update({ dm, ...change });
    } catch (error) {
      const refusals = {
        ...texts.profileRefusals,
        stale: texts.wrongDay,
        bad_title: badTitle,
        bad_pav: badFace,
        reserved: reservedMessage("display name"),
        echoes_closed: texts.switchedOff,
      };
      return refusalText(this.app, error, refusals, (code) => `Could not save your profile (${code}).`);
    }
  }

  async #update(change: ProfileLook & { readonly dm: boolean | undefined }): Promise<string | undefined> {
    const { access, keys } = this.app.zidure;
    const { myVoice } = this;
    const { voice, voiceBox } = keys;
    if (!myVoice || !voice || !voiceBox) return texts.noVoice;
    const title = voiceText(change.title ?? myVoice.title, longestTitle);
    if (!title) return badTitle;
    if (isReservedName(title)) return reservedMessage("display name");

    const dm = change.dm ?? myVoice.dm;
    const blurb = voiceText(change.blurb ?? myVoice.blurb, longestBlurb);
    const look = { title, blurb, box: voiceBox, pav: change.pav ?? myVoice.pav ?? "" };
    const day = EchoPublicCrypto.utcDay(this.app.connection.toldByRelay);
    const sign = (text: string) => EchoPublicCrypto.sign(voice.pair, text);
    const body = {
      title,
      blurb,
      box: voiceBox,
      box_sig: sign(EchoPublicCrypto.voiceBoxMessage(myVoice.id, voiceBox)),
      pav: look.pav,
      dm,
      day,
      sig: sign(EchoPublicCrypto.voiceProfileMessage(myVoice.id, { ...look, dm }, day)),
    };
    const updated = await access.voiceApi.voiceProfile(myVoice.id, body).catch(async (error) => {
      // Only its answer may have been lost.
      const found = isRefusal(error) ? undefined : await access.voiceApi.show(myVoice.id);
      const isTaken = found?.dm === dm && found.title === title && found.blurb === blurb;
      if (!isTaken || (found.pav ?? "") !== look.pav) throw error;
      return found;
    });
    if (!this.isMyVoice(updated) || !keys.isMyVoiceKey(updated.conductor))
      return "Could not save your profile — try again.";
    this.changes++;
    this.#keep(updated);
    this.app.log("echo", "voice_updated");
    return undefined;
  }

  /** Takes over the service's record of an echo, which may be the user's handle. `asked` is what `changes` was before the request. */
  recordCame(echo: PublicEcho, asked: number): void {
    const { follows, keys } = this.app.zidure;
    if (!this.isMyVoice(echo) || !keys.isMyVoiceKey(echo.conductor)) follows.recordChanged(echo);
    else if (asked === this.changes && !sameData(this.#voice.value, echo)) this.#keep(echo);
  }

  #keep(voice: PublicEcho): void {
    const before = this.#voice.value;
    // Another device has deleted it and made a new one. With the same keys, that has the same id, but it follows nobody yet.
    if (before?.id === voice.id && before.created !== voice.created)
      this.app.zidure.v4.forgetFollowsAs(voice.id);
    this.#voice.value = voice;
    this.#echoForms = voice.forms ?? this.#echoForms;
    this.app.zidure.follows.recordChanged(voice);
    this.document.save();
    this.app.changed();
  }

  /** Looks the handle up, once unless it is forced. Gives what is known when that fails. */
  async loadMyVoice({ force = false } = {}): Promise<PublicEcho | undefined> {
    const { access, keys } = this.app.zidure;
    if (access.publicGate || !keys.voice || (this.myVoiceLoaded && !force)) return this.myVoice;
    try {
      return await this.#lookUp();
    } catch (error) {
      if (!this.app.ended.aborted) this.app.log("echo", "voice_lookup_fail", { err: errorText(error) });
      return this.myVoice;
    }
  }

  #lookUp(): Promise<PublicEcho | undefined> {
    this.#loading ??= this.#look().finally(() => {
      this.#loading = undefined;
    });
    return this.#loading;
  }

  async #look(): Promise<PublicEcho | undefined> {
    const { voice } = this.app.zidure.keys;
    const asked = this.changes;
    const found = voice && (await this.#find(voice));
    const left = found ? undefined : await this.#findLeft();
    if (asked !== this.changes) return this.myVoice;
    if (!found) {
      if (left) this.#noteLeft(left);
      // The answer was lost, or the window was closed before it came.
      else if (this.#leaving.value > 0) this.#deleted(this.#leaving.value, { had: true });
      else this.#forget();
      return undefined;
    }
    this.#leaving.value = 0;
    const hasMoved = found.line.length > 0;
    if (this.#move.value || found.id !== this.myVoiceId)
      this.app.log("echo", "voice_is_mine", { moved: hasMoved });
    this.#move.value = undefined;
    this.myVoiceLoaded = true;
    this.#keep(found);
    this.app.zidure.follows.ownProfileMade(found);
    return found;
  }

  /** Looks a profile up under the id that its key would have, else by the key itself: one that came from former words has another id. */
  async #find({ id, pub }: { id: string; pub: string }): Promise<PublicEcho | undefined> {
    const { voiceApi } = this.app.zidure.access;
    const isMine = (echo: PublicEcho | undefined) =>
      echo?.kind === "voice" && echo.conductor === pub && EchoPublicCrypto.voiceKeyOf(echo) === pub;
    const first = await voiceApi.show(id);
    if (isMine(first)) return first;
    const other = await voiceApi.voiceOfKey(pub).catch((error) => {
      if (error instanceof EchoApiError && error.status === 400) return undefined;
      throw error;
    });
    return isMine(other) ? other : undefined;
  }

  /** The handle may have yet to come to the new words, which this device needn't know. */
  async #findLeft(): Promise<Left | undefined> {
    for (const former of this.app.formerKeys.all.toReversed()) {
      const voice = await this.#find(voiceOfFormer(former));
      if (voice) return { former, voice };
    }
    return undefined;
  }

  #noteLeft({ former, voice }: Left): void {
    const { clock, log, zidure } = this.app;
    if (!this.#move.value) log("echo", "voice_left_found");
    this.myVoiceLoaded = true;
    this.#voice.value = undefined;
    this.#move.value = { voice, at: this.#move.value?.at ?? clock.now() };
    this.document.save();
    this.app.changed();
    // An earlier try may have met a full disk, or was cut off. The service takes it once.
    if (this.#broughtFrom === former.signing) return;
    const { changes } = this;
    const brought = zidure.successions.bringVoiceAlong(former).then(() => {
      if (changes === this.changes) this.#broughtFrom = former.signing;
    });
    this.app.aside("voice_move_queue_fail", brought);
  }

  #forget(): void {
    const move = this.#move.value;
    // The service has just been asked for it under each of the former keys. It may have been deleted on another device.
    const isGone = this.app.formerKeys.all.some(
      (former) => voiceOfFormer(former).pub === move?.voice.conductor,
    );
    const isLost = move !== undefined && (isGone || this.app.clock.now() - move.at > longestMove);
    const had = this.#voice.value;
    this.myVoiceLoaded = true;
    this.#voice.value = undefined;
    if (isLost) this.#move.value = undefined;
    if (!had && !isLost) return;
    // The service has dropped its follows with it, and a new one has to tell them again.
    if (had) this.app.zidure.v4.forgetFollowsAs(had.id);
    this.document.save();
    this.app.changed();
  }

  /** Takes the profile, its posts and its followers off the service. Gives what went wrong, if anything did. */
  deleteMyEchoesProfile(): Promise<string | undefined> {
    // A second one that came late would take a new profile away.
    this.#deleting ??= this.#delete().finally(() => {
      this.#deleting = undefined;
    });
    return this.#deleting;
  }

  async #delete(): Promise<string | undefined> {
    const { access, keys } = this.app.zidure;
    if (access.publicGate) return access.publicGate;
    // Right after a restore nothing is known here yet, and the profile may well be there.
    if (!this.myVoiceLoaded) await this.loadMyVoice();
    if (!this.myVoice && this.voiceMove) return texts.isMoving;
    const { myVoice } = this;
    if (!myVoice && !this.myVoiceLoaded) return texts.noAnswer;
    // The service can't tell whose these are. Once the name is free, somebody else may take it.
    const problem = myVoice && (await this.#removeNamed());
    if (problem) return problem;
    const { changes } = this;
    const asked = this.app.connection.toldByRelay;
    const refusal = myVoice && (await this.#deleteAtService(myVoice.id, asked));
    if (refusal) return refusal;
    if (!keys.voice) return texts.notOnline;
    // Otherwise a look-up has heard of it first, and the user may have a new one by now.
    if (changes === this.changes) this.#deleted(asked, { had: myVoice !== undefined });
    return undefined;
  }

  /** The service has it no more, as the user wished then. What was said since is for the next one, or they had changed their mind. */
  #deleted(deleted: number, { had }: { had: boolean }): void {
    const { follows, inbox, v4 } = this.app.zidure;
    const { myVoiceId } = this;
    if (myVoiceId !== undefined) {
      follows.profileGone(myVoiceId);
      v4.forgetFollowsAs(myVoiceId);
    }
    this.#dropUntil(deleted);
    if (had) this.app.aside("zidure_told_fail", inbox.tell({ deleted }));
    this.changes++;
    this.#voice.value = undefined;
    this.#leaving.value = 0;
    this.myVoiceLoaded = true;
    v4.restartOnboarding();
    this.document.save();
    this.app.log("echo", "voice_deleted", { had });
    this.app.changed();
  }

  /**
   * The user has deleted it on another device, which may not know of each community in which they have used it. Only their own devices
   * can say so: a service that has lost the profile takes nothing of what they have said.
   */
  followDeletion(deleted: number): void {
    this.#dropUntil(deleted);
    this.#unsaid.value = Math.max(deleted, this.#unsaid.value);
    this.document.save();
    this.app.aside("voice_words_left", this.#takeBack());
  }

  /** Drops what had come for it until then. The user may have a new one by now, which has the same id. */
  #dropUntil(deleted: number): void {
    const { flashes, inbox } = this.app.zidure;
    flashes.profileGone(deleted);
    inbox.profileGone(deleted);
  }

  /** Takes back what was said under a deleted name. What the service refuses or the lock cuts off is tried again. */
  async #takeBack(): Promise<void> {
    const { clock, ended, storeBoot } = this.app;
    // Before that, no community is known here.
    await this.app.until(() => storeBoot.storeSettled || ended.aborted);
    const until = this.#unsaid.value;
    if (until === 0) return;
    if ((await this.#removeNamed(until)) !== undefined) {
      this.#nextTakingBack?.stop();
      this.#nextTakingBack = clock.after(retryPause, () => this.#takeBack());
    } else if (this.#unsaid.value === until) {
      this.#unsaid.value = 0;
      this.document.save();
    }
  }

  /** Removes what the user has said under their name, also before their moves to new words. */
  async #removeNamed(until?: number): Promise<string | undefined> {
    const { communities, keys } = this.app.zidure;
    if (!keys.voice) return texts.notOnline;
    const voices = [keys.voice, ...this.app.formerKeys.all.map(voiceOfFormer)];
    return communities.posting.removeNamed(new Set(voices.map(({ pub }) => pub)), until);
  }

  async #deleteAtService(id: string, asked: number): Promise<string | undefined> {
    const { access, keys } = this.app.zidure;
    if (!keys.voice) return texts.notOnline;
    const day = EchoPublicCrypto.utcDay(asked);
    const sig = EchoPublicCrypto.sign(keys.voice.pair, EchoPublicCrypto.voiceDeleteMessage(id, day));
    this.#leaving.value = asked;
    await this.document.save();
    try {
      await access.voiceApi.deleteVoice(id, { day, sig });
      return undefined;
    } catch (error) {
      if (error instanceof EchoApiError && ["no_echo", "gone"].includes(error.code)) return undefined;
      if (isRefusal(error)) this.#leaving.value = 0;
      // Only its answer was lost.
      else if (!(await this.loadMyVoice({ force: true }))) return undefined;
      const refusals = { stale: texts.wrongDay, echoes_closed: texts.switchedOff };
      return refusalText(this.app, error, refusals, (code) => `Could not delete your profile (${code}).`);
    }
  }

  /** Whether a handle can be had. Nothing when nobody can tell. */
  async checkHandle(
    handle: string,
  ): Promise<{ available: boolean; reason: string; suggestions: string[] } | undefined> {
    const { access } = this.app.zidure;
    if (access.publicGate) return undefined;
    return access.voiceApi.handleCheck(handle).catch(() => undefined);
  }

  /** The page of an @handle, if it is still that of whoever is meant. */
  async voiceByHandle(
    handle: string,
    { cursor, ...meant }: { cursor?: string | undefined } & Meant = {},
  ): Promise<ProfilePage> {
    const { access, feeds } = this.app.zidure;
    const { changes } = this;
    const without = (error: string): ProfilePage => ({ cards: [], next: undefined, voice: undefined, error });
    const name = normalizeHandle(handle);
    if (access.publicGate) return without(access.publicGate);
    if (!name) return without(texts.noProfile);
    try {
      const api = name === this.ownVoice?.handle ? access.voiceApi : access.echoApi;
      const page = await api.voice(name, cursor);
      if (!page) return without(texts.noProfile);
      const { cards, next, voice } = page;
      if (!PublicEcho.isMeant(voice, meant)) return without(texts.noProfile);
      this.recordCame(voice, changes);
      return { cards: feeds.withLikes(cards), next, voice, error: undefined };
    } catch (error) {
      return without(feeds.failure("voice_fail", error));
    }
  }
}

/** Whether the service has refused it. After any other failure, it may have done what it was asked all the same. */
function isRefusal(error: unknown): error is EchoApiError {
  return error instanceof EchoApiError && error.status < 500;
}

/** The key that the handle had before a move to new words, and the id that it would have with it. */
function voiceOfFormer({ echo }: Former): { id: string; pub: string } {
  const { pub } = voiceKeyPair(fromBase64(echo));
  return { id: voiceId(pub), pub: b64u(pub) };
}

/** Trimmed, and cut to so many characters as people count them. */
function voiceText(text: string, most: number): string {
  const trimmed = text.trim();
  if (trimmed.length <= most) return trimmed;
  let kept = "";
  let count = 0;
  for (const { segment } of new Intl.Segmenter().segment(trimmed)) {
    if (++count > most) break;
    kept += segment;
  }
  return kept;
}

function voiceOf(stored: unknown): PublicEcho | undefined {
  const echo = PublicEcho.fromJson(stored);
  return echo.kind === "voice" ? echo : undefined;
}

function moveOf(stored: unknown): Move | undefined {
  const { at, voice } = asObject(stored) ?? {};
  const echo = voiceOf(voice);
  return echo && { voice: echo, at: asInteger(at) ?? 0 };
}

function writeMove({ at, voice }: Move): unknown {
  return { voice: PublicEcho.toJson(voice), at };
}
