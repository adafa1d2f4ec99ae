import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";
import type { Contact, Conversation } from "#records/conversation.ts";
import { type Group, isAdmin, isMember, newGid } from "#records/group.ts";
import type { Message } from "#records/message.ts";
import { shownName } from "#records/shown-name.ts";
import { whyFailed } from "#ui/attempt.ts";
import type { Acting, Deed } from "./changes.ts";
import * as changes from "./changes.ts";

const notKept = "Could not save the change on this device. Try again.";

/**
 * What the user does to a group. An operation gives true once the change is on the disk, from where it reaches every member.
 * Otherwise nothing has changed, and `lastGroupError` says why, if there is anything to say.
 */
export class GroupAdmin extends Family {
  #lastError: string | undefined;

  /**
   * Whoever comes back under another account goes on in the groups that the user runs, unless they are blocked. One may have been made
   * before they had come.
   */
  override metAgain(from: string, to: string): void {
    if (!this.app.blocks.isBlocked(from)) this.app.aside("group_change_fail", this.#takeAlong(from, to));
  }

  async #takeAlong(from: string, to: string): Promise<void> {
    const { conversations, relayAccountId: me } = this.app;
    const run = conversations.all.filter(({ group }) => isAdmin(group, me) && !group?.ended);
    for (const chat of run.filter(({ group }) => isMember(group, from))) {
      await this.change(chat, ["remove", from]);
      await this.change(chat, ["add", [to]]);
    }
  }

