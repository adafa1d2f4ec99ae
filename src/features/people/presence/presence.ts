import { ChangeNotifier } from "#core/change-notifier.ts";
import { Door } from "#core/family.ts";
import type { Timer } from "#platform/clock.ts";
import type { Contact, Conversation } from "#records/conversation.ts";
import { isAhead } from "#records/last-change.ts";
import type { Json } from "#records/message.ts";
import { readAccountName } from "#records/wire-names.ts";
import { PeerPresence, type PresenceInfo, type PresenceWord } from "./peer-presence.ts";
import { PresenceAnnouncer } from "./presence-announcer.ts";
import { PresencePolls } from "./presence-polls.ts";
import { PresenceSharing } from "./presence-sharing.ts";

/**
 * Who is online, and when the others last were. It changes all the time, so it doesn't go through `app.changed`: only
 * the views that `watch` a person hear of them.
 */
export class Presence extends Door {
  readonly sharing = new PresenceSharing(this.app);
  readonly announcer = new PresenceAnnouncer(this.app);
  readonly polls = new PresencePolls(this.app);
  /** All three by account. */
  readonly #peers = new Map<string, PeerPresence>();
  readonly #lapses = new Map<string, Timer>();
  readonly #watchers = new Map<string, ChangeNotifier>();
  #inForeground = true;

  override storeClosed(): void {
    for (const account of this.#peers.keys()) this.#forget(account);
  }

  override chatDeleted({ contact: { accountId } }: Conversation): void {
    if (!accountId) return;
    this.#forget(accountId);
    this.app.rows.peerLastSeen.delete(accountId);
  }

  /** The window can be seen, with or without the focus. */
  get inForeground(): boolean {
    return this.#inForeground;
  }

  setInForeground(is: boolean): void {
    if (is === this.#inForeground) return;
    this.#inForeground = is;
    if (is) this.polls.refreshAllInSight();
    else void this.announcer.announcePause();
  }

  /** What is shown of somebody's presence. The user sees only what they share with that person. */
  presenceFor(account: string | undefined): PresenceInfo | undefined {
    if (!account || !this.sharing.sharesOnlineWith(account)) return undefined;
    const info = this.knownOf(account).at(this.app.connection.sharedNow);
    return info && !this.sharing.sharesLastSeenWith(account) ? { ...info, lastSeen: undefined } : info;
  }

  /** Where nothing is known, by the mark that is stored with the contact. */
  isOnline({ accountId, online }: Contact): boolean {
    return this.presenceFor(accountId)?.online ?? online;
  }

  /** Returns a function that stops it. */
  watch(account: string, listener: () => void): () => void {
    const watchers = this.#watchers.get(account) ?? new ChangeNotifier();
    this.#watchers.set(account, watchers);
    return watchers.listen(listener);
  }

  knownOf(account: string): PeerPresence {
    return this.#peers.get(account) ?? new PeerPresence(this.app.rows.peerLastSeen.get(account));
  }

  /** An answer of the relay. `online` is null for somebody who hides from it. */
  handlePresence({ account_id, online, kv }: Json): void {
    const { connection, conversations, peerDevices } = this.app;
    const account = readAccountName(account_id);
    if (!account || !conversations.byAccount(account)) return;
    peerDevices.onPeerKeymapVersion(account, kv);
    const peer = online === null ? undefined : this.knownOf(account);
    this.polls.countAnswer(peer?.hearRelay(online === true, connection.sharedNow) ?? false);
    if (peer) this.#keep(account, peer);
  }

  onPresCtl(account: string, word: PresenceWord, relayAt: number | undefined): void {
    const peer = this.knownOf(account);
    peer.hearWord(word, relayAt, this.app.connection.sharedNow);
    this.#keep(account, peer);
  }

  #keep(account: string, peer: PeerPresence): void {
    const { connection, rows } = this.app;
    const { peerLastSeen } = rows;
    const now = connection.sharedNow;
    const lastSeen = peer.at(now)?.lastSeen;
    const before = peerLastSeen.get(account) ?? 0;
    this.#peers.set(account, peer);
    if (lastSeen === undefined || lastSeen > before || isAhead(before, now))
      peerLastSeen.set(account, lastSeen);
    this.#show(account, peer);
  }

  /** Shows how a peer's presence stands, and again when "online" lapses, of which no event tells. A timer that finds it renewed waits on. */
  #show(account: string, peer: PeerPresence): void {
    const { clock, connection } = this.app;
    this.#watchers.get(account)?.changed();
    const { lapsesAt } = peer;
    const left = (lapsesAt ?? 0) - connection.sharedNow;
    if (left <= 0 || this.#lapses.has(account)) return;
    const timer = clock.after(left, () => {
      this.#lapses.delete(account);
      this.#keep(account, peer);
    });
    this.#lapses.set(account, timer);
  }

  #forget(account: string): void {
    this.#peers.delete(account);
    this.#lapses.get(account)?.stop();
    this.#lapses.delete(account);
  }
}
