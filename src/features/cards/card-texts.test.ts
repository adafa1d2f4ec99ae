/*
 * Checks, mostly with tables of cases, how typed amounts, payment requests, locations, polls and
 * profile links are read and written out again. Much of the input stands for what a peer could
 * send, so bad values are expected to end as undefined, a marker word or a replacement character,
 * not as an exception. The cases share no state and can run in any order.
 */
import { expect, test } from "vitest";
import { build } from "#build";
import { readMessage } from "#features/messaging/kinds/read-message.ts";
import { upiLink } from "#platform/upi-link.ts";
import { liveUntilOf, mapsAddress, positionOf } from "#records/cards/location.ts";
import { amountText, decodePayRequest, readAmount } from "#records/cards/pay-request.ts";
import { applyPollVote } from "#records/cards/poll.ts";
import { VelmuraProfileLink } from "#records/zidure/profile-link.ts";

// 2.675 has no exact binary form and lies just below the half, hence 2.67. 0.004 is refused
// because it would round to 0.00, and the last case is 1e21, where `toFixed` switches to exponent
// notation.
test.each([
  [" 150 ", "150.00"],
  ["2.675", "2.67"],
  [".5", "0.50"],
  ...["0", "0.004", "-5", "abc", "1e3", "0x10", "", `1${"0".repeat(21)}`].map((typed) => [typed, undefined]),
])("typing %j asks for %j", (typed = "", asked) => {
  const rupees = readAmount(typed);
  expect(rupees === undefined ? undefined : amountText(rupees)).toBe(asked);
});

// An ampersand in the note must not start a new parameter. The lone surrogate would make
// `encodeURIComponent` throw, so it becomes U+FFFD, and a note of 1000 characters is cut to 80.
test.each([
  [{ vpa: "a.b@okbank", amount: "?", note: "" }, "pa=a.b%40okbank&am=%3F&cu=INR"],
  [{ vpa: "a", amount: "1", note: "rent & food" }, "pa=a&am=1&cu=INR&tn=rent%20%26%20food"],
  [{ vpa: "a", amount: "1", note: "\ud83d😀" }, "pa=a&am=1&cu=INR&tn=%EF%BF%BD%F0%9F%98%80"],
  [{ vpa: "a", amount: "1", note: "x".repeat(1000) }, `pa=a&am=1&cu=INR&tn=${"x".repeat(80)}`],
])("a peer's values stay values in the UPI link %#", (payment, query) => {
  expect(upiLink(payment)).toBe(`upi://pay?${query}`);
});

// A direction override, a zero-width space, a Cyrillic letter that looks like a Latin "a", and
// line breaks: each becomes one visible U+FFFD.
test.each([
  ["\u202eknab@mum", "\ufffdknab@mum"],
  ["mum\u200b@b\u0430nk", "mum\ufffd@b\ufffdnk"],
  ["a@b\nreboot\n", "a@b\ufffdreboot\ufffd"],
])("a payee or an amount %j can't look like another", (sent, shown) => {
  expect(decodePayRequest(JSON.stringify({ vpa: sent, am: sent }))).toMatchObject({
    vpa: shown,
    amount: shown,
  });
});

// The last column is the end of live sharing, 0 when the text has no valid one; the word "live"
// must be lower case.
test.each([
  ["12.5,77", "12.5,77.0", 0],
  ["1.0,2.0,live,1", "1.0,2.0", 1],
  ["1.0,2.0,live,x", "1.0,2.0", 0],
  ["1.0,2.0,Live,5", "1.0,2.0", 0],
  ["12.5, ", undefined, 0],
  ["12.5", undefined, 0],
])("the location %j leads to %j and ends at %i", (text, query, until) => {
  const at = positionOf(text);
  expect(at && new URL(mapsAddress(at, build)).searchParams.get("query")).toBe(query);
  expect(liveUntilOf(text)).toBe(until);
});

// A live end of 9e15 is capped at 2 ** 52, votes sent along with a poll are emptied, and twelve
// numeric options become the first ten as strings.
test.each([
  ["pair", { loc: { lat: 1.5, lon: -0.25 } }, "1.500000,-0.250000"],
  ["pair", { loc: { lat: 1, lon: 2, live: 9e15 } }, `1.000000,2.000000,live,${2 ** 52}`],
  ["pair", { loc: { lat: "", lon: 2 } }, "malformed"],
  ["pair", { poll: { q: "?", o: ["a", "b"] } }, "unknown"],
  ["group", { poll: { q: "?", o: ["a"] } }, "malformed"],
  [
    "group",
    { poll: { q: "?", o: ["a", "b"], a: true, t: { forged: 0 } } },
    '{"q":"?","o":["a","b"],"a":true,"t":{}}',
  ],
  [
    "group",
    { poll: { q: "?", o: [...Array(12).keys()] } },
    `{"q":"?","o":${JSON.stringify([..."0123456789"])},"v":{}}`,
  ],
] as const)("in a %s, %j is read as %s", (chat, body, text) => {
  const read = readMessage(body, chat);
  expect(typeof read === "string" ? read : read.fields.text).toBe(text);
});

// The poll already holds 1000 ballots, t0 to t999, all for option 0. A new token is turned away,
// while t7 can still move to option 1.
test("made-up ballots don't grow a poll without end, and those in it can still change", () => {
  const t = Object.fromEntries(Array.from({ length: 1000 }, (_, n) => [`t${n}`, 0]));
  const full = JSON.stringify({ q: "?", o: ["a", "b"], a: true, t });
  expect(applyPollVote(full, "", { opt: 1, tok: "one more" })).toBeUndefined();
  expect(applyPollVote(full, "", { opt: 1, tok: "t7" })).toContain('"t7":1');
});

// A bad avatar is dropped and the handle kept, but a bad handle or an empty `e` rejects the whole
// link.
test.each([
  ["https://v.example/p?h=anna&a=fox.1", { handle: "anna", avatar: "fox.1" }],
  ["velmura://post/any?h=anna&a=no!", { handle: "anna" }],
  ["https://v.example/p/?h=anna", undefined],
  ["https://other.example/p?h=anna", undefined],
  ["https://v.example/p?h=anna&e=", undefined],
  ["https://v.example/p?h=Anna", undefined],
  ["no link", undefined],
])("%s is the profile %j, and is written back as that", (text, profile) => {
  const link = VelmuraProfileLink.tryParse(text, "v.example");
  expect(link).toEqual(profile);
  const written = link ? VelmuraProfileLink.toWebUri(link, "v.example", { withAvatar: true }) : "";
  expect(VelmuraProfileLink.tryParse(written, "v.example")).toEqual(profile);
});
