import { Family } from "#core/family.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { type Conversation, syncKeyFor } from "#records/conversation.ts";
import { type Group, groupConversationId, groupIdOf, isMember } from "#records/group.ts";
import { FlashAudience } from "#records/zidure/flash-audience.ts";
import { type AudiencePart, audienceOf, changedParts } from "./audience-parts.ts";

/** Who gets the user's Flashes, and sees their profile picture. */
export class Audience extends Family {
  /** Whoever joins or leaves a picked group may lose the picture, or get it. */
  override groupChanged({ id, members }: Group, before: Group | undefined): void {
    const isPicked = this.flashAudience.picks.includes(groupConversationId(id));
    if (isPicked && members.join() !== before?.members.join()) this.app.profile.profileChanged();
  }

  /**
   * Has a person stay picked, whatever id their next chat has. A group stays picked as it is, but may be gone with its chat, and its members
   * then lose the picture, or get it.
   */
  override async chatDeleted({ contact: { accountId, id } }: Conversation): Promise<void> {
    const { picks } = this.flashAudience;
    if (!picks.includes(id)) return;
    if (!accountId) return this.app.profile.profileChanged();
    const kept = picks.map((pick) => (pick === id ? pickOf(accountId) : pick));
    await this.app.settings.set("flashAudience", { ...this.flashAudience, picks: kept });
  }

  get flashAudience(): FlashAudience {
    return this.app.settings.flashAudience;
  }

  flashAudienceAllows(account: string): boolean {
    return FlashAudience.allows(this.flashAudience, this.#picksWith(account));
  }

  /**
   * Chooses who sees the user's picture and Flashes. That is in force at once, also for the picture that people have already. Fails, and
   * goes back, when it can't be stored.
   */
  async setFlashAudience(audience: FlashAudience): Promise<void> {
    if (FlashAudience.equal(audience, this.flashAudience)) return;
    const { book, profile, settings } = this.app;
    await book.decidedTogether("audience", this.#changesTo(audience), () =>
      settings.set("flashAudience", audience),
    );
    profile.profileChanged();
  }

  /** What holds here and isn't in the book. */
  get unentered(): ReadonlyMap<string, AudiencePart> {
    return new Map(this.#changesTo(this.flashAudience));
  }

  /** What has to be decided for this audience to hold, with the keys by which all devices of the user know the picked chats. */
  #changesTo(audience: FlashAudience): [string, AudiencePart][] {
    const picks = audience.picks.flatMap((pick) => syncKeyFor(pick, this.#accountOf(pick)) ?? []);
    return changedParts({ ...audience, picks }, this.#parts, b64u(randomBytes(6)));
  }

  get #parts() {
    return this.app.book.allOf("audience") as ReadonlyMap<string, AudiencePart>;
  }

  /** Has hold here what the book says. Another device of the user has decided it, and tells people. */
  async follow(): Promise<void> {
    const { avatars, book, conversations, profile, settings } = this.app;
    const audience = audienceOf(this.#parts);
    const picks = audience.picks.map((key) => {
      const account = key.startsWith("a:") ? key.slice(2) : undefined;
      return account ? (conversations.byAccount(account)?.contact.id ?? pickOf(account)) : key;
    });
    const next = { ...audience, picks };
    if (FlashAudience.equal(next, this.flashAudience)) return;
    const change = () => settings.set("flashAudience", next);
    // No other device tells people of a picture that only a backup has brought here.
    if (!avatars.hasAvatar || book.last("picture", "")) return profile.follow(change);
    await change();
    profile.profileChanged();
  }

  /** The chat that a pick stands for now. */
  chatOf(pick: string): Conversation | undefined {
    const { conversations } = this.app;
    return conversations.byId(pick) ?? conversations.byAccount(this.#accountOf(pick) ?? "");
  }

  /** Only the picked chats are looked through: this is asked for every contact. A group counts also while its chat is deleted here. */
  #picksWith(account: string): string[] {
    const { groups } = this.app;
    return this.flashAudience.picks.filter((pick) => {
      const id = groupIdOf(pick);
      return id === undefined ? this.#accountOf(pick) === account : isMember(groups.groupOf(id), account);
    });
  }

  #accountOf(pick: string): string | undefined {
    const chat = this.app.conversations.byId(pick);
    return chat ? chat.contact.accountId : pick.startsWith("c") ? pick.slice(1) : undefined;
  }
}

/** The pick that stands for somebody whose chat isn't here. */
function pickOf(account: string): string {
  return `c${account}`;
}
