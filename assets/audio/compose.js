import { writeFileSync } from "node:fs";

// Writes the tunes, the buzz of a notice and the ringback: `node assets/audio/compose.js`.
// All but the buzz are played in a loop, so each ends in silence.

const rate = 16_000;

/** @typedef {(hertz: number, time: number, length: number) => number} Voice A note's sample, so many seconds into it. */

/** @type {(hertz: number, time: number) => number} */
const sine = (hertz, time) => Math.sin(2 * Math.PI * hertz * time);

/** @type {(partials: [multiple: number, level: number][]) => Voice} Its higher partials die away sooner. */
const struck = (partials) => (hertz, time, length) =>
  partials
    .filter(([multiple]) => hertz * multiple < rate / 2)
    .reduce(
      (sum, [multiple, level]) =>
        sum + level * sine(hertz * multiple, time) * Math.exp((-4 * time * Math.sqrt(multiple)) / length),
      0,
    );

// biome-ignore format: a table
const voices = {
  wood: struck([[1, 1], [4, 0.25], [9.2, 0.04]]),
  bell: struck([[1, 1], [2, 0.35], [2.76, 0.2], [5.4, 0.06]]),
  string: struck([[1, 1], [2, 0.45], [3, 0.2], [4, 0.08]]),
  /** @type {Voice} */
  soft: (hertz, time) => sine(hertz, time) + 0.15 * sine(2 * hertz, time),
  /** @type {Voice} */
  hum: (hertz, time) => (sine(hertz, time) + 0.4 * sine(2 * hertz, time)) * (0.7 + 0.3 * sine(32, time)),
  /** @type {Voice} The two frequencies of a telephone's ringing tone. */
  line: (_, time) => sine(440, time) + sine(480, time),
};

/** Each word of a score takes one `step` of seconds: a note that sounds for `length`, or a dot for a rest. */
// biome-ignore format: a table
const sounds = {
  ringtone: { voice: voices.wood, step: 0.16, length: 0.7, seconds: 4, score: "E5 G5 C6 . G5 A5 . . E5 G5 C6 . D6 C6" },
  ring_pulse: { voice: voices.soft, step: 0.15, length: 0.11, seconds: 2.6, score: "A5 A5 E6 . . A5 A5 E6" },
  ring_chime: { voice: voices.bell, step: 0.42, length: 2, seconds: 4, score: "B5 G5 A5 D5" },
  ring_rise: { voice: voices.string, step: 0.17, length: 1, seconds: 3.4, score: "C4 G4 C5 D5 E5 G5 A5 C6" },
  ring_ripple: { voice: voices.wood, step: 0.09, length: 0.6, seconds: 3, score: "D6 B5 A5 G5 E5 G5 A5 B5 . . D6 B5 A5 G5 E5 D5" },
  notify_buzz: { voice: voices.hum, step: 0.15, length: 0.12, seconds: 0.4, score: "G4 D5" },
  ringback: { voice: voices.line, step: 1, length: 1.5, seconds: 4.5, score: "A4", peak: 0.25 },
};

/** @param {string} note */
function hertzOf(note) {
  const semitones = "C.D.EF.G.A.B".indexOf(note.charAt(0)) + 12 * Number(note.charAt(1));
  return 440 * 2 ** ((semitones - 57) / 12);
}

/** @param {{ voice: Voice, step: number, length: number, seconds: number, score: string, peak?: number }} sound */
function render({ voice, step, length, seconds, score, peak = 0.7 }) {
  const mix = new Float64Array(Math.round(seconds * rate));
  for (const [beat, note] of score.split(" ").entries()) {
    if (note === ".") continue;
    const hertz = hertzOf(note);
    const start = Math.round(beat * step * rate);
    for (let at = 0; at < length * rate; at++) {
      const time = at / rate;
      // A note that began or ended at once would click.
      const fade = Math.min(1, time / 0.005, (length - time) / 0.03);
      mix[start + at] = (mix[start + at] ?? 0) + fade * voice(hertz, time, length);
    }
  }
  const loudest = mix.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
  return mix.map((sample) => (sample * peak) / loudest);
}

/** One channel of 16 bits. @param {Float64Array} samples */
function wav(samples) {
  const file = Buffer.alloc(44 + 2 * samples.length);
  for (const [at, text] of Object.entries({ 0: "RIFF", 8: "WAVEfmt ", 36: "data" }))
    file.write(text, Number(at));
  const fields = {
    4: file.length - 8,
    16: 16,
    20: 0x1_0001,
    24: rate,
    28: 2 * rate,
    32: 0x10_0002,
    40: file.length - 44,
  };
  for (const [at, value] of Object.entries(fields)) file.writeUInt32LE(value, Number(at));
  for (const [at, sample] of samples.entries()) file.writeInt16LE(Math.round(sample * 32_767), 44 + 2 * at);
  return file;
}

for (const [name, sound] of Object.entries(sounds))
  writeFileSync(new URL(`${name}.wav`, import.meta.url), wav(render(sound)));
