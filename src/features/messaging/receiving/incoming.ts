import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { Pace } from "#core/pace.ts";
import { RecentMap } from "#core/recent-map.ts";
import { Serial, SerialByName } from "#core/serial.ts";
import { knockPrefix } from "#crypto/discovery/knock.ts";
import { groupKeys } from "#crypto/groups/group-keys.ts";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { shaHex } from "#crypto/primitives/primitives.ts";
import { Envelope } from "#crypto/sessions/envelope.ts";
import { sealedSender } from "#crypto/sessions/sealed-sender.ts";
import { keysPrefix } from "#features/security/new-words/rotation-keys.ts";
import { takeRotationKeys } from "#features/security/new-words/take-keys.ts";
import { relayAtMs } from "#net/channel/relay-time.ts";
import { WireSeen } from "#net/channel/wire-seen.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { isBy, type Json } from "#records/message.ts";
import { isDeviceName, readAccountName } from "#records/wire-names.ts";
import { unwrapPv } from "../sending/preview-wrapper.ts";
import { sessionAddress } from "../sessions/session-address.ts";
import { type Opened, readEnvelope } from "../sessions/session-reader.ts";
import { UnreadableEnvelopes } from "../sessions/unreadable-envelopes.ts";
import type { Arrival, Fate, KeepLetter } from "./arrival.ts";
import { applyInPair } from "./early-controls.ts";
import type { KeptLetter } from "./letter.ts";
import { Letters } from "./letters.ts";
import { whenThereIsRoom } from "./when-there-is-room.ts";

/** An envelope whose sender is known, as far as the sealer says. */
interface UnsealedEnvelope {
  readonly relayId: string | undefined;
  readonly from: string;
  readonly device: string | undefined;
  readonly envelope: string;
  readonly relayAt: number | undefined;
}

/** What is known of an envelope, since the relay may bring it again. */
interface Known {
  /** What became of it last. */
  fate?: Fate;
  /** How often it has come while it was being dealt with. */
  comings: number;
  /** How often it has come before the first envelope of its session. */
  failures: number;
}

/** What is known of an account, or of one of its devices. */
interface Writer {
  /** The account has sent something sealed. */
  hasSealed?: boolean;
  /** Somebody writes in the account's name, and nobody can tell yet whether it is them. */
  isUndecided?: boolean;
  /** The first envelope of its session, while that waits. Nothing else of the session opens before. */
  first?: string | undefined;
  /** Its last session isn't taken, since it began without a certificate. */
  isUntaken?: boolean;
}

/** So often an envelope may come without being opened. */
const mostFailures = 3;
/** What an envelope lacks comes within minutes, or its sender has been asked to write anew. */
const patience = 5 * minute;
/** Anybody can send thousands that never open. They come in the same order each time, so with fewer none would be known again. */
const mostKnown = 100_000;

/** Opens what arrives and puts it where it belongs. What one account has sent keeps its order. */
export class Incoming extends Family {
  readonly #envelopes = new RecentMap<Known>(mostKnown);
  readonly #writers = new RecentMap<Writer>(1000);
  /** Envelopes that came before the first one of their session. They have their turn right after it. */
  readonly #awaitingSession = new RecentMap<Arrival>(50);
  /** The relay may have one envelope under two ids. */
  readonly #seen = new WireSeen();
  readonly #unsealing = new Serial();
  readonly #senders = new SerialByName();
  /** What the senders' turns have yet to finish, in the order in which it came. */
  readonly #unfinished = new Map<Promise<unknown>, string>();
  readonly #letters = new Letters(this.app);
  readonly #unreadable = new UnreadableEnvelopes(this.app);
  /** Many may have piled up, and the window has to stay alive. */
  readonly #pace = new Pace(this.app.clock);

