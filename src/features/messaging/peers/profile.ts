import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { previewCrypto } from "#crypto/sessions/preview-crypto.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Json } from "#records/message.ts";

/** In place of a stamp: this person has some profile of the user, and it isn't known which. */
const someProfile = "";
/** For somebody who was told nothing. */
const noProfile = "|";
/** In a stamp, in place of the lines: this person has the picture, and it isn't known which lines. */
const someLines = "\n";
/** In a stamp, in place of the picture: the user hides it from this person. */
const hidden = "-";

/** What people are told once and not with each message: the user's picture, status line and caller tune, and how to open previews. */
export class Profile extends Family {
  /** Which profile is on its way to whom, by their accounts. */
  readonly #sending = new Map<string, string>();
  /**
   * Who hears from this device too that the user has no picture any more. That may reach them after the next picture from the other
   * device, so they get that one from both as well.
   */
  readonly #withdrawnFrom = new Set<string>();
  /** Who was told in this run how to open previews. */
  readonly #previewKeySentTo = new Set<string>();
  /** Asking costs a few bytes, and answering an upload. */
  readonly #answered = new OncePer(this.app.clock, minute);

  /** Sends the profile to those who were out of reach when it changed. */
  override joined(): void {
    this.app.aside(
      "profile_fail",
      this.#sendToAll((peer) => this.#isOwed(peer)),
    );
  }

