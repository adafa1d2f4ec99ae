import { readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { fromUtf8, utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import { faceMoods, type MmFaceMood } from "../packs/mm-expr.ts";
import { FaceRig } from "./face-rig.ts";

/** One photo of a face. */
export interface FaceCard {
  /** The side of the photo, which is a square, in pixels. */
  readonly edge: number;
  readonly jpeg: Uint8Array;
  /** A PNG of the same size that is white where the face is. Without one, all of the photo is. */
  readonly mask: Uint8Array | undefined;
  /** Without one, the face can't move. */
  readonly rig: FaceRig | undefined;
}

export type FaceStyle = "photo" | "toon";

/** The face of one person in each mood that they have shown to the camera. */
export interface FaceSet {
  readonly style: FaceStyle;
  /** With a neutral one in any case. */
  readonly moods: ReadonlyMap<MmFaceMood, FaceCard>;
}

const cardMagic = utf8("VLMFC2\n");
const setMagic = utf8("VLMFS1\n");

export function encodeFaceCard({ edge, jpeg, mask, rig }: FaceCard): Uint8Array {
  const header = JSON.stringify({ v: 2, edge, ...(rig && { rig: rig.toList() }) });
  return concatBytes(cardMagic, ...[utf8(header), jpeg, mask ?? new Uint8Array()].flatMap(withLength));
}

export function encodeFaceSet({ style, moods }: FaceSet): Uint8Array {
  const neutral = moods.get("neutral");
  if (!neutral) throw new Error("a face set needs a neutral face");
  const all = new Map([["neutral", neutral], ...moods]);
  const header = JSON.stringify({ v: 1, style, moods: [...all.keys()] });
  const cards = [...all.values()].map(encodeFaceCard);
  return concatBytes(setMagic, ...[utf8(header), ...cards].flatMap(withLength));
}

/** Nothing for what is no card. A plain JPEG is one whose face can't move. */
export function decodeFaceCard(bytes: Uint8Array): FaceCard | undefined {
  if (bytes.length >= cardMagic.length + 12 && startsWith(bytes, cardMagic))
    return orNone(() => readCard(new Fields(bytes, cardMagic.length)));
  if (bytes.length <= 2 || !isJpeg(bytes)) return undefined;
  return { edge: 256, jpeg: bytes, mask: undefined, rig: undefined };
}

/** Nothing for what is no set. A single card is one of a neutral face. */
export function decodeFaceSet(bytes: Uint8Array): FaceSet | undefined {
  if (bytes.length >= setMagic.length + 8 && startsWith(bytes, setMagic))
    return orNone(() => readSet(new Fields(bytes, setMagic.length)));
  const card = decodeFaceCard(bytes);
  return card && { style: "photo", moods: new Map([["neutral", card]]) };
}

function readCard(fields: Fields): FaceCard | undefined {
  const header = readJsonObject(fromUtf8(fields.next()));
  const jpeg = fields.next();
  const png = fields.next();
  const { v, edge, rig: list } = header ?? {};
  if (!fields.isDone || v !== 2 || !isEdge(edge)) return undefined;
  const mask = png.length > 0 ? png : undefined;
  if (jpeg.length < 4 || !isJpeg(jpeg) || (mask && !isPng(mask))) return undefined;
  const rig = list == null ? undefined : FaceRig.fromList(list, edge);
  return list == null || rig ? { edge, jpeg, mask, rig } : undefined;
}

function readSet(fields: Fields): FaceSet | undefined {
  const { v, style, moods: listed } = readJsonObject(fromUtf8(fields.next())) ?? {};
  if (v !== 1 || (style !== "photo" && style !== "toon") || !Array.isArray(listed)) return undefined;
  const moods = new Map<MmFaceMood, FaceCard>();
  for (const word of listed) {
    const mood = faceMoods.find((one) => one === word);
    const card = mood && !moods.has(mood) && decodeFaceCard(fields.next());
    if (!card) return undefined;
    moods.set(mood, card);
  }
  const neutral = moods.get("neutral");
  const moves = (card: FaceCard) => card.rig !== undefined && card.mask !== undefined;
  const agree = neutral && [...moods.values()].every((card) => moves(card) === moves(neutral));
  return fields.isDone && agree ? { style, moods } : undefined;
}

/** Reads fields that each have their length before them. It fails when one is longer than what is left. */
class Fields {
  readonly #view: DataView;

  constructor(
    private readonly bytes: Uint8Array,
    private at: number,
  ) {
    this.#view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  }

  get isDone(): boolean {
    return this.at === this.bytes.length;
  }

  next(): Uint8Array {
    const from = this.at + 4;
    const to = from + this.#view.getUint32(this.at);
    if (to > this.bytes.length) throw new RangeError("length");
    this.at = to;
    return this.bytes.subarray(from, to);
  }
}

function withLength(field: Uint8Array): [Uint8Array, Uint8Array] {
  const length = new Uint8Array(4);
  new DataView(length.buffer).setUint32(0, field.length);
  return [length, field];
}

const startsWith = (bytes: Uint8Array, prefix: Uint8Array) =>
  prefix.every((byte, index) => bytes[index] === byte);
const isJpeg = (bytes: Uint8Array) => bytes[0] === 0xff && bytes[1] === 0xd8;
const isPng = (bytes: Uint8Array) => bytes.length >= 8 && startsWith(bytes.subarray(1), utf8("PNG"));
const isEdge = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 64 && (value as number) <= 1024;
