/*
 * Places sample bodies as letters, each time with one part swapped for an odd JSON value, and
 * checks that none throws, logs a failure or leaves a long value outside written text. The swap is
 * made in the serialised text, since a value such as 1e999 wouldn't survive being written from an
 * object. Each variant comes from the friend, as the user's own copy, and in a group.
 */
import { expect, test } from "vitest";
import { asObject } from "#core/json.ts";
import { friends } from "#test/friends.ts";
import { groupChat, makeGroup } from "#test/groups.ts";
import { bodies, card, target } from "#test/letter-bodies.ts";
import { idOf } from "#test/letters.ts";
import { isWritten } from "../kinds/message-kinds.ts";
import { placeLetter } from "./letter-kinds.ts";

const long = "y".repeat(50_000);

/** As JSON, since not all of them can be written from a value. */
const oddities = [
  "null",
  "1e999",
  "-1",
  '"__proto__"',
  '"\\ud800\\u0000"',
  '{"toString":1}',
  `"${long}"`,
  "[".repeat(20_000) + "]".repeat(20_000),
  `[${Array(5000).fill('"z"')}]`,
];

/** The value with a mark in the place of each of its parts in turn. */
function* marked(value: unknown): Generator<unknown> {
  yield "?odd?";
  // Only the first item is tried; an empty array still gives one, since marking undefined yields
  // the mark.
  if (Array.isArray(value)) for (const first of marked(value[0])) yield [first];
  const fields = asObject(value) ?? {};
  for (const [key, field] of Object.entries(fields))
    for (const one of marked(field)) yield { ...fields, [key]: one };
}

test("no odd value in any field makes a letter fail, and only words are kept at any length", {
  timeout: 300_000,
}, async () => {
  const { a, b, atB } = await friends();
  const { app } = b;
  // Controls that name this wire id need a message to act on; otherwise they would wait and their
  // changes never run.
  await placeLetter(app, { from: idOf(a), text: JSON.stringify({ mid: target, text: card.u }) });
  const gid = await makeGroup(a, [b]);
  const grp = `"grp":{"id":"${gid}","e":1},`;
  await placeLetter(app, { from: idOf(a), text: `{${grp}"mid":"${target}","text":"${card.u}"}` });
  const faults: string[] = [];
  let count = 0;
  for (const form of bodies.flatMap((body) => [...marked(body)]).map((body) => JSON.stringify(body))) {
    for (const odd of oddities) {
      // A repeated wire id would only be acknowledged, so the variants count up: w-0, w-1.
      const text = form.replace('"mid":"w"', `"mid":"w-${count++}"`).replace('"?odd?"', odd);
      const copy = `{"ss":${text.replace("{", `{"to":"${idOf(a)}",`)}}`;
      for (const letter of [
        { from: idOf(a), text },
        { from: idOf(b), text: copy },
        { from: idOf(a), text: text.replace("{", `{${grp}`) },
      ])
        await placeLetter(app, letter).catch((error) => faults.push(`${form} ${odd.slice(0, 20)}: ${error}`));
    }
  }
  await b.clock.settle();
  expect(faults).toEqual([]);
  // Written text becomes true here, so the 50,000 characters pass the limit only from another
  // field or a card.
  const beside = [...atB.messages, ...groupChat(b, gid).messages].map((message) =>
    JSON.stringify({ ...message, text: isWritten(message) || message.text }),
  );
  expect(beside.filter(({ length }) => length > 10_000).map((json) => json.slice(0, 300))).toEqual([]);
  expect(b.log.filter((line) => line.includes("_fail"))).toEqual([]);
});