  /** For somebody to whom the user has just written, or whom they let write. */
  maybeSendAvatar(peer: string): void {
    this.app.aside("profile_fail", this.#offer(peer));
  }

  /** This person may have missed it, since the session with them was lost. */
  offerAgain(peer: string): void {
    this.#previewKeySentTo.delete(peer);
    this.#forget(peer);
    this.maybeSendAvatar(peer);
  }

  override accountReplaced(): void {
    const { avatarSent } = this.app.rows;
    for (const peer of [...avatarSent.all.keys()]) avatarSent.delete(peer);
    this.#previewKeySentTo.clear();
  }

  previewKeyChanged(): void {
    this.#previewKeySentTo.clear();
  }

  /** Whoever asks again too soon gets it with the user's next message, or after the next join. */
  answerProfileRequest(peer: string): void {
    const { groups, protection } = this.app;
    protection.askAgain(peer);
    if (this.#answered.take(peer)) {
      this.sendAgain(peer);
      this.app.aside("group_told_fail", groups.states.tellAgain(peer));
    } else this.#forget(peer);
  }

  /**
   * Has these people tell this device again what it has missed: messages that never came, and what was changed and taken back. Whoever the
   * gate turns away isn't asked. Done once the questions to friends are on the disk.
   */
  async ask(accounts: Iterable<string>): Promise<void> {
    const { controls, conversations, devices, disappearing, gate, relayAccountId } = this.app;
    // Since 0, they repeat all their changes, but no message that has arrived.
    const changes = { op: "rekey_ping", dev: devices.deviceId, since: 0 };
    const asked = new Set(accounts);
    asked.delete(relayAccountId ?? "");
    const all = [...asked];
    const friends = all.filter((account) => gate.admits(account));
    const isAsked = ({ contact: { accountId = "" }, group }: Conversation) =>
      (group?.members ?? [accountId]).some((account) => asked.has(account));
    await disappearing.keepAsWritten(conversations.all.filter(isAsked));
    await controls.queueAll(
      friends.flatMap((to) => [
        { to, ctl: { op: "profile_req" } },
        { to, ctl: changes },
      ]),
    );
    // One after the other, since the keys of these people may have to be fetched first.
    for (const fellow of all.filter((account) => !friends.includes(account)))
      await controls.sendControl(fellow, changes, { late: noLimit, exception: "member" });
  }

  /**
   * For somebody who lacks what was sent, such as on a new device. A device of the user that never sent them a profile
   * stays silent: its empty one would withdraw what another has sent.
   */
  sendAgain(peer: string): void {
    this.#previewKeySentTo.delete(peer);
    if (!this.app.rows.avatarSent.has(peer)) return;
    this.#forget(peer);
    this.app.aside("profile_fail", this.sendAvatarTo(peer));
  }

  /** The user has changed it. */
  profileChanged(): void {
    if (this.app.settings.connectedMode) this.app.aside("profile_fail", this.#sendToAll());
  }

  /** Another device of the user has told people an older one since. */
  tellAgain(): void {
    for (const peer of [...this.app.rows.avatarSent.all.keys()]) this.#forget(peer);
    this.profileChanged();
  }

  /** Another device of the user has changed it, and tells people. Here, only those are owed it who lacked something before. */
  async follow(change: () => Promise<void>): Promise<void> {
    const { conversations, rows } = this.app;
    const told = conversations.all.flatMap(({ contact: { accountId } }) =>
      accountId && this.#toldTo(accountId) === this.#stampFor(accountId) ? accountId : [],
    );
    await change();
    // The other device may not know everybody. Whoever is to see no picture any more hears it from both.
    const shows = (stamp: string) => !hasPicture(stamp, "") && !hasPicture(stamp, hidden);
    for (const peer of told) {
      const stamp = this.#stampFor(peer);
      if (shows(this.#toldTo(peer)) && !shows(stamp)) this.#withdrawnFrom.add(peer);
      else if (!shows(stamp) || !this.#withdrawnFrom.delete(peer)) rows.avatarSent.set(peer, stamp);
    }
    this.profileChanged();
  }

  /** Notes that another device of the user knows this person, and has told them the profile. */
  toldElsewhere(peer: string): void {
    const { avatarSent } = this.app.rows;
    if (!avatarSent.has(peer)) avatarSent.set(peer, this.#stampFor(peer));
  }

  /** Sends the profile to somebody who doesn't have it yet. */
  async sendAvatarTo(peer: string): Promise<void> {
    const { avatars, connection, gate, log, outgoing, rows } = this.app;
    const stamp = this.#stampFor(peer);
    const isOutdated = avatars.own.hasWaiting;
    const latest = this.#toldTo(peer);
    const isUnderWay = (this.#sending.get(peer) ?? latest) === stamp;
    if (!connection.channelJoined || isUnderWay || !gate.admits(peer)) return;
    const to = shortId(peer);
    this.#sending.set(peer, stamp);
    // A picture that is slow to upload must not arrive after a later one, or after its removal.
    const isWanted = () => this.#stampFor(peer) === stamp && avatars.own.hasWaiting === isOutdated;
    try {
      // The profile may arrive although no answer comes back.
      const picture = this.#pictureFor(peer);
      rows.avatarSent.set(peer, hasPicture(latest, picture) ? `${picture}|${someLines}` : someProfile);
      const profile = await this.#pictureRecord(peer, latest);
      const body = profile && { ...outgoing.idWire(), ...this.#lines(latest), profile };
      if (!body || !(await outgoing.sealFanOut(peer, body, { isWanted }))) return;
      const isWhole = latest !== someProfile || !isOutdated;
      if (isWhole && this.#sending.get(peer) === stamp) rows.avatarSent.set(peer, stamp);
      log("profile", "avatar_sent", { to });
    } catch (error) {
      logError(log, "avatar_send_fail", error, { to });
    } finally {
      if (this.#sending.get(peer) === stamp) this.#sending.delete(peer);
      // The waiting profile was dropped, since more is known by now.
      if (avatars.own.hasWaiting !== isOutdated) this.app.aside("profile_fail", this.sendAvatarTo(peer));
    }
  }

  async #offer(peer: string): Promise<void> {
    if (!this.app.gate.admits(peer)) return;
    if (this.#isOwed(peer)) await this.sendAvatarTo(peer);
    await this.#sendPreviewKey(peer);
  }

  async #sendPreviewKey(peer: string): Promise<void> {
    const { controls, conversations, log, relayChannel, sealing } = this.app;
    const conversation = conversations.byAccount(peer);
    const k = sealing.myNpkB64 && previewCrypto.pairwiseNpk(sealing.myNpkB64, peer);
    if (!relayChannel || !conversation || !k || this.#previewKeySentTo.has(peer)) return;
    this.#previewKeySentTo.add(peer);
    await controls.sendControl(conversation, { op: "npk", k }, { late: noLimit });
    log("push", "npk_sent", { to: shortId(peer), pair: true });
  }

  /** Sends the profile to all for whom it is due, one after the other, since there may be a thousand. */
  async #sendToAll(isDue: (peer: string) => boolean = () => true): Promise<void> {
    for (const { contact } of this.app.conversations.all)
      if (contact.accountId && isDue(contact.accountId)) await this.sendAvatarTo(contact.accountId);
  }

  /** An empty profile is owed only to those who have had another, which it withdraws. */
  #isOwed(peer: string): boolean {
    const { avatars, handles, rows } = this.app;
    const hasSome = Boolean(avatars.myAvatarPath || handles.myStatus || this.#callerTune);
    return hasSome || rows.avatarSent.has(peer);
  }

  /** What is on its way may be dropped for something newer, so it doesn't count. */
  #toldTo(peer: string): string {
    return this.app.rows.avatarSent.get(peer) ?? noProfile;
  }

  /**
   * What goes under "profile". Nothing when the picture can't be read. Each person gets a blob of their own. An empty record leaves
   * them the picture that they have: it is the right one, or this device doesn't know yet which one is.
   */
  async #pictureRecord(peer: string, latest: string): Promise<Json | undefined> {
    const { avatars, book, program, relay } = this.app;
    const path = this.#pictureFor(peer);
    if (hasPicture(latest, path)) return {};
    if (path === hidden) return { remove: true };
    if (avatars.own.hasWaiting) return {};
    const hadOne = latest !== someProfile && !hasPicture(latest, hidden);
    if (!path) return hadOne || book.last("picture", "") ? { remove: true } : {};
    const picture = await avatars.files.read(path);
    if (!picture) return undefined;
    const contentType = "image/jpeg";
    const { blob, keyB64: key } = await program.platform.seals.seal(picture);
    // Only its reader will hold it, so the relay deletes it once their devices have it.
    const blobId = await relay.uploadBlob(contentType, blob, { holders: 1 });
    return { blobId, key, contentType, size: picture.length };
  }

  /** The status line and the caller tune. One that was never known here is left out: an empty one would take away another device's. */
  #lines(latest: string): Json {
    const { book, handles } = this.app;
    const hadSome = latest !== someProfile && !latest.endsWith("|");
    const none = (kind: "status" | "tune") => (hadSome || book.last(kind, "") ? "" : undefined);
    return { st: handles.myStatus ?? none("status"), ct: this.#callerTune || none("tune") };
  }

  /** The mark by which a profile is told from an earlier one: the picture's path, the status line and the caller tune. */
  #stampFor(peer: string): string {
    const stamp = `${this.#pictureFor(peer)}|${this.app.handles.myStatus ?? ""}`;
    return this.#callerTune ? `${stamp}\n${this.#callerTune}` : stamp;
  }

  /** Empty when there is none. */
  #pictureFor(peer: string): string {
    const { avatars, flashes } = this.app;
    return flashes.audience.flashAudienceAllows(peer) ? (avatars.myAvatarPath ?? "") : hidden;
  }

  get #callerTune(): string {
    return this.app.calls.preferences.myCallerTune ?? "";
  }

  #forget(peer: string): void {
    this.#sending.delete(peer);
    const { avatarSent } = this.app.rows;
    if (avatarSent.has(peer)) avatarSent.set(peer, someProfile);
  }
}

function hasPicture(stamp: string, picture: string): boolean {
  return stamp.startsWith(`${picture}|`);
}
