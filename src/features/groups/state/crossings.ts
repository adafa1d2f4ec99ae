import { Family } from "#core/family.ts";
import { type Group, groupConversationId, isAdmin, isMember } from "#records/group.ts";
import type { State } from "./state-form.ts";

/**
 * A member's leave raises the epoch, but counts only for who is in the group. So it must not make void what crosses it on
 * the way: an admin's change that it has overtaken, or somebody else's leave at the same time.
 */
export class Crossings extends Family {
  /** Made at the same time as the change that has led to this epoch. Only its author can bring it. */
  isTiedLeave(group: Group, { by, op }: State, epoch: number, sender: string): boolean {
    return op === "leave" && epoch === group.epoch && by === sender && isMember(group, by);
  }

  /** An admin's state that only leaves have overtaken, without those who left. Nothing for any other. */
  overtaken(group: Group, state: State, epoch: number): State | undefined {
    const leaves = this.#leavesOf(group);
    if (!leaves || epoch <= leaves.after || epoch > group.epoch || !isAdmin(group, state.by))
      return undefined;
    return { ...state, members: state.members.filter((member) => !leaves.gone.includes(member)) };
  }

  /** The group stands at `epoch` now, and stood at `from` with this member in it. */
  noteLeave(id: string, member: string, from: number, epoch: number): void {
    const { after, gone } = this.#leavesOf({ id, epoch: from }) ?? { after: from, gone: [] };
    if (after < epoch && this.app.rows.isOpen)
      this.app.rows.groupLeaves.set(groupConversationId(id), { after, epoch, gone: [...gone, member] });
  }

  /** The admins' states up to this epoch are void from now on. */
  noteCaughtUp(group: Group, epoch: number): void {
    const leaves = this.#leavesOf(group);
    if (leaves) this.app.rows.groupLeaves.set(groupConversationId(group.id), { ...leaves, after: epoch });
  }

  /** Any other change raises the epoch, and so ends what was noted. */
  #leavesOf({ id, epoch }: Pick<Group, "id" | "epoch">) {
    const { rows } = this.app;
    const leaves = rows.isOpen ? rows.groupLeaves.get(groupConversationId(id)) : undefined;
    return leaves?.epoch === epoch ? leaves : undefined;
  }
}
