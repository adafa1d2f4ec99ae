import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import type { EchoPost } from "#records/zidure/public-post.ts";
import { mediaIds } from "../service/echo-api.ts";
import { publicFileOf } from "./public-pictures.ts";

const mostNotes = 8;
/** A larger clip is shared as its poster. */
const mostShared = 48 << 20;
const patience = minute;

export interface PostFile {
  readonly bytes: Uint8Array;
  readonly mime: string;
  readonly name: string;
}

const endings: Readonly<Record<string, string>> = {
  "image/jpeg": "jpg",
  "image/png": "png",
  "image/webp": "webp",
  "image/gif": "gif",
  "video/mp4": "mp4",
};

/** What public posts have beside their pictures: voice notes to play, and the file that leaves when one is shared. */
export class PostFiles extends Family {
  /** The latest at the end. */
  #notes = new Map<string, Uint8Array>();
  #loading = new Map<string, Promise<Uint8Array | undefined>>();

  override storeClosed(): void {
    this.#notes = new Map();
    this.#loading = new Map();
  }

  /** The clip of a post, or else its picture, or else its voice note. Nothing when none of them can be had. */
  async publicPostFile(echo: string, { media }: EchoPost): Promise<PostFile | undefined> {
    for (const id of media.filter(mediaIds.isVideo)) {
      const clip = await this.#fetch(echo, id);
      const file = clip && clip.length <= mostShared ? clip : await this.#fetch(echo, mediaIds.posterOf(id));
      const shared = named(file);
      if (shared) return shared;
    }
    for (const id of media) {
      if (mediaIds.isVideo(id) || mediaIds.isAudio(id)) continue;
      const shared = named(await this.#fetch(echo, id));
      if (shared) return shared;
    }
    for (const id of media.filter(mediaIds.isAudio)) {
      const bytes = await this.publicAudioBytes(echo, id);
      if (bytes) return { bytes, mime: "audio/mp4", name: "velmura-voice-note.m4a" };
    }
    return undefined;
  }

  /** The last few are kept, and those who ask at a time share one download. */
  publicAudioBytes(echo: string, id: string): Promise<Uint8Array | undefined> {
    const key = `${echo}/${id}`;
    const known = this.#notes.get(key);
    if (known) return Promise.resolve(known);
    const loading = this.#loading.get(key) ?? this.#load(key, echo, id, this.#loading);
    this.#loading.set(key, loading);
    return loading;
  }

  async #load(key: string, echo: string, id: string, turn: Map<string, unknown>) {
    const bytes = await this.#fetch(echo, id);
    turn.delete(key);
    // The lock empties the cache, and nothing from before may come into it.
    if (!bytes || turn !== this.#loading) return bytes;
    this.#notes.set(key, bytes);
    const [oldest] = this.#notes.keys();
    if (this.#notes.size > mostNotes && oldest) this.#notes.delete(oldest);
    return bytes;
  }

  async #fetch(echo: string, id: string): Promise<Uint8Array | undefined> {
    const { clock, zidure } = this.app;
    try {
      return await clock.within(patience, () => zidure.access.apiIn(echo).fetchMedia(echo, id));
    } catch {
      return undefined;
    }
  }
}

/** Named by what it is: the service may send anything. */
function named(bytes: Uint8Array | undefined): PostFile | undefined {
  const file = publicFileOf(bytes);
  return file && { bytes: file.bytes, mime: file.type, name: `velmura-post.${endings[file.type]}` };
}
