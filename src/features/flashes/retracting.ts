import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import type { StoryItem } from "./story-item.ts";

/** How many contacts are told at a time. */
const atOnce = 16;
/** The end of what was taken down. It is over by any clock, also one that is set back afterwards. */
const takenDown = 0;

/** Takes the user's Flashes back. Whom that hasn't reached yet is told again, until the Vazad would have ended anyway. */
export class Retracting extends Family {
  readonly #turns = new Serial();

  /** Takes it down early. The user's history keeps it. */
  async removeMyStory(item: StoryItem): Promise<void> {
    if (!item.mine) return;
    await this.#retract(item, takenDown);
    this.app.flashes.list.change(item.id, { expires: takenDown });
    this.app.log("story", "removed_mine");
  }

  /** Removes it from this device, and takes it down when it is still live. */
  async deleteMyStory(item: StoryItem): Promise<void> {
    if (!item.mine) return;
    await this.#retract(item, undefined);
    this.app.flashes.list.forget(({ id }) => id === item.id);
    this.app.log("story", "deleted_mine");
  }

  /** Notes that somebody is about to get a Flash, so that they are told when it is taken back, also when their chat is deleted by then. */
  noteReader(account: string, until: number): void {
    this.app.rows.storyReaders.set(account, until);
  }

  /** After each join, and from time to time while there is a connection. */
  async redriveStoryDeletes(): Promise<void> {
    const { connection, endings, log, messageStore, rows, storeBoot } = this.app;
    if (!connection.channelJoined) return;
    await endings.learnTime();
    if (!storeBoot.isOpen) return;
    if (endings.mayDelete) {
      const { now } = endings;
      for (const [account, until] of rows.storyReaders.all)
        if (until < now) rows.storyReaders.delete(account);
      await messageStore.purgeStalePendingStoryDel(now);
    }
    const pending = await messageStore.loadPendingStoryDel();
    const n = pending.length > 0 ? await this.#sendAll(pending.map((one) => [one.story_id, one.peer])) : 0;
    if (n > 0) log("story", "retract_redrive", { n });
  }

  /** Done once it is on the disk, with those who have to be told. They hear of it after that. */
  async #retract({ id }: StoryItem, end: number | undefined): Promise<void> {
    const { flashes, log, messageStore, storeBoot } = this.app;
    const live = flashes.list.liveById(id);
    const all = live ? this.#everybody() : [];
    storeBoot.expectOpen();
    await messageStore.retractStory(id, end, all, live?.expires ?? 0);
    if (!live) return;
    const told = this.#sendAll(all.map((peer) => [id, peer]));
    this.app.aside(
      "story_retract_fail",
      told.then((to) => log("story", "retracted", { to, pending: all.length - to })),
    );
  }

  /** Everybody who may have got a Flash, also those whom the audience leaves out by now, and who were blocked since. */
  #everybody(): string[] {
    const { conversations, gate, rows } = this.app;
    const contacts = conversations.all.flatMap(({ contact: { accountId = "" } }) =>
      accountId && gate.admits(accountId) ? accountId : [],
    );
    return [...new Set([...contacts, ...rows.storyReaders.all.keys()])];
  }

  /** Gives how many the relay has taken. */
  #sendAll(due: readonly (readonly [story: string, peer: string])[]): Promise<number> {
    return this.#turns.run(async () => {
      const waiting = due.values();
      let taken = 0;
      const serve = async () => {
        for (const [story, peer] of waiting) if (await this.#sendStoryDel(story, peer)) taken++;
      };
      await Promise.all(Array.from({ length: atOnce }, serve));
      return taken;
    });
  }

  /** The row goes only once the relay has it: a link may be dead without knowing it. Hearing of it twice does no harm. */
  async #sendStoryDel(story: string, peer: string): Promise<boolean> {
    const { connection, flashes, gate, messageStore, outgoing } = this.app;
    // Taking a Vazad back must not overtake the Vazad itself.
    await flashes.posting.whenOut(story);
    if (!connection.channelJoined) return false;
    const body = gate.controlBody(peer, { op: "story_del", target: story });
    if (!(await outgoing.sealFanOut(peer, body, { exception: "unsend" }))) return false;
    await messageStore.removePendingStoryDel(story, peer);
    return true;
  }
}
