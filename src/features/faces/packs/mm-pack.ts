/*
 * Turns the text of a manifest into a checked MmPack, or throws a PackError at the first fault.
 * Characters are read before templates, because each template must name a character already known.
 * For each template the plain fields are checked first, then the track against the frame count and
 * size, and last the tags, expressions and mood, which build on one another. The pictures
 * themselves aren't read here: readFile is only handed on.
 */
import { asObject, readJsonObject } from "#core/json.ts";
import { PackError } from "#crypto/primitives/signed-pack.ts";
import {
  faceMoods,
  type MmExpr,
  type MmFaceMood,
  meanExpr,
  moodOfExpr,
  moodOfWords,
  readExpr,
} from "./mm-expr.ts";

/** Reactions and stickers drawn around the faces of a few characters. */
export interface MmPack {
  id: string;
  name: string;
  version: number;
  characters: MmCharacter[];
  templates: MmTemplate[];
  /** Reads a file of the pack. */
  readFile: (name: string) => Promise<Uint8Array>;
}

export interface MmCharacter {
  id: string;
  name: string;
  /** The file with its face. */
  face: string;
}

export type MmKind = "loop" | "sticker";

export interface MmTemplate {
  id: string;
  name: string;
  kind: MmKind;
  character: string;
  /** The picture with all frames. */
  file: string;
  /**
   * From 2 to 120 for a loop, and 1 for a sticker. The track, and expr where there is one, have
   * just as many entries.
   */
  n: number;
  fps: number;
  w: number;
  h: number;
  bg: string | undefined;
  rim: string | undefined;
  /** Where the face goes, for each frame. */
  track: MmTrack[];
  /** What it can be found by. */
  tags: string[];
  /**
   * As the manifest gives it, or undefined without one. Then exprDelta is undefined too.
   */
  expr: MmExpr[] | undefined;
  /** How far each frame is from the mean of all. */
  exprDelta: MmExpr[] | undefined;
  /**
   * Undefined when the manifest gives a word that isn't in faceMoods and has no expr. With an
   * expr, such a word is refused.
   */
  mood: MmFaceMood | undefined;
}

/** An ellipse in pixels of the frame, turned by so many degrees. */
interface MmTrack {
  x: number;
  y: number;
  radiusX: number;
  radiusY: number;
  angle: number;
}

/**
 * Packs, characters and templates share this rule. Packs also builds folder paths from a pack id
 * that passes it, so letting in dots or slashes would let an id lead out of the stickers folder.
 */
export const packIdPattern = /^[a-z0-9_]{1,40}$/;
const filePattern = /^[a-z0-9_]{1,48}\.webp$/;
const colourPattern = /^#[0-9A-Fa-f]{6}$/;

/** Reads the manifest of a reaction pack. The first fault ends it, with its name. */
export function parseMmPack(text: string, readFile: MmPack["readFile"]): MmPack {
  const manifest = readJsonObject(text);
  if (!manifest) throw new PackError("manifest is not an object");
  const { v, kind } = manifest;
  // A manifest without a version counts as version 1, the lowest that is allowed.
  const version = manifest.version ?? 1;
  // A missing field becomes an empty text, which the pattern below refuses, so it needs no check
  // of its own.
  const id = textOf(manifest.id);
  const name = textOf(manifest.name);
  if (v !== 2) throw new PackError(`manifest v${v ?? null} (need 2)`);
  if (kind !== "doridezede") throw new PackError("not a doridezede pack");
  if (!packIdPattern.test(id)) throw new PackError("bad pack id");
  if (name.length < 1 || name.length > 40) throw new PackError("bad pack name");
  if (!isWithin(version, 1, 1_000_000)) throw new PackError("bad pack version");

  // A Map finds duplicates and keeps the order of the manifest for the list that is returned.
  const characters = new Map<string, MmCharacter>();
  for (const value of listOf(manifest.characters, "no characters")) {
    const character = readCharacter(value);
    if (characters.has(character.id)) throw new PackError(`duplicate character ${character.id}`);
    characters.set(character.id, character);
  }
  const templates = new Map<string, MmTemplate>();
  for (const value of listOf(manifest.templates, "no templates")) {
    const given = asObject(value);
    if (!given) throw new PackError("bad template");
    const template = textOf(given.id);
    if (!packIdPattern.test(template)) throw new PackError(`bad template id ${template}`);
    if (templates.has(template)) throw new PackError(`duplicate template ${template}`);
    templates.set(template, readTemplate(template, given, characters));
  }
  return {
    id,
    name,
    version,
    characters: [...characters.values()],
    templates: [...templates.values()],
    readFile,
  };
}

function readCharacter(value: unknown): MmCharacter {
  const given = asObject(value);
  if (!given) throw new PackError("bad character");
  const id = textOf(given.id);
  const name = textOf(given.name);
  const face = textOf(given.face);
  if (!packIdPattern.test(id) || name === "" || !filePattern.test(face))
    throw new PackError(`bad character ${id}`);
  return { id, name, face };
}