  /** Places what was opened before and isn't where it belongs yet. What comes now waits for that. */
  placeLeftLetters(): Promise<void> {
    return this.#unsealing.run(async () => {
      for (const hash of await this.app.messageStore.loadOpened()) this.#seen.opened(hash);
      for (const relayId of await this.#letters.placedLast()) this.#known(relayId).fate = "done";
      for (const { relayId, letter, tries } of await this.#letters.left()) {
        this.#known(relayId).fate = "done";
        const place = async () => {
          // A letter that was just being placed when the lock fell may lie in its chat by now.
          if (await this.#letters.isLeft(relayId)) await this.#letters.place(relayId, letter, tries);
        };
        this.app.aside("letter_fail", this.#inTurnOf(letter.from, place));
      }
      await this.app.groups.resume();
    });
  }

  /** What the user's other devices did while this one was away may still lie among what waits to be placed. */
  get isBehind(): boolean {
    return this.isBusy || this.#writers.get(this.app.relayAccountId ?? "")?.isUndecided === true;
  }

  /** Something that came is being opened, or put where it belongs. */
  get isBusy(): boolean {
    return !this.#unsealing.isEmpty || this.#unfinished.size > 0;
  }

  /** Settles once nothing is. */
  async idle(): Promise<void> {
    while (this.isBusy) {
      await this.#unsealing.idle();
      await Promise.allSettled(this.#unfinished.keys());
    }
  }

  /** Whether all that a device has written in its session waits for something. */
  isHeldUp(account: string, device: string): boolean {
    return this.#writers.get(sessionAddress(account, device))?.first !== undefined;
  }

  /** Settles once the envelope is dealt with. False when that can only be done later. */
  async handleIncoming(payload: Json): Promise<boolean> {
    const relayId = asText(payload.id);
    const known = this.#known(relayId);
    // The relay brings an envelope again at each join, and not all may be dealt with by then.
    if (++known.comings > 1) return true;
    try {
      let fate: Fate;
      do {
        known.comings = 1;
        fate = await this.#take(payload, relayId);
        // What it lacked may have come with the new connection, on which the relay won't bring it a second time.
      } while (known.comings > 1 && (fate === "later" || fate === "again"));
      if (relayId !== undefined) this.app.peerDevices.former.noteRead(relayAtMs(payload.at));
      return fate !== "later";
    } finally {
      known.comings = 0;
    }
  }

  /** For envelopes that were kept here until they could be opened. `take` gives whether one was dealt with. */
  takeLate(
    sender: string,
    work: (take: (arrival: Arrival) => Promise<boolean>) => Promise<void>,
  ): Promise<void> {
    return this.#inTurnOf(sender, () =>
      work(async (arrival) => (await this.#openAndPlace(arrival)) === "done"),
    );
  }

  /** Within a turn of `sender`. Done once what `others` have sent before that letter is dealt with. */
  async afterEarlierOf(others: readonly string[] | "all", sender: string): Promise<void> {
    const earlier: Promise<unknown>[] = [];
    for (const [turn, from] of this.#unfinished) {
      if (from === sender) break;
      if (others === "all" || others.includes(from)) earlier.push(turn);
    }
    await Promise.allSettled(earlier);
  }

  /** Within a turn of `sender`. Another device of the user may have unblocked them before they wrote what has its turn. */
  async isFromBlocked(sender: string): Promise<boolean> {
    const { blocks, relayAccountId = "" } = this.app;
    if (blocks.isBlocked(sender)) await this.afterEarlierOf([relayAccountId], sender);
    return blocks.isBlocked(sender);
  }

  async #take(payload: Json, relayId: string | undefined): Promise<Fate> {
    // In an object, so that the next envelope is unsealed while this one waits for its sender's turn.
    const { fate } = await this.#unsealing.run(async () => {
      const last = this.#known(relayId).fate;
      const isRepeat = last === "done" || last === "broken";
      const arrival = isRepeat ? "done" : await this.#findSender(payload, relayId);
      if (typeof arrival === "string") return { fate: this.#settle(relayId, "", arrival) };
      return { fate: this.#inTurnOf(arrival.from, () => this.#openAndPlace(arrival)) };
    });
    return fate;
  }

  async #findSender(payload: Json, relayId: string | undefined): Promise<Arrival | Fate> {
    await this.#pace.turn();
    const ciphertext = asText(payload.ciphertext) ?? "";
    if (payload.type === "knock" && ciphertext.startsWith(knockPrefix))
      return whenThereIsRoom(this.app, () => this.app.discovery.knocks.onKnock(ciphertext)).then(
        () => "done",
        () => "later",
      );
    if (groupKeys.isGroupSealed(ciphertext)) {
      const envelope = { relayId, ciphertext, relayAt: relayAtMs(payload.at) };
      const caughtUp = () => this.#senders.idle();
      return whenThereIsRoom(this.app, () => this.app.groups.envelopes.onGroupEnvelope(envelope, caughtUp));
    }
    const unsealed = await this.#unseal(payload, relayId);
    if (typeof unsealed === "string") return unsealed;
    const { envelope, from } = unsealed;
    const beginsSession = orNone(() => Envelope.read(envelope).type) === "pkm";
    return { relayId, from, beginsSession, open: (keep) => this.#open(unsealed, keep) };
  }

  async #openAndPlace(arrival: Arrival): Promise<Fate> {
    const { from, open, relayId } = arrival;
    // The end of the program stops an envelope that waits for the disk, and those behind it must not overtake it.
    if (this.app.ended.aborted) return "later";
    const keep: KeepLetter = (letter) => this.#letters.rowFor(relayId, letter);
    const opened = await whenThereIsRoom(this.app, () => open(keep));
    if (typeof opened === "string") {
      if (opened === "again" && relayId !== undefined) this.#awaitingSession.set(relayId, arrival);
      return this.#settle(relayId, from, opened);
    }
    const fate = this.#settle(relayId, from, "done");
    await this.#letters.place(relayId, opened);
    if (arrival.beginsSession) await this.#openAwaitingSession(from);
    return fate;
  }

  async #openAwaitingSession(sender: string): Promise<void> {
    for (const [relayId, arrival] of [...this.#awaitingSession]) {
      if (arrival.from !== sender) continue;
      this.#awaitingSession.delete(relayId);
      await this.#openAndPlace(arrival);
    }
  }

  /** What has no id only matters now, and never comes again. */
  #known(relayId: string | undefined): Known {
    const known = this.#envelopes.get(relayId ?? "") ?? { comings: 0, failures: 0 };
    if (relayId !== undefined) this.#envelopes.set(relayId, known);
    return known;
  }

