/** What a face does in one frame: 11 channels, each at rest at 0. */
export type MmExpr = readonly number[];

const channels = 11;

export const faceMoods = ["neutral", "happy", "sad", "angry", "attitude"] as const;
export type MmFaceMood = (typeof faceMoods)[number];

/** What a mood is called, and what is said to somebody who shows it to the camera. */
export const moodTexts: Record<MmFaceMood, { label: string; prompt: string }> = {
  neutral: { label: "a natural face", prompt: "Look at the camera, relaxed" },
  happy: { label: "a HAPPY face", prompt: "Big smile — show teeth if you like" },
  sad: { label: "a SAD face", prompt: "Corners down, brows up in the middle" },
  angry: { label: "an ANGRY face", prompt: "Brows down, jaw set" },
  attitude: { label: "ATTITUDE", prompt: "One brow up, a smirk — your cool face" },
};

export function readExpr(value: unknown): MmExpr | undefined {
  const isExpr =
    Array.isArray(value) &&
    value.length === channels &&
    value.every((one) => typeof one === "number" && one >= -1 && one <= 1.5);
  return isExpr ? value : undefined;
}

export function meanExpr(frames: readonly MmExpr[]): MmExpr {
  const mean = (channel: number) =>
    frames.reduce((sum, frame) => sum + at(frame, channel), 0) / frames.length;
  return Array.from({ length: channels }, (_, channel) => (frames.length > 0 ? mean(channel) : 0));
}

/** The mood that a face shows on the whole. */
export function moodOfExpr(mean: MmExpr): MmFaceMood {
  if (at(mean, 4) >= 0.5) return "angry";
  if (at(mean, 1) >= 0.5 || at(mean, 5) >= 0.5) return "sad";
  if (at(mean, 0) >= 0.5) return "happy";
  if (at(mean, 8) >= 0.25 || at(mean, 1) >= 0.25) return "attitude";
  return "neutral";
}

/** The first mood with a word that fits counts: "heartbroken" is sad, although there is a heart in it. */
const moodWords: [MmFaceMood, string[]][] = [
  ["angry", ["angry", "mad", "furious", "rage", "shake no"]],
  ["sad", ["cry", "sad", "tear", "heartbroken"]],
  ["attitude", ["eye roll", "facepalm", "shrug", "slow clap", "thinking", "cool", "whatever"]],
  [
    "happy",
    [
      "happy",
      "laugh",
      "smile",
      "love",
      "heart",
      "party",
      "clap",
      "thumbs",
      "wave",
      "wink",
      "fire",
      "namaste",
      "nod",
    ],
  ],
];

/** The mood by the name of a template, or else by what it can be found by. */
export function moodOfWords(id: string, tags: readonly string[]): MmFaceMood {
  const named = (words: string[]) =>
    moodWords.find(([, signs]) => signs.some((sign) => words.some((word) => word.includes(sign))))?.[0];
  return (
    named([id.toLowerCase().replaceAll("_", " ")]) ?? named(tags.map((tag) => tag.toLowerCase())) ?? "neutral"
  );
}

function at(expr: MmExpr, channel: number): number {
  return expr[channel] ?? 0;
}
