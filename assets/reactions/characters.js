import { body } from "../stickers/mascot.js";

// Both have their faces at the same place, so that every expression fits either of them. All measures are in a square of 512.

export const ink = "#141b0c";
const amber = "#e9a23b";

/** Where a face goes, and where its parts lie. */
export const faceAt = { x: 256, y: 308, radiusX: 104, radiusY: 90 };
export const eyesAt = { left: 208, right: 304, y: 284, size: 1.13 };

const cloud = `<ellipse cx="256" cy="318" rx="150" ry="112"/><circle cx="166" cy="244" r="66"/><circle cx="262" cy="206" r="84"/>
  <circle cx="352" cy="250" r="62"/><circle cx="116" cy="336" r="60"/><circle cx="398" cy="336" r="58"/>
  <rect x="84" y="330" width="344" height="104" rx="52"/>`;

/**
 * @typedef {object} Character
 * @property {string} name
 * @property {string} skin
 * @property {string} edge of the hands
 * @property {string} cuff
 * @property {(sway: number) => string} body what is loose on it swings by so many degrees
 */

/** @satisfies {Record<string, Character>} */
export const characters = {
  velmu: {
    name: "Velmu",
    skin: "#96be37",
    edge: "#64851f",
    cuff: "#e9a23b",
    body: () => body,
  },
  nubix: {
    name: "Nubix",
    skin: "#93a4f4",
    edge: "#5b6bc9",
    cuff: "#f8cf4a",
    body: (sway) => `
      <g transform="rotate(${sway} 268 140)">
        <path d="M268 150q-12-40 12-74" fill="none" stroke="#6878d6" stroke-width="13" stroke-linecap="round"/>
        ${star(284, 58, 36)}
      </g>
      <clipPath id="cloud">${cloud}</clipPath>
      <g fill="#6f80de">${cloud}</g>
      <g clip-path="url(#cloud)"><g fill="#93a4f4" transform="translate(-10 -24)">${cloud}</g></g>
      <path d="M124 236c4-24 20-38 42-42" fill="none" stroke="#d3dbff" stroke-width="14" stroke-linecap="round"/>`,
  },
};

/** @param {number} x @param {number} y @param {number} size */
export function star(x, y, size, colour = "#f8cf4a") {
  const points = Array.from({ length: 10 }, (_, at) => {
    const far = at % 2 ? size * 0.52 : size;
    const angle = (at * Math.PI) / 5;
    return `${(x + far * Math.sin(angle)).toFixed(1)} ${(y - far * Math.cos(angle)).toFixed(1)}`;
  });
  return `<path d="M${points.join("L")}Z" fill="${colour}" stroke="${colour}" stroke-width="${size / 4}" stroke-linejoin="round"/>`;
}

export const cheeks = `<g fill="${amber}" opacity=".6"><ellipse cx="134" cy="338" rx="22" ry="14"/><ellipse cx="378" cy="338" rx="22" ry="14"/></g>`;

/**
 * The one picture that a character has for all templates. It is painted over the frame, so it is open where the eyes and the
 * mouth are: there each frame shows what the character does.
 * @param {Character} character
 */
export function facePicture({ skin }) {
  const { x, y, radiusX } = faceAt;
  // As much of it as an app draws into the ellipse, with its overlap of 2 %.
  const half = radiusX * 1.02;
  const eye = (/** @type {number} */ x) =>
    `<rect x="${x - 31}" y="${eyesAt.y - 33}" width="62" height="66" rx="31"/>`;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${x - half} ${y - half} ${2 * half} ${2 * half}" width="256" height="256">
  <mask id="open"><path d="M0 0h512v512H0Z" fill="#fff"/>${eye(eyesAt.left)}${eye(eyesAt.right)}
  <path d="M198 328q58 16 116 0-2 70-58 70t-58-70Z"/></mask>
  <path d="M0 0h512v512H0Z" fill="${skin}" mask="url(#open)"/></svg>`;
}
