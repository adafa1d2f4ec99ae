/*
 * Replays short histories of relay answers and device words into a new PeerPresence, then compares
 * what it shows at a chosen second with a short string. The tables count in seconds and the class
 * in milliseconds, so times are multiplied going in and divided coming out.
 */
import { expect, test } from "vitest";
import { PeerPresence, type PresenceWord } from "./peer-presence.ts";

/** At a second: what the relay answers, or what the person's device says, with "at" in seconds. */
type Heard = [second: number, what: boolean | PresenceWord];

const on = (at: number, ls = true): PresenceWord => ({ on: true, at, ls });
const off = (at: number): PresenceWord => ({ on: false, at, ls: true });
const offUndated: PresenceWord = { on: false, ls: false };

function after(heard: Heard[]): PeerPresence {
  // Nothing is saved, so no last seen is given until a word shares it.
  const peer = new PeerPresence(undefined);
  for (const [second, what] of heard) {
    // The && keeps a missing time undefined, where multiplying it would give NaN and make the word
    // look dated.
    if (typeof what === "boolean") peer.hearRelay(what, second * 1000);
    else peer.hearWord({ ...what, at: what.at && what.at * 1000 }, undefined, second * 1000);
  }
  return peer;
}

// Online ends one millisecond past 100 s, so a word from 150 holds at 250 and not at 251. A time
// of 9000 heard at 200 is cut to 200, and has lapsed by 301.
test.each<[string, Heard[], now: number, shown: string]>([
  ["an old word of being online counts for nothing", [[200, on(50)]], 200, "unknown"],
  ["a recent one holds for 100 s from its own time", [[200, on(150)]], 250, "online"],
  ["and then gives the last seen", [[200, on(150)]], 251, "seen 150"],
  ["but not of somebody who hides it", [[200, on(150, false)]], 251, "offline"],
  ["a clock that is ahead keeps nobody online", [[200, on(9000)]], 301, "seen 200"],
  [
    "a word that was overtaken changes nothing",
    [
      [200, off(200)],
      [201, on(199)],
    ],
    201,
    "seen 200",
  ],
  [
    "a hidden window stays offline, though it is connected",
    [
      [200, off(200)],
      [210, true],
    ],
    210,
    "seen 200",
  ],
  [
    "the relay's offline gives the last time online",
    [
      [200, on(200)],
      [220, true],
      [240, false],
    ],
    240,
    "seen 220",
  ],
  [
    "the relay alone gives no last seen",
    [
      [200, true],
      [220, false],
    ],
    220,
    "offline",
  ],
  [
    "a last seen that is withdrawn is forgotten",
    [
      [200, off(200)],
      [210, offUndated],
    ],
    210,
    "offline",
  ],
])("%s", (_, heard, now, shown) => {
  const info = after(heard).at(now * 1000);
  const away = info?.lastSeen === undefined ? "offline" : `seen ${info.lastSeen / 1000}`;
  expect(info ? (info.online ? "online" : away) : "unknown").toBe(shown);
});

test("hiding the last seen isn't taken for a build that can't be asked", () => {
  // An undated "online" turns the answer false, while an undated "offline" leaves the initial
  // true.
  const answers = [offUndated, { on: true }].map((word) => after([[200, word]]).answersQuestions);
  expect(answers).toEqual([true, false]);
});