function readTemplate(
  id: string,
  given: Record<string, unknown>,
  characters: ReadonlyMap<string, MmCharacter>,
): MmTemplate {
  // Callers write "return fail(...)", since TypeScript doesn't narrow the types after a bare call
  // of a function whose variable has no type annotation.
  const fail = (fault: string): never => {
    throw new PackError(`${id}: ${fault}`);
  };
  const { kind, n, fps, w, h, bg, rim } = given;
  const character = textOf(given.character);
  const file = textOf(given.file);
  if (kind !== "loop" && kind !== "sticker") return fail("bad kind");
  if (!characters.has(character)) return fail(`unknown character ${character}`);
  if (!filePattern.test(file)) return fail("bad file");
  if (!isWithin(n, 1, 120)) return fail("bad frame count");
  if (!isWithin(fps, 0, 30)) return fail("bad fps");
  if (!isWithin(w, 64, 1024) || !isWithin(h, 64, 1024)) return fail("bad size");
  // Frame count and rate are already in range here, so this refuses a loop with 1 frame or a rate
  // of 0. A sticker may have any allowed rate.
  if (kind === "loop" && (n < 2 || fps === 0)) return fail("a loop animates");
  if (kind === "sticker" && n !== 1) return fail("a sticker is one frame");
  if (!isColour(bg)) return fail("bad bg");

  if (!Array.isArray(given.track) || given.track.length !== n) return fail(`track must have ${n} entries`);
  // readTrack throws its own PackError, which doesn't name the template, while the faults raised
  // through fail do.
  const track = given.track.map((entry) => {
    const { x, y, ...rest } = Array.isArray(entry) ? readTrack(entry) : fail("bad track");
    // Only the centre must lie in the frame, edges included. The ellipse around it may reach
    // beyond.
    return x >= 0 && x <= w && y >= 0 && y <= h ? { x, y, ...rest } : fail("track off frame");
  });

  const tags = readTags(given.tags);
  const expr = given.expr == null ? undefined : readFrames(given.expr, n, fail);
  const mean = expr && meanExpr(expr);
  // A given word goes first, then the mean expression, and the id and tags are searched only when
  // there is neither.
  const mood = readMood(given.mood, mean, () => moodOfWords(id, tags));
  if (mean && !mood) return fail(`unknown mood "${given.mood}"`);
  if (!isColour(rim)) return fail("bad rim");

  // Never empty, so found[0] is there as a name: "slow_clap" without tags gives "slow clap".
  const found = tags.length > 0 ? tags : [id.replaceAll("_", " ")];
  // exprDelta takes the mean from each channel: values of 1.5 and -0.5 have the mean 0.5 and
  // become 1 and -1.
  return {
    id,
    kind,
    character,
    file,
    n,
    fps,
    w,
    h,
    bg,
    rim,
    track,
    expr,
    mood,
    name: textOf(given.name).trim() || (found[0] as string),
    tags: found,
    exprDelta: mean && expr?.map((frame) => frame.map((one, channel) => one - (mean[channel] ?? 0))),
  };
}

function readTrack(entry: unknown[]): MmTrack {
  if (entry.length !== 5 || entry.some((one) => typeof one !== "number"))
    throw new PackError("track entry needs 5 numbers");
  const [x, y, radiusX, radiusY, angle] = entry as [number, number, number, number, number];
  // Written as a negated "greater than", so that zero and negative radii are both refused.
  if (!(radiusX > 0 && radiusY > 0)) throw new PackError("track radii must be > 0");
  return { x, y, radiusX, radiusY, angle };
}

function readFrames(value: unknown, n: number, fail: (fault: string) => never): MmExpr[] {
  if (!Array.isArray(value) || value.length !== n) return fail(`expr must have ${n} entries`);
  return value.map((frame) => readExpr(frame) ?? fail("bad expr frame"));
}

function readTags(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  // Trimmed and lowercased before duplicates are dropped, so " Party " and "party" become one tag.
  // Tags that are empty or longer than 40 characters are left out without a fault.
  const tags = value.map((tag) => textOf(tag).trim().toLowerCase());
  return [...new Set(tags.filter((tag) => tag.length >= 1 && tag.length <= 40))];
}

/** Nothing for a word that names none. */
function readMood(
  word: unknown,
  mean: MmExpr | undefined,
  byWords: () => MmFaceMood,
): MmFaceMood | undefined {
  // Both null and a missing field count as no word given.
  if (word == null) return mean ? moodOfExpr(mean) : byWords();
  return faceMoods.find((mood) => mood === word);
}

function listOf(value: unknown, missing: string): unknown[] {
  // An empty list is refused with the same words as a missing one.
  if (!Array.isArray(value) || value.length === 0) throw new PackError(missing);
  return value;
}

/**
 * Both bounds are included. Fractions and numbers written as text fail, since nothing is
 * converted.
 */
function isWithin(value: unknown, least: number, most: number): value is number {
  return Number.isInteger(value) && (value as number) >= least && (value as number) <= most;
}

function isColour(value: unknown): value is string | undefined {
  return value == null || (typeof value === "string" && colourPattern.test(value));
}

function textOf(value: unknown): string {
  // Other types are turned into text as well, so an id given as the number 7 is read as "7".
  return String(value ?? "");
}
