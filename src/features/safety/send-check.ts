import { Family } from "#core/family.ts";
import type { Conversation } from "#records/conversation.ts";
import { noExplicitMedia } from "#records/group.ts";

/** A photo, or a video as a plain file. Those of a batch are read only when their turn comes. */
export type CheckedItem =
  | { readonly readBytes: () => Promise<Uint8Array | undefined> }
  | { readonly readCopy: () => Promise<string | undefined>; readonly contentType?: string | undefined }
  | { readonly path: string; readonly contentType?: string | undefined };

/** For a send that has a screen of its own to ask and to tell the user, in the place of the chat in sight. */
export interface Attendant {
  /** Asks whether what was judged explicit is to go all the same. */
  onNudge?: (() => Promise<boolean>) | undefined;
  /** Is told why something didn't go. */
  onNotice?: ((notice: string) => void) | undefined;
}

/** Looks at photos and videos before they are sent. Where it can't judge them, it lets them pass. */
export class SendCheck extends Family {
  /** A chat may open above another one, which asks again once that has closed. */
  readonly #askers = new Set<() => Promise<boolean>>();

  /** For the screen that can ask the user whether to send all the same. Gives what ends that. */
  attend(onMediaNudge: () => Promise<boolean>): () => void {
    this.#askers.add(onMediaNudge);
    return () => void this.#askers.delete(onMediaNudge);
  }

  /** For a photo whose caption is being written. A model that rests takes a second to load. */
  async judgeAhead(photo: Uint8Array | undefined): Promise<void> {
    if (this.app.settings.safetySenderNudge) await this.app.program.mediaGuard.scoreBytes(photo);
  }

  /** Whether they may go, all or none. A group's refusal is told to the attendant, or left for `takeSendNotice`. */
  async mediaMayGo(
    conversation: Conversation,
    items: readonly CheckedItem[],
    attendant: Attendant = {},
  ): Promise<boolean> {
    const { log, media, program, settings } = this.app;
    const groupRule = ((conversation.group?.flags ?? 0) & noExplicitMedia) !== 0;
    const asks = settings.safetySenderNudge;
    if (!groupRule && !asks) return true;
    // Taken now, since the user may leave the chat while a video is checked.
    const ask = attendant.onNudge ?? [...this.#askers].at(-1);
    await program.mediaGuard.ensure({ network: false });
    const { pack } = program.mediaGuard;
    if (!pack) return true;

    log("safety", "send_checked", { n: items.length, group_rule: groupRule, ask: asks });
    let highest = 0;
    for (const item of items)
      if (highest < pack.block) highest = Math.max(highest, (await this.#score(item)) ?? 0);
    if (groupRule && highest >= pack.block) {
      log("safety", "media_refused_by_group");
      media.sending.notify("This group does not allow explicit photos or videos.", attendant);
      return false;
    }
    if (!asks || highest < pack.nudge) return true;
    // Nobody can be asked behind the lock, and the user must not find it sent.
    if (!this.app.storeBoot.isOpen) return false;
    if (!ask) return true;
    const sends = await ask();
    log("safety", "media_nudge", { act: sends ? "sent" : "kept" });
    return sends;
  }

  async #score(item: CheckedItem): Promise<number | undefined> {
    const { mediaGuard, platform } = this.app.program;
    let copy: string | undefined;
    try {
      if ("readBytes" in item) return await mediaGuard.scoreBytes(await item.readBytes());
      if ("readCopy" in item) copy = await item.readCopy();
      const path = "path" in item ? item.path : copy;
      if (!path) return undefined;
      return await mediaGuard.score(await platform.files.addressOf(path, item.contentType || "video/mp4"));
    } catch {
      // What can't be read fails again when it is sent, and is told then.
      return undefined;
    } finally {
      await this.app.storage.disposeTmp(copy);
    }
  }
}
