import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";

const listEvery = 20_000;
const chatEvery = 45_000;
/** While no row is in sight, the first chats are asked about. */
const mostUnseen = 20;

/** One for each view that shows somebody. The same person may be in two. */
type Shown = Set<{ readonly account: string }>;

/** Asks after the people whom the user has in sight, for as long as they do. Whoever is asked about may learn that the user is there. */
export class PresencePolls extends Family {
  readonly #rows: Shown = new Set();
  readonly #chats: Shown = new Set();
  readonly #logged = new OncePer(this.app.clock, minute);
  #counts = { asked: 0, answered: 0, online: 0 };

  override joined(): void {
    this.refreshAllInSight();
  }

  /** Asks for people's presence again and again while the list of chats is shown. Returns a function that ends this. */
  followList(): () => void {
    return this.#repeat(listEvery, () => this.refreshAllPresence());
  }

  /** Notes that the row of somebody's chat is drawn, so that they are asked for. Returns a function that ends this. */
  presenceRowShown(account: string): () => void {
    return note(this.#rows, account);
  }

  /** Asks for somebody's presence again and again while their chat is open. Returns a function that ends this. */
  followChat(account: string): () => void {
    const ends = [note(this.#chats, account), this.#repeat(chatEvery, () => this.refreshPresence(account))];
    return () => {
      for (const end of ends) end();
    };
  }

  refreshAllInSight(): void {
    this.refreshAllPresence();
    for (const account of accountsOf(this.#chats)) this.refreshPresence(account);
  }

  refreshPresence(account: string): void {
    const { presence, relayChannel } = this.app;
    if (!this.#mayPoll || !this.app.gate.admits(account)) return;
    presence.announcer.announceOnline(account);
    if (!presence.knownOf(account).hasSpoken) relayChannel?.queryPresence(account);
    presence.announcer.askPresence(account);
  }

  refreshAllPresence(): void {
    const { conversations, gate, presence, relayChannel } = this.app;
    if (!this.#mayPoll) return;
    const inSight = accountsOf(this.#rows).filter((account) => gate.admits(account));
    const asked =
      this.#rows.size > 0
        ? inSight
        : conversations.all
            .flatMap(({ contact }) => contact.accountId ?? [])
            .filter((account) => gate.admits(account))
            .slice(0, mostUnseen);
    relayChannel?.queryPresenceMany(asked);
    for (const account of inSight) presence.announcer.askPresence(account);
    presence.sharing.tellRelay();
    this.#counts.asked += asked.length;
    this.#logCounts();
  }

  countAnswer(online: boolean): void {
    this.#counts.answered++;
    if (online) this.#counts.online++;
  }

  /** Whether the relay may be asked. Questions that waited for a connection would push out frames that matter. */
  get #mayPoll(): boolean {
    return this.app.presence.inForeground && this.app.connection.channelJoined;
  }

  #repeat(every: number, refresh: () => void): () => void {
    refresh();
    const timer = this.app.clock.every(every, refresh);
    return () => timer.stop();
  }

  #logCounts(): void {
    const { log, presence, relayChannel, settings } = this.app;
    if (!this.#logged.take("poll")) return;
    log("presence", "poll", {
      ...this.#counts,
      channel: relayChannel !== undefined,
      share: settings.sharePresence,
      hidden: presence.sharing.hiddenCount,
      private: presence.sharing.presPrivate,
    });
    this.#counts = { asked: 0, answered: 0, online: 0 };
  }
}

function note(shown: Shown, account: string): () => void {
  const view = { account };
  shown.add(view);
  return () => void shown.delete(view);
}

function accountsOf(shown: Shown): string[] {
  return [...new Set([...shown].map(({ account }) => account))];
}
