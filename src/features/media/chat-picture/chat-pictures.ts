import * as v from "valibot";
import { Family } from "#core/family.ts";
import { SerialByName } from "#core/serial.ts";
import { pieceOverhead } from "#crypto/media/media.ts";
import { upTo } from "#features/messaging/kinds/wire-fields.ts";
import { nextTime } from "#features/messaging/receiving/control.ts";
import { newItem } from "#features/messaging/sending/outbox/outbox-kinds.ts";
import { logError } from "#platform/log-error.ts";
import type { Conversation } from "#records/conversation.ts";
import { isAhead, madeAt } from "#records/last-change.ts";
import { type AwaitedPicture, beatenBy, type ChatPicture } from "#records/media/chat-picture.ts";
import type { Json } from "#records/message.ts";
import { shownName } from "#records/shown-name.ts";
import { resolveMedia } from "#storage/moved-paths.ts";
import { safeName } from "#storage/velmura-storage.ts";
import { whyFailed } from "#ui/attempt.ts";
import { isPassing } from "../receiving/fetch-blob.ts";
import type { Retriable } from "../transfers.ts";
import { isShrunk, mostBytes, shrinkChatPicture } from "./shrink.ts";

const noPicture = "That file is not a picture Velmura can read.";
const notSent = "The picture could not be sent. Try again when you are online.";

/** Any date, and room for later ones. */
const at = v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(2 ** 52));
/** What travels under "cbg". */
const change = v.union([
  v.object({ at, remove: v.literal(true) }),
  v.object({ at, blobId: v.pipe(upTo(512), v.nonEmpty()), key: upTo(64) }),
]);

type SealedFile = Pick<ChatPicture, "key" | "path">;
const noFile: SealedFile = { path: "", key: "" };

/** The picture behind a chat of two. Either side can set it for both, and the later one stays. */
export class ChatPictures extends Family implements Retriable {
  /** By chat. Whatever changes a chat's picture or its files takes a turn. */
  readonly #turns = new SerialByName();
  readonly #fetching = new Set<AwaitedPicture>();

  override chatDeleted({ contact: { id } }: Conversation): Promise<void> {
    return this.#turns.run(id, () => this.#sweep(id));
  }

  get hasWaiting(): boolean {
    const isWanted = ([chat, awaited]: [string, AwaitedPicture]) =>
      !this.#fetching.has(awaited) && !this.#isOffered(chat);
    return [...this.app.rows.awaitedChatPictures.all].some(isWanted);
  }

  async retryWaiting(): Promise<void> {
    this.fetchAwaited();
  }

  chatPictureOf({ contact }: Conversation): ChatPicture | undefined {
    const picture = this.app.rows.chatPictures.get(contact.id);
    return picture?.path ? picture : undefined;
  }

  /** Sets the picture of a chat, or takes it away without bytes. Gives why that can't be, and then nothing has changed. */
  async setChatPicture(
    conversation: Conversation,
    bytes: Uint8Array | undefined,
  ): Promise<string | undefined> {
    const { connection, log, program, quiet, secureStore } = this.app;
    const peer = conversation.contact.accountId;
    if (!peer || conversation.group) return "A background picture is for a chat with one person.";
    if (!bytes && !this.chatPictureOf(conversation)) return undefined;
    const jpeg = bytes && (await shrinkChatPicture(program.platform.pictures, bytes));
    if (bytes && !jpeg) return noPicture;
    if (jpeg && !(await secureStore.token.read())) return "Not connected to the relay yet.";
    // The quiet session tells nobody anything, and must not change what the real one shows.
    if (quiet.decoyActive || (jpeg && !connection.channelJoined)) return notSent;
    try {
      await this.#set(conversation, peer, jpeg);
    } catch (error) {
      logError(log, "chat_picture_upload_fail", error);
      return whyFailed(error, notSent);
    }
    log("chat", jpeg ? "chat_picture_set" : "chat_picture_removed");
    return undefined;
  }

