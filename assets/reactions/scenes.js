/*
 * Describes each reaction of two characters as data plus two functions of t, the place in the loop
 * from 0 to 1. `does` answers with weights for the channels, and `draw` with strings of SVG for
 * the layers of one frame. A moving scene spreads a record that both characters share, then adds a
 * `draw` of its own, while a sticker writes out everything and ignores t. The helpers here place a
 * drawing, mirror it or run it along a path, and the scenes join their strings. Nothing is kept
 * between calls, so frames can be asked for in any order.
 */
import { cheeks, star } from "./characters.js";
import {
  blue,
  bolt,
  confetti,
  drop,
  eyes,
  fist,
  flower,
  folded,
  gold,
  heart,
  letterZ,
  line,
  moon,
  mouths,
  nightcap,
  nubix,
  palm,
  partyHat,
  pulse,
  put,
  red,
  sparks,
  steam,
  swing,
  thumb,
  velmu,
} from "./parts.js";

// What the two do. The first frame has to say it all: it is the one that the tray shows.

/**
 * @typedef {object} Shot one frame
 * @property {string} face
 * @property {{ x?: number, y?: number, turn?: number, wide?: number, tall?: number }} [pose] of the whole character
 * @property {number} [sway] of what is loose on it
 * @property {string} [behind]
 * @property {string} [worn] goes along with the character
 * @property {string} [before]
 */

/** In the order in which a manifest has them. */
export const channels = /** @type {const} */ ([
  "smile",
  "frown",
  "open",
  "browsUp",
  "browsDown",
  "innerUp",
  "leftShut",
  "rightShut",
  "half",
  "pucker",
  "wide",
]);

/** What a face of somebody's own does there. @typedef {Partial<Record<string, number>>} Expression */

/**
 * @typedef {object} Scene
 * @property {string} name
 * @property {string[]} tags what people would type, the plainest first
 * @property {"neutral" | "happy" | "sad" | "angry" | "attitude"} mood
 * @property {(t: number) => Expression} does
 * @property {(t: number) => Shot} draw
 * @property {number} [frames] a sticker has none
 * @property {number} [fps]
 */

/** @typedef {import("./characters.js").Character} Character */

/** Once more on the other side. @param {string} drawing */
const onBothSides = (drawing) => `${drawing}<g transform="translate(512 0) scale(-1 1)">${drawing}</g>`;

/** @param {string} hand @param {Parameters<typeof put>[1]} left */
const hands = (hand, left) => onBothSides(put(hand, left));

/** Two hands beside the character, which mirror each other. @param {string} hand @param {Parameters<typeof put>[1]} left */
const pair = (hand, left, y = 396) =>
  put(`${put(hand, left)}<g transform="scale(-1 1)">${put(hand, left)}</g>`, { x: 412, y });

/** Rises beside the character, once in each loop. @param {string} thing @param {number} t @param {[x: number, from: number, size: number][]} places */
const rising = (thing, t, places) =>
  places
    .map(([x, from, size]) => {
      // `from` shifts where in its climb a thing is when the loop starts: 0.75 gives y 145 at t 0.
      // At the wrap it jumps from y 60 down to 400, which `there` hides by falling to 0 over the
      // last fifth. It starts at 0.35 of its size and is full-grown once `way` passes about 0.22.
      const way = (t + from) % 1;
      return put(thing, {
        x: x + 12 * swing(way, 1.5),
        y: 400 - 340 * way,
        turn: 14 * swing(way, 1),
        size: size * Math.min(1, 0.35 + 3 * way),
        there: Math.min(1, 5 * (1 - way)),
      });
    })
    .join("");

/**
 * Twelve frames at twelve a second make a loop of one second. To close without a jump, whatever
 * depends on t has to come back at t 1 to where it was at t 0, which is why the paths here
 * multiply t by whole numbers before `% 1`.
 */
const loop = { frames: 12, fps: 12 };

/**
 * Shared by both characters, so a change here reaches both packs. The record itself isn't typed as
 * a Scene, so without the const cast `mood` would widen to string and no longer fit the union once
 * it is spread into one.
 */
