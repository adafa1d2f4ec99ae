import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { KeptSet } from "#storage/kept-set.ts";

/** A longer name of an organisation is none. */
const longestLabel = 80;

/** What the user has decided for a single chat, or for a single person. */
export class ChatSettings extends Family {
  /** Both by the ids of chats. */
  readonly starred = new KeptSet(this.app.secureStore.starred);
  readonly muted = new KeptSet(this.app.secureStore.muted);
  /** By accounts, as all that follows. */
  readonly archived = new KeptSet(this.app.secureStore.archived);
  /** No warnings about what these people write. */
  readonly safetyMutedChats = new KeptSet(this.app.secureStore.safetyMuted);
  #galleryByPeer = new Map<string, boolean>();
  /** The organisations that archive what these people write and read. */
  #peerArchived = new Map<string, string>();

  override async load(): Promise<void> {
    const { secureStore } = this.app;
    for (const set of [this.starred, this.muted, this.archived, this.safetyMutedChats]) await set.load();
    this.#galleryByPeer = await secureStore.galleryByHandle.read();
    const archives = await secureStore.peerArchived.read();
    this.#peerArchived = new Map([...archives].filter(([, label]) => isLabel(label)));
  }

  override async chatDeleted({ contact: { accountId, id } }: Conversation): Promise<void> {
    await Promise.all([
      this.starred.put(id, false),
      this.muted.put(id, false),
      accountId && this.archived.put(accountId, false),
      accountId && this.safetyMutedChats.put(accountId, false),
      accountId && this.#galleryByPeer.delete(accountId) && this.#saveGallery(),
    ]);
  }

  override async metAgain(from: string, to: string): Promise<void> {
    for (const set of [this.archived, this.safetyMutedChats])
      if (await set.put(from, false)) await set.put(to, true);
    const saves = this.#galleryByPeer.get(from);
    if (saves === undefined) return;
    this.#galleryByPeer.delete(from);
    this.#galleryByPeer.set(to, saves);
    await this.#saveGallery();
  }

  isStarred(conversation: string): boolean {
    return this.starred.has(conversation);
  }

  async toggleStar({ contact: { id } }: Conversation): Promise<void> {
    await this.starred.put(id, !this.starred.has(id));
    this.app.log("ui", "star", { on: this.starred.has(id) });
    this.app.changed();
  }

  isMutedChat(conversation: string): boolean {
    return this.muted.has(conversation);
  }

  async toggleMute({ contact: { id } }: Conversation): Promise<void> {
    await this.muted.put(id, !this.muted.has(id));
    this.app.log("ui", "mute_toggle", { on: this.muted.has(id) });
    this.app.changed();
  }

  /** Whether what may hurt is covered in the chat with this peer. In a group it always is. */
  safetyWarnsIn(peer: string | undefined): boolean {
    return peer === undefined || !this.safetyMutedChats.has(peer);
  }

  async setSafetyWarnIn(peer: string, on: boolean): Promise<void> {
    await this.safetyMutedChats.put(peer, !on);
    this.app.log("safety", on ? "chat_unmuted" : "chat_muted");
    this.app.changed();
  }

  muteSafetyChat(peer: string): Promise<void> {
    return this.setSafetyWarnIn(peer, false);
  }

  /** Whether what this person sends is saved beside Velmura. */
  savesToGallery(peer: string | undefined): boolean {
    return this.#galleryByPeer.get(peer ?? "") ?? this.app.settings.saveToGallery;
  }

  /** Whether that was chosen for this person, and doesn't follow the setting. */
  galleryOverriddenFor(peer: string | undefined): boolean {
    return this.#galleryByPeer.has(peer ?? "");
  }

  async setSaveToGalleryFor(peer: string, on: boolean): Promise<void> {
    const changed = new Map(this.#galleryByPeer).set(peer, on);
    await this.app.secureStore.galleryByHandle.save(changed);
    this.#galleryByPeer = changed;
    this.app.log("media", "save_to_gallery_handle", { on });
    this.app.changed();
  }

  #saveGallery(): Promise<void> {
    return this.app.secureStore.galleryByHandle.keep(this.#galleryByPeer);
  }

  isArchived(accountId: string | undefined): boolean {
    return this.archived.has(accountId);
  }

  async setArchived(accountId: string, on: boolean): Promise<void> {
    await this.archived.put(accountId, on);
    this.app.log("contact", on ? "archived" : "unarchived", { acct: shortId(accountId) });
    this.app.changed();
  }

  /** An archived chat comes back when something is written in it. Whoever places that tells the views. */
  maybeUnarchive(accountId: string): void {
    this.app.aside("unarchive_fail", this.archived.put(accountId, false));
  }

  /** The organisation that archives this person's chats. */
  archivedBy(accountId: string | undefined): string | undefined {
    return accountId === undefined ? undefined : this.#peerArchived.get(accountId);
  }

  /** People whose organisation archives their chats say so with each message; others say nothing at all. */
  learnArchive(from: string, organisation: unknown): void {
    const label = asText(organisation)?.trim();
    if (label === undefined || from === this.app.relayAccountId) return;
    const valid = isLabel(label);
    if (this.#peerArchived.get(from) === (valid ? label : undefined)) return;
    if (valid) this.#peerArchived.set(from, label);
    else this.#peerArchived.delete(from);
    this.app.aside("peer_archived_fail", this.app.secureStore.peerArchived.keep(this.#peerArchived));
    this.app.log("org", "peer_archived", { from: shortId(from), on: label !== "" });
    this.app.changed();
  }
}

function isLabel(text: string): boolean {
  return text.length > 0 && text.length <= longestLabel;
}
