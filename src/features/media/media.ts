/*
 * Builds the parts that handle media and keeps each on a field for as long as this object lives.
 * All are given the same `app`, through which they also find each other: the stream, for one, asks
 * `app.media.files` whether a message's file is here. Views and tests take the same way in, as
 * with `app.media.stream.mediaPlayable`.
 */
import { Door } from "#core/family.ts";
import { AudioLengths } from "./audio-row/lengths.ts";
import { ChatPictures } from "./chat-picture/chat-pictures.ts";
import { Handovers } from "./composing/handovers.ts";
import { DataIndex } from "./data/data-index.ts";
import { MediaFiles } from "./files/media-files.ts";
import { MediaLists } from "./files/media-lists.ts";
import { OldFiles } from "./files/old-files.ts";
import { Posters } from "./files/posters.ts";
import { MediaStream } from "./files/stream.ts";
import { Thumbs } from "./pictures/thumbs.ts";
import { PlaybackArbiter } from "./playing/playback.ts";
import { Arrivals } from "./receiving/arrivals.ts";
import { Downloads } from "./receiving/downloads.ts";
import { HeldNotices } from "./receiving/held-notices.ts";
import { LinkType } from "./receiving/link-type.ts";
import { MediaSaving } from "./saving/saving.ts";
import { Albums } from "./sending/albums.ts";
import { MediaLimits } from "./sending/limits.ts";
import { MediaSending } from "./sending/sending.ts";
import { Uploads } from "./sending/uploads.ts";
import { Sounds } from "./sounds/sounds.ts";
import { Transfers } from "./transfers.ts";

/** Pictures, videos, files and voice notes: how they travel, where they lie, and how they reach a view. */
export class Media extends Door {
  /**
   * Fields are set from the top down, so a constructor that read a field further down would find
   * it undefined. Look up a sibling inside a method, when it is needed.
   */
  readonly files = new MediaFiles(this.app);
  readonly oldFiles = new OldFiles(this.app);
  readonly posters = new Posters(this.app);
  readonly thumbs = new Thumbs(this.app);
  readonly playback = new PlaybackArbiter(this.app);
  readonly sounds = new Sounds(this.app);
  readonly lengths = new AudioLengths(this.app);
  /**
   * Holds the addresses given to players. Whoever gets one gives it back with `releasePlayable`;
   * closing the store releases those that are left.
   */
  readonly stream = new MediaStream(this.app);
  readonly lists = new MediaLists(this.app);
  readonly data = new DataIndex(this.app);
  readonly transfers = new Transfers(this.app);
  readonly link = new LinkType(this.app);
  readonly arrivals = new Arrivals(this.app);
  readonly downloads = new Downloads(this.app);
  readonly held = new HeldNotices(this.app);
  readonly saving = new MediaSaving(this.app);
  readonly limits = new MediaLimits(this.app);
  readonly handovers = new Handovers(this.app);
  readonly sending = new MediaSending(this.app);
  readonly albums = new Albums(this.app);
  readonly uploads = new Uploads(this.app);
  readonly chatPictures = new ChatPictures(this.app);
}