const laugh = {
  ...loop,
  name: "Laughing",
  tags: ["laugh", "haha", "lol", "funny", "hilarious", "rofl", "joke", "happy"],
  mood: /** @type {const} */ ("happy"),
  // The keys have to be names from `channels`. Expression accepts any string as a key, so the type
  // check doesn't catch a misspelt one.
  does: (/** @type {number} */ t) => ({
    smile: 1,
    open: 0.6 + 0.4 * pulse(t, 2),
    leftShut: 0.8,
    rightShut: 0.8,
  }),
};
/** Tears of laughter that fly off. @param {number} t */
function tears(t) {
  // Each side sheds two tears a loop. The 0.45 has one in mid-flight on the first frame: x is
  // about 79 and y about 220, fully there.
  const way = (2 * t + 0.45) % 1;
  // The sine lifts the tear in an arc while `60 * way` pulls it down, so it ends 60 below where it
  // began. It fades in from 0.2 and out to 0, which covers the jump back to the start.
  const tear = put(drop, {
    x: 112 - 74 * way,
    y: 276 - 84 * Math.sin(Math.PI * way) + 60 * way,
    turn: 80 - 110 * way,
    size: 1.25,
    there: Math.min(1, 4 * way + 0.2, 5 * (1 - way)),
  });
  // Mirrored about x 256, the middle of a picture 512 wide: a tear at 79 gets its twin at 433.
  return onBothSides(tear);
}

const love = {
  ...loop,
  name: "Love",
  tags: ["love", "heart", "love you", "adore", "crush", "kiss", "sweet", "cute"],
  mood: /** @type {const} */ ("happy"),
  // Beats twice a loop, with the same `pulse(t, 2)` that drives the hearts in both drawings.
  does: (/** @type {number} */ t) => ({ smile: 1, browsUp: 0.4 * pulse(t, 2) }),
};
const thumbsUp = {
  ...loop,
  name: "Thumbs up",
  tags: ["thumbs up", "ok", "good", "great", "like", "well done", "agree", "yes"],
  mood: /** @type {const} */ ("happy"),
  // The same window of t is written again in both `thumbs_up` drawings, which change the eyes in
  // it. Change all three together, or the weights and the drawings part ways. With t in twelfths
  // it covers frames 4 to 8, so the first frame has open eyes.
  does: (/** @type {number} */ t) => ({ smile: 0.9, rightShut: t > 0.3 && t < 0.7 ? 1 : 0 }),
};
const slowClap = {
  ...loop,
  name: "Slow clap",
  tags: ["slow clap", "clap", "applause", "bravo", "congrats", "wow sure", "sarcasm"],
  mood: /** @type {const} */ ("attitude"),
  // Takes no t: the face holds still while the hands move.
  does: () => ({ half: 0.9, smile: 0.3, browsUp: 0.2 }),
};
const party = {
  ...loop,
  name: "Party",
  tags: ["party", "celebrate", "hooray", "yay", "birthday", "congratulations", "dance", "new year"],
  mood: /** @type {const} */ ("happy"),
  does: (/** @type {number} */ t) => ({ smile: 1, open: 0.5 + 0.3 * pulse(t, 2), browsUp: 0.5 }),
};
const surprise = {
  ...loop,
  name: "Surprised",
  tags: ["surprise", "wow", "omg", "what", "shock", "no way", "oh", "really"],
  mood: /** @type {const} */ ("neutral"),
  does: (/** @type {number} */ t) => ({ open: 0.8 + 0.2 * pulse(t, 2), browsUp: 1, pucker: 0.5 }),
};
const sad = {
  ...loop,
  name: "Sad",
  tags: ["sad", "cry", "tears", "unhappy", "miss you", "sorry", "heartbroken", "oh no"],
  mood: /** @type {const} */ ("sad"),
  does: (/** @type {number} */ t) => ({ frown: 1, innerUp: 1, open: 0.2 * pulse(t, 3) }),
};
const angry = {
  ...loop,
  name: "Angry",
  tags: ["angry", "mad", "furious", "rage", "annoyed", "grr", "hate"],
  mood: /** @type {const} */ ("angry"),
  // Four beats a loop, as many as the sideways shake in both `angry` drawings.
  does: (/** @type {number} */ t) => ({ browsDown: 1, frown: 0.6, wide: 0.3 * pulse(t, 4) }),
};
const thanks = {
  ...loop,
  name: "Thank you",
  tags: ["thanks", "thank you", "thx", "grateful", "please", "appreciate", "namaste"],
  mood: /** @type {const} */ ("happy"),
  does: () => ({ smile: 0.8, leftShut: 1, rightShut: 1 }),
};
const goodNight = {
  ...loop,
  name: "Good night",
  tags: ["good night", "sleep", "night", "tired", "bed", "sleepy", "sweet dreams", "zzz"],
  mood: /** @type {const} */ ("neutral"),
  // Uses the plain `pulse(t)` that also makes the body swell in both `good_night` drawings, so
  // mouth and breath go together.
  does: (/** @type {number} */ t) => ({ leftShut: 1, rightShut: 1, open: 0.2 * pulse(t) }),
};

/**
 * Drawn around the origin, so that `put` can tilt and scale it in place. The bar ends at y 4 and
 * the dot begins at 28, which keeps them apart.
 */
const exclamation = (/** @type {string} */ colour) =>
  `${line("M0-44V4", 21, colour)}<circle cy="40" r="12" fill="${colour}"/>`;

