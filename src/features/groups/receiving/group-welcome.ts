import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { type Group, groupConversationId, isMember } from "#records/group.ts";

/**
 * Anybody can put the user into a group. It is welcome once somebody whom the user has let in did so, or the user has written
 * there. Until then nothing of it may fill the disk or ring, and its members learn nothing of the user.
 */
export class GroupWelcome extends Family {
  readonly #known = this.app.rows.groupWelcomes;

  /** The user may have written there before this was kept, or have let in by now who made it. */
  override storeOpened(): Promise<void> {
    return this.lookBack();
  }

  override async groupChanged(group: Group, before: Group | undefined): Promise<void> {
    const { gate, relayAccountId: me } = this.app;
    const by = asText(group.signed?.meta.by) ?? group.createdBy;
    // What the user has changed is welcome, also where another of their devices did it.
    if (!isMember(group, me) || (isMember(before, me) && by !== me)) return;
    if (gate.admits(by)) this.admit(group.id);
    else await this.#lookBackIn(group);
  }

  override groupForgotten(groupId: string): void {
    this.#known.delete(groupId);
  }

  /** Whether a group is welcome. A private Varo is as welcome as the group through which the user has come to follow it. */
  isWelcome({ createdBy, echo, id }: Group): boolean {
    return this.#known.has(id) || this.#known.has(echo?.v ?? "") || this.app.gate.admits(createdBy);
  }

  /** The user has written or done something there, or wants it on another of their devices. */
  admit(groupId: string): void {
    const { calls, groups, media, rows, zidure } = this.app;
    if (!rows.isOpen || !this.#known.set(groupId, true)) return;
    media.downloads.drainHeldMedia();
    calls.vidovArs.remind();
    void groups.photos.fetchLacking();
    zidure.privateVaros.askForGroups();
    // Whoever is asked for chains also tells how the group stands, of which a text may be all that is known.
    const isProvisional = groups.groupOf(groupId)?.epoch === 0;
    if (isProvisional || groups.envelopes.hasPending(groupId)) groups.exchange.gkAsk(groupId);
    this.app.changed();
  }

  /** Looks for groups that are welcome by now, as after the user has let somebody in who had put them into groups before. */
  async lookBack(): Promise<void> {
    for (const group of this.app.groups.all) await this.#lookBackIn(group);
  }

  async #lookBackIn(group: Group): Promise<void> {
    if (this.#known.has(group.id)) return;
    const isMeant =
      this.isWelcome(group) || (await this.app.messageStore.hasWritten(groupConversationId(group.id)));
    if (isMeant) this.admit(group.id);
  }
}
