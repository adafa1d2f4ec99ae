import { Family } from "#core/family.ts";
import { previewCrypto } from "#crypto/sessions/preview-crypto.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import { bodyBytes } from "../sending/wire-body.ts";

/** What people are told once and not with each message: the user's status line, and how to open previews. */
export class Profile extends Family {
  /** Which profile is on its way to whom, by their accounts. */
  readonly #sending = new Map<string, string>();
  /** Who was told in this run how to open previews. */
  readonly #previewKeySentTo = new Set<string>();

  /** Some were out of reach when it changed. */
  override joined(): void {
    if (this.app.handles.myStatus || this.#callerTune) this.app.aside("profile_fail", this.#sendToAll());
  }

  /** For somebody to whom the user has just written, or whom they let write. */
  maybeSendAvatar(peer: string): void {
    this.app.aside("profile_fail", this.#offer(peer));
  }

  /** This person may have missed it, since the session with them was lost. */
  offerAgain(peer: string): void {
    this.#forget(peer);
    this.maybeSendAvatar(peer);
  }

  /** This person asks for it. */
  async answerProfileRequest(peer: string): Promise<void> {
    this.#forget(peer);
    await this.sendAvatarTo(peer);
  }

  /** The user has changed it. */
  profileChanged(): void {
    if (this.app.settings.connectedMode) this.app.aside("profile_fail", this.#sendToAll());
  }

  /** Only to those who don't have it yet. */
  async sendAvatarTo(peer: string): Promise<void> {
    const { contacts, handles, log, outgoing, relayChannel, rows } = this.app;
    const stamp = this.#stamp;
    const latest = this.#sending.get(peer) ?? rows.avatarSent.get(peer);
    if (!relayChannel || latest === stamp || contacts.isOfficial(peer)) return;
    const to = shortId(peer);
    this.#sending.set(peer, stamp);
    const body = {
      ...outgoing.idWire(),
      st: handles.myStatus ?? "",
      ct: this.#callerTune,
      profile: { remove: true },
    };
    try {
      if (!(await outgoing.sealFanOut(peer, bodyBytes(body)))) return;
      if (this.#sending.get(peer) === stamp) rows.avatarSent.set(peer, stamp);
      log("profile", "avatar_sent", { to });
    } catch (error) {
      logError(log, "avatar_send_fail", error, { to });
    } finally {
      if (this.#sending.get(peer) === stamp) this.#sending.delete(peer);
    }
  }

  async #offer(peer: string): Promise<void> {
    if (!this.app.gate.admits(peer)) return;
    if (this.app.handles.myStatus || this.#callerTune) await this.sendAvatarTo(peer);
    await this.#sendPreviewKey(peer);
  }

  async #sendPreviewKey(peer: string): Promise<void> {
    const { contacts, controls, conversations, log, relayChannel, sealing } = this.app;
    const conversation = conversations.byAccount(peer);
    const k = sealing.myNpkB64 && previewCrypto.pairwiseNpk(sealing.myNpkB64, peer);
    const isKnown = this.#previewKeySentTo.has(peer) || contacts.isOfficial(peer);
    if (!relayChannel || !conversation || !k || isKnown) return;
    this.#previewKeySentTo.add(peer);
    await controls.sendControl(conversation, { op: "npk", k });
    log("push", "npk_sent", { to: shortId(peer), pair: true });
  }

  /** One after the other, since there may be a thousand. */
  async #sendToAll(): Promise<void> {
    for (const { contact } of this.app.conversations.all)
      if (contact.accountId) await this.sendAvatarTo(contact.accountId);
  }

  /** By which a profile is told from an earlier one. The path of a picture stands before the line. */
  get #stamp(): string {
    return `|${this.app.handles.myStatus ?? ""}${this.#callerTune && `\n${this.#callerTune}`}`;
  }

  get #callerTune(): string {
    return this.app.calls.preferences.myCallerTune ?? "";
  }

  #forget(peer: string): void {
    this.#sending.delete(peer);
    this.app.rows.avatarSent.delete(peer);
  }
}
