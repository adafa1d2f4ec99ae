import type { GenericSchema } from "valibot";
import type { Picture } from "#records/media/picture.ts";
import type { Json, Message } from "#records/message.ts";
import type { Lang } from "#ui/language/lang.ts";

/** What a body says of its message. It overrides what all bodies have in common, such as the timer. */
export interface Content extends Partial<Message> {
  text: string;
  /** Seconds until it disappears. */
  ttl?: number;
  /** The still picture that came with a video. */
  poster?: Uint8Array | undefined;
}

export interface Reading {
  /** A body of this kind has something under this key. Kinds may share one; then their schemas tell them apart. */
  readonly key: string;
  /** For a kind that is taken only in groups, or only in chats of two. */
  readonly only?: "group" | "pair";
  /** Reads the whole body. A body that doesn't fit is dropped. */
  readonly schema: GenericSchema<unknown, Content>;
  /** The words of its notification. */
  readonly notice: (message: Message, lang: Lang) => string;
}

/** What a body is written with, beside its message. */
export interface Occasion {
  /** The keys that tell who wrote it. */
  readonly sender: Json;
  /** The seconds that the message has left; 0 for one that stays. */
  readonly ttl: number;
  /** By the relay's clock. */
  readonly now: number;
  /** What was learnt of its file while that was uploaded, and isn't stored. */
  readonly extras?: Json | undefined;
}

/** All that sets one kind of message apart, but for its view. Nothing is optional, so that nothing is forgotten. */
export interface MessageKind {
  /** How it arrives, from a peer or from another device of the user. None for a kind that isn't taken. */
  readonly read: Reading | undefined;
  /** The body of a stored message; nothing when what is stored makes none. None for a kind that isn't sent again. */
  readonly write: ((message: Message, occasion: Occasion) => Json | undefined) | undefined;

  /**
   * What `text` holds. "written": its author's words, which are shown and can be copied. "label": words that aren't
   * shown, but that a search of all chats finds. "data": the fields of a card.
   */
  readonly text: "written" | "label" | "data";
  /** One line for the list of chats and for pins. */
  readonly preview: (message: Message) => string;
  /** What a reply carries of it. */
  readonly quote: (message: Message) => string;
  /** Beside a quote of it: a picture, or the name of a sign. */
  readonly thumb: (message: Message) => Picture | "image" | "video" | "sticker" | undefined;
  /** Its line in a chat that is exported as text. */
  readonly transcript: (message: Message) => string;
  /** What a copy for a notebook is made of. "never": it says nothing outside its chat. */
  readonly copy: "text" | "file" | "never";
  /** What it is called when its author is reported. */
  readonly reportedAs: "text" | "photo" | "video" | "voice" | "file" | "other";
  /** Whether it can be exported as evidence. */
  readonly provable: boolean;
}
