import { Family } from "#core/family.ts";
import { sendCard } from "#features/cards/send-card.ts";
import type { ReplyRef } from "#features/media/sending/sending.ts";
import type { Conversation } from "#records/conversation.ts";
import { encodeMmRef, type MmRef, selfIdentity } from "#records/mm-ref.ts";
import type { MmPack, MmTemplate } from "../packs/mm-pack.ts";
import { characterIdentity, type MmIdentity } from "./mm-identity.ts";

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

  /** Whose face the reference names. `sender` is none for the user's own message. */
  async mmFaceFor({ identity, packId }: MmRef, _sender: string | undefined): Promise<MmIdentity | undefined> {
    const pack = this.app.faces.packs.mmPack(packId);
    if (!pack || identity === selfIdentity) return undefined;
    return this.#characterFace(pack, identity);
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
