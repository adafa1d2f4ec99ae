// The mascot in all its moods: a speech bubble with the bow of a padlock. `node assets/stickers/draw.js` makes the pictures.

const lime = "#96be37";
/**
 * The colours are put into the strings while the module loads, so they must be declared above the
 * first drawing that uses them.
 */
const amber = "#e9a23b";
const ink = "#141b0c";
const red = "#e5484d";

/**
 * Drawn back to front in a box of 512 by 512. The shackle rises from y 206 to 158, bends in a half
 * circle of radius 72 from x 184 to 328, and comes down again. The bubble is painted after it and
 * hides both round ends, so the two paths can't change places. The darker shade and the light
 * stroke then lie on the bubble.
 */
export const body = `
  <path d="M184 206V158a72 72 0 0 1 144 0v48" fill="none" stroke="${amber}" stroke-width="40" stroke-linecap="round"/>
  <path d="M256 184c104 0 162 50 162 130 0 34-10 62-30 83 3 20 11 36 22 49 4 5 0 11-6 10-29-3-53-13-71-27-23 8-49 11-77 11-104 0-162-46-162-126s58-130 162-130Z" fill="${lime}"/>
  <path d="M418 314c0 34-10 62-30 83 3 20 11 36 22 49 4 5 0 11-6 10-29-3-53-13-71-27-23 8-49 11-77 11-91 0-147-35-160-98 25 39 78 60 152 60 100 0 160-38 170-88Z" fill="#7ea32a"/>
  <path d="M136 262c14-26 42-43 82-50" fill="none" stroke="#c3e07c" stroke-width="14" stroke-linecap="round"/>`;

/**
 * Each cheek lies 40 outside its eye, at 198 - 40 = 158 and 314 + 40 = 354. These numbers are
 * written out, so moving the eyes leaves the cheeks behind.
 */
const cheeks = `<g fill="${amber}" opacity=".6"><ellipse cx="158" cy="340" rx="24" ry="15"/><ellipse cx="354" cy="340" rx="24" ry="15"/></g>`;
/**
 * The middles of the eyes across, 58 to either side of the centre line at 256. Brows and other
 * marks in the moods have fixed numbers of their own and don't follow a change here.
 */
const left = 198;
const right = 314;

/** @param {number} x */
const eye = (x) =>
  `<ellipse cx="${x}" cy="300" rx="18" ry="25" fill="${ink}"/><circle cx="${x + 6}" cy="290" r="7" fill="#fff"/>`;
const eyes = eye(left) + eye(right);

