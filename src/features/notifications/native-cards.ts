import * as v from "valibot";
import { day } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { readJsonObject } from "#core/json.ts";
import { Serial } from "#core/serial.ts";
import type { Timer } from "#platform/clock.ts";
import type { SecureStore } from "#storage/secure-store.ts";
import { posterPathFor, type VelmuraStorage } from "#storage/velmura-storage.ts";

/** While much is changing, they are written so often. Nobody closes the window so soon after they have muted somebody. */
const pause = 250;
const tokenLasts = 7 * day;

const cardSchema = v.object({
  /** What the user calls this person. */
  n: v.string(),
  /** The keys with which their devices seal the previews of what they write here, parted by blanks. */
  k: v.optional(v.string()),
  /** Nothing is told of them. */
  m: v.optional(v.boolean()),
  /** They have asked to write, so no text of theirs is shown. */
  q: v.optional(v.boolean()),
  /** Their picture, beside which lies a copy for notices: its path and its key. */
  i: v.optional(v.object({ p: v.string(), k: v.string() })),
});

const cardsSchema = v.object({
  /** Lets the host look at previews, and at nothing else. */
  peek: v.string(),
  /** Texts that may hurt are covered. */
  blur: v.boolean(),
  /** By account. */
  peers: v.record(v.string(), cardSchema),
});

export type NativeCards = v.InferOutput<typeof cardsSchema>;

export function readNativeCards(text: string | undefined): NativeCards | undefined {
  const read = v.safeParse(cardsSchema, readJsonObject(text ?? ""));
  return read.success ? read.output : undefined;
}

/** The picture that the window has left for a notice of this payload. */
export async function cardPicture(
  secureStore: Pick<SecureStore, "nativeCards">,
  storage: VelmuraStorage,
  payload: string,
): Promise<Uint8Array | undefined> {
  const [kind, account = ""] = payload.split(":");
  const cards = kind === "msg" ? readNativeCards(await secureStore.nativeCards.read()) : undefined;
  const picture = cards?.peers[account]?.i;
  return picture && storage.readSealed(posterPathFor(picture.p), picture.k);
}

/**
 * Leaves the host what it takes to tell who has written, and what, once no window is there. It lies in the key store, which the
 * host reads without opening the account. There is none while notices may show neither.
 */
export class NativeCardStore extends Family {
  #peek: { token: string; at: number } | undefined;
  /** As it lies in the key store. */
  #stored: string | undefined;
  #wait: Timer | undefined;
  #isOutdated = false;
  #isWithdrawn = false;
  /** By the paths of friends' pictures: there is a copy for notices. False where there can't be one, or not yet. */
  readonly #copied = new Map<string, boolean>();
  readonly #copying = new Serial();

  override async load(): Promise<void> {
    this.#stored = await this.app.secureStore.nativeCards.read();
    for (const { i } of Object.values(readNativeCards(this.#stored)?.peers ?? {}))
      if (i) this.#copied.set(i.p, true);
    this.app.listen(() => this.#follow());
  }

  override joined(): void {
    this.app.aside("peek_fail", this.syncNseStore());
  }

  override accountForgotten(): Promise<void> {
    this.#peek = undefined;
    return this.#keep(undefined);
  }

  /**
   * Withdraws the pictures and names for notices before somebody else is shown another Velmura. The next opening of the account brings them
   * back.
   */
  withdraw(): Promise<void> {
    this.#isWithdrawn = true;
    return this.#keep(undefined);
  }

  async syncNseStore(): Promise<void> {
    const { clock, devices, log, relay } = this.app;
    if (this.#isAllowed && !(this.#peek && clock.now() - this.#peek.at < tokenLasts)) {
      // The relay gives a token only to a device that it knows.
      await devices.ensureDeviceRecord();
      const token = devices.deviceId && (await relay.mintPeekToken(devices.deviceId));
      if (token) {
        this.#peek = { token, at: clock.now() };
        log("push", "peek_minted");
      }
    }
    this.#follow();
  }

  /**
   * Nothing while the host may tell neither names nor texts: behind the lock, before a changed PIN is typed, on a lost device, or where the
   * user doesn't want it.
   */
  nativeCardBundle(): NativeCards | undefined {
    const { blocks, chatSettings, contacts, conversations, requests, rows, sealing, settings } = this.app;
    if (!this.#isAllowed || !this.#peek) return undefined;
    const peers: NativeCards["peers"] = {};
    // Who is blocked is silent without a chat too.
    for (const account of blocks.blockedPeers) {
      const k = sealing.previewKeysOf(account);
      if (k) peers[account] = { n: "", k, m: true };
    }
    for (const { contact } of conversations.all) {
      const { accountId, id } = contact;
      if (!accountId) continue;
      const k = sealing.previewKeysOf(accountId);
      const { path = "", key: pictureKey } = rows.peerAvatars.get(accountId) ?? {};
      const hasPicture = settings.showNotifAvatars && this.#copied.get(path);
      const isSilent = chatSettings.isMutedChat(id) || blocks.blocksMessages(accountId);
      peers[accountId] = {
        n: contacts.contactDisplay(contact),
        ...(k && { k }),
        ...(isSilent && { m: true }),
        ...(requests.isRequest(accountId) && { q: true }),
        ...(hasPicture && pictureKey && { i: { p: path, k: pictureKey } }),
      };
    }
    return { peek: this.#peek.token, blur: settings.safetyReceiverBlur, peers };
  }

  get #isAllowed(): boolean {
    const { accountPin, appLock, connection, program, quiet, settings } = this.app;
    const isLost = program.lostRun.lostPhase !== "none" || connection.eraseAt !== undefined;
    return (
      settings.richPreviews &&
      settings.showMessagePreviews &&
      !(appLock.appLockEnabled || accountPin.isRefused || isLost || quiet.decoyActive || this.#isWithdrawn)
    );
  }

  /** Names, mutes, keys and settings are all in there, so any change may be one of it. */
  #follow(): void {
    const { clock, ended, quiet, storeBoot } = this.app;
    if (ended.aborted || quiet.decoyActive || this.#isWithdrawn) return;
    if (!this.#isAllowed) {
      // At once: whoever has just turned the lock on may close the window next.
      if (this.#stored !== undefined) this.app.aside("native_cards_unsaved", this.#keep(undefined));
      return;
    }
    this.#isOutdated = true;
    // Without the chats, nobody can tell what would be in it.
    if (this.#wait || !storeBoot.isOpen || !this.#peek) return;
    this.#isOutdated = false;
    this.#wait = clock.after(pause, () => {
      this.#wait = undefined;
      if (this.#isOutdated) this.#follow();
    });
    const text = JSON.stringify(this.nativeCardBundle());
    if (text !== this.#stored) this.app.aside("native_cards_unsaved", this.#keep(text));
    this.#copyPictures();
  }

  /** One after the other, since each has to be decoded. */
  #copyPictures(): void {
    const { avatarPhotos, conversations, rows, settings } = this.app;
    if (!settings.showNotifAvatars) return;
    for (const { contact } of conversations.all) {
      const { accountId = "" } = contact;
      const path = rows.peerAvatars.get(accountId)?.path;
      if (!path || this.#copied.has(path)) continue;
      this.#copied.set(path, false);
      void this.#copying.run(async () => {
        // A picture that can't be drawn is left out.
        if (!(await avatarPhotos.keepNoticeCopy(accountId).catch(() => false))) return;
        this.#copied.set(path, true);
        this.#follow();
      });
    }
  }

  #keep(text: string | undefined): Promise<void> {
    this.#stored = text;
    return this.app.secureStore.nativeCards.keep(text);
  }
}
