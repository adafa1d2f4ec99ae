import { minute } from "#core/durations.ts";
import { asMap, asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { Rounds } from "#core/serial.ts";
import { voiceId } from "#crypto/identity/identity-codes.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { mostTold, type ZidureLetter } from "#features/messaging/receiving/zidure-letter.ts";
import { errorText } from "#platform/log-text.ts";
import { Over } from "#platform/over.ts";
import type { Json } from "#records/message.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { ReportNotice, VoiceMention } from "#records/zidure/public-notices.ts";
import type { EchoPost } from "#records/zidure/public-post.ts";
import { echoNameNow } from "../requests/met-in-zidure.ts";
import { VoiceRequest } from "../requests/voice-request.ts";
import { EchoApiError } from "../service/echo-api-error.ts";
import { Keeper, type Kept } from "../state/kept-document.ts";
import { listOf, mapOf, textSet, time } from "../state/kept-forms.ts";

const pause = minute;
const longestId = 64;
const longestName = 80;
const mostMentions = 100;
const mostReports = 50;
const mostAcks = 200;
/** Taken in without the service having heard of it. It comes in small numbers, and only once it has. */
const mostUnacked = 1000;
const mostRemembered = 1000;

export interface BlockedSender {
  readonly name: string;
  readonly pub: string;
}

/**
 * What the service keeps for the owner of an @handle: who has named it, that people have reported something of theirs, and
 * requests to talk, which have a family of their own.
 */
export class VoiceInbox extends Keeper {
  readonly #fetches = new Rounds(() => this.#fetch());
  #fetchedAt: number | undefined;
  /** What was taken in and can be deleted at the service. */
  readonly #acks = this.document.keep("ack", textSet);
  /** What was taken in or answered here or on another device of the user, the latest last. Copies of it may come late, or again. */
  readonly #past = this.document.keep("past", textSet);
  readonly #mentions = this.document.keep("mentions", listOf(VoiceMention.fromJson, VoiceMention.toJson));
  readonly #mentionsSeen = this.document.keep("mentions_seen", time);
  readonly #reports = this.document.keep("reports", listOf(ReportNotice.fromJson, ReportNotice.toJson));
  readonly #reportsSeen = this.document.keep("reports_seen", time);

  /** Whom the user has blocked in public: their keys, with the names that they had. Replaced with each change. */
  readonly #blocked: Kept<ReadonlyMap<string, string>> = this.document.keep("blocked", mapOf(asText));
  readonly #ids = new Map<string, string>();

  override storeClosed(): void {
    this.#fetchedAt = undefined;
  }

  get blockedEchoKeys(): ReadonlyMap<string, string> {
    return this.#blocked.value;
  }

  /** Whether this profile is blocked. Its `line` has the keys that it had before its owner moved to new words. */
  blocksVoice(id: string, line: PublicEcho["line"] = []): boolean {
    return (
      line.some((link) => this.#blocked.value.has(link.old)) ||
      [...this.#blocked.value.keys()].some((key) => this.#idOf(key) === id)
    );
  }

  /** Whether somebody who is blocked signs with this key, also where another of their keys was blocked. */
  blocksKey(key: string): boolean {
    const proven = this.app.rows.provenVoices.get(key);
    return this.#blocked.value.has(key) || (proven !== undefined && this.blocksVoice(proven.profile));
  }

  /** Whether somebody who is blocked has written this, wherever it stands. */
  blocksAuthor({ pn, voice }: Pick<EchoPost, "pn" | "voice">): boolean {
    return this.blocksKey(pn) || (voice !== undefined && this.blocksVoice(voice.id));
  }

  /** The id of the profile that was made with this key. */
  #idOf(key: string): string | undefined {
    const known = this.#ids.get(key);
    if (known !== undefined) return known;
    const id = orNone(() => voiceId(unb64u(key)));
    if (id) this.#ids.set(key, id);
    return id;
  }

  /** The keys by which the user has blocked this profile. */
  blockedKeysOf({ conductor, id, line }: PublicEcho): string[] {
    const own = new Set([conductor, ...line.map((link) => link.old)]);
    return [...this.#blocked.value.keys()].filter((key) => own.has(key) || this.#idOf(key) === id);
  }

  /** By their names. */
  get echoBlockedList(): BlockedSender[] {
    return Array.from(this.#blocked.value, ([pub, name]) => ({ name: name || pub.slice(0, 8), pub })).sort(
      (one, other) => compare(one.name.toLowerCase(), other.name.toLowerCase()),
    );
  }

  /**
   * Blocks a profile, and mutes it. The first key stands for the profile: its id comes from that one, however often its owner has had new
   * words.
   */
  async blockVoice(voice: PublicEcho): Promise<void> {
    const { conductor, id, line } = voice;
    const { v4 } = this.app.zidure;
    if (!v4.mutedHandles.has(id)) v4.toggleMuteHandle(id);
    await this.blockEchoKey(line[0]?.old ?? conductor, PublicEcho.display(voice));
  }

  async blockEchoKey(key: string, name: string): Promise<void> {
    if (!key || this.#blocked.value.has(key)) return;
    this.app.log("echo", "v4_blocked");
    await this.#decide(key, name);
  }

  async unblockEchoSender(key: string): Promise<void> {
    if (!this.#blocked.value.has(key)) return;
    this.app.log("echo", "request_unblocked");
    await this.#decide(key, null);
  }

  async #decide(key: string, name: string | null): Promise<void> {
    const held = this.followBlock(key, name);
    await this.app.book.decided("voiceBlock", key, name, () => held);
  }

  /** As the user has decided, here or on another device, or as a backup has it. Without a name, they are let in again. It counts at once. */
  followBlock(key: string, name: string | null): Promise<void> {
    if (!this.document.isOpen) throw new Over("the inbox is closed");
    const blocked = new Map(this.#blocked.value);
    const wasBlocked = blocked.delete(key);
    if (name !== null) blocked.set(key, name.slice(0, longestName));
    this.#blocked.value = blocked;
    if (name !== null) this.app.zidure.requests.dropBlocked();
    else if (wasBlocked) this.#unmute(key);
    this.app.changed();
    return this.document.save();
  }

  #unmute(key: string): void {
    const { v4 } = this.app.zidure;
    const voice = this.#idOf(key);
    if (voice && v4.mutedHandles.has(voice)) v4.toggleMuteHandle(voice);
  }

  /** Adds those of a backup, without whom the user has let in again since. */
  async restoreBlocked(stored: unknown): Promise<void> {
    for (const [key, name] of asMap(stored, (name) => asText(name) ?? "")) {
      const isKnown = this.#blocked.value.has(key) || this.app.book.last("voiceBlock", key) !== undefined;
      if (key && key.length <= longestId && !isKnown) await this.followBlock(key, echoNameNow(name));
    }
  }

  /** The newest first. */
  get voiceMentions(): readonly VoiceMention[] {
    return this.#mentions.value.filter(({ card }) => this.app.zidure.wants(card));
  }

  get reportNotices(): readonly ReportNotice[] {
    return this.#reports.value;
  }

  get mentionsUnread(): number {
    return this.voiceMentions.filter(({ at }) => at > this.#mentionsSeen.value).length;
  }

  /** When the newest mention came that the user has seen. */
  get mentionsSeenAt(): number {
    return this.#mentionsSeen.value;
  }

  get reportsUnread(): number {
    return this.reportNotices.filter(({ at }) => at > this.#reportsSeen.value).length;
  }

  markMentionsSeen(): void {
    this.#mark(this.#mentionsSeen, this.voiceMentions);
  }

  markReportsSeen(): void {
    this.#mark(this.#reportsSeen, this.reportNotices);
  }

  async dismissMention({ id }: VoiceMention): Promise<void> {
    this.#mentions.value = this.#mentions.value.filter((one) => one.id !== id);
    await this.#keep();
  }

  async dismissReportNotice({ id }: ReportNotice): Promise<void> {
    this.#reports.value = this.#reports.value.filter((one) => one.id !== id);
    await this.#keep();
  }

  /** The profile was deleted, here or on another device of the user. What has come since is for the next one. */
  profileGone(until: number): void {
    const isLater = ({ at }: { readonly at: number }) => at > until;
    this.#mentions.value = this.#mentions.value.filter(isLater);
    this.#reports.value = this.#reports.value.filter(isLater);
    this.#acks.value = new Set();
    this.app.zidure.requests.profileGone(until);
    this.document.save();
  }

  /** Called when posts were fetched. One that was deleted doesn't stay here with its words. */
  postsCame(echo: string, posts: readonly EchoPost[]): void {
    const gone = new Set(posts.flatMap(({ id, removed }) => (removed ? id : [])));
    const left = this.#mentions.value.filter(({ card }) => card.echo.id !== echo || !gone.has(card.post.id));
    if (left.length === this.#mentions.value.length) return;
    this.#mentions.value = left;
    this.document.save();
  }

  /** Fetches what has come until now, once a minute at most unless it is forced. It never fails. */
  async fetchVoiceRequests({ force = false } = {}): Promise<void> {
    const since = this.app.clock.now() - (this.#fetchedAt ?? Number.NEGATIVE_INFINITY);
    if (force || since < 0 || since >= pause) await this.#fetches.run();
  }

  async #fetch(): Promise<void> {
    const { access, keys, profile, requests } = this.app.zidure;
    const now = this.app.clock.now();
    const id = profile.myVoice?.id;
    // What can't be kept here stays at the service.
    if (access.publicGate || !id || !keys.voice || !this.document.isWritable) return;
    this.#fetchedAt = now;
    try {
      const day = EchoPublicCrypto.utcDay(this.app.connection.toldByRelay);
      const sig = EchoPublicCrypto.sign(keys.voice.pair, EchoPublicCrypto.inboxMessage(id, day));
      const { items, notices } = await access.voiceApi.inbox(id, { day, sig });
      if (!this.document.isWritable) return;
      if (this.#take(notices)) this.app.changed();
      await requests.take(items);
      await this.#tellOthers(items, notices);
      await this.acknowledge();
    } catch (error) {
      const why = error instanceof EchoApiError ? { code: error.code } : { err: errorText(error) };
      if (!this.app.ended.aborted) this.app.log("echo", "inbox_fail", why);
    }
  }

  /**
   * The service gives each thing to one device, and then deletes it. So the user's other devices get what was taken in here, before it
   * is acknowledged.
   */
  async #tellOthers(
    items: readonly Readonly<Record<string, unknown>>[],
    notices: readonly Record<string, unknown>[],
  ): Promise<void> {
    const { voiceRequests } = this.app.zidure.requests;
    const taken = new Set(items.map(({ id }) => id));
    const requests = voiceRequests.filter(({ id }) => taken.has(id)).map(VoiceRequest.toJson);
    const mine = notices.filter(({ id }) => typeof id === "string" && this.isHandled(id));
    for (let from = 0; from < Math.max(requests.length, mine.length); from += mostTold)
      await this.tell({
        requests: requests.slice(from, from + mostTold),
        notices: mine.slice(from, from + mostTold),
      });
  }

  /** Tells the user's other devices. */
  async tell(told: Json): Promise<void> {
    const { relayAccountId, selfSync } = this.app;
    if (relayAccountId) await selfSync.selfSyncSent(relayAccountId, { ctl: { op: "zidure_inbox", ...told } });
  }

  /** What another device of the user has taken from the service, or answered. */
  async takeTold(told: ZidureLetter): Promise<void> {
    if (!this.document.isOpen) throw new Over("the inbox is closed");
    for (const notice of told.notices) {
      const id = asText(notice.id);
      if (!id || id.length > longestId || this.isHandled(id)) continue;
      this.#file(notice);
      this.remember(id);
    }
    await this.app.zidure.requests.takeTold(told);
    if (told.deleted !== undefined) this.app.zidure.profile.followDeletion(told.deleted);
    this.app.changed();
    await this.document.saved();
  }

  /** Gives whether any of it is new. */
  #take(notices: readonly Record<string, unknown>[]): boolean {
    const known = this.#acks.value.size;
    for (const notice of notices) {
      const id = this.idOf(notice);
      if (!id) continue;
      if (!this.isHandled(id)) this.#file(notice);
      this.markHandled(id);
    }
    return this.#acks.value.size > known;
  }

  /** Nothing for an item that can't be named, or can't be remembered now. */
  idOf(item: Readonly<Record<string, unknown>>): string | undefined {
    const id = asText(item.id);
    return id && id.length <= longestId && this.#acks.value.size < mostUnacked ? id : undefined;
  }

  /** Whether an entry was dealt with, here or on another device of the user. */
  isHandled(id: string): boolean {
    return this.#acks.value.has(id) || this.#past.value.has(id);
  }

  /** Notes that an entry was dealt with here, and that the service has yet to hear of it. */
  markHandled(id: string): void {
    this.#acks.value.add(id);
    this.remember(id);
  }

  remember(id: string): void {
    const past = this.#past.value;
    past.delete(id);
    past.add(id);
    const [oldest = ""] = past;
    if (past.size > mostRemembered) past.delete(oldest);
  }

  #file(notice: Record<string, unknown>): void {
    const report = ReportNotice.fromJson(notice);
    if (report) {
      const others = this.#reports.value.filter(
        ({ kind, post }) => kind !== report.kind || post !== report.post,
      );
      this.#reports.value = [report, ...others].slice(0, mostReports);
      return;
    }
    const mention = notice.kind === "mention" ? VoiceMention.fromJson(notice) : undefined;
    const by = mention?.card.post.pn ?? "";
    if (!mention || this.app.zidure.keys.isMyVoiceKey(by)) return;
    const others = this.#mentions.value.filter(({ card }) => card.post.id !== mention.card.post.id);
    const all = [mention, ...others].sort((one, other) => other.at - one.at);
    // Whoever is blocked can't push others out.
    const wanted = new Set(all.filter(({ card }) => this.app.zidure.wants(card)).slice(0, mostMentions));
    const room = mostMentions - wanted.size;
    const unwanted = new Set(all.filter(({ card }) => !this.app.zidure.wants(card)).slice(0, room));
    this.#mentions.value = all.filter((one) => wanted.has(one) || unwanted.has(one));
  }

  /**
   * Has the service delete what it has handed over, once that is on this disk. What it doesn't hear of comes again, and isn't
   * taken twice. It never fails.
   */
  async acknowledge(): Promise<void> {
    const { access, keys, profile } = this.app.zidure;
    const voice = profile.myVoice?.id;
    const stored = [...this.#acks.value];
    if (!voice || stored.length === 0) return;
    try {
      await this.document.stored();
      while (stored.length > 0 && keys.voice && this.document.isWritable) {
        const ids = stored.splice(0, mostAcks);
        const day = EchoPublicCrypto.utcDay(this.app.connection.toldByRelay);
        const text = EchoPublicCrypto.inboxAckMessage(voice, day, ids);
        const sig = EchoPublicCrypto.sign(keys.voice.pair, text);
        await access.voiceApi.inboxAck(voice, ids, { day, sig });
        for (const id of ids) this.#acks.value.delete(id);
        this.document.save();
      }
    } catch (error) {
      const err = error instanceof EchoApiError ? error.code : errorText(error);
      if (!this.app.ended.aborted) this.app.log("echo", "inbox_ack_fail", { err });
    }
  }

  #mark(seen: { value: number }, items: readonly { readonly at: number }[]): void {
    const newest = items.reduce((latest, { at }) => Math.max(latest, at), seen.value);
    if (newest === seen.value) return;
    seen.value = newest;
    this.document.save();
    this.app.changed();
  }

  async #keep(): Promise<void> {
    this.app.changed();
    await this.document.saved();
  }
}

function compare(one: string, other: string): number {
  return one < other ? -1 : Number(one > other);
}
