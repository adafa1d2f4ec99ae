import { expect, test } from "vitest";
import { asObject } from "#core/json.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import type { Json } from "#records/message.ts";
import { friends } from "#test/friends.ts";
import { groupChat, makeGroup } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { isWritten } from "../kinds/message-kinds.ts";
import { placeLetter } from "./letter-kinds.ts";

const card = { u: "https://a.example/", t: "t", d: "d", i: "AAAA" };
const device = { spk: "AAAA", spk_sig: "AAAA" };
const session = { dev: "d", since: 1, nope: "n" };
const target = "w0";

/** One sound body of each kind and control, with all the fields that it may have. */
const bodies: Json[] = [
  {
    mid: "w",
    text: "t",
    ets: 1,
    vo: false,
    lp: card,
    fwd: true,
    fwdn: 2,
    reply: "r",
    rw: "w0",
    ttl: 9,
    sts: 1,
    sv: false,
  },
  {
    mid: "w",
    text: "t",
    pa: "p",
    og: "o",
    h: "h",
    st: "s",
    oa: "o",
    v: 1,
    fr: { k: "AAAA", t: "t", b: "b", s: "s" },
  },
  { profile: {}, dls: 1, dl: { msg: "m", sig: "AAAA", pq_sig: "AAAA" } },
  {
    mid: "w",
    media: {
      ...{
        kind: "video",
        text: "t",
        vo: false,
        ttl: 9,
        blobId: "b.c",
        contentType: "video/mp4",
        name: "n",
        size: 1,
      },
      ...{
        v: 2,
        np: "AAAA",
        n: 1,
        root: "AAAA",
        pst: "/9j/4A==",
        sv: false,
        fwd: true,
        fwdn: 2,
        ab: "a",
        ai: 0,
        an: 2,
      },
    },
  },
  { cbg: { at: 1, remove: true } },
  { profile: { remove: true } },
  { gsk: { kid: "k", ck: toBase64(new Uint8Array(32)), spk: toBase64(new Uint8Array(32)), dev: "d" } },
  { gskq: { v: 1 } },
  { story: { id: "s", kind: "image", text: "t", blobId: "b", key: "k", ct: "image/jpeg", ts: 1, exp: 2 } },
  { mid: "w", pay: { vpa: "a@b", am: "5", note: "n" } },
  { mid: "w", cshare: { acc: "11111111-2222-3333-4444-555555555555", label: "l" } },
  { mid: "w", loc: { lat: 1, lon: 2, live: 3 } },
  { mid: "w", mm: { p: "faces", t: "slow_clap", i: "ann" } },
  {
    mid: "w",
    scall: { id: "i", n: "n", ag: "a", at: 1, rp: "daily", v: true, org: "o", gid: "g", inv: ["i"], x: true },
  },
  { mid: "w", poll: { q: "q", o: ["a", "b"], a: true, n: "n" } },
  ...[
    { op: "edit", target, text: card.u, at: 1 },
    { op: "lp", target, lp: card },
    { op: "react", target, emoji: "👍", at: 1 },
    { op: "pay_done", target },
    { op: "locup", target, lat: 1, lon: 2 },
    { op: "locend", target },
    { op: "poll_vote", target, opt: 0, tok: "t", at: 1 },
    { op: "unsend", target: "w1", mode: "stone" },
    { op: "withdrawn", target: "w1" },
    { op: "burnt", target: "w1", by: "a" },
    { op: "story_react", target: "s", emoji: "👍" },
    ...["story_view", "story_reply", "story_del"].map((op) => ({ op, target: "s" })),
    { op: "sealed", ik: "AAAA", ek: toBase64(new Uint8Array(1568)), caps: ["sb2"], dev: "d" },
    { op: "devlist", devices: [{ id: "d", ...device }], sdev: "d", ...device },
    { op: "rekey", ...session, sdev: "d" },
    { op: "rekey_ping", ...session },
    { op: "disappear", sec: 5, at: 1 },
    { op: "echo_cascade", g: "g", c: "c", k: "k", hd: "sea", n: "n" },
    { op: "echo_attune", key: "k" },
    { op: "rcpt", kind: "read", ids: ["w"] },
    { op: "grp_read", targets: ["w"] },
    { op: "npk", k: "k" },
    { op: "pres", on: true, at: 1, ls: true },
    { op: "pres_sync", p: { a: 1 }, s: true, l: true, at: 1, t: { "1:a": 1 } },
    { op: "webkey", k: "k" },
    { op: "zidure_inbox", requests: [{ id: "r" }], notices: [{ id: "n" }], answered: "r" },
    { op: "zidure_inbox", accepted: { request: { id: "r" }, begun: true }, deleted: 5 },
    { op: "book", list: [["block", "a", 1, "all"]], to: "d", ask: "d" },
    ...["keeporig", "protect", "typing"].map((op) => ({ op, on: true })),
    ...["sshot", "pfp_view", "presq", "profile_req"].map((op) => ({ op })),
  ].map((ctl) => ({ ctl })),
];

const long = "y".repeat(50_000);

/** As JSON, since not all of them can be written from a value. */
const oddities = [
  ...["null", "1e999", "-1", '"__proto__"', '"\\ud800\\u0000"', '{"toString":1}', `"${long}"`],
  "[".repeat(20_000) + "]".repeat(20_000),
  `[${Array(5000).fill('"z"')}]`,
];

/** The value with a mark in the place of each of its parts in turn. */
function* marked(value: unknown): Generator<unknown> {
  yield "?odd?";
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
  await placeLetter(app, { from: idOf(a), text: JSON.stringify({ mid: target, text: card.u }) });
  const gid = await makeGroup(a, [b]);
  const grp = `"grp":{"id":"${gid}","e":1},`;
  await placeLetter(app, { from: idOf(a), text: `{${grp}"mid":"${target}","text":"${card.u}"}` });
  const faults: string[] = [];
  let count = 0;
  for (const form of bodies.flatMap((body) => [...marked(body)]).map((body) => JSON.stringify(body))) {
    for (const odd of oddities) {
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
  const beside = [...atB.messages, ...groupChat(b, gid).messages].map((message) =>
    JSON.stringify({ ...message, text: isWritten(message) || message.text }),
  );
  expect(beside.filter(({ length }) => length > 10_000).map((json) => json.slice(0, 300))).toEqual([]);
  expect(b.log.filter((line) => line.includes("_fail"))).toEqual([]);
});