/** Hands that meet at the beginning of the loop, and the noise that they make. @param {Character} who @param {number} t */
function clap(who, t) {
  // The cap holds the hands fully open for a while: from a pulse of two thirds on, `apart` stays
  // 1.
  const apart = Math.min(1, 1.5 * pulse(t));
  // Measures how near t is to either end of the loop, so the noise swells just before the hands
  // meet and dies away after. At t 0 it is 1, at 0.1 or 0.9 it is 0.5, and from 0.2 to 0.8 it is 0
  // and the strokes are left out.
  const noise = Math.max(0, 1 - 5 * Math.min(t, 1 - t));
  const strokes = line("M0-30v-34M-44-18l-20-28M44-18l20-28", 15, gold);
  // The pair mirrors about x 412, where the strokes are too, so moving one means moving the other.
  // The left hand goes from 18 to 42 away from that middle and its turn from 30 to 4 as `apart`
  // goes from 0 to 1.
  return (
    pair(palm(who), { x: -18 - 24 * apart, turn: 30 - 26 * apart, size: 1.15 }) +
    (noise > 0 ? put(strokes, { x: 412, y: 330, there: 0.6 + 0.4 * noise }) : "")
  );
}

/**
 * Three letters about a third of a loop apart, so while one fades at the top another is well on
 * its way.
 */
const zs = (/** @type {number} */ t) =>
  [0.3, 0.63, 0.96]
    .map((from) => {
      // At t 0 the three are at 0.3, 0.63 and 0.96 of the path. The last is nearly gone by then,
      // with `there` at 0.16. Fading at both ends hides the jump from the top right back to the
      // start.
      const way = (t + from) % 1;
      return put(letterZ, {
        x: 392 + 84 * way,
        y: 236 - 190 * way,
        turn: 10 * swing(way, 1),
        size: 0.45 + 0.75 * way,
        there: Math.min(1, 6 * way, 4 * (1 - way)),
      });
    })
    .join("");

/**
 * Each place is x, y and size. Dividing the index by 3 gives up to three stars different offsets,
 * so they don't all twinkle at once; a fourth would have an offset of 1.
 */
const nightStars = (/** @type {number} */ t, /** @type {[number, number, number][]} */ places) =>
  places.map(([x, y, size], at) => star(x, y, size * (0.75 + 0.25 * swing(t, 1, at / 3)))).join("");

