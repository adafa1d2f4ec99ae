/*
 * Pins down, character for character, the texts that are signed for communities and organisations,
 * and how typed codes are read. The hashes expected come from Node's own SHA-256 rather than from
 * the modules under test. Actual and expected lists are matched by position, so a new statement
 * needs its line at the same place in both. A changed prefix, order or separator fails here,
 * because signatures over the old text would no longer fit the new one.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { inviteCode } from "./identity/invite-code.ts";
import { orgSeal } from "./organisations/organisation-seal.ts";
import { orgStatements as org } from "./organisations/organisation-statements.ts";
import { utf8 } from "./primitives/encoding.ts";
import { communityStatements as community, wrapsDigest } from "./zidure/community-statements.ts";

const sha = (text: string) => createHash("sha256").update(text).digest("hex");
/**
 * Join and invite statements hold the code only as this hash under a prefix of its own, not as it
 * was typed.
 */
const invite = (code: string) => sha(`velmura-community-invite-v1|${code}`);
const day = "2026-12-26";
const terms = {
  title: "T",
  blurb: "B",
  rules: "R",
  listing: "open",
  join: "paid",
  month: 5,
  adult: true,
  topics: ["a", "b"],
} as const;
/**
 * Title, blurb and rules stand as hashes, so a `|` inside them can't shift the places that follow.
 * The 5 is `month`, with the places on both sides of it empty; `adult` becomes 1 and the topics
 * are joined by commas.
 */
const termsText = `${sha("T")}|${sha("B")}|${sha("R")}|open|paid||5||1|a,b`;
const place = { community: "c", post: "p", epoch: 4 };
/**
 * In the statement `sealed64` appears as a hash, and the two bytes of `fc` as the hex digits
 * `0102`.
 */
const sealed = { sealed64: "S", fc: utf8("\x01\x02") };

// What is left out still keeps its place. A join without options has an empty plan and code, but
// the hash of an empty note; with options, " AB " and " hi " lose their outer spaces before they
// are hashed. `false` is written as 0, and listing codes as 0 days with an empty digest. The
// create statement and those from `who` on carry no day.
test("members of a community sign these texts", () => {
  const me = { community: "c", mark: "m", day };
  expect([
    community.createMessage("c", "handle", terms, "box"),
    community.settingsMessage(me, terms),
    community.keysMessage(me, 2, "digest"),
    community.keysOpenMessage(me, 2, "digest", "key"),
    community.decideMessage(me, "approve", "them"),
    community.staffMessage(me, "plan"),
    community.readMessage(me),
    community.joinMessage(me, "box", {}),
    community.joinMessage(me, "box", { plan: "month", code: " AB ", note: " hi " }),
    community.renewMessage(me, "year"),
    community.leaveMessage(me, false),
    community.pinMessage(me, ["p", "q"]),
    community.codesMessage(me, "list"),
    community.codesMessage(me, "make", { days: 7, hash: "digest" }),
    community.inviteMessage(me, "AB"),
    community.refundMessage(me),
    community.remarkMessage(me, "m2", "box2"),
    community.whoMessage("c", "m"),
    community.avatarMessage("c", ""),
    community.bannerMessage("c", "hash"),
    community.sealedPostMessage(place, sealed, {}),
    community.sealedPostMessage(place, sealed, { parent: "q", media: ["x", "y"] }),
  ]).toEqual([
    `velmura-community-create-v1|c|handle|${termsText}|box`,
    `velmura-community-settings-v1|c|m|${termsText}|${day}`,
    `velmura-community-keys-v1|c|m|2|digest|${day}`,
    `velmura-community-keys-v1|c|m|2|digest|${day}|${sha("key")}`,
    `velmura-community-decide-v1|c|m|approve|them|${day}`,
    `velmura-community-staff-v1|c|m|plan|${day}`,
    `velmura-community-read-v1|c|m|${day}`,
    `velmura-community-join-v1|c|m|box|||${sha("")}|${day}`,
    `velmura-community-join-v1|c|m|box|month|${invite("AB")}|${sha("hi")}|${day}`,
    `velmura-community-renew-v1|c|m|year|${day}`,
    `velmura-community-leave-v1|c|m|0|${day}`,
    `velmura-community-pin-v1|c|m|p,q|${day}`,
    `velmura-community-codes-v1|c|m|list|0||${day}`,
    `velmura-community-codes-v1|c|m|make|7|digest|${day}`,
    `velmura-community-invite-v1|c|m|${invite("AB")}|${day}`,
    `velmura-community-refund-v1|c|m|${day}`,
    `velmura-community-remark-v1|c|m|m2|box2|${day}`,
    "velmura-community-who-v1|c|m",
    "velmura-echo-avatar-v1|c|",
    "velmura-echo-banner-v1|c|hash",
    `velmura-echo-sealed-v1|c|p||4|${sha("S")}|0102|`,
    `velmura-echo-sealed-v1|c|p|q|4|${sha("S")}|0102|x,y`,
  ]);
});

