import { Family } from "#core/family.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, groupConversationId } from "#records/group.ts";
import { FlashAudience } from "#records/zidure/flash-audience.ts";

/** Who gets the user's Flashes, and sees their profile picture. */
export class Audience extends Family {
  /** Whoever joins or leaves a picked group may lose the picture, or get it. */
  override groupChanged({ id, members }: Group, before: Group | undefined): void {
    const isPicked = this.flashAudience.picks.includes(groupConversationId(id));
    if (isPicked && members.join() !== before?.members.join()) this.app.profile.profileChanged();
  }

  /** Without a picked group, its members may lose the picture, or get it. */
  override chatDeleted({ contact }: Conversation): void {
    if (this.flashAudience.picks.includes(contact.id)) this.app.profile.profileChanged();
  }

  get flashAudience(): FlashAudience {
    return this.app.settings.flashAudience;
  }

  flashAudienceAllows(account: string): boolean {
    return FlashAudience.allows(this.flashAudience, this.#picksWith(account));
  }

  /** It is in force at once, also for the picture that people have already. Fails, and goes back, when it can't be stored. */
  async setFlashAudience(audience: FlashAudience): Promise<void> {
    if (FlashAudience.equal(audience, this.flashAudience)) return;
    await this.app.settings.set("flashAudience", audience);
    this.app.profile.profileChanged();
  }

  /** Only the picked chats are looked through: this is asked for every contact. */
  #picksWith(account: string): string[] {
    const { conversations } = this.app;
    return this.flashAudience.picks.filter((pick) => {
      const { contact, group } = conversations.byId(pick) ?? {};
      return group ? group.members.includes(account) : contact?.accountId === account;
    });
  }
}
