import { type DisplayRow, MediaAlbum } from "../../records/media-album.ts";
import type { Visit } from "../visit.ts";

/** The rows of the conversation, and where among them the user is led. */
export class ListPlace {
  constructor(private readonly visit: Visit) {}

  /** Oldest first. */
  get rows(): readonly DisplayRow[] {
    return MediaAlbum.rows(this.visit.conversation.messages);
  }

  scrollToBottom(): void {
    this.visit.changed();
  }
}
