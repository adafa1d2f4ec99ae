/*
 * Holds small SVG drawings as strings and turns them into JPEG bytes by letting a browser paint
 * them. The portraits share one face, into which the chosen person's colours and hair are filled,
 * while the harbour is fixed. Either kind of string can go to the function at the end, which needs
 * a running browser and opens a page of its own for each photo.
 */
import type { Browser } from "playwright-core";

// What the people of the pictures send and wear. Flat colours keep the files small.

interface Look {
  back: string;
  skin: string;
  hair: string;
  shirt: string;
  /** The outline of the hair behind the face. */
  shape: string;
}

/**
 * Checked with satisfies instead of a type annotation, so that the keys stay known and Person
 * becomes exactly these names.
 */
const looks = {
  mara: {
    back: "#f4b860",
    skin: "#e9b48f",
    hair: "#7a3b1d",
    shirt: "#2f6f73",
    shape: "M110 190a90 100 0 0 1 180 0v130q-90 40-180 0z",
  },
  jonas: {
    back: "#8fbcd4",
    skin: "#f0c8a4",
    hair: "#d9a441",
    shirt: "#b5473c",
    shape: "M116 190q-12-100 84-104q96 4 84 104z",
  },
  elif: {
    back: "#b9cf8b",
    skin: "#c98f66",
    hair: "#231a16",
    shirt: "#f2efe6",
    shape: "M118 200a82 96 0 0 1 164 0v44q-82 30-164 0z",
  },
} satisfies Record<string, Look>;

export type Person = keyof typeof looks;

export function portrait(who: Person): string {
  const { back, hair, shape, shirt, skin } = looks[who];
  // SVG paints in order: the hair's outline comes before shirt, neck and face so that they cover
  // it, and the fringe after them. Each shape has to be drawn for this field of 400 by 400.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 400 400">
    <rect width="400" height="400" fill="${back}"/>
    <path d="${shape}" fill="${hair}"/>
    <path d="M60 400q10-96 140-100q130 4 140 100z" fill="${shirt}"/>
    <path d="M172 250h56v56q-28 26-56 0z" fill="${skin}"/>
    <ellipse cx="200" cy="200" rx="66" ry="78" fill="${skin}"/>
    <path d="M132 186q10-74 68-76q58 2 68 76q-40-44-68-44t-68 44z" fill="${hair}"/>
    <g fill="#2b2320"><circle cx="176" cy="204" r="6"/><circle cx="224" cy="204" r="6"/></g>
    <path d="M176 238q24 22 48 0" fill="none" stroke="#2b2320" stroke-width="6" stroke-linecap="round"/>
  </svg>`;
}

export const harbour = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 800 500">
  <rect width="800" height="500" fill="#f7d9a8"/>
  <circle cx="560" cy="230" r="70" fill="#f08a4b"/>
  <path d="M0 270q140-90 300-20t500-30v80H0z" fill="#6c8f8c"/>
  <rect y="290" width="800" height="210" fill="#2f6f8a"/>
  <path d="M420 330h280M470 360h180M500 390h120" stroke="#f0a76b" stroke-width="8" stroke-linecap="round"/>
  <path d="M150 290V130l16-24l16 24v160z" fill="#fbf7ef"/>
  <path d="M150 170h32v36h-32zM150 240h32v36h-32z" fill="#c8463a"/>
  <path d="M90 310q76-50 160 0z" fill="#3c5552"/>
  <path d="M330 200v170h-90z" fill="#fffdf7"/><path d="M342 180v190h100z" fill="#f4e6cf"/>
  <path d="M220 384h250l-40 46H262z" fill="#7a3b1d"/>
</svg>`;

/** As a file that can be sent. */
export async function photoOf(browser: Browser, drawing: string, width: number, height: number) {
  // The drawings have no size of their own and fill the page's width, so the viewport should have
  // their proportions. The harbour, 800 by 500, fits 400 by 250; at 400 by 400 the lowest 150
  // pixels would stay white.
  const page = await browser.newPage({ viewport: { width, height } });
  await page.setContent(`<style>body { margin: 0 } svg { display: block }</style>${drawing}`);
  const photo = await page.screenshot({ type: "jpeg", quality: 85 });
  await page.close();
  return new Uint8Array(photo);
}
