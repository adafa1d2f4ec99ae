import { orNone } from "#core/or-none.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { x25519Pair, x25519Shared } from "#crypto/primitives/primitives.ts";
import type { CommunityTerms } from "#crypto/zidure/community-statements.ts";
import { fitsIn } from "#records/zidure/form-limits.ts";
import { isReservedName } from "#records/zidure/reserved-names.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { mostVelm } from "#records/zidure/velm.ts";
import type { Given } from "../../server/requests/given.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import { isKey } from "../ids.ts";

const longest = { title: 48, blurb: 280, rules: 4000 };
const mostTopics = 3;
/** As base64: an ephemeral key, a nonce, a tag and the key itself. */
const wrapForm = /^[\w-]{123}$/;

/** How a community presents itself, as its Conductor's form sends it. */
export function termsOf(body: Given): CommunityTerms {
  const text = (name: string) => body.textOrEmpty(name);
  const title = text("title");
  const blurb = text("blurb");
  const rules = text("rules");
  if (!title.trim() || title !== title.trim() || !fitsIn(title, longest.title))
    throw new Refusal(400, "bad_title");
  if (isReservedName(title)) throw new Refusal(400, "reserved");
  if (!fitsIn(blurb, longest.blurb)) throw new Refusal(400, "bad_blurb");
  if (rules.length > longest.rules) throw new Refusal(400, "bad_rules");
  const listing = body.oneOf("listing", ["open", "hidden"] as const);
  const join = body.oneOf("join", ["free", "paid"] as const);
  const prices = body.maybeObject("prices");
  const [once, month, year] = ["once", "month", "year"].map((plan) => prices?.maybeWhole(plan));
  const given = [once, month, year].filter((price) => price !== undefined);
  const isSound = given.every((price) => price > 0 && price <= mostVelm);
  if (!listing || !join || !isSound || given.length > 0 !== (join === "paid"))
    throw new Refusal(400, "bad_request");
  const topics = body.texts("topics", mostTopics);
  if (EchoTopics.normalize(topics).join() !== topics.join()) throw new Refusal(400, "bad_topics");
  return { title, blurb, rules, listing, join, once, month, year, adult: body.flag("adult"), topics };
}

/** Whether something can be sealed to this key. One that can't would stop each new key for all members. */
export function isBox(text: string): boolean {
  return isKey(text) && orNone(() => x25519Shared(x25519Pair().secret, unb64u(text))) !== undefined;
}

/** Whether this may be a community's key, sealed to a member. */
export function isWrap(text: string): boolean {
  return wrapForm.test(text) && orNone(() => unb64u(text)) !== undefined;
}