  /** From the peer, or with `byMe` from a device of the user. Done once it is noted; the picture is fetched after that. */
  async handleIncomingChatPicture(
    peer: string,
    cbg: unknown,
    { byMe, relayAt }: { byMe: boolean; relayAt?: number | undefined },
  ): Promise<void> {
    const { connection, conversations, rows } = this.app;
    const chat = conversations.byAccount(peer)?.contact.id;
    const read = v.safeParse(change, cbg);
    if (chat === undefined || !read.success) return;
    const told = read.output;
    const { at } = madeAt(told.at, relayAt, connection.sharedNow);
    await this.#turns.run(chat, async () => {
      if ("remove" in told) return this.#apply(chat, { ...noFile, at, byMe, id: "" });
      const awaited = { at, byMe, id: told.blobId, key: told.key };
      const other = rows.awaitedChatPictures.get(chat);
      if (!this.#wins(chat, awaited) || (other && !beatenBy(other, awaited.at, awaited.id))) return;
      rows.awaitedChatPictures.set(chat, awaited);
      await rows.saved();
    });
    this.fetchAwaited();
  }

  async #set(conversation: Conversation, to: string, jpeg: Uint8Array | undefined): Promise<void> {
    const { conversations, outbox, relay, rows } = this.app;
    const chat = conversation.contact.id;
    const contentType = "image/jpeg";
    const sealed = jpeg && (await this.app.program.platform.seals.seal(jpeg));
    const id = sealed ? await relay.uploadBlob(contentType, sealed.blob) : "";
    await this.#turns.run(chat, async () => {
      if (!conversations.has(conversation)) throw new Error("the chat is gone or locked");
      // The user's choice wins, also over one that was dated by a clock that is ahead.
      const others = [rows.chatPictures.get(chat), rows.awaitedChatPictures.get(chat)];
      const at = nextTime(this.app, Math.max(...others.map((other) => other?.at ?? 0)));
      const cbg: Json = sealed
        ? { at, blobId: id, key: sealed.keyB64, contentType, size: jpeg.length }
        : { at, remove: true };
      try {
        const file = jpeg ? await this.#write(chat, at, jpeg) : noFile;
        await outbox.add([newItem("chatPicture", { chat, to }, { cbg })]);
        // The picture leaves now whatever comes, and the rows try again by themselves when the disk refuses them.
        await this.app.aside("chat_picture_unsaved", this.#apply(chat, { ...file, at, byMe: true, id }));
      } catch (error) {
        await this.#sweep(chat);
        throw error;
      }
    });
  }

  /** What has been told of and isn't here yet, but for that of strangers. */
  fetchAwaited(): void {
    const { connection, rows, storeBoot } = this.app;
    if (!connection.channelJoined || !storeBoot.isOpen) return;
    for (const [chat, awaited] of rows.awaitedChatPictures.all) {
      if (this.#fetching.has(awaited) || this.#isOffered(chat)) continue;
      this.#fetching.add(awaited);
      const fetched = this.#fetch(chat, awaited).finally(() => this.#fetching.delete(awaited));
      this.app.aside("chat_picture_download_fail", fetched);
    }
  }

  /** Fetches a chat's picture. One that can't be had for now stays awaited, and is tried again. */
  async #fetch(chat: string, awaited: AwaitedPicture): Promise<void> {
    const { media, program, relay, rows, storeBoot } = this.app;
    const isAwaited = () => rows.awaitedChatPictures.get(chat) === awaited;
    try {
      const { ciphertext } = await relay.downloadBlob(awaited.id, undefined, mostBytes + pieceOverhead);
      const bytes = await program.platform.seals.open(ciphertext, awaited.key, { spent: true });
      const jpeg = isShrunk(bytes) ? bytes : await shrinkChatPicture(program.platform.pictures, bytes);
      if (!jpeg) throw new Error("no picture");
      await this.#turns.run(chat, async () => {
        if (!isAwaited() || !storeBoot.isOpen) return;
        await this.#apply(chat, { ...awaited, ...(await this.#write(chat, awaited.at, jpeg)) });
      });
    } catch (error) {
      if (isPassing(error)) media.transfers.scheduleTransferRetry();
      else if (isAwaited()) rows.awaitedChatPictures.delete(chat);
      throw error;
    }
  }

  /** Whether a chat's picture is only offered yet: it waits until its sender is accepted, as their files do. */
  #isOffered(chat: string): boolean {
    const conversation = this.app.conversations.byId(chat);
    return !conversation || this.app.media.downloads.isUnwelcome(conversation);
  }

  #wins(chat: string, { at, id }: Pick<ChatPicture, "at" | "id">): boolean {
    const { connection, rows } = this.app;
    const current = rows.chatPictures.get(chat);
    return !current || isAhead(current.at, connection.sharedNow) || beatenBy(current, at, id);
  }

  /** Within the chat's turn. */
  async #apply(chat: string, picture: ChatPicture): Promise<void> {
    const { contacts, conversations, outgoing, rows } = this.app;
    const conversation = conversations.byId(chat);
    if (conversation && this.#wins(chat, picture)) {
      const hadOne = this.chatPictureOf(conversation) !== undefined;
      const awaited = rows.awaitedChatPictures.get(chat);
      rows.chatPictures.set(chat, picture);
      if (awaited && !beatenBy(picture, awaited.at, awaited.id)) rows.awaitedChatPictures.delete(chat);
      const notice = noticeOf(picture, shownName(contacts.contactDisplay(conversation.contact)));
      if (picture.path || hadOne) outgoing.insertSystemNotice(conversation, notice);
      this.app.changed(conversation);
    }
    await this.#sweep(chat);
  }

  /** Under a name of its own, so that the picture that shows stays whole until this one takes its place. */
  #write(chat: string, at: number, jpeg: Uint8Array): Promise<SealedFile> {
    const { rows, storage } = this.app;
    const name = `${prefixOf(chat)}${at}`;
    const isTaken = rows.chatPictures.get(chat)?.path.endsWith(`${name}.jpg.enc`);
    return storage.sealAndWrite("profile", `${name}${isTaken ? "b" : ""}.jpg.enc`, jpeg);
  }

  /** Deletes all files of the chat but the one that its row names, once that row is on the disk. */
  async #sweep(chat: string): Promise<void> {
    const { program, rows, storage } = this.app;
    await rows.saved();
    const folder = storage.dirFor("profile");
    for (const { name } of await program.platform.files.list(folder)) {
      const used = resolveMedia(rows.chatPictures.get(chat)?.path ?? "", storage);
      if (name.startsWith(prefixOf(chat)) && `${folder}/${name}` !== used)
        await storage.deleteSealed(`${folder}/${name}`);
    }
  }
}

function noticeOf({ byMe, path }: ChatPicture, peer: string): string {
  if (byMe) return path ? "You set a chat background for both of you" : "You removed the chat background";
  return path ? `${peer} set a chat background for both of you` : `${peer} removed the chat background`;
}

function prefixOf(chat: string): string {
  return safeName(`chatbg_${chat}_`);
}
