import { contentTypeForExt, extOf, videoTypeOf } from "#features/media/composing/file-types.ts";
import type { StoredFile } from "#features/media/composing/handovers.ts";
import type { ChosenFile } from "#platform/platform.ts";
import type { Message } from "#records/message.ts";
import { withoutBidi } from "#records/without-bidi.ts";
import type { Words } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import type { Visit } from "../../visit.ts";
import { CaptionSheet, type CaptionSheetProps } from "./caption-sheet.tsx";

/** Room for the rest of a request. */
const margin = 4096;
/** For a relay that names no limit. */
const assumedLimit = 20_000_000;

type Asked = Pick<CaptionSheetProps, "count" | "isVideo" | "media" | "preview"> & {
  viewOnce?: boolean;
  /** Some of it goes as a file, which the chat's timer leaves alone. */
  hasFiles?: boolean;
  /** The picture is scaled before it goes, and judged then. */
  isScaled?: boolean;
};

/** What holds for a file from the moment at which the user tapped Send in its sheet. */
export interface Sent {
  readonly caption: string;
  readonly perms?: number;
}

/**
 * What attachments that were chosen together pass on their way out of a chat: the caption sheet, the size check, and the way for large
 * items.
 */
export class Gates {
  #isCancelled = false;

  constructor(
    readonly here: Place,
    readonly visit: Visit,
  ) {}

  /** Ask before the next item of a choice. Whoever left while an earlier one was prepared believes that all will go. */
  goesOn(): boolean {
    if (this.#isCancelled) return false;
    const { app, conversation, isOver } = this.visit;
    if (isOver && !app.ended.aborted && app.conversations.has(conversation))
      this.#refuse("You left the chat, so the remaining items were not sent.");
    return !isOver;
  }

  /** The user has closed a dialog without Send: what they are still to be asked about doesn't go either. */
  cancel(): void {
    // The dialog also closes when the user is led away from the chat. Then `goesOn` tells them what stayed behind.
    this.#isCancelled = !this.visit.isOver;
  }

  /** Gives the caption, or nothing when nothing is to be sent. What the user chose for view-once is armed only with Send. */
  async captionSheet({
    hasFiles = false,
    isScaled = false,
    viewOnce = false,
    ...asked
  }: Asked): Promise<string | undefined> {
    const { here, visit } = this;
    const { oneShot } = visit.draft;
    // Something was pasted twice before the sheet could be shown.
    if (!this.goesOn() || here.app.pages.isOpen(CaptionSheet)) return undefined;
    // What was pasted or captured goes as it is shown here.
    if (!isScaled) visit.app.aside("judge_ahead", visit.app.safety.sendCheck.judgeAhead(asked.preview));
    const answer = await showVelmuraModal(here, CaptionSheet, {
      ...asked,
      viewOnce: viewOnce || oneShot.armed.viewOnce,
      warning: asked.media ? undefined : this.#notApplied({ hasFiles }),
      until: visit.ended,
    });
    if (!answer) this.cancel();
    if (!answer || visit.isOver) return undefined;
    if (asked.media) oneShot.arm({ viewOnce: answer.viewOnce });
    return answer.caption;
  }

  /** Whether it is too large for one request. If so, the user is told. */
  tooLargeLen(size: number): boolean {
    const { largeMediaMaxBytes, mediaMaxBytes } = this.visit.app.media.limits;
    if (size <= (mediaMaxBytes || assumedLimit) - margin) return false;
    this.#refuse(
      size <= largeMediaMaxBytes
        ? ["This one is {0} MB. Send a file this large with Attach.", mbOf(size)]
        : ["Files up to {0} can be sent — this one is {1} MB.", limitLabel(largeMediaMaxBytes), mbOf(size)],
    );
    return true;
  }

  /** Whether it doesn't fit one request, and can only go in parts. */
  isLarge({ size }: Pick<ChosenFile, "size">): boolean {
    return size > this.visit.app.media.limits.mediaMaxBytes - margin;
  }

  /**
   * Sends in parts what doesn't fit one request, or says why it can't go. Gives the message, if there is one. Without `sent` there was no
   * sheet, so the user hasn't been warned of what doesn't apply.
   */
  async sendLarge(
    file: ChosenFile | StoredFile,
    isVideo: boolean,
    sent?: Sent,
  ): Promise<Message | undefined> {
    const { app, conversation, draft, list } = this.visit;
    if (this.refuses(file)) return void app.outgoing.giveBackSendPerms(sent?.perms);
    if (!sent && !(await this.#goesAnyway(file))) return undefined;
    const type = isVideo ? videoTypeOf(file) : contentTypeForExt(extOf(file.name));
    list.scrollToBottom();
    return draft.oneShot.spendReply((reply) => {
      const send = (path: string, perms: number) =>
        app.media.sending.sendLargeItem(conversation, path, type, file.name, isVideo, {
          ...sent,
          perms,
          reply,
        });
      return app.media.handovers.sendCopy(conversation, file, send, sent?.perms);
    });
  }

  /** Whether it is too large to be sent in any way. If so, the user is told. */
  refuses(file: Pick<ChosenFile, "size">): boolean {
    const refusal = this.isLarge(file) ? this.#refusalOf(file.size) : undefined;
    if (refusal) this.#refuse(refusal);
    return refusal !== undefined;
  }

  #refusalOf(size: number): Words | undefined {
    const { connection, media } = this.visit.app;
    const limit = media.limits.largeMediaMaxBytes;
    if (size > limit)
      return ["Files up to {0} can be sent — this one is {1} MB.", limitLabel(limit), mbOf(size)];
    if (connection.protocol.has("chunked_media")) return undefined;
    return "This relay cannot take a file this large yet — try again after it updates.";
  }

  async #goesAnyway({ name }: Pick<ChosenFile, "name">): Promise<boolean> {
    const body = this.#notApplied({ hasFiles: true });
    const title: Words = ["Send {0}?", withoutBidi(name) ?? ""];
    const goes =
      !body || (await velmuraConfirm(this.here, { icon: "timer", title, body, confirmLabel: "Send anyway" }));
    if (!goes) this.cancel();
    return goes && !this.visit.isOver;
  }

  /** Why this item will stay, though the user may expect it to vanish. */
  #notApplied({ hasFiles }: { hasFiles: boolean }): string | undefined {
    const { app, conversation, draft } = this.visit;
    const { notApplied } = draft.oneShot;
    if (notApplied) return notApplied;
    if (hasFiles && app.disappearing.disappearForId(conversation.contact.id) > 0)
      return "This chat’s timer doesn’t apply to documents and large files. They won’t disappear.";
    return undefined;
  }

  /** Says why a file doesn't go. The user is told also when they have left the chat: its turn may come long after Send. */
  #refuse(why: Words): void {
    this.visit.app.snacks.showVelmuraSnack(why, { kind: "error" });
  }
}

function mbOf(bytes: number): string {
  return (bytes / 1e6).toFixed(1);
}

/** "1 GB" for 1,024,000,000 bytes and "2 GB" for a little under 2,000,000,000; any other limit in whole MB. */
function limitLabel(bytes: number): string {
  const mb = Math.round(bytes / 1e6);
  return mb >= 1000 && (mb % 1000 === 0 || mb % 1024 === 0) ? `${Math.round(mb / 1000)} GB` : `${mb} MB`;
}