  #writer(account: string, device?: string): Writer {
    const address = sessionAddress(account, device);
    const writer = this.#writers.get(address) ?? {};
    this.#writers.set(address, writer);
    return writer;
  }

  #inTurnOf<T>(sender: string, work: () => Promise<T>): Promise<T> {
    const turn: Promise<T> = this.#senders.run(sender, () =>
      work().finally(() => {
        this.#unfinished.delete(turn);
        return this.#letters.settlePlaced({ moreFollow: this.#senders.lengthOf(sender) > 1 });
      }),
    );
    this.#unfinished.set(turn, sender);
    return turn;
  }

  async #unseal(
    { from, ciphertext, at }: Json,
    relayId: string | undefined,
  ): Promise<UnsealedEnvelope | Fate> {
    const { log, newWords, relayAccountId, sealing } = this.app;
    let sender = asText(from);
    let text = asText(ciphertext);
    if (text !== undefined && sealedSender.isSealed(text)) {
      const opened = await sealing.openSealed(text);
      if (!opened) {
        log("security", "sealed_open_fail", { id: shortId(relayId) });
        // The envelope may be for keys that this device is about to get, and nothing opens before the algorithms are proven here.
        const opensLater = !(await pqKat.run()).ok || (await newWords.waitsForKeys());
        return opensLater ? "later" : "broken";
      }
      if (opened.from === relayAccountId && opened.inner.startsWith(keysPrefix))
        return takeRotationKeys(this.app, opened.inner.slice(keysPrefix.length));
      sender = opened.from;
      text = opened.inner;
      this.#noteSealer(readAccountName(sender));
    }
    if (!sender || !text) return "broken";
    const envelope = unwrapPv(text);
    const device = orNone(() => Envelope.read(envelope).sdev);
    const account = readAccountName(sender);
    if (account && (device === undefined || isDeviceName(device)))
      return { relayId, from: account, device, envelope, relayAt: relayAtMs(at) };
    log("security", "sender_name_refused");
    return "done";
  }

  #noteSealer(account: string | undefined): void {
    if (!account) return;
    const writer = this.#writer(account);
    if (!writer.hasSealed) this.app.log("crypto", "sealed_in", { peer: shortId(account) });
    writer.hasSealed = true;
  }

  async #open(arrival: UnsealedEnvelope, keep: KeepLetter): Promise<KeptLetter | Fate> {
    const { log, peerDevices, relayAccountId, sessions } = this.app;
    const { device, envelope, from, relayAt } = arrival;
    const short = { from: shortId(from) };
    if (await this.isFromBlocked(from)) {
      log("trust", "blocked_drop", short);
      return "done";
    }
    const hash = shaHex(envelope);
    if (this.#seen.wasOpened(hash)) {
      log("msg", "dup_wire_drop", short);
      return "done";
    }
    // The user's other devices say which one they are: a removed one is turned away as well.
    const isRefused =
      device === undefined
        ? from === relayAccountId
        : await peerDevices.dlRefusesSender(from, device, relayAt);
    if (isRefused) return this.#unopened(arrival, isRefused === "later" ? "later" : "refused");

    const letterOf = (body: Uint8Array, certified: boolean): KeptLetter => ({
      from,
      device,
      relayAt,
      certified,
      // What is no text is no JSON either, and goes the way of all that can't be read.
      text: orNone(() => fromUtf8(body)) ?? "",
    });
    const {
      body,
      certified = false,
      why,
    } = await sessions.ratchetDecrypt(from, envelope, {
      hash,
      alongside: (...letter) => keep(letterOf(...letter)),
    });
    if (!body) return this.#unopened(arrival, why);
    this.#seen.opened(hash);
    this.#writer(from).isUndecided = false;
    const writer = this.#writer(from, device);
    writer.isUntaken = false;
    if (writer.first === envelope) {
      writer.first = undefined;
      // What follows in the session has waited for it.
      this.app.connection.lookAgain();
    }
    if (device === undefined) this.#unreadable.nudgeDevlist(from);
    else if (certified) sessions.certified.heard(from, device);
    else if (from === relayAccountId) sessions.certified.heardOlder(device);
    return letterOf(body, certified);
  }

  #unopened(
    { device, envelope, from, relayAt, relayId }: UnsealedEnvelope,
    why: NonNullable<Opened["why"]>,
  ): Fate {
    const account = this.#writer(from);
    const writer = this.#writer(from, device);
    if (why === "later" && readEnvelope(envelope)?.first) writer.first = envelope;
    else if (writer.first === envelope) writer.first = undefined;
    // What follows such an envelope may be part of the session that it begins.
    const follows = writer.first !== undefined && (why === "no_session" || why === "failed");
    account.isUndecided = why === "later" || follows;
    if (account.isUndecided) return "later";
    if (why === "repeat" || why === "refused") return "done";
    const { groups, log } = this.app;
    groups.exchange.noteUnopened(from);
    if (why === "uncertified") writer.isUntaken = true;
    const t = orNone(() => Envelope.read(envelope).type);
    log("error", "decrypt_fail", { from: shortId(from), t, sdev: device !== undefined });
    this.app.aside("repair_fail", this.#unreadable.mend(from, device, envelope, relayAt));
    // What follows in a session that isn't taken will never open either.
    if (writer.isUntaken) return "done";
    if (why !== "no_session") return "broken";
    if (++this.#known(relayId).failures < mostFailures) return "again";
    log("error", "poison_dropped", { from: shortId(from) });
    return "done";
  }

  #settle(relayId: string | undefined, from: string, outcome: Fate): Fate {
    const { identity, relayChannel } = this.app;
    // Without keys nothing opens: that says nothing about the envelope.
    const fate = outcome === "done" || identity ? outcome : "later";
    if (relayId === undefined) return fate;
    this.#known(relayId).fate = fate;
    if (fate === "again" || fate === "broken") this.#giveUpLater(relayId, from);
    // Without a connection it comes again, and what waits to be sent isn't crowded out.
    if (fate === "done" && relayChannel?.joined) relayChannel.ack(relayId);
    return fate;
  }

  /** Gives up an envelope that doesn't open. It would come after each start, ahead of all that is new, for as long as the relay keeps it. */
  #giveUpLater(relayId: string, from: string): void {
    const { clock, connection, ended, sessions } = this.app;
    const { letInAt } = connection;
    const giveUp = async () => {
      const { fate } = this.#known(relayId);
      // A new connection brings it again, and maybe what it lacked.
      const isOver = ended.aborted || connection.letInAt !== letInAt || !connection.channelJoined;
      if (isOver || (fate !== "again" && fate !== "broken")) return;
      if (this.#writer(from).isUndecided || sessions.isRepairWaiting(from)) this.#giveUpLater(relayId, from);
      else this.#settle(relayId, from, "done");
    };
    // In its sender's turn: what it lacks may have come, and wait for room on the disk.
    clock.after(patience, () => this.#inTurnOf(from, giveUp));
  }

  /** Does here what another device of the user did in the chat with `peer`. */
  async applyOwnControl(peer: string, fields: Json, relayAt: number | undefined): Promise<void> {
    await applyInPair(this.app, { from: peer, fields, relayAt }, { isOwnCopy: true });
  }

  /** Whether this device already has a message, also one that isn't loaded, or that was deleted here, maybe with its chat. */
  async alreadyHaveWire(
    conversation: Conversation | undefined,
    from: string,
    wireId: string,
  ): Promise<boolean> {
    if (conversation?.messages.some((message) => message.wireId === wireId && isBy(message, from)))
      return true;
    const known = await this.app.messageStore.knownWire(conversation?.contact.id ?? "", wireId, from);
    if (known === "deleted") this.app.log("msg", "late_after_delete_drop", { from: shortId(from) });
    return known === "received" || known === "deleted";
  }

  /**
   * The chat for what this account has written. Strangers have to ask first, and that is on the disk before their chat
   * is: without the mark, it would count as accepted after a restart.
   */
  async conversationForSender(accountId: string, preAuth?: unknown, relayAt?: number): Promise<Conversation> {
    const { conversations, requests, storeBoot } = this.app;
    await conversations.deletionsDone();
    // Behind the lock there are no chats, and a friend would be taken for a stranger.
    const isNew = () => storeBoot.isOpen && !conversations.byAccount(accountId);
    const invited = isNew() ? await this.invitedBy(accountId, preAuth, relayAt) : undefined;
    const isStranger = isNew();
    const isAnswered = this.app.book.last("answered", accountId)?.value === true;
    if (isStranger && !invited && !isAnswered) await requests.quarantine(accountId);
    storeBoot.expectOpen();
    const conversation = this.connectedConversationFor(accountId);
    // Another device of the user may have told meanwhile that they needn't ask.
    if (isStranger && this.app.book.last("answered", accountId)?.value === true) requests.letIn(conversation);
    // Another device of the user may have been away for too long to hear this letter, and asks what it has missed.
    if (invited) this.app.book.heard("answered", accountId, true, this.app.connection.toldByRelay);
    if (invited === "link")
      this.app.aside("knock_name_fail", this.app.discovery.knocks.nameAnswer(conversation));
    if (typeof preAuth === "string")
      await this.app.zidure.sentRequests.noteRequestAccepted(preAuth, conversation);
    return conversation;
  }

  /** The chat of two with this account; a new one when there is none. */
  connectedConversationFor(accountId: string): Conversation {
    const { conversations, log } = this.app;
    const known = conversations.byAccount(accountId);
    if (known) return known;
    const nickname = accountId.slice(0, 6);
    const names = { nickname, handle: `velmura:${nickname}` };
    // An account may be called like the number of somebody else's chat.
    const id = /^\d+$/.test(accountId) ? conversations.newChatId() : `c${accountId}`;
    // The chat's messages decide where the list has it. A chat of which another device has told may have none for a long time.
    const conversation = conversations.create({ id, ...names, online: false, accountId }, { sortTs: 0 });
    log("msg", "convo_auto", { from: shortId(accountId) });
    return conversation;
  }

  /**
   * Within a turn of theirs. Whether they show a code from one of the user's invites, or from a request to talk that the user has sent
   * them in public.
   */
  async invitedBy(
    accountId: string,
    code: unknown,
    relayAt?: number,
  ): Promise<"link" | "request" | undefined> {
    if (typeof code !== "string") return undefined;
    const { invites, log, relayAccountId = "", zidure } = this.app;
    const vouching = () => {
      if (invites.vouches(code, relayAt)) return "link";
      return zidure.sentRequests.echoRequestVouches(code, accountId) ? "request" : undefined;
    };
    // Another device of the user may have given it away, and told this one before they wrote.
    if (!vouching()) await this.afterEarlierOf([relayAccountId], accountId);
    const by = vouching();
    const events = { link: "preauth_ok", request: "preauth_echo_request" };
    log("trust", by ? events[by] : "preauth_unknown", { from: shortId(accountId) });
    return by;
  }
}