/** @param {string} d @param {number} width */
const line = (d, width = 12) =>
  `<path d="${d}" fill="none" stroke="${ink}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;

/** An eye that laughs. @param {number} x */
const arc = (x) => line(`M${x - 24} 306q24-34 48 0`);
/**
 * A curve from x 222 to 290, centred on 256. Its control point lies 32 lower, which pulls the
 * middle down by half of that, from y 346 to 362.
 */
const smile = line("M222 346q34 32 68 0");
/**
 * The tongue comes second so that it's painted over the dark mouth. Both shapes reach their lowest
 * point at y 396, so a deeper mouth needs its tongue moved too.
 */
const grin = `<path d="M206 338h100q0 58-50 58t-50-58Z" fill="${ink}"/><path d="M226 382q30-26 60 0-12 14-30 14t-30-14Z" fill="${red}"/>`;

/** @param {number} x @param {number} y @param {number} size */
const heart = (x, y, size, colour = red) =>
  `<path transform="translate(${x} ${y}) scale(${size / 100})" d="M0 42C-30 22-50 4-50-18a27 27 0 0 1 50-14 27 27 0 0 1 50 14C50 4 30 22 0 42Z" fill="${colour}"/>`;

/**
 * Two layers, the orange one larger and painted first, the yellow one within it. The tips reach up
 * to about y 20 and the base down to 490, which leaves the white rim some room inside the box.
 */
const flames = `
  <path d="M256 490C120 490 40 414 44 314c2-58 40-84 32-152 34 18 52 44 58 74 6-84 68-116 58-216 66 34 108 88 114 148 12-18 16-40 10-66 54 42 72 92 72 134 16-14 22-36 18-62 44 42 62 92 62 140 0 100-76 176-212 176Z" fill="#f0652f"/>
  <path d="M256 470C150 470 76 404 78 326c2-38 22-60 26-94 22 18 32 38 36 60 14-76 84-116 84-190 46 32 66 76 66 122 20-12 32-30 36-54 34 32 46 72 48 104 12-8 20-20 24-36 24 28 34 60 34 90 0 78-70 142-176 142Z" fill="#f8c045"/>`;

/** @type {Record<string, { behind?: string, face: string, before?: string }>} */
export const moods = {
  happy: { face: eyes + cheeks + smile },
  laugh: {
    face: arc(left) + arc(right) + cheeks + grin,
    before: `<g fill="#6fb7ea"><path d="M150 316c-22 8-36 22-36 36a17 17 0 0 0 34 2c2-12 4-24 2-38Z"/><path d="M362 316c22 8 36 22 36 36a17 17 0 0 1-34 2c-2-12-4-24-2-38Z"/></g>`,
  },
  love: {
    face: heart(left, 298, 62) + heart(right, 298, 62) + cheeks + grin,
    before: heart(428, 150, 62) + heart(88, 196, 40),
  },
  wink: { face: eye(left) + line(`M${right - 24} 298q24 20 48 0`) + cheeks + line("M224 344q36 34 70-4") },
  shock: {
    face: `${[left, right].map((x) => `<circle cx="${x}" cy="296" r="31" fill="#fff"/><circle cx="${x}" cy="296" r="13" fill="${ink}"/>`).join("")}
      ${line("M172 246q20-18 44-12")}${line("M340 246q-20-18-44-12")}<ellipse cx="256" cy="372" rx="22" ry="28" fill="${ink}"/>`,
  },
  sad: {
    face: `${eyes}${line("M168 262q20-2 38-18")}${line("M344 262q-20-2-38-18")}${line("M224 372q32-30 64 0")}`,
    before: `<path d="M186 334c-16 22-24 34-24 46a24 24 0 0 0 48 0c0-12-8-24-24-46Z" fill="#6fb7ea"/>`,
  },
  angry: {
    face: `${eyes}${line("M164 254l56 26", 16)}${line("M348 254l-56 26", 16)}${line("M224 372q32-28 64 0")}`,
    before: `<g fill="none" stroke="${red}" stroke-width="14" stroke-linecap="round"><path d="M396 150q4 24-20 28M424 196q-24 2-28-20M444 166q-22-8-16-30M412 120q10 22-10 34"/></g>`,
  },
  cool: {
    face: `<path d="M126 272h260l-8 34a44 44 0 0 1-43 34h-16a44 44 0 0 1-43-34l-6-18h-28l-6 18a44 44 0 0 1-43 34h-16a44 44 0 0 1-43-34Z" fill="${ink}"/>
      <path d="m164 284-14 30M192 284l-20 42M326 284l-14 30M354 284l-20 42" stroke="#fff" stroke-width="9" stroke-linecap="round" opacity=".5"/>${line("M228 372q40 16 62-14")}`,
  },
  fire: {
    behind: flames,
    face: `${eyes}${line("M166 256l50 18", 14)}${line("M346 256l-50 18", 14)}${cheeks}${grin}`,
  },
  heart: {
    face: arc(left) + arc(right) + cheeks,
    before: `${heart(256, 410, 150)}<path d="M204 376q12-20 32-20" fill="none" stroke="#fff" stroke-width="10" stroke-linecap="round" opacity=".7"/>
      <g fill="${lime}" stroke="#7ea32a" stroke-width="6"><ellipse cx="176" cy="406" rx="27" ry="22" transform="rotate(24 176 406)"/><ellipse cx="336" cy="406" rx="27" ry="22" transform="rotate(-24 336 406)"/></g>`,
  },
  party: {
    face: arc(left) + arc(right) + cheeks + grin,
    before: `<g transform="rotate(14 256 190)"><clipPath id="hat"><path d="M256 22 330 196q-74 26-148 0Z"/></clipPath><g clip-path="url(#hat)"><path d="M160 0h200v230H160Z" fill="#8e6bbf"/><path d="m200 60 140 86M180 110l160 98" stroke="#f4d35e" stroke-width="16"/></g><path d="M182 196q74 26 148 0" fill="none" stroke="#6e4c9f" stroke-width="12" stroke-linecap="round"/><circle cx="256" cy="26" r="19" fill="#f4d35e"/></g>
      <g stroke-width="14" stroke-linecap="round"><path d="m74 150 18 18" stroke="${red}"/><path d="M122 74v24" stroke="#2a9d8f"/><path d="m438 220 20-12" stroke="#2f6fa3"/><path d="m404 92 8 22" stroke="${red}"/><path d="m52 242 22-6" stroke="${amber}"/></g>`,
  },
  thumbs_up: {
    face: eyes + cheeks + smile,
    before: `<g fill="${lime}" stroke="#64851f" stroke-width="9" stroke-linejoin="round"><path d="M352 372c16-8 28-28 32-52 3-18 32-16 34 8 1 12-3 24-7 34h34a20 20 0 0 1 6 39 20 20 0 0 1-6 32 19 19 0 0 1-12 29 17 17 0 0 1-16 18h-45c-12 0-20-6-30-10Z"/><path d="M412 401h38M410 434h34M408 462h25" fill="none" stroke-linecap="round"/></g>`,
  },
};

/** @param {string} mood */
export function mascot(mood) {
  // A mood may lack behind or before, and without the defaults the word undefined would land in
  // the SVG. The parts are painted in the order behind, body, face, before, and the filter takes
  // them as one shape, so flames and hats get the rim as well. It blurs the outline and turns each
  // alpha a into 24a - 1, cut to the range 0 to 1: below 1/24 nothing shows, 0.05 gives 0.2, and
  // from 1/12 on the white is solid.
  const { behind = "", face, before = "" } = moods[mood] ?? {};
  // Cut out with a white rim, so that it stands on any ground.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 512 512" width="512" height="512">
  <filter id="rim" x="0" y="0" width="512" height="512" filterUnits="userSpaceOnUse">
    <feGaussianBlur in="SourceAlpha" stdDeviation="7"/>
    <feComponentTransfer result="wide"><feFuncA type="linear" slope="24" intercept="-1"/></feComponentTransfer>
    <feFlood flood-color="#fff"/><feComposite in2="wide" operator="in"/>
    <feMerge><feMergeNode/><feMergeNode in="SourceGraphic"/></feMerge>
  </filter>
  <g filter="url(#rim)">${behind}${body}${face}${before}</g>
</svg>`;
}
