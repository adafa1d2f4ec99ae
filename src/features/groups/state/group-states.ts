import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { RecentMap } from "#core/recent-map.ts";
import { toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { newItem } from "#features/messaging/sending/outbox/outbox-kinds.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, groupConversationId, isAdmin, isMember, type SignedState } from "#records/group.ts";
import type { Json } from "#records/message.ts";
import { wholeGroup } from "#records/outbox-item.ts";
import { type GroupMark, groupMark } from "./group-mark.ts";
import { type GroupOp, signedTextOf, writeState } from "./state-form.ts";

/** Tells members how a group stands: after each change by the user, and when one of them turns out to be behind. */
export class GroupStates extends Family {
  /** What was forwarded or asked for in this run. */
  readonly #nudges = new RecentMap<true>(5000);

  /**
   * Signs the group as the user has changed it, and keeps it in one write with the items that take it to the members, to
   * whoever was one until now, and to the user's other devices. Called within the group's turn; fails when it can't be kept.
   */
  async broadcastGroupMeta(
    next: Group,
    op: GroupOp,
    notices: readonly string[],
  ): Promise<Conversation | undefined> {
    const { blocks, groups, log, outbox, outgoing, relayAccountId: me } = this.app;
    if (!me) throw new Error("there is no account");
    const [grp, chat] = [groupMark(next), groupConversationId(next.id)];
    const meta = writeState(next, op, me, this.#handlesOf(next));
    const sig = this.#sign(meta);
    const body = { grp, grp_meta: meta, sig, ...outgoing.idWire() };
    const concerned = new Set([...next.members, ...(groups.groupOf(next.id)?.members ?? [])]);
    // Whoever is blocked is told nothing, and hears of it from the other members.
    const recipients = [...concerned].filter((account) => account !== me && !blocks.isBlocked(account));
    const followsLastWords = (op === "leave" || op === "dissolve") && outbox.hasWaiting(chat, wholeGroup);
    const items = [
      ...(followsLastWords
        ? [newItem("lastGroupState", { chat, to: wholeGroup }, { body, recipients })]
        : recipients.map((to) => newItem("groupState", { chat, to }, body))),
      ...outbox.copyOf({ chat, to: "" }, { grp, meta, sig }),
    ];
    const signed = sig === undefined ? next.signed : { e: next.epoch, meta, sig };
    const conversation = await groups.known.keep({ ...next, signed }, { items, notices });
    log("group", "meta_sent", { op, to: recipients.length, e: next.epoch });
    return conversation;
  }

  /**
   * How the group stands, for another device of the user. Without a signature it counts only there: a device without the words has made
   * the last change, or it was made by somebody who isn't an admin, whom nobody believes about a group that they don't know.
   */
  forOwnDevice(group: Group): Pick<SignedState, "e" | "meta"> & { readonly sig?: string } {
    const { epoch: e, signed } = group;
    if (signed?.e === e && isAdmin(group, asText(signed.meta.by))) return signed;
    const by = group.admins[0] ?? this.app.relayAccountId ?? "";
    return { e, meta: writeState(group, "create", by, this.#handlesOf(group)) };
  }

  /** A member who is behind is sent the signed state, and one who is ahead is asked for theirs. Others learn nothing. */
  groupEpochCheck(sender: string, { id, e: theirs }: GroupMark): void {
    const { groups, outgoing, relayAccountId: me } = this.app;
    const group = groups.groupOf(id);
    if (!group || group.epoch === 0 || sender === me || !isMember(group, sender)) return;
    const { epoch: e, signed } = group;
    const grp = groupMark(group);
    const logged = { their: theirs, e };
    if (theirs < e && signed?.e === e) {
      const body = { grp, grp_meta: signed.meta, sig: signed.sig, ...outgoing.idWire() };
      this.#nudge(sender, `${id}|${sender}|${e}|out`, body, "meta_forward", logged);
    } else if (theirs > e && isMember(group, me)) {
      // The request needs no handler: it shows its reader a lower epoch.
      this.#nudge(
        sender,
        `${id}|${sender}|${theirs}|ask`,
        { grp, ctl: { op: "grp_sync" } },
        "meta_ask",
        logged,
      );
    }
  }

  #nudge(to: string, mark: string, body: Json, event: string, fields: { their: number; e: number }): void {
    if (this.#nudges.has(mark)) return;
    this.#nudges.set(mark, true);
    const send = async () => {
      const posted = await this.app.outgoing.sendOnce(to, body, { late: 0, exception: "groupItem" });
      if (!posted || (await posted.answer) === "later") this.#nudges.delete(mark);
      else this.app.log("group", event, fields);
    };
    this.app.aside("group_nudge_fail", send());
  }

  #handlesOf({ members }: Group): Map<string, string> {
    const { handles, relayAccountId } = this.app;
    return new Map(
      members.flatMap((member) => {
        const handle = member === relayAccountId ? handles.myHandle : handles.peerHandles.get(member);
        return handle ? [[member, handle]] : [];
      }),
    );
  }

  /** A linked device may lack the account's signing key. Members take its states from the user only, never passed on. */
  #sign(meta: Json): string | undefined {
    const [{ identity }, text] = [this.app, signedTextOf(meta)];
    return identity && text !== undefined ? orNone(() => toBase64(identity.sign(utf8(text)))) : undefined;
  }
}
