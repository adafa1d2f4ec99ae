import { characters, eyesAt, ink } from "./characters.js";

// What scenes are made of. `t` is how far a loop has come, from 0 to 1.

/** @typedef {import("./characters.js").Character} Character */

export const red = "#e5484d";
export const blue = "#58aee8";
export const gold = "#f8cf4a";

/** Swings from -1 to 1 so many times in a loop. @param {number} t */
export const swing = (t, times = 1, from = 0) => Math.sin(2 * Math.PI * (t * times + from));
/** From 0 to 1 and back. @param {number} t */
export const pulse = (t, times = 1, from = 0) => (1 - Math.cos(2 * Math.PI * (t * times + from))) / 2;

/** @param {string} d @param {number} width */
export const line = (d, width = 12, colour = ink) =>
  `<path d="${d}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;

/**
 * What comes or goes grows or shrinks, since something pale with a white rim would only be a stain. So would what is tiny.
 * @param {string} drawing @param {{ x?: number, y?: number, turn?: number, size?: number, there?: number }} place
 */
export const put = (drawing, { x = 0, y = 0, turn = 0, size = 1, there = 1 }) =>
  there < 0.4
    ? ""
    : `<g transform="translate(${x.toFixed(1)} ${y.toFixed(1)}) rotate(${turn.toFixed(1)}) scale(${(size * there).toFixed(3)})">${drawing}</g>`;

const leftEye = { ...eyesAt, x: eyesAt.left };
const rightEye = { ...eyesAt, x: eyesAt.right };

/** Draws a part for both eyes; the second is the first in a mirror. @param {(side: -1 | 1) => string} draw */
const both = (draw) => put(draw(-1), leftEye) + put(draw(1), rightEye);

const mirrored = (/** @type {string} */ drawing) =>
  both((side) => `<g transform="scale(${-side} 1)">${drawing}</g>`);

const openEye = `<ellipse rx="17" ry="25" fill="${ink}"/><circle cx="5" cy="-10" r="7" fill="#fff"/><circle cx="-5" cy="10" r="4" fill="#fff" opacity=".7"/>`;

export const eyes = {
  open: both(() => openEye),
  /** @param {number} x @param {number} y */
  looking: (x, y) => both(() => put(openEye, { x, y })),
  laughing: both(() => line("M-20 9q20-36 40 0")),
  asleep: both(() => line("M-20-2q20 24 40 0")),
  squeezed: mirrored(line("M-16-17l30 17-30 17")),
  wink: put(openEye, leftEye) + put(line("M17-15l-32 15 32 15"), rightEye),
  /** @param {number} size */
  hearts: (size) => both(() => put(heart(), { y: 2, size: size * 0.5 })),
  /** @param {number} size */
  wide: (size) =>
    both(
      () =>
        put(
          `<circle r="25" fill="#fff"/><circle r="12" fill="${ink}"/><circle cx="4" cy="-4" r="4" fill="#fff"/>`,
          { size },
        ) + line("M-18-62q18-12 36 0", 10),
    ),
  /** Half shut, and not impressed. @param {number} x */
  smug: (x) =>
    both(
      () => `<clipPath id="half"><path d="M-40-4h80v50h-80Z"/></clipPath>
        <g clip-path="url(#half)"><ellipse rx="19" ry="25" fill="${ink}"/><circle cx="${x}" cy="6" r="5.5" fill="#fff"/></g>${line("M-21-5h42", 11)}`,
    ),
  cross: mirrored(
    `<clipPath id="below"><path d="M-40-30 40 14v40h-80Z"/></clipPath><g clip-path="url(#below)"><ellipse rx="19" ry="26" fill="${ink}"/><circle cx="4" cy="8" r="6" fill="#fff"/></g>${line("M-20-19l39 21", 13)}`,
  ),
  /** @param {number} y */
  sorry: (y) =>
    mirrored(
      `<ellipse rx="18" ry="25" fill="${ink}"/><circle cx="4" cy="-9" r="8.5" fill="#fff"/><circle cx="-5" cy="11" r="5" fill="#fff"/>${line(`M-26 ${y - 52}q24-3 40-17`, 11)}`,
    ),
};

/** @param {string} mouth */
const larger = (mouth) => `<g transform="translate(256 338) scale(1.13) translate(-256 -340)">${mouth}</g>`;

export const mouths = {
  smile: larger(line("M227 349q29 30 58 0")),
  smirk: larger(line("M232 360q28 10 48-12")),
  flat: larger(line("M236 360h40")),
  frown: larger(line("M234 372q22-24 44 0")),
  calm: larger(line("M240 354q16 13 32 0")),
  /** @param {number} open */
  grin: (open) =>
    larger(
      `<g transform="translate(256 341) scale(1 ${open.toFixed(3)})"><path d="M-43 0h86q0 46-43 46t-43-46Z" fill="${ink}"/><path d="M-26 36q26-22 52 0-11 10-26 10t-26-10Z" fill="${red}"/></g>`,
    ),
  /** @param {number} size */
  oh: (size) => larger(`<ellipse cx="256" cy="364" rx="${14 * size}" ry="${19 * size}" fill="${ink}"/>`),
  /** @param {number} shake */
  wail: (shake) =>
    larger(
      `<path d="M229 ${376 + shake}q-1-33 27-33t27 33q-27-11-54 0Z" fill="${ink}"/><path d="M242 ${370 + shake}q14-10 28 0-14-4-28 0Z" fill="${red}"/>`,
    ),
  teeth: larger(
    `<rect x="223" y="343" width="66" height="30" rx="12" fill="#fff" stroke="${ink}" stroke-width="9"/>${line("M245 345v26M267 345v26M225 358h62", 5)}`,
  ),
  tongue: larger(
    `<path d="M242 358v12a15 15 0 0 0 30 0v-12Z" fill="${red}"/>${line("M257 362v8", 4, "#a92a35")}${line("M226 348q30 24 60 0")}`,
  ),
};

/** Shapes that melt into one, with one edge around them. @param {string} shapes @param {Character} character */
const melted = (shapes, { skin, edge }) =>
  `<g fill="${edge}" stroke="${edge}" stroke-width="16" stroke-linejoin="round">${shapes}</g><g fill="${skin}">${shapes}</g>`;

/** A hand that shows its palm, with the thumb on its right. @param {Character} character */
export const palm = (character) =>
  melted(
    `<ellipse cx="-21" cy="-26" rx="10" ry="21" transform="rotate(-16 -21 -26)"/><ellipse cx="2" cy="-34" rx="10.5" ry="23"/>
    <ellipse cx="24" cy="-24" rx="10" ry="20" transform="rotate(18 24 -24)"/><ellipse cx="33" cy="12" rx="9.5" ry="19" transform="rotate(58 33 12)"/><ellipse cy="9" rx="27" ry="27"/>`,
    character,
  );

/** Two hands that are laid together, as people thank. @param {Character} character */
export function folded({ skin, edge, cuff }) {
  const half = `<path d="M0 50 32 34 52 64 0 88Z" fill="${cuff}"/><path d="M0 54V-60q0-14 9-14 10 0 12 14l7 50q16 22 14 48Z" fill="${skin}"/>
    <path d="M17-4Q5 8 9 26" fill="none"/>`;
  return `<g stroke="${edge}" stroke-width="8" stroke-linecap="round" stroke-linejoin="round">${half}<g transform="scale(-1 1)">${half}</g></g>`;
}

/** @param {Character} character */
export const fist = ({ skin, edge }) =>
  `<ellipse rx="33" ry="28" fill="${skin}" stroke="${edge}" stroke-width="9"/>${line("M12-12q10 4 10 14", 7, edge)}`;

/** @param {Character} character */
export const thumb = ({
  skin,
  edge,
}) => `<g transform="translate(-410 -420)" fill="${skin}" stroke="${edge}" stroke-width="9" stroke-linejoin="round">
  <path d="M352 372c16-8 28-28 32-52 3-18 32-16 34 8 1 12-3 24-7 34h34a20 20 0 0 1 6 39 20 20 0 0 1-6 32 19 19 0 0 1-12 29 17 17 0 0 1-16 18h-45c-12 0-20-6-30-10Z"/>
  <path d="M412 401h38M410 434h34M408 462h25" fill="none" stroke-linecap="round"/></g>`;

export const heart = (colour = red) =>
  `<path d="M0 42C-30 22-50 4-50-18a27 27 0 0 1 50-14 27 27 0 0 1 50 14C50 4 30 22 0 42Z" fill="${colour}"/>${line("M-34-18q1-12 13-14", 7, "#ffb3b5")}`;

export const drop = `<path d="M0-26C-14-6-20 4-20 14a20 20 0 0 0 40 0C20 4 14-6 0-26Z" fill="${blue}"/>${line("M-9 14q0 8 7 10", 5, "#d9f0ff")}`;

export const letterZ = line("M-20-20h40l-40 40h40", 13, "#6e7fdc");

/** Short strokes around a point. @param {number} far @param {number} count */
export const sparks = (far, count = 6, colour = gold, from = 0, width = 11) =>
  Array.from({ length: count }, (_, at) => {
    const angle = from + (2 * Math.PI * at) / count;
    const x = Math.cos(angle);
    const y = Math.sin(angle);
    return line(
      `M${(x * far).toFixed(1)} ${(y * far).toFixed(1)}L${(x * (far + 20)).toFixed(1)} ${(y * (far + 20)).toFixed(1)}`,
      width,
      colour,
    );
  }).join("");

const paper = [red, gold, "#2a9d8f", "#4f86e8", "#b56ad6"];

/** Paper that falls from the top to the bottom once in each loop. @param {number} t */
export const confetti = (t) =>
  Array.from({ length: 16 }, (_, at) => {
    const way = (t + at * 0.382) % 1;
    // Keeps to the sides, where nobody stands before it.
    const x = at % 2 ? 22 + ((at * 53) % 100) : 390 + ((at * 37) % 100);
    return put(`<rect x="-8" y="-12" width="16" height="24" rx="3" fill="${paper[at % paper.length]}"/>`, {
      x: x + 12 * swing(t, 1, at / 7),
      y: 20 + 470 * way,
      turn: 360 * t + 50 * at,
      there: Math.min(1, 8 * way, 8 * (1 - way)),
    });
  }).join("");

export const partyHat = `<clipPath id="hat"><path d="M0-138 62 8q-62 24-124 0Z"/></clipPath><g clip-path="url(#hat)"><path d="M-80-150H80V40H-80Z" fill="#8e6bbf"/>
  ${line("M-60-110 50-30M-70-60 60 30", 15, gold)}</g>${line("M-62 8q62 24 124 0", 12, "#6e4c9f")}<circle cy="-138" r="18" fill="${gold}"/>`;

/** Its tip hangs over to the right. @param {number} sway */
export const nightcap = (
  sway,
) => `<path d="M-98 34C-90-60-10-104 66-74c48 18 74 50 ${84 + sway} 92-34-26-54-34-74-32 12 16 18 30 20 48Z" fill="#4b5fc4"/>
  ${line("M-62-14l44 40M-20-56l58 52M34-78l44 34", 11, "#8ea0f5")}${line("M-100 36q96-34 196 0", 30, "#eef1ff")}<circle cx="${150 + sway}" cy="26" r="21" fill="#eef1ff" stroke="#c8d0f7" stroke-width="5"/>`;

export const moon = `<path d="M30-62A66 66 0 1 0 62 34 56 56 0 0 1 30-62Z" fill="${gold}"/>`;

export const bolt = `<path d="M8-50-26 8h20L-14 50 28-12H6Z" fill="${gold}" stroke="#d99a1c" stroke-width="6" stroke-linejoin="round"/>`;

export const steam = `<g fill="#e8ecf2" stroke="#b5bfcc" stroke-width="5"><circle cx="-16" cy="6" r="17"/><circle cx="16" cy="8" r="15"/><circle cy="-8" r="20"/></g><path d="M-16 10h32v12h-32Z" fill="#e8ecf2"/>`;

export const flower = `${line("M0 0q8 40-4 84", 10, "#3f8f4f")}<path d="M4 46q26-24 38-6-14 20-38 16Z" fill="#56ad66"/>
  <g fill="#ef7fa8" stroke="#d4567f" stroke-width="4">${[0, 72, 144, 216, 288].map((turn) => `<circle cy="-23" r="18" transform="rotate(${turn})"/>`).join("")}</g><circle r="15" fill="${gold}"/>`;

export const { velmu, nubix } = characters;