  /** What went wrong with the last operation. To be read right after that has settled. */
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
      return this.#settle(undefined, whyFailed(error, notKept));
    }
  }

  groupRename(conversation: Conversation, name: string): Promise<boolean> {
    return this.#do(conversation, ["rename", name]);
  }

  groupSetDescription(conversation: Conversation, text: string): Promise<boolean> {
    return this.#do(conversation, ["describe", text]);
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
    const isSet = await this.#do(conversation, ["setPhoto", fields]);
    if (!isSet) this.app.aside("grp_avatar_fail", groups.photos.deleteCopy(fields.avatarPath));
    return isSet;
  }

  async groupAddMembers(conversation: Conversation, accounts: readonly string[]): Promise<boolean> {
    const areAdded = await this.#add(conversation, accounts);
    // Some may be in though the addition of others failed.
    if (accounts.some((account) => isMember(conversation.group, account)))
      this.app.aside("disappear_fail", this.app.disappearing.tellAgain(conversation));
    return areAdded;
  }

  /** Former members come last and one by one: who stands at the end of the list is in again, whatever they did before. */
  async #add(conversation: Conversation, accounts: readonly string[]): Promise<boolean> {
    const { groups, relayAccountId: me } = this.app;
    const { group } = conversation;
    const former = accounts.filter((account) => group && groups.courses.isFormer(group, account));
    if (!group || !me || accounts.length === 1 || former.length === 0)
      return this.#do(conversation, ["add", accounts]);
    const all = changes.outcomeOf(this.#acting(group, me), ["add", accounts]);
    if (typeof all === "string") return this.#settle(false, all);
    const others = accounts.filter((account) => !former.includes(account));
    if (others.length > 0 && !(await this.#do(conversation, ["add", others]))) return false;
    for (const account of former) {
      // An earlier addition that was lost may have been made again by the one before.
      const isIn = isMember(groups.groupOf(group.id), account);
      if (!isIn && !(await this.#do(conversation, ["add", [account]]))) return false;
    }
    return true;
  }

  groupRemoveMember(conversation: Conversation, member: string): Promise<boolean> {
    return this.#do(conversation, ["remove", member]);
  }

  groupPromote(conversation: Conversation, member: string): Promise<boolean> {
    return this.#do(conversation, ["promote", member]);
  }

  groupDemote(conversation: Conversation, admin: string): Promise<boolean> {
    return this.#do(conversation, ["demote", admin]);
  }

  /** The user also leaves the private Varos that they follow through this group. */
  async groupLeave(conversation: Conversation): Promise<boolean> {
    const { group } = conversation;
    await this.app.cards.locations.stopAllIn(conversation);
    if (group) await this.app.aside("missed_fail", this.app.absence.tellBeforeLeaving(group));
    if (!(await this.#do(conversation, ["leave"]))) return false;
    const followed = this.app.conversations.all.filter(
      (chat) => !group?.echo && chat.group?.echo?.v === group?.id,
    );
    for (const varo of followed) await this.#do(varo, ["leave"]);
    return this.#settle(true);
  }

  async groupDissolve(conversation: Conversation): Promise<boolean> {
    await this.app.cards.locations.stopAllIn(conversation);
    return this.#do(conversation, ["dissolve"]);
  }

  /** True also for a user who is an admin already. */
  async groupClaimAdmin(conversation: Conversation): Promise<boolean> {
    const { groups, relayAccountId } = this.app;
    const { group } = conversation;
    if (isAdmin(group, relayAccountId) && !group?.ended) return this.#settle(true);
    return this.#do(conversation, ["claim", await groups.silence.groupAdminSilentDays(conversation)]);
  }

  groupSetNoExplicitMedia(conversation: Conversation, on: boolean): Promise<boolean> {
    return this.#do(conversation, ["setNoExplicitMedia", on]);
  }

  groupSetPollsAdminsOnly(conversation: Conversation, on: boolean): Promise<boolean> {
    return this.#do(conversation, ["setPollsAdminsOnly", on]);
  }

  setEchoTopics(conversation: Conversation, topics: readonly string[]): Promise<boolean> {
    return this.#do(conversation, ["setTopics", topics]);
  }

  /** Nobody can follow by an earlier key of this private Varo any more. */
  echoRotateKey(conversation: Conversation): Promise<boolean> {
    return this.#do(conversation, ["rotateKey", newGid()]);
  }

  groupPin(conversation: Conversation, { wireId }: Message, on: boolean): Promise<boolean> {
    return this.#do(conversation, ["pin", wireId, on]);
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

  /** Gives why the group isn't changed, which is empty where there is nothing to say. */
  async change(conversation: Conversation, deed: Deed): Promise<string | undefined> {
    const { groups, log } = this.app;
    const id = conversation.group?.id;
    if (id === undefined) return "";
    try {
      return await groups.inTurn(id, async () => {
        const made = await groups.remaking.catchUp(id);
        // The user repeats what they saw missing.
        if (made.some((one) => JSON.stringify(one) === JSON.stringify(deed))) return undefined;
        return this.#make(groups.groupConvo(id)?.group, deed);
      });
    } catch (error) {
      logError(log, "group_change_fail", error);
      return whyFailed(error, notKept);
    }
  }

  /** Within the group's turn. The chat has told of it before. False where there is nothing to do, or the user may not. */
  async makeAgain(chat: Conversation, deed: Deed): Promise<boolean> {
    const refusal = await this.#make(chat.group, deed, { isAgain: true });
    if (refusal === undefined && deed[0] === "add")
      this.app.aside("disappear_fail", this.app.disappearing.tellAgain(chat));
    return refusal === undefined;
  }

  async #do(conversation: Conversation, deed: Deed): Promise<boolean> {
    const refusal = await this.change(conversation, deed);
    return this.#settle(refusal === undefined, refusal || undefined);
  }

  #acting(group: Group, me: string): Acting {
    return { group, me, label: (account) => this.app.contacts.groupSenderLabel(account) };
  }

  async #make(group: Group | undefined, deed: Deed, { isAgain = false } = {}): Promise<string | undefined> {
    const { groups, log, relayAccountId: me } = this.app;
    if (!group || !me) return "";
    const outcome = changes.outcomeOf(this.#acting(group, me), deed);
    if (typeof outcome !== "object") return outcome ?? "";
    const { event, fields, logged, notices, op } = outcome;
    const next = groups.courses.nextEpoch(group);
    // A leave counts also under the present epoch, so that no admin can lock the members in by using up all epochs.
    const epoch = op === "leave" ? Math.min(next, Number.MAX_SAFE_INTEGER) : next;
    if (!Number.isSafeInteger(epoch)) throw new Error("the epoch can't be raised");
    const changed = { ...group, ...fields, epoch };
    // The photo's file went when another one came between. It is fetched.
    if (isAgain) changed.avatarPath = group.avatarPath;
    await groups.states.broadcastGroupMeta(changed, op, isAgain ? [] : notices, deed);
    if (op === "leave")
      groups.courses.noteExit(group.id, { e: epoch, admins: fields.admins ?? [], hasLeft: true });
    log("group", event ?? op, { ...logged, e: epoch });
    return undefined;
  }

  #settle<Result>(result: Result, error?: string): Result {
    this.#lastError = error;
    return result;
  }
}