/** @type {Record<string, Scene>} */
const ofVelmu = {
  laugh: {
    ...laugh,
    // Height and width change against each other on the beat of the jump: from pulse 0 to 1 `tall`
    // goes from 0.96 to 1.03 and `wide` from 1.03 to 0.98, so the body is squat when low and
    // stretched when high. Tears and fists are in `worn`, so they jump with it.
    draw: (t) => ({
      pose: {
        y: -30 * pulse(t, 2),
        turn: 5 * swing(t),
        tall: 0.96 + 0.07 * pulse(t, 2),
        wide: 1.03 - 0.05 * pulse(t, 2),
      },
      face: eyes.laughing + cheeks + mouths.grin(0.88 + 0.12 * pulse(t, 2, 0.2)),
      worn: tears(t) + hands(fist(velmu), { x: 112 + 8 * swing(t, 4), y: 408, turn: -20 }),
    }),
  },
  love: {
    ...love,
    // The four offsets spread the hearts over the climb, so the first frame already has them at y
    // 145, 298, 213 and about 373. They are in `behind`, which doesn't take part in the pose.
    draw: (t) => ({
      pose: { y: -8 * pulse(t, 2), turn: 4 * swing(t) },
      face: eyes.hearts(0.94 + 0.2 * pulse(t, 2)) + cheeks + mouths.grin(0.85),
      worn: hands(fist(velmu), { x: 122, y: 392, turn: -40 }),
      behind: rising(heart(), t, [
        [58, 0.75, 0.72],
        [92, 0.3, 0.5],
        [440, 0.55, 0.8],
        [474, 0.08, 0.5],
      ]),
    }),
  },
  thumbs_up: {
    ...thumbsUp,
    draw: (t) => {
      // One beat drives body, thumb and sparks. Thumb and sparks both rise by 30, so the sparks
      // stay 130 above it, and they fade as it goes up.
      const up = pulse(t, 2);
      return {
        pose: { x: -34, turn: -3 + 3 * swing(t), y: -8 * up },
        face: (t > 0.3 && t < 0.7 ? eyes.wink : eyes.open) + cheeks + mouths.smile,
        before:
          put(thumb(velmu), { x: 408, y: 388 - 30 * up, turn: 6 * swing(t, 2), size: 1.08 + 0.08 * up }) +
          put(sparks(34, 3, gold, -2.6 + 0.35), { x: 376, y: 258 - 30 * up, there: 1 - up }),
      };
    },
  },
  slow_clap: {
    ...slowClap,
    // The body moves 42 to the left to make room for the hands around x 412. They are in `before`,
    // so its tilt doesn't carry them along.
    draw: (t) => ({
      pose: { x: -42, turn: 3 * swing(t) },
      face: eyes.smug(6 * swing(t)) + cheeks + mouths.smirk,
      before: clap(velmu, t),
    }),
  },
  party: {
    ...party,
    draw: (t) => ({
      pose: { y: -18 * pulse(t, 2), turn: 8 * swing(t), tall: 0.98 + 0.04 * pulse(t, 2) },
      face: eyes.laughing + cheeks + mouths.grin(0.9 + 0.1 * pulse(t, 2)),
      worn:
        put(partyHat, { x: 256, y: 122, turn: 6 + 4 * swing(t, 1, 0.2), size: 1.2 }) +
        hands(palm(velmu), { x: 66, y: 256 + 24 * swing(t, 2), turn: -20 + 12 * swing(t, 2) }),
      behind: confetti(t),
    }),
  },
  surprise: {
    ...surprise,
    draw: (t) => {
      // The jump uses the square and the rest the plain value, so the face reacts ahead of the
      // leap: at 0.5 the body is up by 8.5 of its 34, while eyes and mouth are halfway.
      const up = pulse(t, 1, 0.5);
      return {
        pose: { y: -34 * up ** 2, tall: 0.97 + 0.08 * up, wide: 1.02 - 0.05 * up, x: 2 * swing(t, 6) },
        face: eyes.wide(0.95 + 0.14 * up) + cheeks + mouths.oh(0.9 + 0.2 * up),
        worn: hands(palm(velmu), { x: 104, y: 372, turn: 14 }),
        behind:
          put(exclamation(red), { x: 70, y: 130, turn: -14, size: 0.85 + 0.25 * up }) +
          put(exclamation(red), { x: 442, y: 130, turn: 14, size: 0.85 + 0.25 * up }),
      };
    },
  },
  sad: {
    ...sad,
    draw: (t) => {
      const tear = [0.2, 0.7]
        .map((from) => {
          // Two tears half a loop apart follow one another down each cheek; at t 0 they are at y
          // 352 and 427. They grow until halfway and fade over the last sixth.
          const way = (t + from) % 1;
          return put(drop, {
            x: 150 - 10 * way,
            y: 322 + 150 * way,
            size: 0.55 + 0.6 * Math.min(1, 2 * way),
            there: Math.min(1, 6 * (1 - way)),
          });
        })
        .join("");
      // The tears end at y 472, just about the middle of the pool at 474, so the two heights
      // belong together. The pool is in `behind` and stays level while the character tilts.
      return {
        pose: { tall: 0.95 + 0.02 * pulse(t, 2), turn: -3 + 2 * swing(t) },
        face: eyes.sorry(2 * swing(t, 2)) + cheeks + mouths.wail(2 * swing(t, 4)),
        worn: onBothSides(tear),
        behind: `<ellipse cx="256" cy="474" rx="${196 + 10 * swing(t, 2)}" ry="22" fill="#8ccbf4"/>`,
      };
    },
  },
  angry: {
    ...angry,
    draw: (t) => {
      const puffs = [0.25, 0.75]
        .map((from) => {
          // Twice t sends each of the two puffs out twice a loop. Being half a path apart, one is
          // small and near the head while the other is large and thinning: at t 0 their sizes are
          // 0.825 and 1.275.
          const way = (2 * t + from) % 1;
          return put(steam, {
            x: 96 - 54 * way,
            y: 176 - 84 * way,
            turn: -30,
            size: 0.6 + 0.9 * way,
            there: Math.min(1, 3 * (1 - way)),
          });
        })
        .join("");
      return {
        pose: { x: 7 * swing(t, 4), tall: 0.96 + 0.04 * pulse(t, 2), turn: 2 * swing(t, 2) },
        face: eyes.cross + cheeks + mouths.teeth,
        worn: hands(fist(velmu), { x: 84, y: 396 + 14 * swing(t, 2), turn: 20 }),
        behind: onBothSides(puffs),
      };
    },
  },
  thanks: {
    ...thanks,
    draw: (t) => {
      // One slow bow a loop: the body gets 5% shorter and 2% wider while the folded hands sink by
      // 8.
      const bow = pulse(t);
      return {
        pose: { x: -42, tall: 1 - 0.05 * bow, wide: 1 + 0.02 * bow },
        face: eyes.laughing + cheeks + mouths.smile,
        before: put(folded(velmu), { x: 414, y: 380 + 8 * bow, size: 1.05 }),
        behind: rising(heart("#f08aa4"), t, [
          [70, 0.7, 0.6],
          [446, 0.45, 0.7],
          [104, 0.2, 0.42],
          [412, 0.95, 0.4],
        ]),
      };
    },
  },
  good_night: {
    ...goodNight,
    fps: 8,
    // The `fps` of 8 stands after the spread and so wins over the shared 12, which stretches the
    // twelve frames to a second and a half. Put before the spread, it would be lost.
    draw: (t) => ({
      pose: { tall: 0.96 + 0.05 * pulse(t), wide: 1.02 - 0.02 * pulse(t), turn: -5, x: -20 },
      face: eyes.asleep + cheeks + mouths.oh(0.45 + 0.25 * pulse(t)),
      worn: put(nightcap(6 * swing(t)), { x: 250, y: 170, size: 1.12 }),
      behind:
        put(moon, { x: 72, y: 90, turn: 4 * swing(t), size: 0.85 }) +
        nightStars(t, [
          [150, 46, 13],
          [34, 196, 12],
        ]),
      before: zs(t),
    }),
  },
  hello: {
    name: "Hello",
    tags: ["hello", "hi", "hey", "wave", "welcome", "bye"],
    mood: "happy",
    does: () => ({ smile: 1 }),
    // A sticker: without the spread of `loop` it has no `frames` or `fps`, and its functions take
    // no t.
    draw: () => ({
      pose: { x: -26, turn: -5 },
      face: eyes.open + cheeks + mouths.grin(0.9),
      before:
        put(palm(velmu), { x: 414, y: 250, turn: 12, size: 1.25 }) +
        line("M350 196q4-34 26-54M484 196q10 30 2 62", 13, gold),
    }),
  },
  yes: {
    name: "Yes",
    tags: ["yes", "done", "right", "sure", "correct", "deal"],
    mood: "happy",
    does: () => ({ smile: 0.8 }),
    // The badge has the same middle and radius as the one in `no`, so the two stickers match. The
    // tick comes after the circle because later SVG paints over earlier.
    draw: () => ({
      pose: { x: -24, turn: 4 },
      face: eyes.laughing + cheeks + mouths.smile,
      before: `<circle cx="408" cy="390" r="70" fill="#2a9d5f"/>${line("M374 392l26 26 44-52", 24, "#fff")}`,
    }),
  },
  no: {
    name: "No",
    tags: ["no", "nope", "stop", "never", "don't"],
    mood: "angry",
    does: () => ({ browsDown: 0.6, frown: 0.5 }),
    draw: () => ({
      pose: { x: -24, turn: -4 },
      face: eyes.cross + cheeks + mouths.frown,
      before: `<circle cx="408" cy="390" r="70" fill="${red}"/>${line("M382 364l52 52M434 364l-52 52", 24, "#fff")}`,
    }),
  },
  thinking: {
    name: "Thinking",
    tags: ["thinking", "hmm", "maybe", "wonder", "not sure"],
    mood: "attitude",
    does: () => ({ half: 0.5, browsUp: 0.4 }),
    // The two small circles shrink from the cloud towards the head. The three dots need their own
    // group after the cloud, or its fill would cover them.
    draw: () => ({
      pose: { x: -26 },
      face: eyes.looking(4, -6) + line("M284 216q22-16 46-2", 12) + cheeks + mouths.smirk,
      worn: put(fist(velmu), { x: 330, y: 420, turn: -30, size: 1.1 }),
      before: `<g fill="#eef1f6" stroke="#b5bfcc" stroke-width="7"><ellipse cx="412" cy="88" rx="84" ry="54"/><circle cx="388" cy="172" r="15"/><circle cx="366" cy="206" r="9"/></g>
        <g fill="#5c6878"><circle cx="376" cy="88" r="11"/><circle cx="412" cy="88" r="11"/><circle cx="448" cy="88" r="11"/></g>`,
    }),
  },
  wink: {
    name: "Wink",
    tags: ["wink", "joking", "secret", "cheeky", "just kidding"],
    mood: "happy",
    does: () => ({ smile: 0.8, rightShut: 1 }),
    draw: () => ({
      pose: { turn: 7 },
      face: eyes.wink + cheeks + mouths.tongue,
      before: star(424, 172, 34) + star(468, 238, 18),
    }),
  },
  coffee: {
    name: "Coffee?",
    tags: ["coffee", "tea", "break", "cafe", "good morning", "breakfast"],
    mood: "happy",
    does: () => ({ smile: 0.7 }),
    // The order is what stacks the cup: the handle first, so that the cup covers its ends, then
    // the drink over the rim, the heart on the front, the steam, and the fist last, so that it
    // seems to hold the cup.
    draw: () => ({
      pose: { x: -30, turn: -3 },
      face: eyes.laughing + cheeks + mouths.smile,
      before: `<path d="M434 388h26a28 28 0 0 1 0 56h-30" fill="none" stroke="#d9dee6" stroke-width="16"/><path d="M336 358h108l-10 106a18 18 0 0 1-18 16h-52a18 18 0 0 1-18-16Z" fill="#fff" stroke="#c4ccd8" stroke-width="7"/>
        <ellipse cx="390" cy="360" rx="54" ry="15" fill="#7a4a2b" stroke="#c4ccd8" stroke-width="7"/>${put(heart(), { x: 390, y: 428, size: 0.52 })}${line("M370 326q-14-20 0-38t0-38M408 326q-14-20 0-38t0-38", 11, "#b5bfcc")}${put(fist(velmu), { x: 338, y: 424, turn: 10 })}`,
    }),
  },
};

