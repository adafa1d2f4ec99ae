import { Family } from "#core/family.ts";
import { logError } from "#platform/log-error.ts";
import type { Conversation } from "#records/conversation.ts";
import { callOnly, isCallWith, isMember, newGid, newGroup } from "#records/group.ts";
import { movePatienceMs } from "../engine/call-engine.ts";
import type { CallSession } from "../engine/call-session.ts";

/** Brings more people into a call. Each operation gives a text for the user when it can't. */
export class AddingPeople extends Family {
  /** How many people a call can hold. */
  callCapacity(video: boolean): number {
    return this.app.calls.group.capFor(video);
  }

  /** The call between two goes on in a group that is made for it, where the others are rung. */
  async addToOneToOneCall(people: readonly string[]): Promise<string | undefined> {
    const { calls, clock, groups } = this.app;
    const { engine } = calls;
    const call = engine.current;
    if (!call || engine.phase !== "active") return "People can be added once the call is connected.";
    const chosen = this.#others(people).filter((account) => account !== call.peer);
    if (chosen.length === 0) return "Pick someone to add.";
    const { peer } = call;
    const refusal = this.refusalFor(chosen.length + 2, call.video);
    if (refusal) return refusal;
    const group = (await this.createCallOnly([peer, ...chosen]))?.group;
    if (!group) return "Could not add them. Try again.";
    const goOn = () => this.#goOnInGroup(group.id, call, chosen.length);
    const moving = engine.current === call ? engine.moveToGroup(group.id) : Promise.resolve(false);
    const isMoved = await clock.within(movePatienceMs, () => moving).catch(() => undefined);
    if (isMoved) return goOn();
    // On a slow line the relay may still take the word, and then the peer waits for the group's call.
    if (isMoved === undefined)
      this.app.aside(
        "call_move_fail",
        moving.then((isLate) => (isLate ? goOn() : undefined)),
      );
    if (engine.phase === "active") return "Could not add them. Try again.";
    // An earlier try may have moved it after all.
    const gid = calls.group.live?.state.gid ?? "";
    if (!isCallWith(groups.groupOf(gid), peer)) return "The call ended before they could be added.";
    await this.app.until(() => !calls.group.entering);
    return this.addToCallOnlyCall(gid, chosen);
  }

  async #goOnInGroup(gid: string, call: CallSession, added: number): Promise<string | undefined> {
    const { calls, log } = this.app;
    // As the user has them by now.
    const { cameraOn, muted, video } = call;
    let ok = false;
    try {
      ok = await calls.group.start(gid, video, { muted, openCamera: video && cameraOn });
    } catch (error) {
      logError(log, "gcall_moved_start_failed", error);
    }
    log("gcall", "moved_start", { ok, n: added });
    // Whoever has given way to the group of the other side is in that call by now.
    if (!ok && !calls.group.live) {
      calls.moving.end();
      return "Could not start the call with them. Try calling again.";
    }
    if (ok) calls.groupSurface.request(gid);
    return undefined;
  }

  /** For a call that has a group of its own: newcomers become members, and all who were picked are rung. */
  async addToCallOnlyCall(gid: string, people: readonly string[]): Promise<string | undefined> {
    const { calls, groups } = this.app;
    const chat = groups.groupConvo(gid);
    if (!chat?.group || (chat.group.flags & callOnly) === 0) return "Only people in this group can be added.";
    const chosen = this.#others(people);
    const newcomers = chosen.filter((account) => !isMember(chat.group, account));
    const present = calls.group.infoFor(gid)?.participants;
    const arriving = chosen.filter((account) => !present?.has(account));
    const refusal = this.refusalFor(
      (present?.size ?? 1) + arriving.length,
      calls.group.current?.video ?? false,
    );
    if (refusal) return refusal;
    if (newcomers.length > 0 && !(await groups.admin.groupAddMembers(chat, newcomers)))
      return groups.admin.lastGroupError ?? "Could not add them.";
    const rung = [...newcomers, ...chosen.filter((account) => !newcomers.includes(account))].map(
      (account) => calls.group.gid === gid && calls.group.live?.ringMember(account),
    );
    return rung.some(Boolean) ? undefined : "Could not add them.";
  }

  /** Why a call can't hold so many people, the user included. */
  refusalFor(people: number, video: boolean, capacity = this.callCapacity(video)): string | undefined {
    return people > capacity ? `This call has room for ${capacity} people.` : undefined;
  }

  #others(people: readonly string[]): string[] {
    const accounts = new Set(people.map((account) => account.trim()));
    return [...accounts].filter((account) => account !== "" && account !== this.app.relayAccountId);
  }

  /** A group that nobody sees, for a call of these people and the user. */
  async createCallOnly(people: readonly string[]): Promise<Conversation | undefined> {
    const { groups, log, relayAccountId: me } = this.app;
    if (!me || people.length === 0) return undefined;
    const members = [me, ...people];
    const group = newGroup(newGid(), "Call", members, members, 1, me, { flags: callOnly });
    try {
      const chat = await groups.inTurn(group.id, () => groups.states.broadcastGroupMeta(group, "create", []));
      log("gcall", "roster_made", { n: members.length });
      return chat;
    } catch (error) {
      logError(log, "group_change_fail", error, { op: "create" });
      return undefined;
    }
  }
}
