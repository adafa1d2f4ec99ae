import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";
import type { Contact, Conversation } from "#records/conversation.ts";
import { type Group, isAdmin, isMember } from "#records/group.ts";
import type { Message } from "#records/message.ts";
import { shownName } from "#records/shown-name.ts";
import type { Acting, Outcome } from "./changes.ts";
import * as changes from "./changes.ts";

const notKept = "Could not save the change on this device. Try again.";

/**
 * What the user does to a group. An operation gives true once the change is on the disk, from where it reaches every member.
 * Otherwise nothing has changed, and `lastGroupError` says why, if there is anything to say.
 */
export class GroupAdmin extends Family {
  #lastError: string | undefined;

  /** To be read right after the operation has settled. */
  get lastGroupError(): string | undefined {
    return this.#lastError;
  }

  async createGroup(name: string, accounts: readonly string[]): Promise<Conversation | undefined> {
    const { groups, log, relayAccountId: me } = this.app;
    const group = me ? changes.create(me, name, accounts) : "Connect to the relay before creating a group.";
    if (typeof group === "string") return this.#settle(undefined, group);
    const n = group.members.length;
    const notice = `You created “${shownName(group.name)}” · ${n} members. End-to-end encrypted, quantum-safe.`;
    try {
      const chat = await groups.inTurn(group.id, () =>
        groups.states.broadcastGroupMeta(group, "create", [notice]),
      );
      log("group", "created", { n });
      return this.#settle(chat);
    } catch (error) {
      logError(log, "group_change_fail", error, { op: "create" });
      return this.#settle(undefined, notKept);
    }
  }

  groupRename(conversation: Conversation, name: string): Promise<boolean> {
    return this.change(conversation, (acting) => changes.rename(acting, name));
  }

  groupSetDescription(conversation: Conversation, text: string): Promise<boolean> {
    return this.change(conversation, (acting) => changes.describe(acting, text));
  }