/**
 * Drawn around the origin for `put`. Each candle is 14 wide around its x, so -42 gives -49 to -35.
 * The candles reach down to -18 but the cake begins at -24, and being painted later it hides their
 * feet.
 */
const cake = `${[-42, 0, 42].map((x) => `<path d="M${x - 7}-62h14v44h-14Z" fill="${blue}"/><path d="M${x}-102q20 24 0 38-20-14 0-38Z" fill="#f0852f"/>`).join("")}
  <rect x="-82" y="-24" width="164" height="92" rx="16" fill="#f6c9d5"/><path d="M-82-8a16 16 0 0 1 16-16H66a16 16 0 0 1 16 16v18q-14 26-27 0-14 26-28 0-13 26-27 0-14 26-28 0-13 26-27 0-14 26-27 0Z" fill="#fff4e0"/>${line("M-78 50H78", 9, red)}`;

/** @type {Record<string, Scene>} */
const ofNubix = {
  laugh: {
    ...laugh,
    // `sway` has an offset of its own in `swing`, so what is loose doesn't move in step with the
    // body.
    draw: (t) => ({
      pose: { y: -10 - 16 * pulse(t, 2), turn: 11 * swing(t), wide: 1.03 - 0.05 * pulse(t, 2) },
      sway: 24 * swing(t, 2, 0.2),
      face: eyes.squeezed + cheeks + mouths.grin(0.9 + 0.1 * pulse(t, 2, 0.3)),
      worn: tears(t) + hands(fist(nubix), { x: 134, y: 420 + 8 * swing(t, 4), turn: -30 }),
    }),
  },
  love: {
    ...love,
    // The fists come after the heart, so they lie on it. As it grows from 1.32 to 1.48 they move 6
    // outwards on either side, from 176 and 336 to 170 and 342.
    draw: (t) => ({
      pose: { y: -34, turn: 3 * swing(t) },
      sway: 10 * swing(t, 1, 0.2),
      face: eyes.laughing + cheeks + mouths.smile,
      worn:
        put(heart(), { x: 256, y: 456, size: 1.32 + 0.16 * pulse(t, 2) }) +
        hands(fist(nubix), { x: 176 - 6 * pulse(t, 2), y: 458, turn: 30 }),
      behind: rising(heart("#f08aa4"), t, [
        [50, 0.6, 0.55],
        [462, 0.85, 0.6],
        [84, 0.1, 0.4],
        [428, 0.35, 0.42],
      ]),
    }),
  },
  thumbs_up: {
    ...thumbsUp,
    draw: (t) => {
      const up = pulse(t, 2);
      // One hand is made here and mirrored as a whole, so its rise and turn stay alike on both
      // sides.
      const hand = put(thumb(nubix), { x: 434, y: 404 - 26 * up, turn: 6 - 8 * up, size: 0.92 });
      return {
        pose: { y: -14 - 8 * up, tall: 0.98 + 0.03 * up },
        sway: 16 * swing(t, 2, 0.2),
        face: (t > 0.3 && t < 0.7 ? eyes.laughing : eyes.open) + cheeks + mouths.grin(0.8),
        before: onBothSides(hand),
      };
    },
  },
  slow_clap: {
    ...slowClap,
    // Leans the opposite way to the other character's clap. The shift of -42 is the same, since
    // `clap` puts the hands in the same place for both.
    draw: (t) => ({
      pose: { x: -42, turn: -3 * swing(t) },
      sway: 8 * swing(t, 1, 0.2),
      face: eyes.smug(-6 + 3 * swing(t)) + cheeks + mouths.flat,
      before: clap(nubix, t),
    }),
  },
  party: {
    ...party,
    draw: (t) => {
      // The middle of the balloon is the origin, so `put` places and tilts it there and the string
      // swings along below. The string is painted first and the shine last.
      const balloon = (/** @type {string} */ colour) =>
        `${line("M0 62q-14 60 6 150", 5, "#8b94a6")}<path d="M-12 72 0 56l12 16Z" fill="${colour}"/><ellipse rx="48" ry="60" fill="${colour}"/>${line("M-26-18q4-20 20-25", 9, "#fff")}`;
      return {
        pose: { y: -20 * pulse(t, 2), turn: -7 * swing(t), x: 6 * swing(t) },
        sway: 26 * swing(t, 2, 0.2),
        face: eyes.laughing + cheeks + mouths.grin(0.9 + 0.1 * pulse(t, 2)),
        behind:
          confetti(t) +
          put(balloon(red), { x: 84, y: 104, turn: 6 * swing(t, 1, 0.1) }) +
          put(balloon(gold), { x: 430, y: 96, turn: -7 * swing(t, 1, 0.3) }),
        worn: hands(fist(nubix), { x: 62, y: 320 + 8 * swing(t, 2), turn: 20 }),
      };
    },
  },
  surprise: {
    ...surprise,
    draw: (t) => {
      // As with the other character, squaring keeps the leap behind the face. The ring of sparks
      // widens with it but stays centred on 256, 250, because it is behind and not worn.
      const up = pulse(t, 1, 0.5);
      return {
        pose: { y: -14 - 26 * up ** 2, tall: 0.97 + 0.07 * up, wide: 1.03 - 0.06 * up },
        sway: 20 * swing(t, 3),
        face: eyes.wide(0.95 + 0.14 * up) + cheeks + mouths.oh(0.95 + 0.2 * up),
        worn: hands(palm(nubix), { x: 48, y: 296 - 16 * up, turn: -24 }),
        behind: put(sparks(176 + 16 * up, 9, gold, 3.5, 15), { x: 256, y: 250 }),
      };
    },
  },
  sad: {
    ...sad,
    // The body is lifted by about 70 to leave room for the drops below, which start at y 386 and
    // fall to 486.
    draw: (t) => ({
      pose: { y: -74 + 6 * pulse(t), tall: 0.95, turn: 2 * swing(t) },
      sway: 62 + 5 * swing(t),
      face: eyes.sorry(2 * swing(t, 2)) + cheeks + mouths.frown,
      behind: [0, 1, 2, 3, 4, 5, 6]
        .map((at) => {
          // Steps of 0.382 scatter the seven drops without chance, so each render is the same. At
          // t 0 they are at 0, 0.382, 0.764, 0.146, 0.528, 0.91 and 0.292 of the fall, no two at
          // one height.
          const way = (2 * t + at * 0.382) % 1;
          return put(drop, {
            x: 136 + 40 * at,
            y: 386 + 100 * way,
            size: 0.72,
            there: Math.min(1, 5 * (1 - way)),
          });
        })
        .join(""),
    }),
  },
  angry: {
    ...angry,
    draw: (t) => ({
      pose: { y: -62, x: 6 * swing(t, 4), wide: 1.02 + 0.03 * pulse(t, 2) },
      sway: 14 * swing(t, 4, 0.2),
      face: eyes.cross + cheeks + mouths.teeth,
      behind: [
        [140, 0, 14],
        [256, 0.5, 0],
        [372, 0, -14],
      ]
        .map(([x = 0, from = 0, turn = 0]) => {
          // The outer bolts pass 0.5 to `pulse` and the middle one passes 1. The flash moves and
          // enlarges a bolt together: from 0 to 1 it drops by 22 and grows from 0.9 to 1.22.
          const flash = pulse(t, 2, 0.5 + from);
          return put(bolt, { x, y: 424 + 22 * flash, turn, size: 0.9 + 0.32 * flash });
        })
        .join(""),
      worn: hands(fist(nubix), { x: 62, y: 380 + 12 * swing(t, 2), turn: 20 }),
    }),
  },
  thanks: {
    ...thanks,
    // Flower and fist rise by the same 8, so the stem stays in the hand, and the fist is painted
    // later to close over it.
    draw: (t) => ({
      pose: { x: -26, y: -10, turn: 4 * pulse(t), tall: 1 - 0.04 * pulse(t) },
      sway: 14 * swing(t, 1, 0.2),
      face: eyes.laughing + cheeks + mouths.smile,
      before:
        put(flower, { x: 420, y: 286 - 8 * pulse(t), turn: 8 + 8 * swing(t), size: 1.5 }) +
        put(fist(nubix), { x: 408, y: 404 - 8 * pulse(t), turn: -14 }) +
        put(heart("#f08aa4"), { x: 72, y: 118 - 10 * pulse(t), turn: -12, size: 0.6 + 0.14 * pulse(t, 2) }),
    }),
  },
  good_night: {
    ...goodNight,
    fps: 8,
    draw: (t) => ({
      pose: { y: 6 * pulse(t), tall: 0.95 + 0.04 * pulse(t), turn: 5 },
      sway: 54 + 5 * swing(t),
      face: eyes.asleep + cheeks + mouths.calm,
      behind:
        put(moon, { x: 116, y: 130, size: 1.5, turn: 3 * swing(t) }) +
        nightStars(t, [
          [216, 48, 14],
          [34, 292, 13],
          [300, 30, 9],
        ]),
      before: zs(t),
    }),
  },
  good_morning: {
    name: "Good morning",
    tags: ["good morning", "morning", "sun", "sunny", "new day", "hello"],
    mood: "happy",
    does: () => ({ smile: 0.9 }),
    // The rays are painted before the disc, which has a radius of 80 and the same middle. Move
    // both together.
    draw: () => ({
      pose: { x: -14, y: 10 },
      sway: -8,
      face: eyes.open + cheeks + mouths.grin(0.85),
      behind: `${put(sparks(96, 12, gold, 0.1, 16), { x: 384, y: 138 })}<circle cx="384" cy="138" r="80" fill="${gold}"/>`,
      worn: put(palm(nubix), { x: 54, y: 300, turn: -18, size: 1.15 }),
    }),
  },
  birthday: {
    name: "Happy birthday",
    tags: ["happy birthday", "birthday", "cake", "congratulations"],
    mood: "happy",
    does: () => ({ smile: 1, open: 0.4 }),
    // A sticker has no t, so the confetti is stopped at a fixed 0.3 of its loop.
    draw: () => ({
      pose: { x: -46, turn: -5 },
      sway: 10,
      face: eyes.laughing + cheeks + mouths.grin(0.9),
      before: put(cake, { x: 404, y: 410 }) + put(fist(nubix), { x: 318, y: 462, turn: 10 }),
      behind: confetti(0.3),
    }),
  },
  hug: {
    name: "Hug",
    tags: ["hug", "cuddle", "comfort", "miss you", "friend"],
    mood: "happy",
    does: () => ({ smile: 0.8, leftShut: 1, rightShut: 1 }),
    draw: () => ({
      pose: { y: -8 },
      sway: 14,
      face: eyes.laughing + cheeks + mouths.smile,
      worn: hands(palm(nubix), { x: 34, y: 330, turn: -52 }),
      behind:
        put(heart(), { x: 84, y: 128, turn: -14, size: 0.7 }) +
        put(heart(), { x: 430, y: 112, turn: 14, size: 0.85 }),
    }),
  },
  sorry: {
    name: "Sorry",
    tags: ["sorry", "apology", "my fault", "forgive me", "oops", "please"],
    mood: "sad",
    does: () => ({ innerUp: 0.9, frown: 0.5 }),
    // The single drop isn't mirrored, unlike the tears in `sad`. It is worn, so it leans with the
    // face.
    draw: () => ({
      pose: { x: -42, turn: -4 },
      sway: 48,
      face: eyes.sorry(0) + cheeks + mouths.frown,
      before:
        put(flower, { x: 424, y: 318, turn: 12, size: 1.3 }) +
        put(fist(nubix), { x: 404, y: 404, turn: -14 }),
      worn: put(drop, { x: 134, y: 348, size: 0.9 }),
    }),
  },
  silly: {
    name: "Silly",
    tags: ["silly", "crazy", "joke", "tongue", "just kidding"],
    mood: "happy",
    does: () => ({ smile: 1, leftShut: 1 }),
    draw: () => ({
      pose: { turn: -9 },
      sway: 30,
      face: eyes.squeezed + cheeks + mouths.tongue,
      worn: hands(palm(nubix), { x: 48, y: 268, turn: -14 }),
    }),
  },
  on_my_way: {
    name: "On my way",
    tags: ["on my way", "coming", "hurry", "soon", "wait", "late"],
    mood: "happy",
    does: () => ({ smile: 0.7, browsUp: 0.3 }),
    // What is loose goes against the lean, -48 to a turn of 11, which reads as speed. The streaks
    // stay level behind. The fists are placed one by one because they differ in height and size.
    draw: () => ({
      pose: { x: 44, y: -16, turn: 11 },
      sway: -48,
      face: eyes.looking(5, 0) + cheeks + mouths.grin(0.75),
      behind: line("M24 220h96M50 284h60M12 348h96M56 412h72", 17, "#9fb0c8"),
      worn: put(fist(nubix), { x: 430, y: 330, size: 1.1 }) + put(fist(nubix), { x: 100, y: 424 }),
    }),
  },
};

/** @type {Record<string, { character: Character, scenes: Record<string, Scene> }>} */
export const packs = {
  velmu: { character: velmu, scenes: ofVelmu },
  nubix: { character: nubix, scenes: ofNubix },
};