// The wraps go in as b, a and are signed as `a:1,b:2`, so the order in which a map was filled
// doesn't change the digest. `off` keeps an empty place between the mark and the day.
test("members of an organisation sign these texts", () => {
  const me = { org: "o", mark: "m", day };
  // The digest covers the bytes of both entries run together, 0a then ff, not their hex text.
  const codes = createHash("sha256").update(Buffer.from("0aff", "hex")).digest("hex");
  expect([
    org.createMessage(me, "Name", "Sector"),
    org.joinMessage(me, "hash"),
    org.dirMessage(me),
    org.boxMessage("o", "m", "box"),
    org.bkeyMessage("o", "m", "pub"),
    org.bwrapMessage(me, new Map([["b", "2"]]).set("a", "1")),
    org.escrowMessage(me, utf8("escrow")),
    org.leaveMessage(me, "account"),
    org.codesMessage(me, ["0a", "ff"]),
    org.actMessage("o", "act", "done", day),
    org.policyMessage(me, "{}"),
    org.offMessage(me),
    org.portalMessage("o", "code", "https://a", day),
  ]).toEqual([
    `velmura-org-create-v1|o|Name|Sector|m|${day}`,
    `velmura-org-join-v1|o|m|hash|${day}`,
    `velmura-org-dir-v1|o|m|${day}`,
    "velmura-org-mbox-v1|o|m|box",
    "velmura-org-bkey-v1|o|m|pub",
    `velmura-org-bwrap-v1|o|m|${sha("a:1,b:2")}|${day}`,
    `velmura-org-escrow-v1|o|m|${sha("escrow")}|${day}`,
    `velmura-org-leave-v1|o|m|account|${day}`,
    `velmura-org-codes-v1|o|m|make|${codes}|${day}`,
    `velmura-org-act-v1|o|act|done|${day}`,
    `velmura-org-policy-v1|o|m|${sha("{}")}|${day}`,
    `velmura-org-off-v1|o|m||${day}`,
    `velmura-org-portal-v1|o|code|https://a|${day}`,
  ]);
  // A list of pairs must give the same digest as the map above, sorted likewise.
  expect(
    wrapsDigest([
      ["b", "2"],
      ["a", "1"],
    ]),
  ).toBe(sha("a:1,b:2"));
  expect(orgSeal.entryJson("m", {})).toBe('{"m":"m"}');
  // Compared as text, since the order of the fields counts: h, a, m, though the account was given
  // before the handle. Fields that aren't given are left out.
  expect(orgSeal.entryJson("m", { account: "a", handle: "h" })).toBe('{"h":"h","a":"a","m":"m"}');
});

test("codes are read however they were typed", () => {
  const code = inviteCode.newCode();
  // Three groups of four, without I, L, O, U, 0 and 1.
  expect(code).toMatch(/^([A-HJ-KMNP-TV-Z2-9]{4}-){2}[A-HJ-KMNP-TV-Z2-9]{4}$/);
  expect(inviteCode.looksLikeCode(code)).toBe(true);
  expect(inviteCode.codeOf(" abcd efgh-jkmn ")).toBe("ABCD-EFGH-JKMN");
  // In turn: an L, which the alphabet lacks; eleven characters; fourteen; none. `codeOf` hands
  // these back trimmed instead of refusing them, so a caller needs `looksLikeCode` to tell.
  for (const other of [" abcd-efgh-jklm", "ABCD-EFGH-JKM", "ABCDEFGHJKMNPQ", ""]) {
    expect(inviteCode.codeOf(other)).toBe(other.trim());
    expect(inviteCode.looksLikeCode(other)).toBe(false);
  }
  const portal = orgSeal.portalCode(new Uint8Array(32));
  // Small letters, a leading space and spaces round the hyphen must make no difference.
  expect(orgSeal.portalCodeOf(` ${portal.toLowerCase().replace("-", " - ")}`)).toBe(portal);
  // Ten characters with a 0, then nine, then eleven. Unlike `codeOf`, this gives `undefined` for
  // what it can't read.
  for (const other of ["ABCDE-FGHJ0", "ABCDE-FGHJ", "ABCDE-FGHJK-M"]) {
    expect(orgSeal.portalCodeOf(other)).toBeUndefined();
  }
});
