import { Family } from "#core/family.ts";
import { sendCard } from "#features/cards/send-card.ts";
import type { ReplyRef } from "#features/media/sending/sending.ts";
import { logError } from "#platform/log-error.ts";
import type { Conversation } from "#records/conversation.ts";
import { decodeMmRef, encodeMmRef, type MmRef, selfIdentity } from "#records/media/mm-ref.ts";
import type { Message } from "#records/message.ts";
import type { MmPack, MmTemplate } from "../packs/mm-pack.ts";
import { characterIdentity, type MmIdentity } from "./mm-identity.ts";
import { expressionPng } from "./paint-expression.ts";

/** In pixels, of a reaction that leaves Velmura. */
const pngSide = 512;

/** Whose own face a reaction may show; nothing for the user's. */
export function faceOwner(
  { contact }: Conversation,
  { filedFromAccount, mine, senderId }: Message,
): string | undefined {
  return mine ? filedFromAccount : (senderId ?? contact.accountId);
}

/** Reactions as messages. */
export class Expressions extends Family {
  /**
   * Whether it was placed in the chat. One with the user's own face isn't sent: only other devices make those. Fails, and leaves
   * nothing behind, when it can't be kept.
   */
  async sendExpression(
    conversation: Conversation,
    ref: MmRef,
    { reply }: { reply?: ReplyRef | undefined } = {},
  ): Promise<boolean> {
    if (ref.identity === selfIdentity) return false;
    return (await sendCard(this.app, conversation, "expression", encodeMmRef(ref), { reply })) !== undefined;
  }

  /** Called when a message has come from this person. One with their own face also shows in what mood they are. */
  noteArrival(from: string, { mediaKind, text }: Message): void {
    const ref = mediaKind === "expression" ? decodeMmRef(text) : undefined;
    if (ref?.identity !== selfIdentity) return;
    this.app.faces.moods.noteMood(from, ref);
    this.app.faces.cards.noteReaction(from);
  }

  /** Called when a message is about to leave for this person. A reaction with the user's own face takes that face along. */
  noteSending(to: string, { mediaKind, text }: Message): void {
    if (mediaKind === "expression" && decodeMmRef(text)?.identity === selfIdentity)
      this.app.faces.cards.maybeSendFaceCard(to);
  }

  /** Whose face the reference names. `sender` is none for the user's own message. */
  async mmFaceFor({ identity, packId }: MmRef, sender: string | undefined): Promise<MmIdentity | undefined> {
    const { cards, identities, packs } = this.app.faces;
    if (identity === selfIdentity) {
      const path = cards.pathOf(sender);
      return path === undefined ? undefined : identities.mmIdentityAt(path);
    }
    const pack = packs.mmPack(packId);
    return pack && this.#characterFace(pack, identity);
  }

  /** A picture for other programs. Nothing when its pack isn't here. */
  async reactionPng(conversation: Conversation, message: Message): Promise<Uint8Array | undefined> {
    const { assets, packs } = this.app.faces;
    const ref = decodeMmRef(message.text);
    const pack = ref && packs.mmPack(ref.packId);
    const template = pack?.templates.find(({ id }) => id === ref?.templateId);
    if (!ref || !pack || !template) return undefined;
    const sender = faceOwner(conversation, message);
    const held = assets.firstFrame(pack, template, pngSide);
    try {
      const [frame] = await held.frames;
      const identity = (await this.mmFaceFor(ref, sender)) ?? (await this.mmFallbackFace(pack, template));
      return frame && (await expressionPng(pngSide, frame, template, identity, this.app.faces.mesh));
    } catch (error) {
      logError(this.app.log, "reaction_png_fail", error);
      return undefined;
    } finally {
      held.release();
    }
  }

  /** The character that the template was drawn for stands in for a face that isn't there. */
  mmFallbackFace(pack: MmPack, { character }: MmTemplate): Promise<MmIdentity | undefined> {
    return this.#characterFace(pack, character);
  }

  async #characterFace(pack: MmPack, id: string): Promise<MmIdentity | undefined> {
    const character = pack.characters.find((one) => one.id === id);
    return character && characterIdentity(await this.app.faces.assets.characterFace(pack, character));
  }
}