  /** The photo is uploaded before the group's turn, so that nothing waits for it. */
  async groupSetAvatar(conversation: Conversation, jpeg: Uint8Array): Promise<boolean> {
    const { connection, groups, log, media, relayAccountId: me } = this.app;
    const { group } = conversation;
    if (!group || !me) return this.#settle(false);
    const tried = changes.setPhoto(this.#acting(group, me), {});
    if (typeof tried !== "object") return this.#settle(false, tried);
    if (!media.sending.guardMediaSize(jpeg.length, "This photo")) return this.#settle(false);
    if (!connection.channelJoined) return this.#settle(false, "Connect to the relay first.");
    const fields = await groups.photos
      .upload(group.id, jpeg)
      .catch((error) => logError(log, "grp_avatar_fail", error));
    if (!fields) return this.#settle(false, "Could not upload the photo. Try again.");
    const isSet = await this.change(conversation, (acting) => changes.setPhoto(acting, fields));
    if (!isSet) this.app.aside("grp_avatar_fail", groups.photos.deleteCopy(fields.avatarPath));
    return isSet;
  }

  groupAddMembers(conversation: Conversation, accounts: readonly string[]): Promise<boolean> {
    return this.change(conversation, (acting) => changes.add(acting, accounts));
  }

  groupRemoveMember(conversation: Conversation, member: string): Promise<boolean> {
    return this.change(conversation, (acting) => changes.remove(acting, member));
  }

  groupPromote(conversation: Conversation, member: string): Promise<boolean> {
    return this.change(conversation, (acting) => changes.promote(acting, member));
  }

  groupDemote(conversation: Conversation, admin: string): Promise<boolean> {
    return this.change(conversation, (acting) => changes.demote(acting, admin));
  }

  /** The user also leaves the private Varos that they follow through this group. */
  async groupLeave(conversation: Conversation): Promise<boolean> {
    const { group } = conversation;
    await this.app.cards.locations.stopAllIn(conversation);
    if (!(await this.change(conversation, changes.leave))) return false;
    if (group) this.app.groups.welcome.noteLeft(group.id);
    const followed = this.app.conversations.all.filter(
      (chat) => !group?.echo && chat.group?.echo?.v === group?.id,
    );
    for (const varo of followed) await this.change(varo, changes.leave);
    return this.#settle(true);
  }

  async groupDissolve(conversation: Conversation): Promise<boolean> {
    await this.app.cards.locations.stopAllIn(conversation);
    return this.change(conversation, changes.dissolve);
  }

  /** True also for a user who is an admin already. */
  async groupClaimAdmin(conversation: Conversation): Promise<boolean> {
    const { groups, relayAccountId } = this.app;
    const { group } = conversation;
    if (isAdmin(group, relayAccountId) && !group?.ended) return this.#settle(true);
    return this.change(conversation, async (acting) =>
      changes.claim(acting, await groups.silence.groupAdminSilentDays(conversation)),
    );
  }

  groupSetNoExplicitMedia(conversation: Conversation, on: boolean): Promise<boolean> {
    return this.change(conversation, (acting) => changes.setNoExplicitMedia(acting, on));
  }

  groupSetPollsAdminsOnly(conversation: Conversation, on: boolean): Promise<boolean> {
    return this.change(conversation, (acting) => changes.setPollsAdminsOnly(acting, on));
  }

  setEchoTopics(conversation: Conversation, topics: readonly string[]): Promise<boolean> {
    return this.change(conversation, (acting) => changes.setTopics(acting, topics));
  }

  /** Nobody can follow by an earlier key of this private Varo any more. */
  echoRotateKey(conversation: Conversation): Promise<boolean> {
    return this.change(conversation, changes.rotateKey);
  }

  /** Lets in who has shown the key of a private Varo. */
  echoLetFollow(conversation: Conversation, follower: string): Promise<boolean> {
    return this.change(conversation, (acting) => changes.letFollow(acting, follower));
  }

  groupPin(conversation: Conversation, { wireId }: Message, on: boolean): Promise<boolean> {
    return this.change(conversation, (acting) => changes.pin(acting, wireId, on));
  }

  groupCanSetDisappear({ group }: Conversation): boolean {
    return isAdmin(group, this.app.relayAccountId);
  }

  /** The people whom the user can put into a group. */
  groupEligibleContacts(): Contact[] {
    const { blocks, contacts, conversations } = this.app;
    return conversations.all
      .filter((chat) => contacts.isPickable(chat) && !blocks.isBlocked(chat.contact.accountId))
      .map(({ contact }) => contact);
  }

  groupAddEligibleContacts({ group }: Conversation): Contact[] {
    return this.groupEligibleContacts().filter(({ accountId }) => !isMember(group, accountId));
  }

  /** The course of every change. `decide` sees the group as it is when its turn has come. */
  async change(
    conversation: Conversation,
    decide: (acting: Acting) => Outcome | Promise<Outcome>,
  ): Promise<boolean> {
    const { groups, log, relayAccountId: me } = this.app;
    const id = conversation.group?.id;
    if (id === undefined || !me) return this.#settle(false);
    try {
      const outcome = await groups.inTurn(id, async () => {
        const group = groups.groupConvo(id)?.group;
        return group && this.#make(group, await decide(this.#acting(group, me)));
      });
      return typeof outcome === "string" ? this.#settle(false, outcome) : this.#settle(outcome !== undefined);
    } catch (error) {
      logError(log, "group_change_fail", error);
      return this.#settle(false, notKept);
    }
  }

  #acting(group: Group, me: string): Acting {
    return { group, me, label: (account) => this.app.contacts.groupSenderLabel(account) };
  }

  async #make(group: Group, outcome: Outcome): Promise<Outcome> {
    if (typeof outcome !== "object") return outcome;
    const { event, fields, logged, notices, op } = outcome;
    // Or an admin could lock the members in by using up the epochs. A leave counts also under the present one.
    const epoch = op === "leave" ? Math.min(group.epoch + 1, Number.MAX_SAFE_INTEGER) : group.epoch + 1;
    if (!Number.isSafeInteger(epoch)) throw new Error("the epoch can't be raised");
    await this.app.groups.states.broadcastGroupMeta({ ...group, ...fields, epoch }, op, notices);
    this.app.log("group", event ?? op, { ...logged, e: epoch });
    return outcome;
  }

  #settle<Result>(result: Result, error?: string): Result {
    this.#lastError = error;
    return result;
  }
}
