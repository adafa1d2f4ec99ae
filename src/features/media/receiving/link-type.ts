import { Family } from "#core/family.ts";
import { orNone } from "#core/or-none.ts";
import { isMediaV2 } from "#crypto/media/media-key.ts";
import { isThisComputer } from "#net/address.ts";
import { isAudioNoteMessage } from "#records/media/audio-note.ts";
import type { Message } from "#records/message.ts";

/** Holds downloads back while every byte may cost the user something. */
export class LinkType extends Family {
  /** The connection counts as metered until it has been looked at. */
  linkMetered = true;

  /** Not awaited, since the system may take its time to answer. */
  override load(): void {
    this.app.aside("link_type_fail", this.refreshLinkType());
  }

  /** The user may have told the system meanwhile what this link costs them. */
  async onAppResumed(): Promise<void> {
    const wasMetered = this.linkMetered;
    await this.refreshLinkType();
    if (wasMetered && !this.linkMetered) this.app.media.downloads.drainHeldMedia();
  }

  /** Whether it waits for a free link, or for a tap. Sounds and stickers are small, and never wait, unless they come in parts. */
  mediaHeldOnData(message: Message): boolean {
    const { blobId, mediaGone, mediaKey, mediaKind, mediaPath } = message;
    if (this.app.settings.autoDownloadCellular || !this.linkMetered) return false;
    if (mediaPath !== undefined || mediaGone || blobId === undefined) return false;
    const isSmall = mediaKind === "voice" || mediaKind === "sticker" || isAudioNoteMessage(message);
    return !isSmall || isMediaV2(mediaKey);
  }

  async setAutoDownloadCellular(on: boolean): Promise<void> {
    await this.app.settings.set("autoDownloadCellular", on);
    if (on) this.app.media.downloads.drainHeldMedia();
  }

  async refreshLinkType(): Promise<void> {
    const { connection, log, program } = this.app;
    // Nothing leaves the computer on its way to a relay that runs here.
    const isHere = orNone(() => isThisComputer(new URL(connection.relayUrl).hostname));
    const metered = !isHere && (await program.reachability.onMeteredLink());
    if (metered === this.linkMetered) return;
    this.linkMetered = metered;
    log("media", metered ? "link_metered" : "link_free");
    this.app.changed();
  }
}
